#include "engine/base/Exceptions.h"

#include <cstdlib>
#include <cxxabi.h>
#include <typeinfo>

static std::string NameOf(const std::exception& error) {
    if (auto* own = dynamic_cast<const Exception*>(&error)) return own->TypeName();
    const char* mangled = typeid(error).name();
    char* readable = abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr);
    std::string name = readable ? readable : mangled;
    std::free(readable);
    if (size_t colon = name.rfind("::"); colon != name.npos && name.find('<') == name.npos) name.erase(0, colon + 2);
    return name;
}

std::string Describe(const std::exception_ptr& error) {
    if (!error) return "";
    try { std::rethrow_exception(error); }
    catch (const std::exception& caught) {
        std::string name = NameOf(caught);
        return *caught.what() ? name + ": " + caught.what() : name;
    }
    catch (...) { return "Unknown error"; }
}

std::string DescribeFully(std::exception_ptr error) {
    std::string text = Describe(error);
    while (error) {
        std::exception_ptr inner;
        try { std::rethrow_exception(error); }
        catch (const AggregateException&) {}    // its message has them all
        catch (const Exception& caught) { inner = caught.Inner(); }
        catch (...) {}
        if (inner) text += "; caused by " + Describe(inner);
        error = inner;
    }
    return text;
}

std::string TypeNameOfError(const std::exception_ptr& error) {
    if (!error) return "";
    try { std::rethrow_exception(error); }
    catch (const std::exception& caught) { return NameOf(caught); }
    catch (...) { return "Unknown error"; }
}

AggregateException::AggregateException(std::vector<std::exception_ptr> newErrors) : errors(std::move(newErrors)) {
    message = "One or more errors occurred.";
    for (const std::exception_ptr& error : errors) message += " (" + Describe(error) + ")";
    if (!errors.empty()) inner = errors.front();
}
