// While one exists no dialog may open: the web engine is waiting for us, and until it gets its answer no page
// of the program runs a script or loads. What needs a dialog is posted instead.
#pragma once

class TNoDialogs {
public:
  TNoDialogs() { ++depth_; }
  ~TNoDialogs() { --depth_; }
  TNoDialogs(const TNoDialogs &) = delete;
  TNoDialogs &operator=(const TNoDialogs &) = delete;
  /// Throws std::logic_error inside such a call.
  static void Check();
  static bool AreForbidden() { return depth_ > 0; }

private:
  static inline int depth_ = 0;
};
