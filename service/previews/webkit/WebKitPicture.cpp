// Photographs a page with WebKit, the engine of many mail programs: TovarelleWebKit PAGE PICTURE WIDTH
//
// It runs like the other programs that show a message (see MailPrograms.h): locked in, and ended from outside when it
// takes too long.
#include <cairo.h>
#include <cstdio>
#include <cstdlib>
#include <webkit2/webkit2.h>

namespace {

struct TPicture {
  const char *file;
  int result = 1;
};

void Taken(GObject *view, GAsyncResult *answer, gpointer data) {
  const auto picture = static_cast<TPicture *>(data);
  GError *error = nullptr;
  cairo_surface_t *surface = webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), answer, &error);
  if (surface && cairo_surface_write_to_png(surface, picture->file) == CAIRO_STATUS_SUCCESS) picture->result = 0;
  else std::fprintf(stderr, "No picture: %s\n", error ? error->message : "it can't be written");
  gtk_main_quit();
}

void Loaded(WebKitWebView *view, WebKitLoadEvent event, gpointer picture) {
  if (event == WEBKIT_LOAD_FINISHED) // with its pictures
    webkit_web_view_get_snapshot(view, WEBKIT_SNAPSHOT_REGION_FULL_DOCUMENT, WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr,
                                 Taken, picture);
}

} // namespace

int main(int argc, char **argv) {
  if (argc != 4 || !gtk_init_check(nullptr, nullptr)) return 2;
  TPicture picture{argv[2]};
  GtkWidget *window = gtk_offscreen_window_new();
  gtk_window_set_default_size(GTK_WINDOW(window), std::atoi(argv[3]), 600);
  GtkWidget *view = webkit_web_view_new();
  WebKitSettings *settings = webkit_web_view_get_settings(WEBKIT_WEB_VIEW(view));
  webkit_settings_set_enable_javascript(settings, FALSE);
  webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
  gtk_container_add(GTK_CONTAINER(window), view);
  gtk_widget_show_all(window);
  g_signal_connect(view, "load-changed", G_CALLBACK(Loaded), &picture);
  char *address = g_filename_to_uri(argv[1], nullptr, nullptr);
  webkit_web_view_load_uri(WEBKIT_WEB_VIEW(view), address);
  g_free(address);
  gtk_main();
  return picture.result;
}
