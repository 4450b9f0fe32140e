#pragma once

// Puts /dev/null on each of the descriptors 0 to 2 that is free: whoever started the program may have closed them. Then what
// any library prints would go into a file or a socket that has got the number.
void OsOpenStandardStreams();
