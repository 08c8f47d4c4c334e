// Fetches the pictures of a message that lie on the Internet. Addresses are hostile: only servers that everybody reaches
// are asked, never this machine or its neighbours, whatever a name or a redirection says. For one message it takes no
// more than some seconds and some megabytes.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

class TOutsidePictures {
public:
  /// `local`: in tests, whose servers are all here.
  explicit TOutsidePictures(std::stop_token stop, bool local = false);
  ~TOutsidePictures();
  /// None when there is no picture.
  std::optional<std::string> Fetch(const std::string &url);

private:
  struct TEasy;
  const std::unique_ptr<TEasy> easy_;
  const std::stop_token stop_;
  const bool local_;
  const std::chrono::steady_clock::time_point end_;
  size_t left_;
};
