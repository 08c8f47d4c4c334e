// The hot paths of reading mail, each beside a library function that does the same work.
// Run: build/benchmarks/block_benchmark
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/Md5.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <gmime/gmime.h>
#include <vector>
// Crypto++ offers MD5 in the namespace Weak only if this is defined before its header is read.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <crypto++/md5.h>

namespace {

// Decodes everything in one step and returns the number of bytes written. The result keeps the
// size of the upper estimate and is not cut down to that number.
size_t DecodeWithGMime(GMimeContentEncoding encoding, const std::string &source, std::string &result) {
  GMimeEncoding state;
  g_mime_encoding_init_decode(&state, encoding);
  result.resize(g_mime_encoding_outlen(&state, source.size()));
  return g_mime_encoding_step(&state, source.data(), source.size(), result.data());
}

size_t seen = 0; // keeps the compiler from dropping the work

// Runs the action eleven times and returns the median, the sixth in order, so that a few disturbed
// rounds do not count. The action has to return a number, which goes into the shared sum.
template <class TAction> double Milliseconds(TAction action) {
  std::vector<double> times;
  for (int round = 0; round < 11; ++round) {
    const auto start = std::chrono::steady_clock::now();
    seen += action();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::nth_element(times.begin(), times.begin() + 5, times.end());
  return times[5];
}

// A ratio below 1 means that our side is faster: 2 ms against 4 ms gives 0.50.
template <class TOurs, class TOther> void Compare(const char *what, TOurs ours, const char *otherName, TOther other) {
  const double mine = Milliseconds(ours), theirs = Milliseconds(other);
  std::printf("%-28s %7.2f ms, %s %.2f ms: ratio %.2f\n", what, mine, otherName, theirs, mine / theirs);
}

} // namespace

int main() {
  // Base64 makes four characters of three bytes, so 3,000,000 bytes give the 4 MB of the title,
  // plus line breaks.
  std::string bytes(3000000, '\0'), encoded, text;
  // Multiplying spreads the values without a random generator, so each run decodes the same bytes.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 2654435761u >> 13);
  StrBase64(bytes, true, Base64Chars, '=', encoded);
  while (text.size() < 4000000)
    text += "Bonjour, voici notre lettre du mois avec toutes ses offres.=\r\nCordialement, =C3=A9quipe\r\n";

  Compare(
      "Base64, 4 MB",
      [&] {
        std::string out;
        StrUnBase64(encoded, out);
        return out.size();
      },
      "GMime",
      [&] {
        std::string out;
        return DecodeWithGMime(GMIME_CONTENT_ENCODING_BASE64, encoded, out);
      });
  // As long as the source, which is room enough because decoding shortens: the three characters of
  // =C3 become one byte.
  std::string output = text;
  Compare(
      "Quoted-printable, 4 MB",
      [&] {
        // A new view of the whole buffer in each round, since decoding leaves its own length in
        // the block.
        TBlock out = output;
        BlockDecodeQuotedprintable(text, out);
        return size_t(out.Len);
      },
      "GMime", [&] { return DecodeWithGMime(GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE, text, output); });
  // The word does not occur in the text, so both searches have to go through all of it.
  Compare(
      "Search, any case, 4 MB", [&] { return size_t(BlockStrPos(text, "unsubscribe") + 2); }, "strcasestr",
      [&] { return size_t(strcasestr(text.c_str(), "unsubscribe") == nullptr); });
  Compare(
      "MD5 of 100,000 addresses",
      [&] {
        size_t sum = 0;
        // Building the address is part of the measured time on both sides. The two sums need not
        // agree; they only make use of the results.
        for (int i = 0; i < 100000; ++i) sum += MD5String("firstname.surname" + std::to_string(i) + "@example.org")[0];
        return sum;
      },
      "Crypto++",
      [&] {
        size_t sum = 0;
        for (int i = 0; i < 100000; ++i) {
          const std::string address = "firstname.surname" + std::to_string(i) + "@example.org";
          TMD5Digest digest;
          CryptoPP::Weak::MD5().CalculateDigest(digest.data(), reinterpret_cast<const CryptoPP::byte *>(address.data()),
                                                address.size());
          sum += digest[0];
        }
        return sum;
      });
  return seen > 0 ? 0 : 1;
}
