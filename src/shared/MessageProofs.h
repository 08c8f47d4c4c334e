// How a returned mail shows that it is about a message from here, and to whom that went: anybody can write that a mailbox is
// gone, or that its owner has complained. Mail servers quote the Message-ID, and before its "@" stands a proof that nobody
// else can make.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// `id` as GetFullMessageID gives it. `recipient` is his key. A message that several people share proves nothing about one of them:
/// without a recipient, or without the company's key, it stays as it is.
std::string WithProof(std::string id, std::string_view companyKey, std::string_view recipient);
/// What it puts between `id`, as it stands before the "@", and that.
std::string ProofOfMessage(std::string_view id, std::string_view companyKey, std::string_view recipient);

/// The texts before the "@" of ids that may have a proof.
std::vector<std::string> QuotedMessageIds(std::string_view text);
/// It went to that person, from a company with one of these keys.
bool IsProven(std::string_view quotedId, const std::vector<std::string> &companyKeys, std::string_view recipient);
/// Behind the "@" an id tells who has sent the message: "shop.example", or "bakery.at.gmx.net" for bakery@gmx.net, since anybody has a
/// mailbox there.
std::string HostOfSender(std::string_view address);
/// An address of that company; empty when the host names none.
std::string SenderBehind(std::string_view host);
/// The host behind a quoted id, where it stands in the text.
std::string HostBehind(std::string_view quotedId, std::string_view text);
