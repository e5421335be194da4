// An application as many are: words of its toolkits are macros when it includes the kernel, it has a folder
// platform/ of its own, and a source in C.
#define slots
#define signals public
#define emit
#define foreach for
#define forever for (;;)

#define Always 2
#define Bool int
#define False 0
#define None 0L
#define Status int
#define True 1

#include "every_header.h"

extern "C" int Helper(void);

int main() { return Helper(); }
