/*
 * Enciphers short texts with Blowfish and makes digests that stand for a text. One class does the
 * chaining for both stored passwords and mailing lists, which differ in the digest that makes the
 * key, the first block and the feedback. Enciphering ends with Base64 and deciphering begins by
 * undoing it, so the cipher itself works on raw bytes. The digests at the end don't use Blowfish.
 */
#include "shared/Ciphers.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/Md5.h"
#include "shared/Secrets.h"
#include <algorithm>
#include <array>
#include <cryptopp/blowfish.h>
#include <cryptopp/hmac.h>
#include <cryptopp/ripemd.h>
#include <cryptopp/sha.h>

namespace {

constexpr size_t BlowfishBlockSize = 8;
using TCipherBlock = std::array<CryptoPP::byte, BlowfishBlockSize>;

void XorInto(TCipherBlock &block, const TCipherBlock &other) {
  for (size_t i = 0; i < block.size(); ++i) block[i] ^= other[i];
}

} // namespace

// Blocks chained through a feedback, which both ways of enciphering differ in alone.
class TChainedBlowfish {
public:
  // What the next block is combined with: the last enciphered block alone, or that block xor the
  // feedback before it.
  enum class Feedback { CipherBlock, CipherBlockXorFeedback };

  // The digest fixes the key length: 20 bytes for SHA-1, 32 for RIPEMD-256. The starting block
  // comes from the key and `firstByte`, so it need not be kept with the text.
  template <class TDigest>
  TChainedBlowfish(TDigest digest, std::string_view keyText, CryptoPP::byte firstByte, Feedback kind) : kind_(kind) {
    CryptoPP::SecByteBlock key(TDigest::DIGESTSIZE);
    digest.CalculateDigest(key, reinterpret_cast<const CryptoPP::byte *>(keyText.data()), keyText.size());
    encipher_.SetKey(key, key.size());
    decipher_.SetKey(key, key.size());
    start_.fill(firstByte);
    encipher_.ProcessBlock(start_.data());
  }

  // The result is as long as the text, without padding: 11 bytes are one full block and a rest of
  // 3. Each call starts from a copy of `start_`, so one object can serve many texts.
  std::string Process(std::string_view text, bool decipher) const {
    std::string result(text);
    TCipherBlock feedback = start_;
    for (size_t at = 0; at < result.size(); at += BlowfishBlockSize) {
      const size_t size = std::min(BlowfishBlockSize, result.size() - at);
      TCipherBlock block{};
      std::copy_n(result.begin() + at, size, block.begin());
      // The rest is combined with the enciphered feedback, which undoes itself when repeated. That
      // is why deciphering uses `encipher_` here too. It is the last block, so the feedback may be
      // overwritten.
      if (size < BlowfishBlockSize) {
        encipher_.ProcessBlock(feedback.data());
        XorInto(block, feedback);
      } else if (decipher) {
        // Kept because deciphering overwrites the block in place, while the feedback must advance
        // by the enciphered bytes, just as it did when enciphering.
        const TCipherBlock cipherBlock = block;
        decipher_.ProcessBlock(block.data());
        XorInto(block, feedback);
        Advance(feedback, cipherBlock);
      } else {
        XorInto(block, feedback);
        encipher_.ProcessBlock(block.data());
        Advance(feedback, block);
      }
      std::copy_n(block.begin(), size, result.begin() + at);
    }
    return result;
  }

private:
  // Takes the block by value, so that the xor leaves the caller's block alone.
  void Advance(TCipherBlock &feedback, TCipherBlock cipherBlock) const {
    if (kind_ == Feedback::CipherBlockXorFeedback) XorInto(cipherBlock, feedback);
    feedback = cipherBlock;
  }

  CryptoPP::Blowfish::Encryption encipher_;
  CryptoPP::Blowfish::Decryption decipher_;
  TCipherBlock start_;
  Feedback kind_;
};

namespace {

std::string ToBase64(std::string_view bytes) {
  std::string text;
  StrBase64(bytes, false, Base64Chars, '=', text);
  return text;
}

std::string FromBase64(std::string_view text) {
  std::string bytes;
  StrUnBase64(text, bytes);
  return bytes;
}

// Passwords already stored can be read only while the digest, the secret, the first byte and the
// feedback stay as they are.
TChainedBlowfish PasswordCipher() {
  return {CryptoPP::RIPEMD256(), Secrets().StoredPasswords, 0xFF, TChainedBlowfish::Feedback::CipherBlockXorFeedback};
}

} // namespace

std::string EncodeBlowfish(std::string_view password) {
  return password.empty() ? "" : ToBase64(PasswordCipher().Process(password, false));
}

// Deciphered bytes that aren't valid UTF-8 are read as Windows-1252, so the result can be used as
// text in any case. TMailingListCipher::Decipher returns its bytes as they are.
std::string DecodeBlowfish(std::string_view stored) {
  return stored.empty() ? "" : DecodeMixed(PasswordCipher().Process(FromBase64(stored), true));
}

TMailingListCipher::TMailingListCipher(std::string_view keyText)
    : cipher_(
          std::make_unique<TChainedBlowfish>(CryptoPP::SHA1(), keyText, 0, TChainedBlowfish::Feedback::CipherBlock)) {}

// Defined here, where TChainedBlowfish is complete; the header only declares it, and unique_ptr
// must know the class to delete it.
TMailingListCipher::~TMailingListCipher() = default;

std::string TMailingListCipher::Encipher(std::string_view text) const {
  return ToBase64(cipher_->Process(text, false));
}

std::string TMailingListCipher::Decipher(std::string_view text) const {
  return cipher_->Process(FromBase64(text), true);
}

std::string BlowfishString(std::string_view text, std::string_view keyText, bool decipher) {
  const TMailingListCipher cipher(keyText);
  return decipher ? cipher.Decipher(text) : cipher.Encipher(text);
}

std::string KeyedDigest(std::string_view key, std::string_view text) {
  const auto bytes = [](std::string_view of) { return reinterpret_cast<const CryptoPP::byte *>(of.data()); };
  TMD5Digest digest; // as long as that
  CryptoPP::HMAC<CryptoPP::SHA256> hmac(bytes(key), key.size());
  hmac.CalculateTruncatedDigest(digest.data(), digest.size(), bytes(text), text.size());
  std::string shown = MD5Base64(digest);
  // "+" and "/" have meanings of their own in web addresses, "-" and "_" don't.
  std::ranges::replace(shown, '+', '-');
  std::ranges::replace(shown, '/', '_');
  return shown;
}

// The lower case is made first, while the text is still UTF-8. The code page changes the result:
// "É" is hashed as C3 A9 in UTF-8 but as E9 in Windows-1252, so digests are comparable only within
// one charset.
std::string lowercaseStringToMd5(std::string_view text, int codePage) {
  const std::string lower = LowerText(text);
  return StringToMD5(codePage == Utf8CodePage ? lower : EncodeText(lower, codePage));
}
