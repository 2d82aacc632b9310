#ifndef MERVON_PLATFORM_VI_TYPES_H
#define MERVON_PLATFORM_VI_TYPES_H

/* The types of the C interface, usable from C and C++. */

#include <stdint.h>

typedef uint32_t ViSession;
typedef int32_t ViStatus;
typedef uint32_t ViAttr;
typedef int16_t ViInt16;
typedef int32_t ViInt32;
typedef double ViReal64;
typedef uint16_t ViBoolean;
typedef char ViChar;
typedef const char* ViRsrc;
typedef const char* ViConstString;

#define VI_NULL 0
#define VI_SUCCESS 0
#define VI_TRUE 1
#define VI_FALSE 0

#endif
