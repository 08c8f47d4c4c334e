// One "Received" field, the trace that a mail server leaves: where the message came from, by whom, for whom,
// and when. Its signature shows the shape of the line without names and numbers, so that rules recognise the
// programs that write such lines, and those that forge them:
//   from a.b.example [192.0.2.1] by mx.b.example with ESMTP id x1 for <me@b.example>; Mon, 1 Jan 2007 10:00:00 +0100
//   from host [IP] by host with esmtp id for <@>;DATE
#pragma once
#include "engine/blocks/Block.h"

class TBlockReceived {
public:
  std::string Adn; // the signature, once BuildAdn has run
  TBlock Value;
  TBlock From, By, Via, With, Id, For, Date;
  TBlock FromIp;
  bool LeadingText = false; // something else than a comment stands before the first keyword

  explicit TBlockReceived(TBlock value) { Parse(value); }

  void Clear() { *this = TBlockReceived(); }
  void Parse(TBlock value);
  void BuildAdn();
  /// A remark that a server added, not a hop.
  bool isSmtpComment() const;
  /// Cuts the next word, sign, quoted string or comment.
  static TBlock NextAtom(TBlock &text);

private:
  TBlockReceived() = default;
  void SetBlockValue(int keyword, TBlock value);
  void ParseFromIp();
};

/// `whole`: the text is a single word.
std::string GetReceivedAdn(TBlock text, bool whole);
