/*
 * Registers both functions under their guest addresses during static initialisation; the comma
 * operator turns the call into a bool.
 */
#include "functions.h"

namespace {
constexpr BulkTranslatedFunctionRecord kRecords[] = {
    {0x80006320, "func_80006320", func_80006320, 0, 1, 0, 0, 0, 0},
    {0x80012000, "func_80012000", func_80012000, 0, 1, 0, 0, 0, 0},
};
const bool kRegistered = (RegisterBulkTranslatedFunctions(kRecords, 2), true);
}  // namespace
