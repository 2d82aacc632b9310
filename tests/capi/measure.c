#include "tests/capi/measure.h"

#include <stdio.h>
#include <string.h>

#include "mervon.h"

static int failures;

static void Check(int isTrue, const char* what) {
    if (isTrue) return;
    printf("failed: %s\n", what);
    ++failures;
}

static void CheckRefused(ViSession vi, ViStatus status, uint32_t expected, const char* text) {
    ViStatus recorded = 0;
    char description[100] = "";
    Check((uint32_t)status == expected, text);
    Check(Mvr_GetError(vi, &recorded, sizeof description, description) == 0, "Mvr_GetError");
    Check(recorded == status && strcmp(description, text) == 0, description);
}

static void Measure(ViSession vi, int isSimulated) {
    ViReal64 results[2] = {-1, -1};
    ViInt32 count = -1;
    Check(Mvr_EdgeGSM_EdgeEVMConfigure(vi) == 0, "configures EDGE EVM");
    Check(Mvr_EdgeGSM_EdgeEVMTraceRead(vi, "Results", 10000, 2, results, &count) == 0, "measures EDGE EVM");
    Check(count == (isSimulated ? 8 : 3) && results[0] == (isSimulated ? 0 : 1.25),
          "gives the results that fit and tells how many there are");

    Check(Mvr_WCDMA_ACPConfigure(vi) == 0, "configures ACP");
    Check(Mvr_WCDMA_ACPTraceRead(vi, "TotalPower", 10000, 2, results, &count) == 0, "measures ACP");
    Check(count == (isSimulated ? 3 : 2) && results[1] == (isSimulated ? 0 : -47.5), "gives the powers");
}

static void UseAttributes(ViSession vi) {
    ViInt32 number = 0;
    ViReal64 real = 0;
    ViBoolean truth = VI_FALSE;
    char text[20] = "";
    Check(Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_MODE,
                                  MVR_VAL_EDGEGSM_AVERAGING_MODE_REPEAT) == 0,
          "sets an enum");
    Check(Mvr_GetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_MODE, &number) == 0 &&
              number == MVR_VAL_EDGEGSM_AVERAGING_MODE_REPEAT,
          "gets an enum");
    Check(Mvr_SetAttributeViReal64(vi, NULL, MVR_ATTR_EDGEGSM_FREQUENCY_CENTER, 935.2e6) == 0, "sets a real");
    Check(
        Mvr_GetAttributeViReal64(vi, NULL, MVR_ATTR_EDGEGSM_FREQUENCY_CENTER, &real) == 0 && real == 935.2e6,
        "gets a real");
    Check(Mvr_SetAttributeViBoolean(vi, ":", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_ENABLED, 2) == 0,
          "sets a boolean");
    Check(Mvr_GetAttributeViBoolean(vi, ":", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_ENABLED, &truth) == 0 &&
              truth == VI_TRUE,
          "gets a boolean");
    Check(Mvr_SetAttributeViString(vi, "", MVR_ATTR_SYSTEM_DATE, "2026,2,3") == 0, "sets a text");
    Check(Mvr_GetAttributeViString(vi, "", MVR_ATTR_SYSTEM_DATE, sizeof text, text) == 0 &&
              strcmp(text, "2026,2,3") == 0,
          "gets a text");
    Check(Mvr_GetAttributeViInt32(vi, "none", MVR_ATTR_EDGEGSM_EDGEEVM_TRACES_COUNT, &number) == 0 &&
              number == 22,
          "counts items");
}

static void ProvokeErrors(ViSession vi) {
    ViInt32 number = 0;
    ViReal64 real = 0;
    char text[256];
    CheckRefused(vi, Mvr_GetAttributeViInt32(vi, "", 1230701, &number), 0xBFFA000C,
                 "Attribute not recognized.");
    CheckRefused(vi, Mvr_GetAttributeViReal64(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, &real),
                 0xBFFA0015, "Incorrect GetAttribute for attribute of this type.");
    CheckRefused(vi, Mvr_SetAttributeViReal64(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, 1), 0xBFFA0015,
                 "Incorrect SetAttribute for attribute of this type.");
    CheckRefused(vi, Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_STATUS_SERIAL_POLL, 1), 0xBFFA000D,
                 "Attribute is read only.");
    CheckRefused(vi, Mvr_GetAttributeViInt32(vi, "", MVR_ATTR_WCDMA_DISPLAY_LAYOUT, &number), 0xBFFA000E,
                 "Attribute is write only.");
    CheckRefused(vi, Mvr_EdgeGSM_EdgeEVMTraceRead(vi, ":", 0, 0, NULL, NULL), 0xBFFA0066,
                 "The repeated capability selector is badly-formed.");
    Check(Mvr_ClearError(vi) == 0 && Mvr_GetError(vi, NULL, sizeof text, text) == 0 && !text[0],
          "clears the error");
    Check(Mvr_error_message(vi, (ViStatus)0xBFFA0066, text) == 0 &&
              strcmp(text, "The repeated capability selector is badly-formed.") == 0,
          "explains a status");
}

int MeasureInC(const char* resource, const char* options, int isSimulated) {
    ViSession vi = VI_NULL;
    failures = 0;
    Check(Mvr_InitWithOptions(resource, VI_TRUE, VI_FALSE, options, &vi) == 0, "opens the session");
    Measure(vi, isSimulated);
    UseAttributes(vi);
    ProvokeErrors(vi);
    Check(Mvr_close(vi) == 0, "closes the session");
    Check(Mvr_close(vi) < 0 && Mvr_EdgeGSM_EdgeEVMConfigure(vi) < 0, "refuses the closed session");
    return failures;
}
