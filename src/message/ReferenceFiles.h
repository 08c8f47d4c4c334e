// The files of conditional content. A file that another version of the program wrote is not understood, so it
// reads as nothing, and it is never saved over: writers throw EOtherVersion instead.
//
// "References.dat" (an INI file, UTF-8) holds the references and their contents: [General] Version=1000, RefCount,
// then a section "R1", "R2" ... for each reference: RefName_utf8, ContentCount, and for each content CN_utf8_1 (name),
// CT_utf8_1 (text, "¤" for each line break) and CI1 (1: inverted). Older files have RefName, CN1 and CT1 instead.
//
// Files of rules are UTF-16 (little endian, with a byte-order mark): a line "1000", then a line for each rule, its
// fields parted by U+001F:
//   "Rules.dat", "LastRules.dat"  reference, content, join (1 and, 0 or), column, comparison, value
//   ".ref", of one reference      content, join, column, comparison, value
//   ".rul", of one content        join, column, comparison, value; no line "1000"
#pragma once
#include "base/Errors.h"
#include "message/References.h"
#include <string>
#include <string_view>
#include <vector>

constexpr const char *ReferencesFile = "References.dat";
/// The rules with which new campaigns begin.
constexpr const char *LastRulesFile = "LastRules.dat";

class EOtherVersion : public ETovarelle {
public:
  explicit EOtherVersion(const std::string &path);
  const std::string Path;
};

enum class ReadState { Missing, Read, OtherVersion };

/// Replaces the references by those of the file.
ReadState LoadReferenceContentFromFile(TReferences &references, const std::string &path);
void SaveReferenceContentIntoFile(const TReferences &references, const std::string &path);
/// A new file of that kind, for those who replace several files as one.
std::string ReferencesFileContent(const TReferences &references);
bool IsReferencesFileOfOtherVersion(const std::string &path);
/// Adds what "References.dat" of the folder has more: new references, and new contents to those that are there.
void AddDemoReferences(TReferences &references, const std::string &folder);

// Lines that make no sense are skipped. Rules whose column was gone at a save of earlier versions have lost its name.

/// "Rules.dat", "LastRules.dat": replaces the rules of all contents, with a missing file by none.
ReadState LoadRuleFromFile(TReferences &references, const std::string &path);
void SaveRuleIntoFile(const TReferences &references, const std::string &path);
/// The same from the bytes of such a file.
ReadState ReadRules(TReferences &references, std::string_view bytes);
/// Gives the foreign rules to contents that exist by now, unless those have got rules of their own.
void TakeForeignRules(TReferences &references);
/// What SaveRuleIntoFile writes, for those who replace several files as one.
std::string RulesFileContent(const TReferences &references);
bool IsRulesFileOfOtherVersion(const std::string &path);

/// A text gets another name, or one of its contents.
struct TNewName {
  std::string Reference, Content, Name; // without a content it is the text
};
/// The bytes of such a file with the same readers under the new name, too. What the campaign keeps under that name has its own.
std::string RulesWithNewName(const std::string &bytes, const TNewName &renamed, const TReferences &kept);

/// ".rul": adds to the rules of the content.
void LoadContentRuleFromFile(TContenu &content, const std::string &path);
void SaveContentRuleInFile(const TContenu &content, const std::string &path);
/// ".ref": adds to the rules of the contents that bear the same names, with `reset` in place of them.
ReadState LoadReferenceRuleFromFile(TReference &reference, const std::string &path, bool reset);
void SaveReferenceRuleInFile(const TReference &reference, const std::string &path);
