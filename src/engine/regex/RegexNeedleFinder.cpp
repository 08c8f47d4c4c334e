/*
 * Works out which bytes every match from a given start must contain, so that the matcher can scan
 * for them instead of trying each place. TRowGatherer walks the nodes and collects rows of byte
 * sets, closing a row wherever the number of bytes in between becomes uncertain. FindRegexNeedles
 * turns each row into a needle, estimates its cost from the byte shares and puts the cheapest into
 * start.Needle, which GoToNeedle follows. All rows go into start.Needed, which HoldsNeeded checks
 * when an attempt takes long.
 */
#include "engine/regex/RegexNeedleFinder.h"

#include <algorithm>
#include <string_view>

using enum RegexOp;

namespace {

/// How often a byte stands in mail, roughly, as a share of all bytes.
constexpr std::array<double, 256> RegexByteShares = [] {
  constexpr std::string_view mostCommonFirst =
      " etoiarnslc0\ndhm.p\"=/gf>-<u21b\rw:3AyDTv5Ik94SE6RCMx8FP7;zON,B\tjL_GHWqVUX@JY)(+ZQK#&'?!*][%$";
  std::array<double, 256> shares{};
  // Bytes missing from the list still get a small share, so none counts as impossible.
  shares.fill(0.0005);
  double share = 0.06;
  for (const char c : mostCommonFirst) {
    shares[static_cast<uint8_t>(c)] = share;
    // Each byte gets 95.5 % of the share before it: e has 0.0573, t 0.0547. The space is set apart
    // below.
    share *= 0.955;
  }
  shares[' '] = 0.12;
  return shares;
}();

/// The bits that all bytes of a set have in common.
RegexNeedle::TProbe MakeProbe(const RegexBytes &bytes, size_t offset) {
  uint8_t all = 0xFF, any = 0;
  for (size_t c = 0; c < 256; ++c)
    if (bytes[c]) all &= static_cast<uint8_t>(c), any |= static_cast<uint8_t>(c);
  // A bit stays in the mask when it is the same in all bytes. For A (0x41) and a (0x61) all is
  // 0x41 and any is 0x61, so the mask is 0xDF and the value 0x41. An empty set gives mask 0, which
  // lets every byte pass.
  const auto mask = static_cast<uint8_t>(~(all ^ any));
  return {static_cast<uint32_t>(offset), mask, static_cast<uint8_t>(all & mask)};
}

// Counts all bytes that pass the probe, also those outside the set: a probe made for a and b
// (0x61, 0x62) lets 0x60 to 0x63 through. The shares of all bytes add up to more than 1, hence the
// cap.
double ShareOf(const RegexNeedle::TProbe &probe) {
  double share = 0;
  for (size_t c = 0; c < 256; ++c)
    if ((c & probe.Mask) == probe.Value) share += RegexByteShares[c];
  return std::min(share, 1.0);
}

/// Bytes in a row, and what a match can hold before them.
struct TRow {
  std::vector<RegexBytes> Bytes;
  uint64_t MinBefore = 0;
  uint64_t MaxBefore = 0;
  // Every byte that may stand between the match's start and the row. GoToNeedle walks back from a
  // needle only over these, so a byte left out here would lose matches.
  RegexBytes Before;
};

/// Walks what follows the start of an alternative without a choice and gathers its rows of bytes.
class TRowGatherer {
public:
  explicit TRowGatherer(const RegexProgram &program) : program_(program), nodes_(program.Nodes), alts_(program.Alts) {}

  // The limit is tested between nodes, so one long literal can push the number of rows past it.
  // The last EndRow stores the row still open.
  std::vector<TRow> Gather(uint32_t i) {
    while (rows_.size() < mostRows && nodes_[i].Op != opEnd) i = Take(i);
    EndRow(0, 0, {});
    return std::move(rows_);
  }

private:
  static constexpr size_t mostRows = 12;
  static constexpr size_t longestRow = 24;

  /// Gives the next node.
  uint32_t Take(uint32_t i) {
    const RegexNode &node = nodes_[i];
    switch (node.Op) {
    // MinCount of an opAlt is the node to go on with after the alternative, as in the matcher's
    // Run.
    case opAlt: return node.MinCount;
    case opOpen:
      // Only a group that is passed exactly once and has a single alternative has contents that
      // are certain; any other is skipped as a gap.
      if (IsOnce(node) && alts_[node.A].End == node.B) return i + 1;
      SkipGroup(i);
      return node.B + 1;
    case opClose:
      // From the start of a repeated group more iterations may follow.
      if (node.MaxCount > 1) EndRow(0, RegexUnlimited, BytesWithin(node.A, i));
      return i + 1;
    case opOpenChoice: IsOnce(node) ? TakeChoice(i) : SkipGroup(i); return node.B + 1;
    case opBackRef: EndRow(0, RegexUnlimited, RegexBytes().set()); return i + 1;
    case opChar:
    case opString: TakeLiteral(node); return i + 1;
    default:
      // Relies on the order of RegexOp: single-byte items stand no later than opNotDigit. Anchors
      // and case switches consume nothing and leave the row open.
      if (node.Op <= opNotDigit) TakeItem(node, program_.ByteSets.Get(node.FirstBytes));
      return i + 1;
    }
  }

  static bool IsOnce(const RegexNode &node) { return node.MinCount == 1 && node.MaxCount == 1; }

  void Append(const RegexBytes &bytes) {
    // A full row is split without a gap, so the next one starts exactly 24 bytes further on.
    if (row_.Bytes.size() == longestRow) EndRow(0, 0, {});
    row_.Bytes.push_back(bytes);
  }

  /// Between this row and the next a match can hold from min to max of the given bytes.
  void EndRow(uint64_t min, uint64_t max, const RegexBytes &between) {
    // The new limits must be taken from row_ before it is moved away. An empty row isn't stored,
    // but its distances and bytes pass on to the next. The sums are made in 64 bits and capped, so
    // unlimited stays unlimited.
    TRow next;
    next.MinBefore = std::min<uint64_t>(row_.MinBefore + row_.Bytes.size() + min, RegexUnlimited);
    next.MaxBefore = std::min<uint64_t>(row_.MaxBefore + row_.Bytes.size() + max, RegexUnlimited);
    next.Before = row_.Before | between;
    for (const RegexBytes &bytes : row_.Bytes) next.Before |= bytes;
    if (!row_.Bytes.empty()) rows_.push_back(std::move(row_));
    row_ = std::move(next);
  }

  void TakeLiteral(const RegexNode &node) {
    if (node.A == node.B) return TakeItem(node, LiteralBytes(node, node.A));
    if (!IsOnce(node)) {
      // A repeated string only widens the gap: abc taken 2 to 4 times gives 6 to 12 bytes. The
      // 64-bit width keeps the products from wrapping.
      const uint64_t width = node.B - node.A + 1;
      return EndRow(width * node.MinCount, width * node.MaxCount, BytesOf(node));
    }
    for (uint32_t k = node.A; k <= node.B; ++k) Append(LiteralBytes(node, k));
  }

  // With ab.{2,5}cd the two certain dots join ab, and the next row starts 4 to 7 bytes in. Taking
  // two dots back as its beginning makes that 2 to 5, and the row becomes two dots, c and d.
  void TakeItem(const RegexNode &node, const RegexBytes &bytes) {
    const uint64_t certain = std::min<uint64_t>(node.MinCount, longestRow);
    for (uint64_t k = 0; k < certain; ++k) Append(bytes);
    if (node.MaxCount == certain) return;
    EndRow(node.MinCount - certain, node.MaxCount - certain, bytes);
    // The last repetitions stand right before what follows.
    const uint64_t adjoining = std::min<uint64_t>(node.MinCount, 4);
    // Can't go below zero, since the least count of this item is already part of MinBefore.
    row_.MinBefore -= adjoining;
    if (row_.MaxBefore < RegexUnlimited) row_.MaxBefore -= adjoining;
    row_.Bytes.assign(adjoining, bytes);
  }

  void SkipGroup(uint32_t open) {
    const uint64_t least = nodes_[open].MinCount > 0 ? LeastLength(open) * nodes_[open].MinCount : 0;
    EndRow(least, RegexUnlimited, BytesWithin(open, nodes_[open].B));
  }

  uint64_t LeastLength(uint32_t open) const {
    uint64_t least = RegexUnlimited;
    // Follows the chain of alternatives: each ends at an opAlt whose A is the next record, the
    // last at the group's closing node.
    for (uint32_t record = nodes_[open].A;;) {
      least = std::min<uint64_t>(least, alts_[record].MinLength);
      const uint32_t end = alts_[record].End;
      if (end == nodes_[open].B) return least;
      record = nodes_[end].A;
    }
  }

  /// The literals share their places; what the longer ones have more is uncertain.
  void TakeChoice(uint32_t open) {
    const uint32_t close = nodes_[open].B;
    const auto length = [&](uint32_t i) { return nodes_[i].B - nodes_[i].A + 1; };
    // Needs the literals ordered from longest to shortest, with an opAlt between each two. For
    // (abc|ab) the row gets a and b, then a gap of 0 to 1 bytes.
    const uint32_t longest = length(open + 1), shortest = length(close - 1);
    for (uint32_t k = 0; k < shortest; ++k) {
      RegexBytes bytes;
      for (uint32_t i = open + 1; i < close; i += 2) bytes |= LiteralBytes(nodes_[i], nodes_[i].A + k);
      Append(bytes);
    }
    if (longest > shortest) EndRow(0, longest - shortest, BytesWithin(open, close));
  }

  RegexBytes LiteralBytes(const RegexNode &node, uint32_t index) const {
    RegexBytes bytes;
    for (int c = 0; c < 256; ++c)
      bytes[static_cast<size_t>(c)] =
          RegexFold(static_cast<uint8_t>(c), node.CaseMask) == static_cast<uint8_t>(program_.Literals[index]);
    return bytes;
  }

  RegexBytes BytesOf(const RegexNode &node) const {
    // A back reference may repeat anything, so it has to count as all bytes.
    if (node.Op == opBackRef) return RegexBytes().set();
    if (node.Op > opNotDigit) return {};
    if (node.Op != opString) return program_.ByteSets.Get(node.FirstBytes);
    RegexBytes bytes;
    for (uint32_t k = node.A; k <= node.B; ++k) bytes |= LiteralBytes(node, k);
    return bytes;
  }

  RegexBytes BytesWithin(uint32_t open, uint32_t close) const {
    RegexBytes bytes;
    // Nodes of inner groups lie in the same stretch, so they are covered too.
    for (uint32_t i = open + 1; i < close; ++i) bytes |= BytesOf(nodes_[i]);
    return bytes;
  }

  const RegexProgram &program_;
  const std::vector<RegexNode> &nodes_;
  const std::vector<RegexAlt> &alts_;
  std::vector<TRow> rows_;
  TRow row_;
};

/// Sets the two probes; gives the share of places that pass both.
double ChooseProbes(RegexNeedle &needle, const std::vector<RegexBytes> &row) {
  // 2 is above any share, so the first two places always fill both probes. A row of one byte uses
  // its probe twice, and the cap on best[1] keeps that from changing the product.
  double best[2] = {2, 2};
  for (size_t k = 0; k < row.size(); ++k) {
    const RegexNeedle::TProbe probe = MakeProbe(row[k], k);
    const double share = ShareOf(probe);
    const int rank = share < best[0] ? 0 : share < best[1] ? 1 : 2;
    if (rank == 2) continue;
    if (rank == 0) {
      best[1] = best[0];
      needle.Probes[1] = needle.Probes[0];
    }
    best[rank] = share;
    needle.Probes[rank] = probe;
  }
  if (row.size() == 1) needle.Probes[1] = needle.Probes[0];
  return best[0] * std::min(best[1], 1.0);
}

} // namespace

double RegexShare(const RegexBytes &bytes) {
  double share = 0;
  for (size_t c = 0; c < 256; ++c)
    if (bytes[c]) share += RegexByteShares[c];
  return std::min(share, 1.0);
}

void FindRegexNeedles(RegexProgram &program, uint32_t first, RegexStart &start) {
  // Costs in nanoseconds a byte: of sixteen places at once, of looking closer at one, of an attempt there.
  constexpr double scan = 0.06, look = 3, attempt = 40;
  const std::vector<TRow> rows = TRowGatherer(program).Gather(first);
  // When no row is cheaper, start.Needle isn't touched; a needle without sets makes GoToNeedle
  // accept each place.
  double bestCost = 1.5; // of trying the places with the right first byte
  for (const TRow &row : rows) {
    RegexNeedle needle;
    const double passes = ChooseProbes(needle, row.Bytes);
    double hits = 1;
    for (const RegexBytes &bytes : row.Bytes) hits *= RegexShare(bytes);
    // With a varying distance one hit can stand for several starts, so it is charged as four
    // attempts.
    const double attemptsForHit = row.MinBefore == row.MaxBefore ? 1 : 4;
    // For th both passes and hits are about 0.0017, which gives 0.06 + 0.005 + 0.07, or 0.13. A
    // lone e costs about 2.5 and loses to the limit of 1.5.
    const double cost = scan + passes * look + hits * attemptsForHit * attempt;
    for (const RegexBytes &bytes : row.Bytes) needle.Sets.push_back(program.ByteSets.Add(bytes));
    needle.MinBefore = static_cast<uint32_t>(row.MinBefore);
    needle.MaxBefore = static_cast<uint32_t>(row.MaxBefore);
    if (cost < bestCost) {
      bestCost = cost;
      start.Needle = needle;
      // Only the chosen needle needs this set, because HoldsNeeded looks forward and never walks
      // back.
      start.Needle.BytesBefore = program.ByteSets.Add(row.Before);
    }
    start.Needed.push_back(std::move(needle));
  }
}
