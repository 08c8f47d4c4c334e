#include <QApplication>
#include <gmock/gmock.h>
#include <unistd.h>

/// Read by the address sanitizer: the web engine frees some of its objects by another size than it made them with,
/// and leaves others, as the fonts do, to the end of the program.
extern "C" const char *__asan_default_options();
extern "C" const char *__lsan_default_suppressions();
const char *__asan_default_options() { return "new_delete_type_mismatch=0"; }
const char *__lsan_default_suppressions() { return "leak:libQt6WebEngineCore\nleak:libfontconfig"; }

int main(int argc, char **argv) {
  if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
  QApplication application(argc, argv);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
