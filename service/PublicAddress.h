// Where recipients reach the service: links in messages lead there. Whoever runs the service writes it into its settings;
// else a program of the company may set it, and it is kept beside the data. Any thread may ask.
#pragma once
#include "service/ServiceSettings.h"
#include <mutex>
#include <string>

class TPublicAddress {
public:
  explicit TPublicAddress(const TServiceSettings &settings);

  std::string Get() const;
  enum class Answer { Kept, Wrong, Fixed /* by the settings */ };
  /// "https://news.example.com/mail"; an empty one leaves what the service knows by itself.
  Answer Set(std::string_view url);

private:
  const TServiceSettings &settings_; // its ports become known when the service listens
  const std::string file_;
  mutable std::mutex mutex_;
  std::string chosen_;
};
