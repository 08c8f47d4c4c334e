// The tab of the files that are sent with the message, in a grid with their place and size. It follows the campaign by
// itself.
#pragma once
#include "composition/Attachments.h"
#include "shared/Loc.h"
#include <QWidget>

class TCol;
class TCustomGrille;
class TMessagePage;
class TWorkspace;

class TAttachmentsView : public QWidget {
  Q_OBJECT
public:
  TAttachmentsView(TMessagePage &page, TWorkspace &workspace);

protected:
  bool eventFilter(QObject *object, QEvent *event) override;
  void dragEnterEvent(QDragEnterEvent *event) override;
  void dropEvent(QDropEvent *event) override;

private:
  enum TColumn { Name, Place, Bytes };
  void ConnectCommands(TMessagePage &page);
  void Refresh();
  std::string Text(const TAttachment &attachment, int column) const;
  /// The chosen one; none without one.
  const TAttachment *Chosen() const;
  void Add();
  void Take(const std::vector<std::string> &files);
  void Remove();
  void Open();
  void FitColumns();

  TWorkspace &workspace_;
  std::vector<TAttachment> attachments_;
  TCustomGrille *grid_;
  TLanguageObserver language_{[this] { Refresh(); }};
};

void ConnectAttachments(TMessagePage &page, TWorkspace &workspace);
