// A page with the files that it shows, ready to be written somewhere.
#pragma once
#include <string>
#include <string_view>
#include <vector>

struct TPageFiles {
  struct TPicture {         // or another object
    std::string Name, File; // in the folder of the page, and where its bytes are now
  };
  std::string Html; // the bytes of the page
  std::vector<TPicture> Pictures;

  /// The folder holds these files alone afterwards; without any there is none. The former ones go only when the new ones
  /// are there. Throws EFileError.
  void Save(const std::string &page, const std::string &folder) const;
};

/// How the page names the folder of its files: "Files%20of%20news/".
std::string FolderInPage(const std::string &folder);

/// The page with `tags` at the start of its head, also when it has no tag for that.
std::string WithHead(std::string_view html, std::string_view tags);
