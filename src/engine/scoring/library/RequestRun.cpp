/*
 * Carries one library call from the request record to its results: Load takes the bytes or the
 * file, Parse or ParseHeader finds where the body begins, and the writing methods put the outcome
 * into the record, the caller's buffer or the file. The order matters, since RewriteFile cuts at
 * the HeaderLen that parsing stored.
 */
#include "engine/scoring/library/RequestRun.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "engine/scoring/keywords/KeywordData.h"
#include "engine/scoring/words/KeywordDictionaries.h"
#include <algorithm>
#include <cerrno>
#include <cstring>

TLsDico *DicoOf(int32_t choice) {
  static const TKeywordDictionaries known = [] {
    TBlock data;
    GetKeywordData(data);
    return LoadKeywordDictionaries(data);
  }();
  // Both dictionaries are built on a thread's first call, from keywords that are loaded once for
  // the process. The pointer is valid only as long as that thread runs.
  thread_local TLsDico embedded(known.Embedded), file(known.File);
  return choice == 0 ? &embedded : &file;
}

void CopyText(std::string_view text, char *buffer, int32_t size) {
  if (!buffer || size < 1) return;
  // One byte is left for the zero: a size of 8 takes 7 characters of a longer text.
  const size_t length = std::min(text.size(), static_cast<size_t>(size) - 1);
  std::memcpy(buffer, text.data(), length);
  buffer[length] = '\0';
}

void TRequestRun::Load(bool headerOnly) {
  if (IsFile()) file_ = ReadFile(request_.Data);
  message_.HeaderOnly = headerOnly;
  message_.LoadFromBlock(IsFile() ? TBlock(file_) : TBlock(request_.Data, request_.DataLen), false);
  message_.SetInfoTexts(request_.InfoText1, request_.InfoText2);
}

void TRequestRun::Parse() {
  message_.Parse();
  request_.HeaderLen = message_.GetHeaderLength();
}

void TRequestRun::ParseHeader() {
  message_.ParseHeader();
  request_.HeaderLen = message_.GetHeaderLength();
}

void TRequestRun::WriteVerdict() {
  request_.State = message_.SpamState.State;
  request_.Score = message_.SpamState.Score;
  CopyText(message_.SpamState.Cause, request_.CauseBuf, request_.CauseSize);
}

void TRequestRun::WriteHeader() {
  request_.OutLen = message_.BuildStateHeader(request_.OutBuf, request_.OutSize, request_.SubjectTag,
                                              (request_.Flags & lfCauseLine) != 0);
}

void TRequestRun::RewriteFile() {
  const size_t body = static_cast<size_t>(request_.HeaderLen);
  // A header that goes on behind what was read would lose its rest.
  if (message_.Truncated && request_.HeaderLen >= TParsedMsg::MaxMsgSize) throw EFileError(request_.Data, EFBIG);
  const std::string header = message_.StateHeader(request_.SubjectTag, (request_.Flags & lfCauseLine) != 0);
  // The body comes from file_ because the message keeps at most MaxMsgSize bytes. A header that
  // reaches the end of the file leaves no body to add.
  WriteFile(request_.Data, header + (body < file_.size() ? file_.substr(body) : std::string()));
  request_.OutLen = static_cast<int32_t>(header.size());
}
