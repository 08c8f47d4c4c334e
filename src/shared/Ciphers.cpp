#include "shared/Ciphers.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/Md5.h"
#include "shared/Secrets.h"
#include <algorithm>
#include <array>
#include <cryptopp/blowfish.h>
#include <cryptopp/ripemd.h>
#include <cryptopp/sha.h>

namespace {

constexpr size_t BlowfishBlockSize = 8;
using TCipherBlock = std::array<CryptoPP::byte, BlowfishBlockSize>;

void XorInto(TCipherBlock &block, const TCipherBlock &other) {
  for (size_t i = 0; i < block.size(); ++i)
    block[i] ^= other[i];
}

// Blocks chained through a feedback, which both ways of enciphering differ in alone.
class TChainedBlowfish {
public:
  enum class Feedback { CipherBlock, CipherBlockXorFeedback };

  template <class TDigest> TChainedBlowfish(TDigest digest, std::string_view keyText, CryptoPP::byte firstByte, Feedback kind) : kind_(kind) {
    CryptoPP::SecByteBlock key(TDigest::DIGESTSIZE);
    digest.CalculateDigest(key, reinterpret_cast<const CryptoPP::byte *>(keyText.data()), keyText.size());
    encipher_.SetKey(key, key.size());
    decipher_.SetKey(key, key.size());
    feedback_.fill(firstByte);
    encipher_.ProcessBlock(feedback_.data());
  }

  std::string Process(std::string_view text, bool decipher) {
    std::string result(text);
    for (size_t at = 0; at < result.size(); at += BlowfishBlockSize) {
      const size_t size = std::min(BlowfishBlockSize, result.size() - at);
      TCipherBlock block{};
      std::copy_n(result.begin() + at, size, block.begin());
      if (size < BlowfishBlockSize) {
        encipher_.ProcessBlock(feedback_.data());
        XorInto(block, feedback_);
      } else if (decipher) {
        const TCipherBlock cipherBlock = block;
        decipher_.ProcessBlock(block.data());
        XorInto(block, feedback_);
        Advance(cipherBlock);
      } else {
        XorInto(block, feedback_);
        encipher_.ProcessBlock(block.data());
        Advance(block);
      }
      std::copy_n(block.begin(), size, result.begin() + at);
    }
    return result;
  }

private:
  void Advance(TCipherBlock cipherBlock) {
    if (kind_ == Feedback::CipherBlockXorFeedback)
      XorInto(cipherBlock, feedback_);
    feedback_ = cipherBlock;
  }

  CryptoPP::Blowfish::Encryption encipher_;
  CryptoPP::Blowfish::Decryption decipher_;
  TCipherBlock feedback_;
  Feedback kind_;
};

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

TChainedBlowfish PasswordCipher() {
  return {CryptoPP::RIPEMD256(), Secrets().StoredPasswords, 0xFF, TChainedBlowfish::Feedback::CipherBlockXorFeedback};
}

} // namespace

std::string EncodeBlowfish(std::string_view password) { return ToBase64(PasswordCipher().Process(password, false)); }

std::string DecodeBlowfish(std::string_view stored) { return DecodeMixed(PasswordCipher().Process(FromBase64(stored), true)); }

std::string BlowfishString(std::string_view text, std::string_view keyText, bool decipher) {
  TChainedBlowfish cipher(CryptoPP::SHA1(), keyText, 0, TChainedBlowfish::Feedback::CipherBlock);
  return decipher ? cipher.Process(FromBase64(text), true) : ToBase64(cipher.Process(text, false));
}

std::string lowercaseStringToMd5(std::string_view text, int codePage) {
  const std::string lower = LowerText(text);
  return StringToMD5(codePage == Utf8CodePage ? lower : EncodeText(lower, codePage));
}
