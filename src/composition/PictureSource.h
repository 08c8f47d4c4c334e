// Finds the file behind what a person gives as the source of a picture: a path, the address of a file, or one of the web,
// whose copy is fetched when the campaign has none.
#pragma once
#include "online/PageObjects.h"
#include <functional>
#include <string>

class TPictureSource {
public:
  TPictureSource(TSession &session, const TInternetContext &internet)
      : session_(session), download_(session, internet) {}

  /// `then` gets the path of the file, empty when there is none or it is no picture. It is called at once for files, and
  /// only for the source that was asked for last.
  void Find(const std::string &source, std::function<void(const std::string &file)> then);

private:
  TSession &session_;
  TPageObjects download_;
  std::string wanted_;
  std::function<void(const std::string &)> then_;
};

/// "http:", "https:", "ftp:" or "file:".
bool IsValidExternalUrl(std::string_view address);
/// A path as people read it for a file, an address for all else; and back.
std::string ShownSource(const std::string &address);
std::string AddressOfSource(const std::string &source);
