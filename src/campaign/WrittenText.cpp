/*
 * Turns each part of a campaign that people write into text and joins the parts into one string,
 * so that two states are equal when their strings are.
 */
#include "campaign/WrittenText.h"
#include "campaign/CampaignDocument.h"
#include "campaign/HeaderFile.h"
#include "campaign/KeptTexts.h"
#include "message/ReferenceFiles.h"

std::string WrittenText(const TCampaignDocument &campaign) {
  const TMessageContent &content = campaign.Content;
  // A copy, so blanking fields leaves the campaign itself alone. A field that isn't blanked here
  // counts as a difference.
  TCampaignPreferences settings = campaign.Preferences;
  settings.ForgetSending();
  settings.PeopleOf.clear();
  settings.MessageOf.clear();
  settings.CopiedMessage.clear();
  settings.DestCount = settings.MessageIdLength = settings.BoundaryFirstLength = settings.BoundarySecondLength = 0;
  TIni preferences, header;
  settings.SavePreferencesIni(preferences, content);
  THeaderFile{content.HeaderInfos, content.HeaderUse, content.GetProjectCharset()}.SaveHeaderIni(header);
  std::string text = preferences.Text() + header.Text() + RulesFileContent(campaign.References);
  text += ReferencesFileContent(TReferences{OwnTexts(campaign.References)}); // the others change for everybody
  for (const std::string &attachment : content.Attachments) text += attachment + '\n';
  for (TTrackedLink link : content.Links.Items()) {
    if (link.LinkId == TTrackedLinks::OpeningId) continue; // the first results bring it
    link.Hits = 0;
    text += TTrackedLinks::EntryToText(link) + '\n';
  }
  // The zero bytes keep the parts apart: without them, a word moved from the end of the text to
  // the start of the source would give the same string.
  return text + '\0' + content.GetText() + '\0' + content.GetSource();
}
