/*
 * Finds the section of the help for a tab or dialog and opens it in the browser. ShowHelp() gets
 * the section from HelpSection(), which searches a fixed table, and puts it into the address that
 * the texts of the program supply.
 */
#include "workspace/windows/Help.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>

namespace {

struct THelpTopic {
  std::string_view name, section;
};

// Names are compared without regard to case and the first match wins, so a second row with the
// same name would have no effect. Several names may share a section.
constexpr THelpTopic HelpTopics[] = {
    {"tsHeader", "3.2.4"},
    {"tsWysiwyg", "3.2.1.2"},
    {"tsSource", "3.2.1.2"},
    {"tsLinks", "3.2.2"},
    {"tsText", "3.2.3"},
    {"tsObjects", "3.2.5"},
    {"tsAttachements", "3.2.6"},
    {"tsSubstitutions", "3.2.7"},
    {"tsDestinataires", "3.1"},
    {"tsSelLists", "3.3.1"},
    {"tsBounces", "3.3.2"},
    {"tsRoutingBounces", "3.3.3"},
    {"tsAbuses", "3.3.4"},
    {"tsSendProperties", "3.4.1"},
    {"tsTestOrSend", "3.4.2"},
    {"tsSuivi", "3.4.3"},
    {"tsRoutingInfos", "3.4.4"},
    {"tsPreview", "3.4.5"},
    {"tsResults", "3.5.2"},
    {"tsFranceRes", "3.5.3"},
    // the pages of the statistics: all together, clicks, openings, links
    {"hprpglobal", "3.5.4.1"},
    {"hprpclicks", "3.5.4.2"},
    {"hprpopens", "3.5.4.3"},
    {"hprplinks", "3.5.4.4"},
    {"hpsuivifonctionnement", "5.3"},
    {"FormOptionsAffichage", "2.2"},
    {"FMainCRM", "3.1.7"},
    {"FViewFilter", "3.1.8.3"},
};

} // namespace

// The result points into the constant table and stays valid for as long as the program runs.
std::string_view HelpSection(std::string_view topic) {
  const auto known = std::find_if(std::begin(HelpTopics), std::end(HelpTopics),
                                  [&](const THelpTopic &other) { return EqualNoCase(other.name, topic); });
  return known == std::end(HelpTopics) ? "" : known->section;
}

void ShowHelp(std::string_view topic) {
  const auto section = HelpSection(topic);
  // A topic without a section gets "1", the start of the help. If the address comes out empty, no
  // browser is opened.
  const auto address = LocFormat("~Help", section.empty() ? "1" : section);
  if (!address.empty()) BrowseUrl(address);
}
