#pragma once

#include "tests/walk/c_members.h"
#include "tests/walk/stage.h"

namespace mervon::walk {

/// A way from C to a member: its function, or the function that gets or sets its attribute.
struct CWay {
    const CFunction& function;
    std::optional<ViAttr> attribute = {};
};

/// A program in C with a session on a stage of its own. It passes its arguments by the rules at the head of
/// mervon.h.
class CProgram {
public:
    CProgram(const Driver& driver, const Family& family);
    ~CProgram();

    /// What Stage::Try is for the member. The result is the status, and the error what Mvr_GetError tells.
    Outcome Try(const CWay& way, const Target& target, const Trial& trial);

    Stage stage;
    ViSession vi = VI_NULL;
};

}  // namespace mervon::walk
