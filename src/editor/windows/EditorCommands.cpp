#include "editor/windows/EditorCommands.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include <QAction>
#include <QMenu>

namespace {

struct TEntry {
  const char *name, *icon;
  const char *copies = ""; // other names, parted by blanks
};

constexpr TEntry Commands[] = {
    // Clipboard and steps, on whatever is edited
    {"TBXUndo", "arrow-u-up-left", "TBXUndoSrc TBXUndo1 TBX_Undo TBxEditAnnuler EditMenuUndoItem TBXUndoHeader"},
    {"TBXRedo", "arrow-u-up-right", "TBXRedoSrc TBXRedo1"},
    {"TBXCut", "scissors", "TBXCutSrc TBXCut1 TBX_Cut TBxEditCouper EditMenuCutItem TBXCutHeader"},
    {"TBXCopy", "copy", "TBXCopySrc TBXCopy1 TBX_Copy TBxEditCopier EditMenuCopyItem TBXCopyHeader"},
    {"TBXPaste", "clipboard-text", "TBXPasteSrc TBXPaste1 TBX_Paste TBxEditColler EditMenuPasteItem TBXPasteHeader"},
    {"TBX_PasteTextOnly", "text-t", "TBX_PasteTextOnly1"},
    {"TBX_Delete", "trash", "TBxEditSupprimer EditMenuDeleteItem"},
    {"TBX_SelectAll", "selection-all", "TBxEditSelectAll EditMenuSelectAllItem"},
    {"aShowSeek", "magnifying-glass"},
    {"aCloseSeek", "x"},
    {"aLaunchSeek", "magnifying-glass"},
    {"aSeekNext", "caret-down"},
    {"aSeekPrev", "caret-up"},

    // The content as a whole
    {"TBXNew", "file-dashed", "TBXNewSrc TBXItem1"},
    {"TBXImport", "download-simple", "TBXImportSrc TBXImportText"},
    {"TBXExport", "layout", "TBXItem25"},
    {"TBXItem9", "export", "TBXItem26 TBXExportText"},
    {"TBXConvertToText", "text-aa", "TBXConvertToTextSrc"},
    {"TBXPrint", "printer"},
    {"TBXPrintPreview", "file-magnifying-glass"},
    {"TBXOEPreview", "envelope-open", "TBXOEPreviewSrc TBXOEPreviewText"},
    {"TBXIEPreview", "browser", "TBXIEPreviewSrc"},
    {"Afficherlesource1", "file-code"},
    {"aLSTest", "shield-check", "TbxLSTestHead TbxLSTestWysiwyg TbxLSTestSource tbxLSTestText"},
    {"TBXClearHeader", "eraser"},
    {"TBXimportHeadersFromArchives", "archive"},

    // Letters and paragraphs
    {"TBXBold", "text-b"},
    {"TBXItalic", "text-italic"},
    {"TBXUnderline", "text-underline"},
    {"TBXFontColor", "text-a-underline"},
    {"TBXBkColor", "highlighter"},
    {"TBXListNum", "list-numbers"},
    {"TBXListPuces", "list-bullets"},
    {"TBXDecIndent", "text-outdent"},
    {"TBXIncIndent", "text-indent"},
    {"TBXalLeft", "text-align-left"},
    {"TBXAlCenter", "text-align-center"},
    {"TBXAlRight", "text-align-right"},
    {"TBXalJustify", "text-align-justify"},

    // Links, pictures and the page
    {"TBXLink", "link"},
    {"InsrerunLien1", "link"},
    {"Propritsdulien1", "link"},
    {"TBXImage", "image", "InsreruneImage1"},
    {"Remplacerlimage1", "swap", "ImageChangeItem"},
    {"Propritdelimage1", "image-square"},
    {"TBXBgSound", "music-note"},
    {"Ajouterunfondsonore1", "pencil-simple"},
    {"TBXBkgnd", "paint-bucket", "Changerlefonddelapage1 Propritsdelapage1"},
    {"Insreruntexte1", "text-t"},
    {"Remplacerletexte1", "swap"},
    {"TBXLine", "minus"},
    {"Sautdeligne1", "arrow-bend-up-left"},
    {"Paragraphe1", "paragraph"},
    {"Division1", "square"},
    {"Espacenonscable1", "dots-three"},
    {"TBXDetails", "code-simple"},

    // Tables
    {"TBXTableau", "table", "Tableau2"},
    {"Colonne1", "columns-plus-right"},
    {"Ligne1", "rows-plus-bottom"},
    {"Cellule1", "plus-square"},
    {"Colonne2", "columns"},
    {"Ligne2", "rows"},
    {"Cellules1", "minus-square"},
    {"Fusionnerlescellules1", "arrows-merge"},
    {"Fractionnerlescellules1", "arrows-split"},
    {"Propritsdutableau1", "table"},
    {"Propritsdelacellule1", "square-split-horizontal"},
    {"TBXTableBorders", "grid-four"},

    // Words
    {"SpellOnDemand", "check-fat"},
    {"SpellCountWord", "hash"},
    {"SpellOptions", "gear"},
    {"SelectFrenchDico", ""},
    {"SelectAmericanDico", ""},
    {"SelectGermanDico", ""},
    {"SelectSpanishDico", ""},

    // Pictures that travel with the message, attachments and links, on their tabs
    {"TBXItem3", "check-square"},
    {"TBXItem4", "square"},
    {"tbxEditImage", "pencil-simple"},
    {"TBXRefreshCache", "arrows-clockwise"},
    {"TBXItem5", "plus"},
    {"TBXItem6", "trash"},
    {"TbxPreviewIncluded", "eye"},
    {"TBXVerifLinks", "seal-check"},
};

std::vector<std::string> Words(const std::string &text) {
  std::vector<std::string> words;
  for (size_t from = 0; from < text.size();) {
    const size_t end = std::min(text.find(' ', from), text.size());
    words.push_back(text.substr(from, end - from));
    from = end + 1;
  }
  return words;
}

} // namespace

TEditorCommands::TEditorCommands(QWidget &page) : QObject(&page), page_(page) {
  for (const TEntry &entry : Commands) {
    std::vector<QAction *> copies;
    std::vector<std::string> names = Words(entry.copies);
    names.insert(names.begin(), entry.name);
    for (const std::string &name : names) {
      const auto action = new QAction(Icon(entry.icon), "", &page_);
      action->setObjectName(QString::fromStdString(name));
      action->setEnabled(false);
      actions_[name] = action;
      models_[name] = entry.name;
      copies.push_back(action);
      connect(action, &QAction::triggered, this, [this, model = std::string(entry.name)] {
        const auto work = works_.find(model);
        if (work == works_.end()) return;
        PostCommand(&page_, model, [this, model] {
          const TWork command = works_[model];
          if (!command.can || command.can()) command.run(); // the page may have been left meanwhile
          Update();
        });
      });
    }
    // Only the first name has a text in the tables.
    connect(copies[0], &QAction::changed, this, [copies] {
      for (QAction *copy : copies) copy->setText(copies[0]->text());
    });
  }
}

void TEditorCommands::Connect(const std::string &name, std::function<void()> run, std::function<bool()> can,
                              std::function<bool()> isOn) {
  const std::string &model = models_.at(name);
  const bool isCheckable = bool(isOn);
  works_[model] = {std::move(run), std::move(can), std::move(isOn)};
  for (const auto &[copy, of] : models_)
    if (of == model) actions_[copy]->setCheckable(isCheckable);
}

QAction *TEditorCommands::Action(const std::string &name) const { return actions_.at(name); }

QMenu *TEditorCommands::Menu(const char *name, const char *icon, const std::vector<std::string> &commands) {
  const auto menu = new QMenu(&page_);
  menu->setObjectName(name);
  if (*icon) menu->setIcon(Icon(icon));
  for (const std::string &command : commands)
    if (command == "-") menu->addSeparator();
    else menu->addAction(Action(command));
  connect(menu, &QMenu::aboutToShow, this, &TEditorCommands::Update);
  return menu;
}

void TEditorCommands::Update() {
  emit AboutToUpdate();
  for (const auto &[name, action] : actions_) {
    const auto work = works_.find(models_.at(name));
    if (work == works_.end()) continue;
    action->setEnabled(!work->second.can || work->second.can());
    if (work->second.isOn) action->setChecked(work->second.isOn());
  }
}
