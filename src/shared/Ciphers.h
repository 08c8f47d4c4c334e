// Enciphering texts with Blowfish, and the digest that identifies a recipient. Results are Base64.
#pragma once
#include "shared/Charsets.h"
#include <memory>
#include <string>
#include <string_view>

// Stored passwords. The key is the RIPEMD-256 digest of Secrets().StoredPasswords. F begins as the
// enciphered block of eight bytes 0xFF; each block P gives C = E(P xor F), then F becomes C xor F; a shorter
// last block is combined with E(F) by xor. No password stays none.

std::string EncodeBlowfish(std::string_view password);
/// A text that was not enciphered here gives something without meaning.
std::string DecodeBlowfish(std::string_view stored);

/// The exchange with the online mailing lists. The key is the SHA-1 digest of the key text; blocks are chained
/// as CBC, beginning with the enciphered block of zeros, and a shorter last block is combined with E(C) by xor.
/// Making the key takes far longer than a line does: one object serves a whole list.
class TMailingListCipher {
public:
  explicit TMailingListCipher(std::string_view keyText);
  ~TMailingListCipher();
  std::string Encipher(std::string_view text) const;
  std::string Decipher(std::string_view text) const;

private:
  std::unique_ptr<const class TChainedBlowfish> cipher_;
};
/// The same for a single text.
std::string BlowfishString(std::string_view text, std::string_view keyText, bool decipher);

/// Shows that a text comes from somebody who knows the key, and which text: HMAC, 22 letters, digits, "-" and "_".
std::string KeyedDigest(std::string_view key, std::string_view text);

/// The key of a recipient: StringToMD5 of the text in lower case, taken over its bytes in the charset.
std::string lowercaseStringToMd5(std::string_view text, int codePage = Utf8CodePage);
