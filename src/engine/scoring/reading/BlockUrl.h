// A web address taken apart as mail programs read it, complete or not. Everything is a view of the address;
// what is missing stays empty, and nothing is refused.
//
// What is a domain's own part is told by the section "Tld" of the keyword dictionary; without it, by the
// table of engine/suffixes.
#pragma once
#include "engine/scoring/words/LsDico.h"

enum TUrlProtocol : uint8_t {
  upNone,
  upHttp,
  upHttps,
  upFtp,
  upNews,
  upMailto,
  upFile,
  upCid,
  upJavascript,
};

struct TBlockUrl {
  TBlock Url;
  TUrlProtocol Protocol = upNone;
  TBlock Host, Path, FileName, Query, Port, Tld, User, Password, Domain;
  bool HasDotDot = false; // the host holds ".."

  bool IsWeb() const { return Protocol == upHttp || Protocol == upHttps; }
};

/// Cuts "name:" and the slashes behind it off an address whose protocol is known.
TUrlProtocol ParseBlockUrlProtocol(TBlock &url);
/// Begins with a known protocol or "www."?
bool isBlockUrl(TBlock text);
inline void ClearBlockUrl(TBlockUrl &url) { url = TBlockUrl(); }
void BlockUrlParse(TBlock url, const TLsDico *dico, TBlockUrl &result);
void HostToDomain(TBlock host, TBlock &domain, TBlock &tld, const TLsDico *dico);

/// The last two labels of an http address, three under ".com." and ".co.".
bool BlockHttpDomain(TBlock url, TBlock &domain);
/// The first label of a host that has more than its domain.
void BlockUrlParentHost(const TBlockUrl &url, TBlock &label);

/// An address without what may be left out: "blocked::", protocol, "www.", punctuation at the end.
struct TBareUrl {
  explicit TBareUrl(TBlock url);
  TUrlProtocol Protocol;
  TBlock Text;
};
/// Does the first one lead where the second one does, or below it? Missing protocols agree with all.
bool BlockSameUrl(TBlock a, TBlock b);
