#include "engine/base/Exceptions.h"

#include "engine/base/TypeTable.h"

static std::string NameOf(const std::exception& error) {
    if (auto* own = dynamic_cast<const Exception*>(&error)) return own->TypeName();
    std::string name = ReadableName(typeid(error));
    if (size_t colon = name.rfind("::"); colon != name.npos && name.find('<') == name.npos) name.erase(0, colon + 2);
    return name;
}

std::string Describe(const std::exception_ptr& error) {
    if (!error) return "";
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& caught) {
        std::string name = NameOf(caught);
        return *caught.what() ? name + ": " + caught.what() : name;
    } catch (...) {
        return "Unknown error";
    }
}

std::string DescribeFully(std::exception_ptr error) {
    std::string text = Describe(error);
    while (error) {
        std::exception_ptr inner;
        try {
            std::rethrow_exception(error);
        } catch (const AggregateException&) {   // its message has them all
        } catch (const Exception& caught) {
            inner = caught.Inner();
        } catch (...) {
        }
        if (inner) text += "; caused by " + Describe(inner);
        error = inner;
    }
    return text;
}

std::string TypeNameOfError(const std::exception_ptr& error) {
    if (!error) return "";
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& caught) {
        return NameOf(caught);
    } catch (...) {
        return "Unknown error";
    }
}

AggregateException::AggregateException(std::vector<std::exception_ptr> newErrors) : errors(std::move(newErrors)) {
    message = "One or more errors occurred.";
    for (const std::exception_ptr& error : errors) message += " (" + Describe(error) + ")";
    if (!errors.empty()) inner = errors.front();
}
