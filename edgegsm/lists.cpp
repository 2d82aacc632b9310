/*
 * Hands the list writer and the list reader the words YES and NO, in the same order both ways.
 */
#include "personality/lists.h"

#include "edgegsm/bodies.h"

namespace mervon {

HRESULT WriteYesNoList(Call& call) {
    return WriteListWith({"YES", "NO"}, call);
}

HRESULT ReadYesNoList(Call& call) {
    return ReadListWith({"YES", "NO"}, call);
}

}  // namespace mervon
