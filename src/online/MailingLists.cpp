#include "online/MailingLists.h"
#include "base/Errors.h"
#include "online/NetworkJobs.h"
#include "shared/Ciphers.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Secrets.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace {

constexpr size_t greetingColumn = 3, birthDateColumn = 4;
constexpr size_t halfToken = 8;

std::string AsHtml(const std::string &text) { return Replace(Replace(StringToHtml(text), "\r\n", "\n"), "\n", "<br>"); }

std::optional<int> NumberOf(std::string_view text) {
  text = TrimView(text);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

std::string LocalDate(const std::string &text, std::string_view language) {
  const std::vector<std::string> parts = StringToList(text, '-');
  if (parts.size() != 3) return "";
  const auto year = NumberOf(parts[0]), month = NumberOf(parts[1]), day = NumberOf(parts[2]);
  if (!year || !month || !day) return "";
  return ShortDate(TDateTime(*year, *month, *day), language);
}

std::string RequestPath(const TMailingListJob &request) {
  const std::string account = UrlStr(request.AccountId);
  if (request.ListId.empty()) return "qv/list?ac=list_enum&id=" + account;
  return fmt::format("qv/list?ac=list_display&id={}&idlist={}&key={}", account, UrlStr(request.ListId),
                     UrlStr(request.Key));
}

void ReadNames(const std::string &answer, TMailingListResult &result) {
  std::vector<std::string> lines = StringToList(Replace(answer, "\r\n", "\n"), '\n');
  if (lines.back().empty()) lines.pop_back();
  const bool isWhole = lines.size() >= 4 && lines[lines.size() - 3] == ".";
  const int code =
      lines.empty() ? TMailingListResult::NotRead : NumberOf(lines[0]).value_or(TMailingListResult::NotRead);
  if (!isWhole || code != 0) {
    result.Code = code != 0 ? code : TMailingListResult::NotRead;
    if (!isWhole) result.ErrorText = Loc("qsMailingListsAnswerNotComplete");
    return;
  }
  const auto end = std::find(lines.begin() + 1, lines.end(), ".");
  for (auto line = lines.begin() + 1; line != end; ++line) result.ListText += *line + "\r\n";
  result.ListText += lines.back() + "\r\n";
  result.Count = static_cast<int>(end - lines.begin()) - 1;
  result.Code = 0;
}

void ReadRows(const TJob &job, const TMailingListJob &request, std::string_view rows, TMailingListResult &result) {
  const TMailingListCipher cipher(request.PassPhrase);
  while (!rows.empty()) {
    const std::string_view row = rows.substr(0, rows.find('\n'));
    rows.remove_prefix(std::min(row.size() + 1, rows.size()));
    if (row.empty()) continue;
    if (job.Stop().stop_requested()) throw EAbort();
    result.ListText += LocalMailingListRow(cipher.Decipher(row), request.Lng) + "\r\n";
    ++result.Count;
  }
  result.Code = 0;
}

void AskLists(TJob &job, const TMailingListJob &request, TMailingListResult &result) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(request.ServiceUrl));
  params.Path = "/" + RequestPath(request);
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  ConnectToJob(params, job);
  job.StepNumber = 7004;
  const int status = RequestHttp(params);
  job.StepNumber = 7005;
  CheckFiltered(params, job);
  if (status != 200) {
    result.ErrorText = AsHtml(fmt::format("Status : {} {}{}", status, params.ErrorText, params.Content));
  } else if (request.ListId.empty()) {
    ReadNames(params.Content, result);
  } else if (const int code = CutMailingListEnd(params.Content); code != 0) {
    result.Code = code;
    result.ErrorText = AsHtml(params.Content);
    if (result.ErrorText.empty()) result.ErrorText = Loc("qsMailingListsAnswerNotComplete");
  } else {
    job.StepNumber = 7620;
    ReadRows(job, request, params.Content, result);
  }
}

} // namespace

TJobHandle MailingListJob(TJobs &jobs, TMailingListJob request, TJobCallbacks<TMailingListResult> callbacks) {
  return jobs.Start<TMailingListResult>(
      [request = std::move(request)](TJob &job, TMailingListResult &result) { AskLists(job, request, result); },
      std::move(callbacks));
}

std::string MailingListKey(std::string_view token, std::string_view password) {
  const std::string &secret = Secrets().MailingLists;
  const std::string plain = BlowfishString(token, secret, true);
  const size_t half = std::min(halfToken, plain.size());
  return BlowfishString(fmt::format("{}\t{}\t{}", plain.substr(half, halfToken), password, plain.substr(0, half)),
                        secret, false);
}

int CutMailingListEnd(std::string &answer) {
  constexpr size_t longestEnd = 1000;
  constexpr std::string_view endOfRows = "\n.\n";
  const size_t start = answer.size() - std::min(answer.size(), longestEnd);
  const std::string_view tail = std::string_view(answer).substr(start);

  const size_t end = tail.rfind(endOfRows), code = end + endOfRows.size();
  const size_t closing = end == tail.npos ? end : tail.find('\n', code);
  const bool isWhole =
      closing != tail.npos && tail.size() - closing > 2 && tail.find('\n', closing + 1) >= tail.size() - 1;
  const std::optional<int> read = isWhole ? NumberOf(tail.substr(code, closing - code)) : std::nullopt;
  answer.resize(read ? start + end + 1 : 0);
  return read.value_or(TMailingListResult::NotWhole);
}

std::string LocalMailingListRow(const std::string &row, std::string_view language) {
  // A line break would make two recipients of one.
  std::vector<std::string> fields = StringToList(Replace(Replace(DecodeMixed(row), "\r", " "), "\n", " "), '\t');
  if (fields.size() > greetingColumn) {
    std::string &greeting = fields[greetingColumn];
    if (greeting == "0") greeting = Loc("QsCRMCivilityMr");
    else if (greeting == "1") greeting = Loc("QsCRMCivilityMme");
    else if (greeting == "2") greeting = Loc("QsCRMCivilityMlle");
  }
  if (fields.size() > birthDateColumn) fields[birthDateColumn] = LocalDate(fields[birthDateColumn], language);
  return fmt::format("{}", fmt::join(fields, "\t"));
}
