#pragma once

#include <sys/types.h>
#include <unistd.h>

// The resident memory of a process, in units of 1024 kB. Throws when the process is gone.
namespace qv::test {

double resident_megabytes(pid_t process = ::getpid());
double peak_resident_megabytes(pid_t process = ::getpid());

}  // namespace qv::test
