/*
 * Cuts a URL into host, ending and rest, and turns them into a short shape string in which the
 * ending stays readable.
 */
#include "engine/scoring/message/UrlShape.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/TextShape.h"

TBlock WithoutEnding(TBlock domain) {
  BlockBeforeLastChar(domain, '.', false, domain);
  return domain;
}

TBlock AfterHost(const TBlockUrl &url) {
  TBlock rest = url.Url;
  ParseBlockUrlProtocol(rest);
  // Without "/" or "?" the search gives npos, so the minimum leaves an empty rest.
  const size_t end = std::min(rest.View().find_first_of("/?"), rest.View().size());
  OffsetBlock(rest, static_cast<int32_t>(end));
  return rest;
}

void ExtractUrlTld(TBlock url, const TLsDico *dico, TBlock &ending) {
  constexpr int mostTries = 2;
  ending = TBlock();
  const TUrlProtocol protocol = ParseBlockUrlProtocol(url);
  if (protocol == upFile || !dico) return;
  if (protocol == upMailto || protocol == upCid) BlockAfterChar(url, '@', false, url);
  TBlock host, label;
  BlockBeforeChar(url, host, '?');
  BlockBeforeChar(host, url, '/');
  host = url;
  if (IsEmptyBlock(host) || IsBlockIpNumber(host)) return;
  while (BlockCharCount(host, '.') > 1) BlockBeforeChar(host, label, '.');
  for (int i = 0; i < mostTries && IsNotEmptyBlock(host); ++i) {
    if (dico->HashFind("TLD", host)) {
      ending = host;
      return;
    }
    BlockBeforeChar(host, label, '.');
  }
}

void GetAdnFromUrl(const TBlockUrl &url, const TLsDico *dico, std::string &adn) {
  adn.clear();
  if (url.Protocol > upHttps) return;
  const TBlock rest = AfterHost(url);
  TBlock host = url.Url, ending;
  ParseBlockUrlProtocol(host);
  // The rest is the tail of the same text, so shortening by its length leaves the host; the ending
  // is cut off likewise.
  host.Len -= rest.Len;
  ExtractUrlTld(host, dico, ending);
  host.Len -= ending.Len;
  std::string shape;
  AdnFromBlock(host, "www", soRepeat | soIps, nullptr, nullptr, adn);
  adn += ending.View();
  AdnFromBlock(rest, "", soRepeat, nullptr, nullptr, shape);
  adn += shape;
}
