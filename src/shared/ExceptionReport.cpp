#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Dates.h"
#include "shared/Logs.h"
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fstream>
#include <memory>
#include <typeinfo>

namespace {

/// The calls on the stack when this thread last threw. Only the thrower knows them: the handler's are others.
constexpr int maxCalls = 48;
thread_local void *thrownAt[maxCalls];
thread_local int thrownDepth = 0;

/// "Tovarelle(+0x1a2b) TMainForm::Save()": the offset in the program or library is what addr2line reads.
std::string CallText(void *address) {
  Dl_info place;
  if (!dladdr(address, &place) || !place.dli_fname) return "?";
  char offset[32];
  std::snprintf(offset, sizeof offset, "(+0x%zx)",
                static_cast<size_t>(static_cast<char *>(address) - static_cast<char *>(place.dli_fbase)));
  std::string text = FileNameOf(place.dli_fname) + offset;
  if (place.dli_sname) {
    int status = 0;
    char *plain = abi::__cxa_demangle(place.dli_sname, nullptr, nullptr, &status);
    const std::unique_ptr<char, void (*)(void *)> name(plain, std::free);
    text += std::string(" ") + (name ? name.get() : place.dli_sname);
  }
  return text;
}

} // namespace

// The C++ library throws by this function. Standing before it, we note the calls and hand on. The compiler
// knows the function by itself, in a form that the headers don't declare; hence a name of our own in the code.
using TThrow = void (*)(void *object, void *type, void (*destructor)(void *));
extern "C" [[noreturn]] void NoteThrow(void *object, void *type, void (*destructor)(void *)) __asm__("__cxa_throw");
extern "C" void NoteThrow(void *object, void *type, void (*destructor)(void *)) {
  thrownDepth = backtrace(thrownAt, maxCalls);
  static const auto next = reinterpret_cast<TThrow>(dlsym(RTLD_NEXT, "__cxa_throw"));
  next(object, type, destructor);
  __builtin_unreachable();
}

void DebugHandleException(const std::exception &error, const std::string &applicationData) {
  if (dynamic_cast<const EAbort *>(&error)) return;
  const TDateTime now = TDateTime::Now();
  std::string report = FormatDateTime("yyyy/mm/dd hh:nn:ss", now) + "\r\n>>\r\n" + error.what() + "\r\n<<\r\n";
  // The first call is the noting one.
  for (int i = 1; i < thrownDepth; ++i) report += CallText(thrownAt[i]) + "\r\n";
  try {
    const std::string folder = AddEndSlash(applicationData) + "DBG/";
    ForcePath(folder);
    // Several errors of one second share a file.
    std::ofstream(folder + FormatDateTime("yyyymmddhhnnss", now) + ".txt", std::ios::binary | std::ios::app) << report;
  } catch (const EFileError &) {
    // There is nowhere left to tell it; the person sees the message.
  }
}
