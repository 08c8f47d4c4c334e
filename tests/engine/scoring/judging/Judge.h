// Messages that are judged with the built-in keywords.
#pragma once
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/keywords/KeywordData.h"
#include <gmock/gmock.h>

inline TLsDico &BuiltInDico() {
  // Loading happens once, at the first call, and all callers then share this one object. It is
  // handed out as not constant, so whatever a caller changes in it stays for the messages after.
  static TLsDico dico = [] {
    TBlock keywords;
    GetKeywordData(keywords);
    TLsDico loaded;
    loaded.LoadFromBlock(keywords);
    return loaded;
  }();
  return dico;
}

struct TVerdict {
  int32_t State, Score;
  std::string Cause;
};

// The message must be loaded before Filter judges it, and SpamState has the verdict only after
// that. The request is a copy, because Filter takes a pointer to it.
inline TVerdict Judge(std::string_view mail, TLsInfos request = {}, TLsDico &dico = BuiltInDico()) {
  TlsMsg message(&dico);
  message.LoadFromBlock(mail, false);
  message.Filter(&request);
  return {message.SpamState.State, message.SpamState.Score, message.SpamState.Cause};
}

/// Every check runs.
inline TVerdict JudgeAll(std::string_view mail) {
  TLsInfos request{};
  request.Flags = lfNoLimits;
  return Judge(mail, request);
}

/// An ordinary letter. A field in `fields` takes the place of its own.
inline std::string Letter(const std::string &body, const std::string &fields = "",
                          const std::string &type = "text/plain") {
  const std::pair<std::string, std::string> usual[] = {
      {"From", "Anna Miller <anna.miller@example.org>"},
      {"To", "bert.smith@example.com"},
      {"Subject", "Our walk on Sunday"},
      {"Date", "Mon, 04 Sep 2006 10:00:00 +0000"},
      {"Message-ID", "<20060904100000.GA1234@example.org>"},
      {"MIME-Version", "1.0"},
      {"Content-Type", type + "; charset=us-ascii"},
  };
  // The line break in front makes a name count only at the beginning of a line, so "Reply-To:"
  // doesn't displace the usual "To:". Each line in `fields` must end with a line break itself; the
  // one added after them makes the empty line before the body.
  std::string mail;
  for (const auto &[name, value] : usual)
    if (("\r\n" + fields).find("\r\n" + name + ":") == std::string::npos) mail += name + ": " + value + "\r\n";
  return mail + fields + "\r\n" + body + "\r\n";
}

inline std::string Page(const std::string &body) { return "<html><body>" + body + "</body></html>"; }
