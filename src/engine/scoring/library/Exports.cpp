// The functions that the library shows. LsInfos.h describes the record that most of them take.
#include "base/Files.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/library/RequestRun.h"
#include "engine/scoring/words/KeywordDictionaries.h"
#include "shared/Ini.h"
#include <ctime>
#include <filesystem>
#include <fstream>

namespace {

constexpr int32_t NotesError = 100'000, FileScoreError = -100'000;

/// Writes a line into "exceptions.log" beside the library, when that is possible.
void LogError(const std::exception &error, std::string_view operation) noexcept {
  // The function is noexcept, so an exception that left it would end the whole program.
  try {
    char moment[64] = "";
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    std::strftime(moment, sizeof moment, "%x %X", localtime_r(&now, &local));
    std::ofstream log(ModuleFolder() + "exceptions.log", std::ios::app | std::ios::binary);
    log << moment << " (0) " << error.what() << " in " << operation << "\r\n";
  } catch (const std::exception &) {
    // The caller still learns that the call failed.
  }
}

/// The caller's own score, from other filters of his.
void AddCallersScore(TSpamState &state, const TLsInfos &request) {
  // The score can only rescue: it applies to a message already judged as spam and makes it clean
  // when the sum falls below the threshold. A clean message never turns into spam here.
  if (!(request.Flags & lfAddScore) || request.Score == 0 || state.State != lsSpam) return;
  state.AddScore(request.Score, "Bayes");
  if (state.Score < TlsMsg::SpamThreshold) state.State = lsClean;
}

TLsInfos ClearedInfos() {
  TLsInfos infos{};
  // The size has to be filled in again after the zeroing, because LsClearInfos and its like
  // recognise a record by it.
  infos.Size = sizeof infos;
  return infos;
}

bool IsValidSetup(const TLsUserSetup *setup) { return setup && setup->Size == static_cast<int32_t>(sizeof *setup); }

TBlock TextBlock(const char *text) {
  TBlock block;
  PCharToBlock(text, block);
  return block;
}

void WriteReport(TlsMsg &message, const char *report) {
  message.ParseHeader();
  message.SaveInfoFile(report);
}

} // namespace

extern "C" {

int32_t LsVersion() { return TlsMsg::Version; }

int32_t lsGetSpamThreshold(int32_t kind) {
  constexpr int32_t thresholds[] = {TlsMsg::SpamThreshold, TlsMsg::HighThreshold, TlsMsg::VeryHighThreshold};
  // An unknown kind gives 0 instead of reading outside the table.
  return kind >= 0 && kind < static_cast<int32_t>(std::size(thresholds)) ? thresholds[kind] : 0;
}

void LsClearInfos(TLsInfos *infos) {
  // A record of another size is left alone, since the assignment would write a whole TLsInfos over
  // it.
  if (infos && infos->Size == static_cast<int32_t>(sizeof *infos)) *infos = ClearedInfos();
}

int32_t LsSetDefaultUserSetup(TLsUserSetup *setup) {
  if (!IsValidSetup(setup)) return LsResult::BadRecord;
  *setup = {};
  return 0;
}

int32_t LsUserSetupFromIni(TLsUserSetup *setup, const char *fileName) {
  // The defaults go in first. They stay for keys that the file does not have, and also when the
  // result is NoData because there is no file.
  if (LsSetDefaultUserSetup(setup) != 0) return LsResult::BadRecord;
  // Exceptions are turned into results throughout these functions, as they must not reach a caller
  // who may not be written in C++.
  try {
    std::error_code error;
    if (!fileName || !std::filesystem::exists(fileName, error)) return LsResult::NoData;
    const TIni ini = TIni::FromFile(fileName);
    for (const auto &[key, value] : {std::pair<const char *, int32_t *>{"MinTimeZone", &setup->MinTimeZone},
                                     {"MaxTimeZone", &setup->MaxTimeZone},
                                     {"ScoreTimeZone", &setup->ScoreTimeZone}})
      *value = static_cast<int32_t>(ini.ReadInteger("Setup", key, *value));
    return 0;
  } catch (const std::exception &) {
    return LsResult::NoData;
  }
}

int32_t LsUpdateKeywords(const char *, const char *) { return 0; }
void LsDecodeKeywords(void *, void *) {}

int32_t LsGetSpamState(TLsInfos *infos) {
  if (!TRequestRun::IsValid(infos)) return LsResult::BadRecord;
  // With lfFile, Data holds a file name and DataLen is not looked at.
  if (!infos->Data || (!(infos->Flags & lfFile) && infos->DataLen <= 0)) return LsResult::NoData;
  try {
    // Declared out here because header points into it until the end.
    std::string file;
    if (infos->Flags & lfFile) file = ReadFile(infos->Data);
    TBlock header = infos->Flags & lfFile ? TBlock(file) : TBlock(infos->Data, infos->DataLen), line;
    // Cuts off the body, so that a state line quoted in the text is not taken for the verdict.
    header.Len = BlockHeaderSize(header);
    constexpr std::string_view name = "X-SPAM-STATE: ";
    BlockFindHeaderLine(header, name, line);
    // A message without the line has not been marked and counts as clean.
    if (!BlockBeginByStr(line, name)) return lsClean;
    OffsetBlock(line, static_cast<int32_t>(name.size()));
    return BlockToInt(line, 0);
  } catch (const std::exception &) {
    return LsResult::NoData;
  }
}

int32_t LsSpamFilter(TLsInfos *infos) {
  if (!TRequestRun::IsValid(infos) || (infos->UserSetup && !IsValidSetup(infos->UserSetup))) return LsResult::BadRecord;
  int32_t result = LsResult::NoData;
  try {
    TRequestRun run(*infos);
    if (!run.HasData()) return result;
    run.Load((infos->Flags & lfHeaderOnly) != 0);
    run.Parse();
    TSpamState &state = run.Message().SpamState;
    // Cleared before the lfParseOnly exit too, so that such a run ends without a verdict from
    // parsing.
    state.Clear();
    if (infos->Flags & lfParseOnly) return lsClean;
    run.Message().Filter(infos);
    // The caller's score must come before the verdict is written, as it can still change the
    // state.
    AddCallersScore(state, *infos);
    run.WriteVerdict();
    // Set before the rewriting, so that a file that cannot be written still returns its verdict.
    // For a message in memory a failure before the header is done gives NoData.
    if (run.IsFile()) result = state.State;
    if (run.IsFile() && (infos->Flags & lfRewriteFile)) {
      // The result goes into the file, so the output buffer is reported as empty.
      infos->OutLen = 0;
      run.RewriteFile();
    } else {
      run.WriteHeader();
    }
    result = state.State;
  } catch (const std::exception &) {
    // The result tells.
  }
  return result;
}

int32_t LsOutlookFilter(TLsInfos *infos, const char *extra, int32_t extraLength) {
  if (!TRequestRun::IsValid(infos) || (infos->UserSetup && !IsValidSetup(infos->UserSetup))) return LsResult::BadRecord;
  try {
    TRequestRun run(*infos);
    if (!run.HasData()) return LsResult::NoData;
    run.Load(false);
    run.Parse();
    // The extra data has to be there before Filter judges the message, and it is added to one that
    // is parsed already.
    if (extra && extraLength > 0) run.Message().LoadOutlookData(TBlock(extra, extraLength));
    run.Message().Filter(infos);
    run.WriteVerdict();
    // No header is written on this way; the caller gets the verdict through the record.
    return infos->State;
  } catch (const std::exception &error) {
    LogError(error, "LsMsgFilter");
    return LsResult::Error;
  }
}

int32_t LumasieveNotes(const char *data, int32_t length, const char *text, const char *text2, const char *text3) {
  static const TLsFilterSetup onlySpam{.Options = loSpam};
  TLsInfos infos = ClearedInfos();
  infos.Data = data;
  infos.DataLen = length;
  infos.InfoText1 = text;
  infos.PersonalList1 = TextBlock(text3);
  infos.PersonalList2 = TextBlock(text2);
  infos.FilterSetup = &onlySpam;
  // A negative result means failure and becomes NotesError; otherwise the score is returned and
  // not the state.
  return LsSpamFilter(&infos) < 0 ? NotesError : infos.Score;
}

// Returns the score and puts the cause into text. On failure text is emptied and FileScoreError
// returned.
int32_t LsFileScore(const char *fileName, char *text, int32_t size, int32_t) {
  try {
    TlsMsg message(DicoOf(0));
    message.LoadFromFile(fileName ? fileName : "", true);
    TLsInfos infos = ClearedInfos();
    infos.Flags = lfNoLimits;
    const int32_t score = message.Filter(&infos);
    CopyText(message.SpamState.Cause, text, size);
    return score;
  } catch (const std::exception &) {
    CopyText("", text, size);
    return FileScoreError;
  }
}

// Only the header is parsed, which is enough for the date. Missing data and failures give 0.
double LsMsgDate(const char *data, int32_t length) {
  if (!data || length <= 0) return 0;
  try {
    TlsMsg message(DicoOf(0));
    message.LoadFromBlock(TBlock(data, length), false);
    message.ParseHeader();
    return Tt2Dt(message.MsgDate.UtcTime);
  } catch (const std::exception &) {
    return 0;
  }
}

void LsMsgInfo(const char *fileName, const char *report) {
  if (!fileName || !*fileName || !report || !*report) return;
  try {
    TlsMsg message(DicoOf(0));
    message.LoadFromFile(fileName, false);
    WriteReport(message, report);
  } catch (const std::exception &) {
    // A caller who needs the report finds none.
  }
}

void LsBufInfo(const char *data, int32_t length, const char *report) {
  if (!data || length <= 0 || !report || !*report) return;
  try {
    TlsMsg message(DicoOf(0));
    message.LoadFromBlock(TBlock(data, length), false);
    WriteReport(message, report);
  } catch (const std::exception &) {
    // As above.
  }
}

int32_t LsSetSpamState(TLsInfos *infos) {
  if (!TRequestRun::IsValid(infos)) return LsResult::BadRecord;
  try {
    TRequestRun run(*infos);
    if (!run.HasData()) return LsResult::NoData;
    // A message in memory needs a buffer for its new header, while a file is rewritten in place.
    if (!run.IsFile() && (!infos->OutBuf || infos->OutSize <= 0)) return LsResult::NoData;
    run.Load(false);
    // Two levels, because the results differ: trouble with the header is logged and returns Error,
    // trouble with loading or rewriting returns NoData.
    try {
      run.ParseHeader();
      // The caller's state is taken over without filtering, and the header is then built from it.
      run.Message().SpamState.State = infos->State;
      if (!run.IsFile()) run.WriteHeader();
    } catch (const std::exception &error) {
      LogError(error, "LsSetSpamState");
      return LsResult::Error;
    }
    if (run.IsFile()) {
      infos->OutLen = 0;
      run.RewriteFile();
    }
    return 0;
  } catch (const std::exception &) {
    return LsResult::NoData;
  }
}

} // extern "C"
