// The gallery: people pick a design, and it becomes their message. It opens at once with what lies on this machine; the
// templates of the online service and missing pictures come while it is open.
#pragma once
#include "templates/OnlineTemplates.h"
#include "templates/TemplateGallery.h"
#include "templates/windows/ThumbnailMaker.h"
#include "ui/TradForm.h"
#include <QTimer>
#include <map>

class QCheckBox;
class QHBoxLayout;
class QLabel;
class QListWidget;
class QPushButton;
class QToolButton;
class TMessageImport;
class TSession;
class TTemplateList;
class TTemplatePreview;

class TFormSelectTemplate : public TTradForm {
  Q_OBJECT
public:
  TFormSelectTemplate(TSession &session, TOnlineTemplates &online);
  ~TFormSelectTemplate() override;

  /// True when the message is another one now.
  bool Execute(TMessageImport &message);

protected:
  void done(int result) override;
  void LanguageChanged() override;

private:
  QWidget *MakeCategories();
  QWidget *MakeTemplates();
  QWidget *MakePreview();
  QWidget *MakeFooter();
  QToolButton *AddTool(QHBoxLayout &row, const char *name, const char *icon, std::function<void()> run);
  void AddKeys();

  void CalcMissingThumbs(bool force);
  void ThumbnailMade(const std::string &picture);
  /// Shows one of the two lists of categories, with the last one that was used.
  void ShowCategories(bool old);
  void FillCategories(const std::string &selected);
  void SelectCategory();
  void ShowSelected();
  void CatalogueCame();
  void PictureCame(const std::string &address);
  void NewsClicked();
  void SendNews();

  const TThemeGroupObject *Category() const;
  const TGalleryTemplate *Selected() const;
  QImage PictureOf(const TGalleryTemplate &shown) const;
  void Step(int by);
  void Import();
  void ShowFiles();
  void Rename();
  void Delete();
  void RefreshPictures();
  /// After a change on the disk; `name` is selected then.
  void ReadAgain(const std::string &name);
  bool Take(TMessageImport &message);
  void RememberLast(const std::string &id);

  TSession &session_;
  TOnlineTemplates &online_;
  TTemplateGallery gallery_;
  TThumbnailMaker thumbnails_;
  std::vector<TThemeGroupObject> categories_;            // in the list
  std::vector<TGalleryTemplate> templates_;              // of the selected category
  std::map<std::string, std::function<void()>> waiting_; // for pictures that are drawn for the service
  std::string reselect_;                                 // the last template that was used, until it was selected again
  bool showsOld_ = false, isFilling_ = false, hasChosen_ = false;

  QListWidget *lbTheme_;
  QPushButton *oldTemplates_, *import_;
  QLabel *state_, *title_, *author_;
  TTemplateList *list_;
  TTemplatePreview *preview_;
  QToolButton *showFiles_, *showDetails_, *rename_, *delete_, *refresh_, *credentials_;
  QCheckBox *news_;
  QTimer newsTimer_;
};
