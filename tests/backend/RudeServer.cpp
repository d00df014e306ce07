#include "tests/backend/RudeServer.h"

#include "backend/standin/StandInBackend.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>
#include <google/protobuf/struct.pb.h>
#include <limits>
#include <map>

namespace Nakama {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

template <class Number> static Number Extreme(RandomStream& chance) {
    using Limits = std::numeric_limits<Number>;
    const Number values[] = {Limits::max(), Limits::lowest(), Number(0), Number(-1), Number(1),
        Number(Limits::max() - 1), Number(2147483648.0), Number(1e6)};
    return values[chance.Range(0, 8)];
}

static std::string OddText(RandomStream& chance) {
    const std::string texts[] = {"", " ", "\xff\xfe", std::string(100000, 'x'), "null", "{\"a\":", "-1", "{0}%s",
        "user-2", std::string("a\0b", 3), "../../x"};
    return texts[chance.Range(0, 11)];
}

// What a record of the player's coins says is to be believed: another balance is another phone's, or the support's.
static bool IsEconomy(const Message& message) {
    return message.GetDescriptor()->full_name() == "google.protobuf.Struct" &&
           static_cast<const google::protobuf::Struct&>(message).fields().contains("CoinsEarned");
}

// All fields that are set, of the message and those within.
static void Collect(Message& message, std::vector<std::pair<Message*, const FieldDescriptor*>>& all) {
    if (IsEconomy(message)) return;
    std::vector<const FieldDescriptor*> fields;
    const Reflection* reflection = message.GetReflection();
    reflection->ListFields(message, &fields);
    for (const FieldDescriptor* field : fields) {
        all.emplace_back(&message, field);
        if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
        if (field->is_repeated())
            for (int i = 0; i < reflection->FieldSize(message, field); i++)
                Collect(*reflection->MutableRepeatedMessage(&message, field, i), all);
        else Collect(*reflection->MutableMessage(&message, field), all);
    }
}

static void Disturb(Message& message, const FieldDescriptor* field, RandomStream& chance) {
    const Reflection* reflection = message.GetReflection();
    if (message.GetDescriptor()->full_name() == "google.protobuf.Value") {
        auto& value = static_cast<google::protobuf::Value&>(message);
        switch (chance.Range(0, 6)) {
            case 0: value.set_null_value({}); return;
            case 1: value.set_number_value(Extreme<double>(chance)); return;
            case 2: value.set_number_value(chance.Range(0, 2) ? 0.5 : std::numeric_limits<double>::quiet_NaN()); return;
            case 3: value.set_string_value(OddText(chance)); return;
            case 4: value.set_bool_value(chance.Range(0, 2)); return;
            default: value.mutable_list_value(); return;
        }
    }
    if (field->is_repeated()) {
        const int size = reflection->FieldSize(message, field);
        if (size == 0 || chance.Range(0, 2)) return reflection->ClearField(&message, field);
        if (field->is_map() || chance.Range(0, 2)) return reflection->RemoveLast(&message, field);
        reflection->SwapElements(&message, field, 0, size - 1);
        return;
    }
    if (chance.Range(0, 4) == 0) return reflection->ClearField(&message, field);
    switch (field->cpp_type()) {
        case FieldDescriptor::CPPTYPE_INT32: return reflection->SetInt32(&message, field, Extreme<int32_t>(chance));
        case FieldDescriptor::CPPTYPE_INT64: return reflection->SetInt64(&message, field, Extreme<int64_t>(chance));
        case FieldDescriptor::CPPTYPE_UINT32: return reflection->SetUInt32(&message, field, ~0U);
        case FieldDescriptor::CPPTYPE_UINT64: return reflection->SetUInt64(&message, field, ~0ULL);
        case FieldDescriptor::CPPTYPE_DOUBLE: return reflection->SetDouble(&message, field, Extreme<double>(chance));
        case FieldDescriptor::CPPTYPE_FLOAT: return reflection->SetFloat(&message, field, Extreme<float>(chance));
        case FieldDescriptor::CPPTYPE_BOOL:
            return reflection->SetBool(&message, field, !reflection->GetBool(message, field));
        case FieldDescriptor::CPPTYPE_ENUM:
            return reflection->SetEnumValue(&message, field, chance.Range(0, 3) ? chance.Range(0, 5) : 1000);
        case FieldDescriptor::CPPTYPE_STRING: return reflection->SetString(&message, field, OddText(chance));
        case FieldDescriptor::CPPTYPE_MESSAGE: return reflection->ClearField(&message, field);
    }
}

static std::string WithOddFields(const std::string& method, const std::string& bytes, RandomStream& chance) {
    const auto* pool = google::protobuf::DescriptorPool::generated_pool();
    const auto* known = pool->FindMethodByName(Replace(method.substr(1), "/", "."));
    if (!known) return bytes;
    std::unique_ptr<Message> answer(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(known->output_type())->New());
    if (!answer->ParseFromString(bytes)) return bytes;
    for (int changes = chance.Range(1, 4); changes > 0; changes--) {
        std::vector<std::pair<Message*, const FieldDescriptor*>> all;
        Collect(*answer, all);
        if (all.empty()) break;
        const auto& [message, field] = all[size_t(chance.Range(0, int(all.size())))];
        Disturb(*message, field, chance);
    }
    return answer->SerializePartialAsString();
}

namespace {
struct Rudeness {
    RandomStream chance;
    int oneIn;
    std::map<std::string, std::vector<std::string>> earlier = {};       // answers, by method
    void Spoil(const std::string& method, RpcStatus& status, std::optional<std::string>& message);
};
}

void Rudeness::Spoil(const std::string& method, RpcStatus& status, std::optional<std::string>& message) {
    std::vector<std::string>& before = earlier[method];
    if (message) before.push_back(*message);
    if (chance.Range(0, oneIn) != 0) return;
    const int kind = chance.Range(0, 14);
    if (kind < 4 || !message) {
        constexpr int codes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17};
        status = {StatusCode(codes[chance.Range(0, int(std::size(codes)))]), OddText(chance).substr(0, 2000)};
        message.reset();
        return;
    }
    switch (kind) {
        case 4: message->resize(size_t(chance.Range(0, int(message->size()) + 1))); break;
        case 5: message = ""; break;
        case 6: message = std::string(5 << 20, 'x'); break;
        case 7: message = "\xff\xff\xff\xff\xff\xff garbage"; break;
        case 8:
        case 9: message = before[size_t(chance.Range(0, int(before.size())))]; break;
        default: message = WithOddFields(method, *message, chance); break;
    }
}

static std::map<const StandInBackend*, std::weak_ptr<Rudeness>> rudeServers;

std::vector<std::string_view> ErrorsOfRudeness(const StandInBackend* server) {
    if (!rudeServers.contains(server)) return {};
    return {"StatusCode=", "Logger.", "[NakamaEconomy]"};
}

void ForgetRudeness(const StandInBackend& server) { rudeServers.erase(&server); }

void ForgetAnswers(const StandInBackend& server) {
    const auto found = rudeServers.find(&server);
    if (const auto rudeness = found == rudeServers.end() ? nullptr : found->second.lock()) rudeness->earlier.clear();
}

void MakeRude(StandInBackend& server, uint64_t seed, int oneIn) {
    const auto rudeness = std::make_shared<Rudeness>(RandomStream(seed), oneIn);
    rudeServers[&server] = rudeness;
    server.SpoilAnswers([rudeness](const ReceivedCall& call, RpcStatus& status, std::optional<std::string>& message) {
        rudeness->Spoil(call.method, status, message);
    });
}

}
