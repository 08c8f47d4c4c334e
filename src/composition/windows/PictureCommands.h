// See Pictures.h. It belongs to the message page.
#pragma once
#include "campaign/MessageContent.h"
#include "composition/PictureProperties.h"
#include "jobs/Jobs.h"
#include <QObject>
#include <functional>
#include <map>

class Editor;
class TMessagePage;
class TObjectsGrid;
class TWorkspace;
struct TEditorElement;
struct TPictureOrder;

class TPictureCommands : public QObject {
  Q_OBJECT
public:
  TPictureCommands(TMessagePage &page, TWorkspace &workspace);

private:
  /// The picture that is chosen in the editor.
  const TEditorElement *Selected() const;
  void ImgDialog();
  void Insert();
  void AskRoom(const std::function<void()> &then);
  void Edit(const TEditorElement &picture);
  void ImageChangeItemClick();
  void EditorDblClick(const TEditorElement &picture);
  void Replace(const TEditorElement &picture, const std::string &source, bool keepsSize);
  void EditIncluded();
  void ImageResize(int id, QSize size);
  void FitTaken(const std::vector<std::string> &addresses, int chosen = 0, bool keepsFile = false);
  void FitFile(const TEditorElement &picture, QSize shown, bool isSharp = true);
  void KeepTakenOut();
  void RestoreTakenBack();

  std::string FileOf(const std::string &address) const;
  QSize SizeOf(const std::string &address) const;
  Editor &TheEditor() const;

  TMessagePage &page_;
  TWorkspace &workspace_;
  TObjectsGrid *objects_;
  std::map<int, TJobHandle> resizing_; // by element
  std::vector<std::string> taken_;     // pasted or dropped a moment ago
  int room_ = 0;                       // for a new picture at the caret
  TJobHandle restoring_;
  TMessageContent::TAddresses shown_; // by the message, as it was told last
};
