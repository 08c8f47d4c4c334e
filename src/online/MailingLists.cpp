#include "online/MailingLists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/NetworkJobs.h"
#include "shared/Ciphers.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Secrets.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>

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
  const bool dayFirst = language == "fr" || language == "de" || language == "es";
  return FormatDateTime(dayFirst ? "dd/mm/yyyy" : "m/dd/yyyy", TDateTime(*year, *month, *day));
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

/// The file takes its place only when all rows are in it.
void WriteRows(TJob &job, const TMailingListJob &request, const std::string &downloaded, TMailingListResult &result) {
  const TMailingListCipher cipher(request.PassPhrase);
  std::ifstream rows(downloaded, std::ios::binary);
  TSafeFile output(request.OutputFile);
  int count = 0;
  for (std::string row; std::getline(rows, row);) {
    if (row.empty()) continue;
    if (job.Stop().stop_requested()) throw EAbort();
    output.Write(LocalMailingListRow(cipher.Decipher(row), request.Lng) + "\r\n");
    ++count;
  }
  if (rows.bad()) throw EFileError(downloaded, EIO);
  output.Commit();
  result.Count = count;
  result.Code = 0;
}

void AskLists(TJob &job, const TMailingListJob &request, const std::string &downloaded, TMailingListResult &result) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(request.ServiceUrl));
  params.Path = "/" + RequestPath(request);
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  params.FileName = downloaded;
  if (!downloaded.empty())
    params.OnSaveFilter = [](const std::string &file, int &code) { code = CutMailingListEnd(file); };
  ConnectToJob(params, job);
  job.StepNumber = 7004;
  const int status = RequestHttp(params);
  job.StepNumber = 7005;
  CheckFiltered(params, job);
  if (status != 200) {
    result.ErrorText = AsHtml(fmt::format("Status : {} {}{}", status, params.ErrorText, params.Content));
  } else if (downloaded.empty()) {
    ReadNames(params.Content, result);
  } else if (params.SaveFilterResult != 0) {
    result.Code = params.SaveFilterResult;
    result.ErrorText = AsHtml(params.Content);
    if (result.ErrorText.empty()) result.ErrorText = Loc("qsMailingListsAnswerNotComplete");
  } else {
    job.StepNumber = 7620;
    WriteRows(job, request, downloaded, result);
  }
}

} // namespace

TJobHandle MailingListJob(TJobs &jobs, TMailingListJob request, TJobCallbacks<TMailingListResult> callbacks) {
  return jobs.Start<TMailingListResult>(
      [request = std::move(request)](TJob &job, TMailingListResult &result) {
        const std::string downloaded = request.ListId.empty() ? "" : NewFileBeside(FolderOf(request.OutputFile));
        const std::shared_ptr<void> leftover(nullptr, [&](void *) {
          std::error_code ignored;
          if (!downloaded.empty()) std::filesystem::remove(downloaded, ignored);
        });
        AskLists(job, request, downloaded, result);
      },
      std::move(callbacks));
}

std::string MailingListKey(std::string_view token, std::string_view password) {
  const std::string &secret = Secrets().MailingLists;
  const std::string plain = BlowfishString(token, secret, true);
  const size_t half = std::min(halfToken, plain.size());
  return BlowfishString(fmt::format("{}\t{}\t{}", plain.substr(half, halfToken), password, plain.substr(0, half)),
                        secret, false);
}

int CutMailingListEnd(const std::string &file) {
  constexpr int64_t longestEnd = 1000;
  constexpr std::string_view endOfRows = "\n.\n";
  const int64_t size = FileSize(file), start = std::max<int64_t>(size - longestEnd, 0);
  std::string tail(static_cast<size_t>(size - start), '\0');
  std::ifstream(file, std::ios::binary).seekg(start).read(tail.data(), static_cast<std::streamsize>(tail.size()));

  const size_t end = tail.rfind(endOfRows), code = end + endOfRows.size();
  const size_t closing = end == tail.npos ? end : tail.find('\n', code);
  const bool isWhole =
      closing != tail.npos && tail.size() - closing > 2 && tail.find('\n', closing + 1) >= tail.size() - 1;
  const std::optional<int> read = isWhole ? NumberOf(tail.substr(code, closing - code)) : std::nullopt;
  std::filesystem::resize_file(file, read ? static_cast<uintmax_t>(start) + end + 1 : 0);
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
