#include <QApplication>
#include <gmock/gmock.h>
#include <unistd.h>

/// Read by the address sanitizer: the web engine frees some of its objects by another size than it made them with.
extern "C" const char *__asan_default_options();
const char *__asan_default_options() { return "new_delete_type_mismatch=0"; }

int main(int argc, char **argv) {
  if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
  QApplication application(argc, argv);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
