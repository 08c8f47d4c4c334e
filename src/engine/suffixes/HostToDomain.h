// The part of a host name that somebody registered: "mail.shop.co.uk" belongs to "shop.co.uk".
#pragma once
#include "engine/blocks/Block.h"
#include <functional>

/// `domain` is the host itself when it is an IP number, and empty when it can't be a domain. `tld` is what
/// the domain was registered under.
void HostToDomain(TBlock host, TBlock &domain, TBlock &tld);

/// The same with other suffixes than those of HashTld: is a text like "co.uk" one?
void HostToDomain(TBlock host, TBlock &domain, TBlock &tld, const std::function<bool(TBlock)> &isSuffix);
