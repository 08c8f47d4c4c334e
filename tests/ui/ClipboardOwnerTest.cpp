/*
 * Checks that SelectionAnswers() soon gives up on an owner of the selection that doesn't reply. An
 * X server started here keeps the desktop's own selections out of it; the owner is a bare xcb
 * connection whose events nobody reads.
 */
#include "ui/ClipboardOwner.h"
#include <QElapsedTimer>
#include <QProcess>
#include <cstdlib>
#include <gtest/gtest.h>
#include <xcb/xcb.h>

/// One that has stopped, as any program looks that doesn't read what it is asked.
TEST(ClipboardOwner, IsNotWaitedForWhenItHasStopped) {
  QProcess server;
  // Xvfb picks a free display and writes its number to standard output once it is ready: "7"
  // becomes ":7".
  server.start("Xvfb", {"-displayfd", "1"});
  ASSERT_TRUE(server.waitForReadyRead());
  const QByteArray display = ":" + server.readLine().trimmed(), former = qgetenv("DISPLAY");
  qputenv("DISPLAY", display);
  EXPECT_TRUE(SelectionAnswers("PRIMARY")) << "nobody owns it";

  xcb_connection_t *owner = xcb_connect(display, nullptr);
  const xcb_window_t window = xcb_generate_id(owner), root = xcb_setup_roots_iterator(xcb_get_setup(owner)).data->root;
  xcb_create_window(owner, XCB_COPY_FROM_PARENT, window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                    XCB_COPY_FROM_PARENT, 0, nullptr);
  xcb_set_selection_owner(owner, window, XCB_ATOM_PRIMARY, XCB_CURRENT_TIME);
  free(xcb_get_input_focus_reply(owner, xcb_get_input_focus(owner), nullptr)); // all before it is done
  QElapsedTimer time;
  time.start();
  EXPECT_FALSE(SelectionAnswers("PRIMARY"));
  EXPECT_LT(time.elapsed(), 4000);
  xcb_disconnect(owner);
  EXPECT_TRUE(SelectionAnswers("PRIMARY")) << "it has ended";

  // Tests that follow in this process need their own display again.
  qputenv("DISPLAY", former);
  server.terminate();
  server.waitForFinished();
}
