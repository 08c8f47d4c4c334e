// What people do to the columns of the recipient list: insert, delete, name, say what they hold, fill the greetings.
// A column's caption is a placeholder of the message, so the whole campaign follows a new name.
#pragma once
#include "recipients/Recipients.h"

constexpr bool IsUserField(ContentKind kind) {
  return kind >= ContentKind::UserField1 && kind <= ContentKind::UserField4;
}

class TRecipientColumns {
public:
  TRecipientColumns(TCampaign &campaign, TRecipients &recipients, TAsk &ask)
      : campaign_(campaign), recipients_(recipients), ask_(ask) {}

  /// Before the field at `position`, at the end for -1. Without a caption the next free one.
  int ColumnInsertion(const std::string &caption, ContentKind kind, int position);
  /// Asks first. False when the column stays.
  bool ColumnDeletion(int field);
  /// All but the address and those that the program keeps itself, after one question with their number.
  bool DeleteAllColumns();
  /// What else can be known of people: contents without a column, those of custom fields one at a time.
  std::vector<ContentKind> MissingContents() const;
  /// A column of that content at the end, under a free name.
  int AddContent(ContentKind kind);
  /// Asks for another name and another content. False when nothing changed.
  bool ColumnProperties(int field);
  /// The column of that content; made at the front when there is none.
  int CreateDataField(ContentKind kind);

  /// Fills it from the first names of the rows: always with `force`, else as the campaign says, or the person when there
  /// is none yet. -1 without a column.
  int UpdateGreetingColumn(bool force, const TRowList &rows);
  /// Whether greetings shall be written for first names.
  bool AskToFillGreetings();

private:
  TDataList &List() const { return campaign_.Recipients; }
  std::string FreeFieldWord() const;
  void Delete(const std::vector<int> &fields);
  std::optional<TColumnNaming> AskNaming(int field);
  void Rename(int field, const TColumnNaming &naming);
  void ChangeNames(int field, const TColumnNaming &naming);
  bool MayFillGreetings();
  int ChooseFirstNameColumn();
  struct TNewColumn {
    std::string Caption;
    int Place = 0;
  };
  /// Before the first names. None when nobody says which they are, or the person doesn't want the column.
  std::optional<TNewColumn> PlaceForGreetings();

  TCampaign &campaign_;
  TRecipients &recipients_;
  TAsk &ask_;
};
