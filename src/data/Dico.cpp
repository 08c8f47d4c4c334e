/*
 * Turns a dictionary's name into a path and loads that file as a tab-separated table.
 */
#include "data/Dico.h"
#include "shared/Folders.h"
#include "shared/StoredPaths.h"
#include <algorithm>

TDico::TDico(const std::string &name) {
  std::string path = name.starts_with('/') ? name : AssetsFolder() + "Dico/" + name + ".dico";
  std::replace(path.begin(), path.end(), '\\', '/');
  TLoadOptions options;
  options.Separator = '\t';
  // Told rather than recognised, so that the first line isn't taken for a row.
  options.Header = HeaderLine::Present;
  LoadFromFile(FindWhateverCase(path), options);
}
