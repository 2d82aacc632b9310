#ifndef MERVON_TESTS_MEASURE_H
#define MERVON_TESTS_MEASURE_H

#ifdef __cplusplus
extern "C" {
#endif

/* A measurement as a program in C does it. Gives the number of checks that failed, and prints each. */
int MeasureInC(const char* resource, const char* options, int isSimulated);

#ifdef __cplusplus
}
#endif

#endif
