// One call into the library: the message of a request, its verdict, and its header with the state lines.
#pragma once
#include "engine/scoring/judging/LsMsg.h"

/// Results below 0 are failures.
namespace LsResult {
inline constexpr int32_t BadRecord = -1, NoData = -2, Error = -3;
} // namespace LsResult

/// The dictionary that a request chooses, for the calling thread. Without keywords it finds nothing.
TLsDico *DicoOf(int32_t choice);

class TRequestRun {
public:
  explicit TRequestRun(TLsInfos &request) : request_(request), message_(DicoOf(request.DicoChoice)) {}

  static bool IsValid(const TLsInfos *request) {
    return request && request->Size >= static_cast<int32_t>(sizeof *request);
  }
  bool IsFile() const { return (request_.Flags & lfFile) != 0; }
  bool HasData() const { return request_.Data && (IsFile() || request_.DataLen > 0); }

  /// Takes the bytes, or those of the file. Throws EFileError.
  void Load(bool headerOnly);
  /// Reads it and tells where its body begins.
  void Parse();
  void ParseHeader();
  TlsMsg &Message() { return message_; }

  void WriteVerdict();
  /// Into the caller's buffer.
  void WriteHeader();
  /// Gives the file the rebuilt header; the body stays byte for byte. Throws EFileError.
  void RewriteFile();

private:
  TLsInfos &request_;
  std::string file_;
  TlsMsg message_;
};

/// Copies as much of the text as fits, with a zero at its end.
void CopyText(std::string_view text, char *buffer, int32_t size);
