/*
 * Finds out which columns the message uses inside link addresses and which in its running text,
 * then looks at what the rows bring there. Link columns yield people whose value leads nowhere,
 * and text columns yield people whose value brings a link or picture of its own. Rows already sent
 * are left out of both. TextsForNobody works apart from this: it compiles each conditional text by
 * itself and tries it on the rows.
 */
#include "sending/ValuesInMessage.h"
#include "data/ContentKind.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "message/CompiledReferences.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/MergeFields.h"
#include "message/Template.h"
#include "message/WrittenAddresses.h"
#include "session/Senders.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <set>
#include <unordered_set>

namespace {

bool LeadsSomewhere(std::string_view value) {
  return value.starts_with("%!") || value.find(':') != value.npos || LacksProtocol(value);
}

bool BringsLinks(std::string_view value) {
  const std::string text = value.find('&') == value.npos ? "" : DecodeEntities(value); // "http&#58;//"
  if (!text.empty()) value = text;
  return std::ranges::any_of(std::array{"://", "www.", "href", "<img"},
                             [&](const char *sign) { return PosFromNoCase(sign, value) != value.npos; });
}

void AddAddresses(std::vector<std::string> &people, const std::vector<TRow> &rows, int email) {
  // Starts with those already listed, so that somebody whose value fails in two columns is named
  // once.
  std::unordered_set<std::string> known(people.begin(), people.end());
  for (const TRow &row : rows)
    if (const std::string address = Trim(row.GetField(email)); !address.empty() && known.insert(address).second)
      people.push_back(address);
}

} // namespace

TValuesInMessage::TValuesInMessage(const TSession &session, const TDataList &list) {
  const TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  std::set<int> links, texts;
  const auto look = [&](std::string_view html) {
    WalkFields(
        html, TextForm::Html, [](std::string_view) {},
        [&](std::string_view field, FieldPlace place) {
          const int column = ColumnNamed(message, DecodeEntities(field));
          // Fields that are no column of this list are passed over.
          if (column < 0 || column >= list.GetfieldCount()) return;
          // Relies on the order of FieldPlace: whatever stands between these two counts as part of
          // an address.
          if (place >= FieldPlace::WholeAddress && place <= FieldPlace::BehindHttps) links.insert(column);
          if (place == FieldPlace::Text) texts.insert(column);
        });
  };
  look(WithWholeAddresses(session.Campaign.Content.GetSource(), message));
  // The texts for some count too, whether or not anybody in the list meets their conditions.
  for (const TReference *text : session.Campaign.UsedTexts())
    for (const TContenu &content : text->Contents) look(WithWholeAddresses(content.Text, message));

  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  for (const int column : links)
    AddAddresses(WithoutAddress,
                 RowsWhere(list.Rows(),
                           [&](const TRow &row) {
                             // Spaces alone count as no address.
                             return !IsSent(row, sent) && !LeadsSomewhere(TrimView(row.GetField(column)));
                           }),
                 email);
  for (const int column : texts) {
    const ContentKind kind = list.GetFieldContent(column);
    // Gathers from all rows, sent ones too, and before the column can be skipped below.
    if (IsMessageOfOthers(session.Campaign) && IsFreeText(kind)) // else it is no HTML
      for (const TRow row : list.Rows())
        if (const std::string_view value = row.GetField(column); value.find('<') != value.npos)
          (GivenHtml += value) += '\n';
    const std::vector<TRow> brought = RowsWhere(
        list.Rows(), [&](const TRow &row) { return !IsSent(row, sent) && BringsLinks(row.GetField(column)); });
    // Where most have one, it is the company's own column, unless it is one of names.
    const int filled = brought.empty() ? 0 : CountWhere(list.Rows(), [&](const TRow &row) {
      return !IsSent(row, sent) && !TrimView(row.GetField(column)).empty();
    });
    const bool mayHaveLinks = IsFreeText(kind) || kind == ContentKind::Url || kind == ContentKind::Domain;
    // With 100 filled values, 51 with links make it the company's own column, since 102 is more
    // than 100; 50 don't, and those people are named. A column of another kind, such as names, is
    // reported from the first link on.
    if (brought.empty() || (mayHaveLinks && static_cast<int>(brought.size()) * 2 > filled)) continue;
    AddAddresses(WithLinks, brought, email);
    FieldsWithLinks.push_back("{" + list.getFieldCaption(column) + "}");
  }
}

std::vector<std::string> TextsForNobody(const TCampaign &campaign) {
  const TRowList &rows = campaign.Recipients.Rows();
  std::vector<std::string> names, unread;
  TReferences alone; // each content by itself
  // With no rows every text would seem unread, so nothing is reported.
  if (rows.GetCount() == 0) return unread;
  for (const TReference *text : campaign.UsedTexts())
    for (const TContenu &content : text->Contents) {
      // Each content becomes a reference of its own, so that its index in `alone` is also its
      // index in `names`.
      alone.Items.push_back({content.Name, {content}});
      names.push_back(text->Name + (content.Name == text->Name ? "" : " (" + content.Name + ")"));
    }
  const TCompiledReferences compiled(alone, campaign.Captions());
  for (size_t text = 0; text < names.size(); ++text) {
    // Shared by all parts of the rows, hence atomic: the first row that meets the condition lets
    // the other parts stop early.
    std::atomic<bool> isRead = false;
    EachPart(static_cast<size_t>(rows.GetCount()), [&](size_t, size_t first, size_t end) {
      for (size_t i = first; i < end && !isRead; ++i) {
        const TRow row = rows[static_cast<int>(i)];
        if (compiled.IsRefVisible(static_cast<int>(text), [&](int column) { return row.GetField(column); }))
          isRead = true;
      }
    });
    if (!isRead) unread.push_back(names[text]);
  }
  return unread;
}
