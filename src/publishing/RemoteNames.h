// Names of files on a web site.
#pragma once
#include <set>
#include <string>
#include <string_view>

/// Pictures, style sheets, sounds and fonts: a stranger's page or a drawing with a program would run for the site's visitors.
bool MayLieOnSite(std::string_view name, std::string_view content);
/// The name under which an object may lie there. Objects come from strangers' pages too: what they call "a.php" must not
/// become a program of that site.
std::string SafeRemoteName(std::string_view name, std::string_view content);

/// As an address says it. Pictures for dense screens stay "logo@2x.png".
std::string EncodeRemoteName(std::string_view name);

/// Gives each file a name of its own. Letter case doesn't count, since it doesn't on some servers.
class TRemoteNames {
public:
  /// "a.png", "a_1.png" ...
  std::string Take(const std::string &name);

private:
  std::set<std::string> names_; // in lower case
};
