/*
 * Keeps the named connections in memory and in the options file, and picks the login that fits a
 * list. The constructor reads the lines, the other methods work on items_, and Save writes them
 * back. Put and Delete change the memory alone, so a caller who wants the change to last calls
 * Save afterwards; KeepLogin does both itself. LogIn leaves items_ as it is.
 */
#include "exchange/sql/SqlConnections.h"
#include "online/Unencrypted.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr std::string_view Between = "¤";
constexpr const char *Section = "SQLInfos";

// What follows the last sign is a field too, even when empty: "a¤¤" gives "a", "" and "".
std::vector<std::string> FieldsOf(std::string_view line) {
  std::vector<std::string> fields;
  for (size_t at; (at = line.find(Between)) != std::string_view::npos; line.remove_prefix(at + Between.size()))
    fields.emplace_back(line.substr(0, at));
  fields.emplace_back(line);
  return fields;
}

} // namespace

TSqlConnections::TSqlConnections(const std::string &applicationData) : applicationData_(applicationData) {
  const TIni options = TOptionsFile(applicationData).Read();
  LastUsed = options.ReadString("SQLLastUsed", "LastConnection");
  for (const auto &[number, line] : options.Values(Section)) {
    std::vector<std::string> f = FieldsOf(DecodeMixed(line));
    // A line skipped here is gone after the next Save, which writes the section anew from items_.
    if (f.size() < 7 || f[0].empty()) continue;
    items_.push_back({.Name = f[0],
                      .Driver = f[1],
                      .Server = f[2],
                      .Database = f[3],
                      .User = f[5],
                      .Password = DecodeBlowfish(f[6]),
                      .WindowsLogin = f[4] == "1"});
  }
}

void TSqlConnections::Save() const {
  TOptionsFile(applicationData_).Change([this](TIni &options) {
    options.WriteString("SQLLastUsed", "LastConnection", LastUsed);
    // The numbers start at 0 again: after a Delete the line with the highest old number would
    // otherwise stay.
    options.EraseSection(Section);
    int number = 0;
    for (const TSqlSettings &s : items_) {
      std::string line;
      for (const std::string &field : {s.Name, s.Driver, s.Server, s.Database, std::string(s.WindowsLogin ? "1" : "0"),
                                       s.User, EncodeBlowfish(s.Password)})
        line += (line.empty() ? "" : std::string(Between)) + Replace(field, Between, "");
      options.WriteString(Section, std::to_string(number++), line);
    }
  });
}

// The result points into items_, so it holds only until the next Put or Delete.
const TSqlSettings *TSqlConnections::Find(std::string_view name) const {
  const auto found = std::find_if(items_.begin(), items_.end(),
                                  [&](const TSqlSettings &item) { return LowerText(item.Name) == LowerText(name); });
  return found == items_.end() ? nullptr : &*found;
}

std::optional<TSqlSettings> TSqlConnections::For(const TAutoUpdateListInfos &infos) const {
  const TDatabasePlace &place = infos.Place;
  const TSqlSettings *const named = Find(infos.Connection), *best = named;
  int most = 0;
  for (const TSqlSettings &item : items_) {
    const TDatabasePlace other = item.Place();
    if (!place.IsKnown() || !EqualNoCase(place.Server, other.Server)) continue;
    // The user counts 4, the database 2, the name 1: the same user with another database (4) beats
    // another user with the same database and name (3). Among equals the first stays.
    const int likeness = (place.User == other.User) * 4 + place.IsSameDatabase(other) * 2 + (&item == named);
    if (likeness > most && likeness > 1) best = &item, most = likeness;
  }
  if (!best) return std::nullopt;
  TSqlSettings settings = *best;
  // 4 or more means the same user, whose login is then pointed at the database of the list. Only
  // the copy changes.
  if (most >= 4 && settings.Kind() != SqlKind::Oracle) settings.Database = place.Database;
  return settings;
}

void TSqlConnections::Put(const TSqlSettings &settings) {
  if (const TSqlSettings *old = Find(settings.Name)) items_[static_cast<size_t>(old - items_.data())] = settings;
  else items_.push_back(settings);
}

void TSqlConnections::Delete(std::string_view name) {
  if (const TSqlSettings *old = Find(name)) items_.erase(items_.begin() + (old - items_.data()));
}

bool TSqlConnections::MayBeUnencrypted(const std::string &server) const {
  return ::MayBeUnencrypted(applicationData_, server);
}

// `talk` may run twice, so it must be able to start afresh. Errors other than EUnencrypted, and
// all those of the second run, go to the caller.
void TSqlConnections::LogIn(TSqlSettings &settings, TAsk &ask, const std::function<void()> &talk) const {
  settings.MayBeUnencrypted = MayBeUnencrypted(settings.Server);
  try {
    return talk();
  } catch (const EUnencrypted &) {
    if (!AskAct(ask, UnencryptedQuestion(settings.Server))) throw;
  }
  AllowUnencrypted(applicationData_, settings.Server);
  settings.MayBeUnencrypted = true;
  talk();
}

void TSqlConnections::KeepLogin(const TSqlSettings &settings) {
  const TSqlSettings *const known = Find(settings.Name);
  TSqlSettings kept = known ? *known : settings; // the same login may lead to other databases
  kept.User = settings.User;
  kept.Password = settings.Password;
  Put(kept);
  Save();
}

// Blanks around a name don't make it another: " Sales" is taken once there is "sales".
bool TSqlConnections::IsFreeName(std::string_view name) const {
  return !TrimView(name).empty() && name.find(Between) == std::string_view::npos && !Find(TrimView(name));
}
