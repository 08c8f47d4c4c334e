// How the open campaign is followed: whether at all, whether openings count, and by which page people unsubscribe.
#pragma once
#include "message/MessageSnapshot.h"
#include <string>
#include <vector>

class TSession;

class TTrackingSettings {
public:
  explicit TTrackingSettings(TSession &session) : session_(session) {}

  bool IsTracked() const;
  /// Following a campaign means that new ones are followed, too.
  void SetTrackingState(bool on);
  bool IsOpeningTracked() const;
  void SetOpenTracking(bool on);

  UnsubscribeKind Kind() const;
  void SetTrackingUSBKind(UnsubscribeKind kind);
  /// The service shows a page of its own, which has a theme.
  bool HasServicePage() const;
  int Theme() const;
  /// The first one for a number that names none.
  void SetTrackingUSBTheme(int theme);

  /// The names that people read, by their numbers.
  static std::vector<std::string> Kinds();
  static std::vector<std::string> Themes();

private:
  TSession &session_;
};
