#pragma once

#include <functional>
#include <string_view>

#include "framework/driver/driver.h"

using namespace mervon;

/// The smallest driver there is: the framework's own members, three models of two families, no repeated
/// capabilities. Link test_driver.cpp to get it as the program's deliverable.
class TestDriver : public CDriver {
public:
    static ComPtr<TestDriver> Create() { return ComPtr<TestDriver>::Attach(new TestDriver); }

    using CDriver::ReadInstrumentIdentity;

    HRESULT Initialize(std::string_view resource, std::string_view options = "", bool idQuery = false,
                       bool reset = false) {
        return CDriver::Initialize(Bstr(resource).Get(), VariantBool(idQuery), VariantBool(reset),
                                   Bstr(options).Get());
    }

    /// Stands for the options that a real driver asks the instrument for.
    std::function<HRESULT()> checkOptions = [] { return S_OK; };

private:
    TestDriver() : CDriver(nullptr) {}
    HRESULT CheckInstrumentOptions() override { return checkOptions(); }
};
