// Reads every byte of what a reader found, for the sanitizers to see where it lies.
#pragma once
#include "engine/scoring/reading/LinkList.h"

inline void Touch(TBlock block) {
  static volatile char last;
  for (char c : block.View()) last = c;
}
inline void Touch(const TBlockList &list) {
  for (TBlock block : list) Touch(block);
}
inline void Touch(const TBlockUrl &url) {
  for (TBlock part :
       {url.Url, url.Host, url.Path, url.FileName, url.Query, url.Port, url.Tld, url.User, url.Password, url.Domain})
    Touch(part);
}
inline void Touch(const TLinkList &links) {
  for (int32_t i = 0; i < links.Count(); ++i) {
    Touch(links.Get(i)->Url);
    Touch(links.Get(i)->Texts);
    Touch(links.Get(i)->TextBefore);
  }
}
