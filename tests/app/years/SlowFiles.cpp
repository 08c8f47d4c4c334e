// Files as slow as on a share: preloaded into a program, each call that names a file or folder below SLOW_FOLDER takes
// half a millisecond more, the time to a file server and back. Reading and writing what is open stays as fast as it is.
//   SLOW_FOLDER=/data/ LD_PRELOAD=build/benchmarks/libslow_files.so program
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>

namespace {

// The path is compared as text, just as the caller wrote it. With SLOW_FOLDER=/data/ the path
// "/data/a.txt" waits, while "/data" without the slash, "a.txt" opened from within the folder and
// a null path go on at once. Without the variable nothing waits.
void Wait(const char *path) {
  // Read at the first wrapped call and kept for the life of the process, so the variable has to be
  // set before the program starts.
  static const char *const folder = std::getenv("SLOW_FOLDER");
  if (!folder || !path || std::strncmp(path, folder, std::strlen(folder)) != 0) return;
  // 500,000 nanoseconds are half a millisecond, and a thousand calls below the folder thus add at
  // least half a second.
  constexpr timespec way{0, 500'000};
  // The wrappers wait before they call the library, so the result and errno that the program sees
  // are those of the real call.
  nanosleep(&way, nullptr);
}

// RTLD_NEXT finds the definition that comes after this library in the search order. A call by the
// plain name would land in the wrapper again and recurse without end. The cast checks nothing:
// TCall has to match the real signature.
template <class TCall> TCall *Next(const char *name) { return reinterpret_cast<TCall *>(dlsym(RTLD_NEXT, name)); }

} // namespace

// The library's own headers may declare these with attributes that differ between versions.
#define SLOW_CALL(result, name, path, parameters, arguments)                                                           \
  extern "C" __attribute__((visibility("default"))) result name parameters {                                           \
    static const auto next = Next<result parameters>(#name);                                                           \
    Wait(path);                                                                                                        \
    return next arguments;                                                                                             \
  }
// The third argument is there only when a file may be created, so it is read only then, and
// otherwise 0 is passed on. The test takes __O_TMPFILE, the bare bit, because O_TMPFILE contains
// O_DIRECTORY too: with that, opening a folder with O_DIRECTORY would read a mode that nobody
// passed.
#define SLOW_OPEN(name)                                                                                                \
  extern "C" __attribute__((visibility("default"))) int name(const char *path, int flags, ...) {                       \
    static const auto next = Next<int(const char *, int, mode_t)>(#name);                                              \
    va_list rest;                                                                                                      \
    va_start(rest, flags);                                                                                             \
    const mode_t mode = flags & (O_CREAT | __O_TMPFILE) ? va_arg(rest, mode_t) : 0;                                    \
    va_end(rest);                                                                                                      \
    Wait(path);                                                                                                        \
    return next(path, flags, mode);                                                                                    \
  }
// The same with a folder's descriptor in front. The descriptor isn't turned into a path, so a name
// relative to it goes through without the wait.
#define SLOW_OPEN_AT(name)                                                                                             \
  extern "C" __attribute__((visibility("default"))) int name(int folder, const char *path, int flags, ...) {           \
    static const auto next = Next<int(int, const char *, int, mode_t)>(#name);                                         \
    va_list rest;                                                                                                      \
    va_start(rest, flags);                                                                                             \
    const mode_t mode = flags & (O_CREAT | __O_TMPFILE) ? va_arg(rest, mode_t) : 0;                                    \
    va_end(rest);                                                                                                      \
    Wait(path);                                                                                                        \
    return next(folder, path, flags, mode);                                                                            \
  }

// Each line defines an exported function that takes the place of the library's. The names with 64
// are symbols of their own, called by programs built for large files, so they need wrappers too.
// For a call with two paths the third argument of the macro says which one is looked at: rename
// waits once, by its source.
SLOW_OPEN(open)
SLOW_OPEN(open64)
SLOW_OPEN_AT(openat)
SLOW_OPEN_AT(openat64)
SLOW_CALL(FILE *, fopen, path, (const char *path, const char *mode), (path, mode))
SLOW_CALL(FILE *, fopen64, path, (const char *path, const char *mode), (path, mode))
SLOW_CALL(DIR *, opendir, path, (const char *path), (path))
SLOW_CALL(int, stat, path, (const char *path, struct stat *entry), (path, entry))
SLOW_CALL(int, stat64, path, (const char *path, struct stat64 *entry), (path, entry))
SLOW_CALL(int, lstat, path, (const char *path, struct stat *entry), (path, entry))
SLOW_CALL(int, lstat64, path, (const char *path, struct stat64 *entry), (path, entry))
SLOW_CALL(int, statx, path, (int folder, const char *path, int flags, unsigned mask, struct statx *entry),
          (folder, path, flags, mask, entry))
SLOW_CALL(int, access, path, (const char *path, int mode), (path, mode))
SLOW_CALL(int, rename, from, (const char *from, const char *to), (from, to))
SLOW_CALL(int, unlink, path, (const char *path), (path))
SLOW_CALL(int, mkdir, path, (const char *path, mode_t mode), (path, mode))
