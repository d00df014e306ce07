#pragma once
#include <exception>
#include <string>
#include <vector>

// Base of all errors that travel as exceptions: a message, an inner error, and a short type name.
class Exception : public std::exception {
public:
    explicit Exception(std::string message = "", std::exception_ptr inner = nullptr)
        : message(std::move(message)), inner(std::move(inner)) {}
    const char* what() const noexcept override { return message.c_str(); }
    virtual const char* TypeName() const { return "Exception"; }
    const std::string& Message() const { return message; }
    std::exception_ptr Inner() const { return inner; }

protected:
    std::string message;
    std::exception_ptr inner;
};

#define EXCEPTION_TYPE(Name, Base)                              \
    class Name : public Base {                                  \
    public:                                                     \
        using Base::Base;                                       \
        const char* TypeName() const override { return #Name; } \
    };

EXCEPTION_TYPE(OperationCanceledException, Exception)
EXCEPTION_TYPE(TimeoutException, Exception)
EXCEPTION_TYPE(InvalidOperationException, Exception)
EXCEPTION_TYPE(ObjectDisposedException, InvalidOperationException)
EXCEPTION_TYPE(MissingReference, Exception)
EXCEPTION_TYPE(IOException, Exception)
EXCEPTION_TYPE(UnauthorizedAccessException, Exception)
EXCEPTION_TYPE(FormatException, Exception)
EXCEPTION_TYPE(KeyNotFoundException, Exception)

// A bad argument; carries the parameter's name.
class ArgumentException : public Exception {
public:
    explicit ArgumentException(std::string message, std::string parameter = "")
        : Exception(std::move(message)), parameter(std::move(parameter)) {}
    const char* TypeName() const override { return "ArgumentException"; }
    const std::string& Parameter() const { return parameter; }

private:
    std::string parameter;
};
class ArgumentNullException : public ArgumentException {
public:
    explicit ArgumentNullException(std::string parameter)
        : ArgumentException("Value cannot be null.", std::move(parameter)) {}
    const char* TypeName() const override { return "ArgumentNullException"; }
};
class ArgumentOutOfRangeException : public ArgumentException {
public:
    explicit ArgumentOutOfRangeException(std::string parameter, std::string message = "Value is out of range.")
        : ArgumentException(std::move(message), std::move(parameter)) {}
    const char* TypeName() const override { return "ArgumentOutOfRangeException"; }
};

// Several errors at once, as from waiting for many tasks.
class AggregateException : public Exception {
public:
    explicit AggregateException(std::vector<std::exception_ptr> errors);
    const char* TypeName() const override { return "AggregateException"; }
    const std::vector<std::exception_ptr>& Errors() const { return errors; }

private:
    std::vector<std::exception_ptr> errors;
};

// "TypeName: message" of any error; the same with its inner errors; the short type name alone.
std::string Describe(const std::exception_ptr& error);
std::string DescribeFully(std::exception_ptr error);
std::string TypeNameOfError(const std::exception_ptr& error);
