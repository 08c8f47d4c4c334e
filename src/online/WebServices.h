// The service that shows a message in other mail programs, and knows whether mail servers believe in the sender's domain.
// Calls block, so they are made on workers; the stop ends them at once. THttpWebServices is the real one, tests bring
// one of their own.
//
// Each call answers 0, or another number when it failed; only then what it gives means something.
#pragma once
#include "online/HttpClient.h"
#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

/// The two numbers that name a preview.
struct TPreviewId {
  int32_t P1 = -1, P2 = -1;
  /// Empty while one is missing.
  std::string Text() const { return P1 < 0 || P2 < 0 ? "" : std::to_string(P1) + "-" + std::to_string(P2); }
  bool operator==(const TPreviewId &) const = default;
};

struct TCaptureInfo {
  std::string Name; // of the mail program
  int Id = -1;      // not assigned yet
};

struct TCapturePicture {
  std::string Data;       // PNG; empty while it isn't made
  bool IsMissing = false; // the program couldn't show the message
};

/// Below Running it is over. Waiting means so too, but to who asks for the first captures.
struct JobStatus {
  enum : int { Waiting = 3, Running = 4 };
};

struct TDomainResults {
  bool HasSpf = false, LetsServersSend = false, HasDkimKey = false;
  bool IsGood() const { return HasSpf && LetsServersSend && HasDkimKey; }
};

class TWebServices {
public:
  virtual ~TWebServices() = default;
  using TId = const TPreviewId &;
  virtual int SubmitPreview(TId id, const std::string &language, std::vector<TCaptureInfo> &captures,
                            std::stop_token stop) = 0;
  virtual int RequestPicture(TId id, int capture, TCapturePicture &picture, std::stop_token stop) = 0;
  virtual int RequestThumbnail(TId id, int capture, TCapturePicture &picture, std::stop_token stop) = 0;
  virtual int RequestReadyCaptures(TId id, std::vector<int> &captures, std::stop_token stop) = 0;
  /// These two hand back the id that was confirmed.
  virtual int ConfirmPicture(TId id, int &capture, std::stop_token stop) = 0;
  virtual int ConfirmCapture(TId id, int &capture, std::stop_token stop) = 0;
  virtual int EndJob(TId id, int &status, std::stop_token stop) = 0;
  virtual int CloseJob(TId id, int &status, std::stop_token stop) = 0;
  virtual int RequestJobStatus(TId id, int &status, std::stop_token stop) = 0;
  virtual int CheckDomain(int accountNumber, const std::string &domain, TDomainResults &results,
                          std::stop_token stop) = 0;
};

class THttpWebServices : public TWebServices {
public:
  struct TServer {
    std::string PreviewUrl, DnsUrl;
    int TimeOut = 45000; // milliseconds
    TCredentials Proxy = {};
    std::string Secret = {};
  };
  explicit THttpWebServices(TServer server) : server_(std::move(server)) {}

  int SubmitPreview(TId id, const std::string &language, std::vector<TCaptureInfo> &captures,
                    std::stop_token stop) override;
  int RequestPicture(TId id, int capture, TCapturePicture &picture, std::stop_token stop) override;
  int RequestThumbnail(TId id, int capture, TCapturePicture &picture, std::stop_token stop) override;
  int RequestReadyCaptures(TId id, std::vector<int> &captures, std::stop_token stop) override;
  int ConfirmPicture(TId id, int &capture, std::stop_token stop) override;
  int ConfirmCapture(TId id, int &capture, std::stop_token stop) override;
  int EndJob(TId id, int &status, std::stop_token stop) override;
  int CloseJob(TId id, int &status, std::stop_token stop) override;
  int RequestJobStatus(TId id, int &status, std::stop_token stop) override;
  int CheckDomain(int accountNumber, const std::string &domain, TDomainResults &results, std::stop_token stop) override;

private:
  struct TAnswer {
    int status;
    std::string text;
  };
  TAnswer Exchange(const std::string &url, bool isPost, std::stop_token stop) const;
  TAnswer Ask(const char *what, TId id, const std::string &more, bool isPost, std::stop_token stop) const;
  int AskNumber(const char *what, TId id, const std::string &more, bool isPost, int &number,
                std::stop_token stop) const;
  int AskPicture(const char *what, TId id, int capture, TCapturePicture &picture, std::stop_token stop) const;
  const TServer server_;
};
