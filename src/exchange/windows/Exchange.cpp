/*
 * Connects the page's commands for import, export and preview, and puts tips over an empty design
 * or text view. Each command gets an action and a condition, both of which look at the tab and the
 * campaign when they are called. The imports commit the page, ask before they replace something,
 * let the person choose a source and leave the reading to import_. After that, Show() may ask for
 * another tab through the page's signal.
 */
#include "exchange/windows/Exchange.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "exchange/MessageExport.h"
#include "exchange/MessageImport.h"
#include "exchange/ProgramPreviews.h"
#include "exchange/windows/ContentSrcForm.h"
#include "online/InternetContext.h"
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "templates/windows/SelectTemplate.h"
#include "ui/DrawHintZone.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include "ui/dialogs/ImportForm.h"
#include "workspace/CampaignArchives.h"
#include "workspace/Workspace.h"
#include "workspace/windows/OpenCampaignForm.h"
#include <QAction>
#include <QMenu>
#include <QVBoxLayout>

namespace {

/// All act on the view that is shown: on the text version in its tab, else on the HTML.
class TExchange : public QObject {
public:
  // The page becomes the parent and so the owner; page and workspace are kept as references and
  // have to outlive this object.
  TExchange(TMessagePage &page, TWorkspace &workspace) : QObject(&page), page_(page), w_(workspace) {
    export_.WriteIcon = [](const std::string &path) {
      IconPixmap("layout", 48, 1, Tone::Accent).save(QString::fromStdString(path));
    };
    ConnectImportAndExport();
    ConnectPreviews();
    OfferTemplates();
    OfferText();
  }

private:
  bool IsText() const { return page_.ActiveTab() == "tsText"; }
  bool IsOpen() const { return w_.Campaign.IsOpen(); }

  void ConnectImportAndExport() {
    // Asks about the view that is shown: with an empty text version and HTML present, export is
    // off in the text tab and on in the others.
    const auto hasContent = [this] {
      const TMessageContent &content = w_.Campaign.Content;
      return IsOpen() && (IsText() ? !content.GetText().empty() : content.HasHtml());
    };
    page_.Commands().Connect(
        "TBXImport", [this] { IsText() ? ImportText() : ImportHtml(); }, [this] { return IsOpen(); });
    page_.Commands().Connect(
        "TBXimportHeadersFromArchives", [this] { ImportHeaders(); }, [this] { return IsOpen(); });
    page_.Commands().Connect(
        "TBXItem9", [this] { IsText() ? export_.TextToFile() : export_.HtmlToFile(); }, hasContent);
    page_.Commands().Connect(
        "TBXExport", [this] { export_.HtmlToTemplates(); }, [this, hasContent] { return !IsText() && hasContent(); });
  }

  // Commit comes before the content is looked at, so that the question goes by the message as it
  // stands after it. Without HTML nothing is asked; with attachments the question names them.
  void ImportHtml() {
    page_.Commit();
    std::vector<std::string> attached;
    for (const std::string &file : w_.Campaign.Content.Attachments) attached.push_back(FileNameOf(file));
    const std::string question =
        attached.empty() ? Loc("qsOverwriteHtml") : LocFormat("qsOverwriteHtmlKeepsFiles", NamesOf(attached));
    if (w_.Campaign.Content.HasHtml() && !ConfirmAct(w_.Ask, question, "qsReplace", true)) return;
    // Stays false when the person cancels, when an import reports no success, and for Studio,
    // which just opens a page in the browser. The tab then doesn't change.
    bool isTaken = false;
    switch (TContentSrcForm().Execute()) {
    case ContentSource::LocalFile: isTaken = import_.HtmlFromFile(); break;
    case ContentSource::WebPage: isTaken = ImportPage(); break;
    case ContentSource::Campaign: {
      isTaken = FromCampaign(TOpenCampaignForm::Purpose::TakeHtml,
                             [this](const std::string &folder) { return import_.HtmlFromCampaign(folder); });
      break;
    }
    case ContentSource::Templates: isTaken = SelectHtmlTemplate(); break;
    case ContentSource::Studio: BrowseUrl(LocUrl("~TovarelleStudio")); break;
    default: break;
    }
    // Someone who works in the source stays there; from any other tab the result is shown in the
    // visual one.
    if (isTaken && page_.ActiveTab() != "tsSource") Show("tsWysiwyg");
  }

  /// Of a campaign or an archive that the person chooses.
  bool FromCampaign(TOpenCampaignForm::Purpose purpose, const std::function<bool(const std::string &folder)> &import) {
    // An empty answer means that nothing was chosen. The caller gets false for that, for an abort
    // and for an error, and only the error is told.
    const std::string chosen = TOpenCampaignForm(w_, purpose).Execute();
    if (chosen.empty()) return false;
    try {
      // The TCampaignToRead is a temporary that lives until the import has returned, so the folder
      // is there for as long as it is read.
      return import(TCampaignToRead(w_, chosen, TCampaignToRead::Message).Folder());
    } catch (const EAbort &) {
    } catch (const ETovarelle &error) {
      w_.Ask.Tell(error.what(), Picture::Error);
    }
    return false;
  }

  void ImportHeaders() {
    const std::string chosen = TOpenCampaignForm(w_, TOpenCampaignForm::Purpose::TakeHeader).Execute();
    if (!chosen.empty() && TCampaignArchives(w_).ImportHeaders(chosen)) Show("tsHeader");
  }

  bool ImportPage() {
    // Offers the address that the present HTML came from, unless that was a local source. The
    // import starts after Ok with an address.
    TImportForm form(w_.Campaign.Content.IsHtmlLocal() ? "" : w_.Campaign.Content.SourceUrl());
    return form.ShowModal() == Modal::Ok && !form.Address().empty() && import_.HtmlFromWeb(form.Address());
  }

  bool SelectHtmlTemplate() { return TFormSelectTemplate(w_, templates_).Execute(import_); }

  /// An empty page is the hardest start: a tip over it offers one, for as long as `isWanted`.
  void Offer(const char *name, const char *icon, QBoxLayout *over, int position, const std::function<bool()> &isWanted,
             const std::function<void()> &accepted) {
    const auto area = new QWidget; // a tip is shown and hidden with all tips, this one with the empty page
    const auto column = new QVBoxLayout(area);
    column->setContentsMargins(0, 0, 0, 0);
    const auto hint = new TDrawHintZone(area);
    hint->setObjectName(name);
    hint->SetIcon(icon);
    column->addWidget(hint);
    (new TFormTexts(area, "MessageExchange"))->Fill();
    connect(hint, &TDrawHintZone::LinkClicked, this, [this, name, accepted] { PostCommand(this, name, accepted); });
    over->insertWidget(position, area);
    // The outer area follows the state of the message, and the hint inside it keeps its own
    // visibility. Evaluated once right away, then whenever a campaign opens or its content
    // changes.
    const auto show = [this, area, isWanted] { area->setVisible(IsOpen() && isWanted()); };
    connect(&w_.Campaign, &TCampaign::Opened, area, show);
    connect(&w_.Campaign, &TCampaign::ContentChanged, area, show);
    show();
  }

  void OfferTemplates() {
    const auto design = static_cast<QBoxLayout *>(page_.Design().layout());
    Offer(
        "hzTemplates", "layout", design, 0, [this] { return !w_.Campaign.Content.HasHtml(); },
        [this] {
          page_.Commit();
          if (!SelectHtmlTemplate()) return;
          Show("tsWysiwyg");
          page_.Design().FocusView(); // the hint had the keyboard, and is gone
        });
    // The tip at position 0 has moved the first item to 1; this gives that item the spare height.
    design->setStretch(1, 1);
  }

  // Offered when there is HTML to convert and the text is blank, spaces included. The tip goes
  // right above TextMemo, which must already stand in a box layout.
  void OfferText() {
    const auto text = page_.findChild<QWidget *>("TextMemo");
    const auto column = static_cast<QBoxLayout *>(text->parentWidget()->layout());
    Offer(
        "hzText", "text-aa", column, column->indexOf(text),
        [this] { return w_.Campaign.Content.HasHtml() && TrimView(w_.Campaign.Content.GetText()).empty(); },
        [this] { page_.Commands().Action("TBXConvertToText")->trigger(); });
  }

  // Reached with the text tab in front, so no tab has to be shown afterwards and the results of
  // the imports aren't needed. Blank text is replaced without a question.
  void ImportText() {
    page_.Commit();
    if (!TrimView(w_.Campaign.Content.GetText()).empty() &&
        !ConfirmAct(w_.Ask, Loc("qsOverwriteTextVersion"), "qsReplace", true))
      return;
    switch (TContentSrcTextForm().Execute()) {
    case ContentSource::LocalFile: import_.TextFromFile(); break;
    case ContentSource::Campaign:
      FromCampaign(TOpenCampaignForm::Purpose::TakeText,
                   [this](const std::string &folder) { return import_.TextFromCampaign(folder); });
      break;
    default: break;
    }
  }

  /// The menu offers this also while another page is shown.
  void Show(const char *tab) { emit page_.PageWanted("nbpMessage", tab); }

  void ConnectPreviews() {
    // The pointer to a member function lets the three previews share one way of connecting; an
    // empty key sequence means no shortcut.
    const auto connectPreview = [this](const char *name, void (TProgramPreviews::*show)(const TRow &, bool) const,
                                       const QKeySequence &keys) {
      page_.Commands().Connect(
          name, [this, show] { Preview(show); }, [this] { return IsOpen(); });
      page_.Commands().Action(name)->setShortcut(keys);
    };
    connectPreview("TBXIEPreview", &TProgramPreviews::InBrowser, QKeySequence(Qt::CTRL | Qt::Key_F9));
    connectPreview("TBXOEPreview", &TProgramPreviews::InMailProgram, QKeySequence(Qt::Key_F9));
    connectPreview("Afficherlesource1", &TProgramPreviews::Source, {});
    for (QMenu *menu : {&page_.Previews(), page_.Menus().front()})
      connect(menu, &QMenu::aboutToShow, this, &TExchange::PreviewInOnPopup);
    PreviewInOnPopup();
  }

  void Preview(void (TProgramPreviews::*show)(const TRow &, bool) const) {
    // Takes the current recipient, else the campaign's first. Without recipients the row stays
    // empty and the preview is still called.
    TRow row = w_.Recipients.GetCurrent();
    if (!row && w_.Campaign.Recipients.GetCount() > 0) row = w_.Campaign.Recipients.Get(0);
    try {
      (previews_.*show)(row, !IsText());
    } catch (const ETovarelle &error) {
      w_.Ask.Tell(error.what(), Picture::Error);
    }
  }

  /// The person may have chosen another mail program since; without one there is nothing to preview in.
  void PreviewInOnPopup() {
    QAction *action = page_.Commands().Action("TBXOEPreview");
    const auto program = RetrieveCurrentMailerDetails();
    action->setVisible(program.has_value());
    if (program) action->setText(QString::fromStdString(LocFormat("qsGenericPreviewIn", program->name)));
  }

  TMessagePage &page_;
  TWorkspace &w_;
  // The members from here on are initialized with w_, so it has to be declared before them.
  TMessageImport import_{w_, w_.Internet};
  TMessageExport export_{w_};
  // The secret is fetched through a function when it is needed, not once at construction.
  TOnlineTemplates templates_{w_, w_.Internet, [this] { return w_.Tracking.Secret(); }};
  TProgramPreviews previews_{w_};
};

} // namespace

void ConnectExchange(TMessagePage &page, TWorkspace &workspace) { new TExchange(page, workspace); }
