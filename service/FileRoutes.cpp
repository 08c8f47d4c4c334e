/*
 * Answers requests for add-on files, rules and mailing lists from the data folder. For lists, two
 * requests belong together: ListNames gives out an enciphered token and remembers it, and
 * ListLines wants a key made of that token and the list's password, which Opens checks. The tokens
 * are the only state here; they are shared by the server's threads under the lock and are gone
 * after a restart.
 */
#include "service/FileRoutes.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/MailDates.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Secrets.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>

namespace {

constexpr size_t tokenSize = 16, keptTokens = 1000;
constexpr const char *unknownList = "410"; // the program then forgets the password it has stored

/// Behind the lines of a list: the end, how it went, and a line that shows that nothing is missing.
std::string ListEnd(std::string_view code) { return fmt::format("\n.\n{}\nOK", code); }

} // namespace

void TFileRoutes::AddTo(TWebServer &server) {
  // The handlers keep `this`, so this object must live as long as the server may call them.
  const auto bind = [this](auto method) {
    return [this, method](const httplib::Request &request, httplib::Response &response) {
      (this->*method)(request, response);
    };
  };
  server.Route("GET", R"(/\[ Addons \]/(BouncesDef|ModerationRejectCauses)(3024|\.dat))", bind(&TFileRoutes::Addon));
  server.Route("GET", "/qv/download/", bind(&TFileRoutes::Rules));
  server.Route("GET", "/qv/list", bind(&TFileRoutes::Lists));
}

void TFileRoutes::Addon(const httplib::Request &request, httplib::Response &response) const {
  // The route's pattern lets only two names through, so the request can't choose another path.
  const std::string name = request.matches[1], path = AddEndSlash(settings_.Data) + "Addons/" + name + ".dat";
  // The time is read before the content. If the file is replaced in between, new content goes out
  // with the old time and is fetched once more; the other way round, old content would pass as
  // current from then on.
  const std::string modified = HttpDateTime(FileTime(path) / 1'000'000'000);
  const std::optional<std::string> content = ReadFileIfExists(path);
  if (!content) {
    response.status = 404;
    return;
  }
  response.set_header("Last-Modified", modified);
  // Only the very same time counts as unchanged, so a file that was put back to an older one is
  // sent too.
  if (request.get_header_value("If-Modified-Since") == modified) {
    response.status = 304;
    return;
  }
  response.set_content(*content + (name == "BouncesDef" ? "|COK" : ""), "application/octet-stream");
}

void TFileRoutes::Rules(const httplib::Request &request, httplib::Response &response) const {
  for (const char *name : {"WorkOptions.ini", "QualifyRecipientsRules.dat"}) {
    // The file is named by the bare query, without a parameter name, so the end of the whole
    // target is compared.
    if (!request.target.ends_with(std::string("?qv/addons/") + name)) continue;
    if (const auto content = ReadFileIfExists(AddEndSlash(settings_.Data) + "Addons/" + name))
      return response.set_content(*content, "application/octet-stream");
  }
  response.status = 404;
}

void TFileRoutes::Lists(const httplib::Request &request, httplib::Response &response) {
  const std::string command = request.get_param_value("ac");
  if (command == "list_enum") return response.set_content(ListNames(), "text/plain; charset=utf-8");
  if (command == "list_display")
    return response.set_content(ListLines(request.get_param_value("idlist"), request.get_param_value("key")),
                                "text/plain; charset=utf-8");
  response.status = 400;
}

/// "0", a line "id TAB name TAB number of recipients" for each list, ".", "0", the enciphered token.
std::string TFileRoutes::ListNames() {
  std::string answer = "0\r\n";
  const std::string folder = AddEndSlash(settings_.Data) + "Lists/";
  if (DirectoryExists(folder))
    for (const std::string &file : GetFiles(folder, "*.txt")) {
      const std::string name = ExtractFilenameNoExt(file);
      answer += fmt::format("{0}\t{0}\t{1}\r\n", name, ParseTokens(ReadFile(file), "\r\n").size());
    }
  const std::string token = NewSecretName().substr(0, tokenSize);
  const std::lock_guard lock(mutex_);
  tokens_.push_back(token);
  // The oldest token goes when there are more than 1000; a program that still holds it must ask
  // for the names again.
  if (tokens_.size() > keptTokens) tokens_.pop_front();
  return answer + ".\r\n0\r\n" + BlowfishString(token, Secrets().MailingLists, false);
}

std::string TFileRoutes::ListLines(const std::string &name, const std::string &key) {
  const std::string folder = AddEndSlash(settings_.Data) + "Lists/";
  // A slash would lead out of the folder or into another one, and a zero byte would end the path
  // before ".txt".
  const bool isName = !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos;
  const auto list = isName ? ReadFileIfExists(folder + name + ".txt") : std::nullopt;
  const auto password = list ? ReadFileIfExists(folder + name + ".password") : std::nullopt;
  // An unknown list, a missing password file and a wrong key get the same answer. The 410 stands
  // in the text; the HTTP status isn't touched.
  if (!password || !Opens(key, Trim(*password))) return "Unknown list or wrong password" + ListEnd(unknownList);
  const TMailingListCipher cipher(Trim(*password));
  std::string lines;
  // Line breaks go only between the lines, as ListEnd begins with one: two lines give "a", "b",
  // ".", "0", "OK", with a and b enciphered.
  for (const std::string &line : ParseTokens(*list, "\r\n"))
    (lines += lines.empty() ? "" : "\n") += cipher.Encipher(line);
  return lines + ListEnd("0");
}

/// The second half of a token, the password and the first half between TABs.
bool TFileRoutes::Opens(const std::string &key, const std::string &password) {
  if (password.empty()) return false;
  const std::vector<std::string> parts = StringToList(BlowfishString(key, Secrets().MailingLists, true), '\t');
  // For the token "abcdefgh12345678" the key holds "12345678", the password and "abcdefgh", so the
  // third part goes before the first when the token is put together again. A password with a TAB
  // in it would give more than three parts and never open its list.
  if (parts.size() != 3 || !IsSecret(parts[1], password)) return false;
  const std::lock_guard lock(mutex_);
  return std::ranges::find(tokens_, parts[2] + parts[0]) != tokens_.end();
}
