#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "mervon/com.h"

namespace mervon {

class Call;

/// The body of all members of an imitated personality: notes the call and answers what the test has laid
/// down.
HRESULT Imitate(Call& call);

/// How a member answers.
struct ImitatedAnswer {
    double number = 0;                ///< scalars; a text when there is one
    std::string text = {};            ///< of a text, or of the error
    std::vector<double> points = {};  ///< an array, or a number for each of several scalars
    HRESULT result = S_OK;
    std::function<void()> during = {};       ///< runs inside the call
    std::function<SAFEARRAY*()> array = {};  ///< makes an array of any kind in place of the points
};

/// The test's hand on an imitated personality. The library exports one as `imitation`.
struct Imitation {
    std::vector<std::string> calls;                 ///< "IMervonSAFrequency.put_Start 1000000"
    std::map<std::string, ImitatedAnswer> answers;  ///< by "IMervonSAFrequency.get_Start"
    ImitatedAnswer otherwise;                       ///< of all other members
};

}  // namespace mervon
