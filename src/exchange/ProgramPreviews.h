// Opens the message as one recipient gets it in the other programs of this machine. Each kind has one file in the
// application-data folder, which the next preview replaces.
#pragma once
#include "data/Row.h"

class TSession;

class TProgramPreviews {
public:
  explicit TProgramPreviews(TSession &session) : session_(session) {}

  // `html` false: the text version. Each throws what building the message throws, and EFileError.

  /// As a single file where a browser is there that opens it, else as a page with its pictures beside it.
  void InBrowser(const TRow &row, bool html) const;
  void InMailProgram(const TRow &row, bool html) const;
  /// What the mail consists of, as text.
  void Source(const TRow &row, bool html) const;

private:
  TSession &session_;
};
