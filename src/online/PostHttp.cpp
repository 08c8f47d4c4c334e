#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/HttpExchange.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <fmt/format.h>
#include <fstream>

namespace {

/// A server that works on what it got has a minute for each MiB and two more.
TTransfer::TSilence PostSilence(int timeout, int64_t size) {
  const int64_t mebibytes = std::max<int64_t>(size >> 20, 1);
  return {std::chrono::milliseconds(2 * timeout), std::chrono::minutes(mebibytes + 2)};
}

std::string PostPath(const std::string &path, bool addTime) {
  if (!addTime) return path;
  return path + (path.find('?') == std::string::npos ? "?" : "&") + GetVarParam();
}

void SetUpPost(TTransfer &transfer, const std::string &referrer) {
  if (!referrer.empty()) transfer.Set(CURLOPT_REFERER, referrer);
  transfer.AddHeaders("Pragma: no-cache\r\nCache-Control: no-cache");
}

int64_t SizeOfStream(std::istream &stream) {
  stream.clear();
  stream.seekg(0, std::ios::end);
  const int64_t size = stream.tellg();
  stream.seekg(0);
  return size;
}

int SetNothingToSend(THttpParams &params) {
  params.ErrorNumber = CURLE_READ_ERROR;
  params.ErrorText = NetErrorText(CURLE_READ_ERROR);
  return HttpResult::NotSent;
}

/// The local file as a part of a form, read while it is sent.
class TFormFile {
public:
  TFormFile(const std::string &path, bool scramble) : file_(path, std::ios::binary), size_(FileSize(path)) {
    if (!file_) throw EFileError(path, errno);
    if (!scramble) return;
    head_.resize(std::min<size_t>(ScrambledBytes, static_cast<size_t>(size_)));
    file_.read(head_.data(), static_cast<std::streamsize>(head_.size()));
    ScrambleHead(head_.data(), head_.size());
  }

  void AttachTo(curl_mimepart *part) {
    curl_mime_data_cb(part, size_, &TFormFile::Read, &TFormFile::Seek, nullptr, this);
  }
  int64_t Size() const { return size_; }

private:
  static size_t Read(char *bytes, size_t size, size_t count, void *self) {
    auto &form = *static_cast<TFormFile *>(self);
    size_t taken = 0;
    if (form.at_ < form.head_.size()) {
      taken = form.head_.copy(bytes, size * count, form.at_);
    } else {
      form.file_.read(bytes, static_cast<std::streamsize>(size * count));
      taken = static_cast<size_t>(form.file_.gcount());
      if (form.file_.bad()) return CURL_READFUNC_ABORT;
    }
    form.at_ += taken;
    return taken;
  }
  static int Seek(void *self, curl_off_t offset, int) {
    auto &form = *static_cast<TFormFile *>(self);
    form.at_ = static_cast<size_t>(offset);
    form.file_.clear();
    form.file_.seekg(std::max<int64_t>(offset, static_cast<int64_t>(form.head_.size())));
    return form.file_ ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
  }
  std::ifstream file_;
  int64_t size_;
  std::string head_; // scrambled
  size_t at_ = 0;
};

void AddField(curl_mime *form, const std::string &line) {
  const size_t equals = line.find('=');
  const std::string value = line.substr(equals == std::string::npos ? 0 : equals + 1);
  curl_mimepart *part = curl_mime_addpart(form);
  curl_mime_name(part, line.substr(0, equals).c_str());
  curl_mime_data(part, value.data(), value.size());
}

int PostForm(TMultipartPostHttpParams &params, int &step) {
  THttpExchange exchange(params, PostPath(params.Path, params.AddTimeParam));
  SetUpPost(exchange.Transfer, params.Referrer);
  const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(curl_mime_init(exchange.Transfer.Handle()),
                                                                   curl_mime_free);
  std::unique_ptr<TFormFile> file;
  int64_t size = 0;
  step = 3020;
  if (!params.UploadName.empty() && FileExists(params.LocalFile)) {
    file = std::make_unique<TFormFile>(params.LocalFile, params.ScrambleFile);
    curl_mimepart *part = curl_mime_addpart(form.get());
    curl_mime_name(part, "File");
    curl_mime_filename(part, params.UploadName.c_str());
    curl_mime_type(part, "application/octet-stream");
    file->AttachTo(part);
    size = file->Size();
  }
  step = 3030;
  for (const std::string &line : ParseTokens(params.FormFields, "\r\n")) AddField(form.get(), line);
  exchange.SetForm(form.get());
  step = 3080;
  const int result = exchange.Run(PostSilence(params.Timeout, size));
  step = 3170;
  if (!params.Filtered) params.Content = exchange.Body.TakeHeld();
  return result;
}

} // namespace

int PostHttp(TPostHttpParams &params, int &step) {
  step = 4002;
  if (!params.Body) return SetNothingToSend(params);
  const int64_t size = SizeOfStream(*params.Body);
  const int result = TryAgain(3, params.Stop, [&]() -> THttpAttempt {
    step = 4010;
    THttpExchange exchange(params, PostPath(params.Path, params.AddTimeParam));
    SetUpPost(exchange.Transfer, params.Referrer);
    exchange.SetBody(*params.Body, size);
    step = 4020;
    const int status = exchange.Run(PostSilence(params.Timeout, size));
    step = 4033;
    if (!params.Filtered) params.Content = exchange.Body.TakeHeld();
    const bool isMute = params.ErrorNumber == CURLE_OPERATION_TIMEDOUT;
    return {status, !isMute && !exchange.RequestLeft() && !params.Stop.stop_requested()};
  });
  step = 4200;
  return result;
}

int MultiPartPostHttp(TMultipartPostHttpParams &params, int &step) {
  struct TDeleteAfter {
    const TMultipartPostHttpParams &params;
    ~TDeleteAfter() {
      if (params.DeleteAfter) std::remove(params.LocalFile.c_str());
    }
  } const deleteAfter{params};
  step = 3010;
  const int result = PostForm(params, step);
  step = 3200;
  return result;
}

void ScrambleHead(char *bytes, size_t size) {
  if (size <= ScrambleKeyPosition) return;
  const char key = bytes[ScrambleKeyPosition];
  for (size_t i = 0; i < std::min(size, ScrambledBytes); ++i)
    if (i != ScrambleKeyPosition) bytes[i] = static_cast<char>(bytes[i] ^ key);
}

std::string GetVarParam() {
  const TDateTime::TFields now = TDateTime::Now().Fields();
  return fmt::format("pvar={:04}{:02}{:02}{:02}{:02}{:02}{:03}", now.year, now.month, now.day, now.hour, now.minute,
                     now.second, now.millisecond);
}

void THttpParams::SetAddress(const TUrlParts &parts) {
  Host = parts.Host;
  Port = parts.Port;
  Path = parts.Path;
  Secure = parts.Secure;
}
