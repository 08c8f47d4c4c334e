/*
 * Builds windows, menus, pages and dialogs with sample texts, and lists them by name for a
 * gallery. Pages made of several controls have a function of their own, while a dialog that needs
 * nothing but constructor arguments goes through Form. Either way a TPiece holds a function that
 * yields a new widget, owned by the caller. Inside a page the children are plain pointers: a
 * layout, tab or window gives them a Qt parent, which deletes them with the page.
 */
#include "ui/gallery/Pieces.h"
#include "shared/Loc.h"
#include "ui/ChoiceForm.h"
#include "ui/CredentialsForm.h"
#include "ui/DateTimeForm.h"
#include "ui/DrawButton.h"
#include "ui/DrawHintZone.h"
#include "ui/DrawPanel.h"
#include "ui/DrawTab.h"
#include "ui/FontForm.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include "ui/MsgForm.h"
#include "ui/NetProgress.h"
#include "ui/PromptForm.h"
#include "ui/WaitForm.h"
#include "ui/dialogs/AboutForm.h"
#include "ui/dialogs/FormOptionsAffichage.h"
#include "ui/dialogs/ImgReplaceForm.h"
#include "ui/dialogs/ImportForm.h"
#include "ui/dialogs/SmtpSetupForm.h"
#include "ui/dialogs/SoundForm.h"
#include "ui/dialogs/TextReplaceForm.h"
#include "ui/web/IE4WebBrowser.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QDoubleSpinBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QStatusBar>
#include <QTabWidget>
#include <QToolBar>
#include <QTreeWidget>

namespace {

// Turns a dialog class and its arguments into a maker that can run later and more than once. The
// lambda captures copies, so the temporaries in the GalleryPieces list may be gone by then. TForm
// is named by the caller, the argument types are deduced.
template <class TForm, class... TArguments> auto Form(const TArguments &...arguments) {
  return [=]() -> std::unique_ptr<QWidget> { return std::make_unique<TForm>(arguments...); };
}

const char *const LongText =
    "Le fichier « Clients été 2024.csv » contient 12 480 lignes, dont 37 sans adresse.|"
    "Voulez-vous importer les autres et enregistrer les lignes écartées dans un fichier à part ?";

// Gives 119 numbered lines, i running from 1 to 119, and ends each with a bar, the last one too.
std::string ManyLines() {
  std::string text;
  for (int i = 1; i < 120; ++i)
    text += "550 5.1.1 <anna.schmidt" + std::to_string(i) + "@example.org>: Recipient address rejected|";
  return text;
}

// Puts common Qt controls on one page in different states: filled, empty, disabled, ticked, half
// ticked. The grid has the heading in row 0 and the buttons in row 2, both across two columns,
// with the two group boxes side by side between them.
std::unique_ptr<QWidget> Controls() {
  auto page = std::make_unique<QWidget>();
  const auto grid = new QGridLayout(page.get());
  const auto heading = new QLabel("Newsletter de printemps");
  heading->setFont(Face(Type::Heading));
  grid->addWidget(heading, 0, 0, 1, 2);

  const auto fields = new QGroupBox("Expéditeur");
  const auto f = new QGridLayout(fields);
  const auto edit = new QLineEdit("Marie Lefèvre");
  const auto empty = new QLineEdit;
  empty->setPlaceholderText("nom@exemple.fr");
  const auto disabled = new QLineEdit("indisponible");
  disabled->setEnabled(false);
  const auto combo = new QComboBox;
  combo->addItems({"UTF-8", "ISO-8859-1", "Windows-1252"});
  const auto editable = new QComboBox;
  editable->setEditable(true);
  editable->addItem("smtp.example.org");
  // A QSpinBox goes from 0 to 99 unless told otherwise, so 25 fits, while 587 would become 99
  // without a call of setMaximum.
  const auto spin = new QSpinBox;
  spin->setValue(25);
  int row = 0;
  // The pair type is spelled out because the fields are of different classes and have to meet as
  // QWidget pointers.
  for (const auto &[text, field] : std::initializer_list<std::pair<const char *, QWidget *>>{{"Nom", edit},
                                                                                             {"Adresse", empty},
                                                                                             {"Copie", disabled},
                                                                                             {"Codage", combo},
                                                                                             {"Serveur", editable},
                                                                                             {"Port", spin}}) {
    f->addWidget(new QLabel(text), row, 0);
    f->addWidget(field, row++, 1);
  }
  grid->addWidget(fields, 1, 0);

  const auto choices = new QGroupBox("Options");
  const auto column = new QVBoxLayout(choices);
  const auto check = new QCheckBox("Suivre les ouvertures");
  check->setChecked(true);
  const auto partly = new QCheckBox("Suivre les liens");
  partly->setTristate(true);
  partly->setCheckState(Qt::PartiallyChecked);
  const auto off = new QCheckBox("Lien de désinscription");
  const auto greyed = new QCheckBox("Réservé aux comptes avancés");
  greyed->setChecked(true);
  greyed->setEnabled(false);
  // Radio buttons with the same parent exclude one another, so both belong in this box: ticking
  // one clears the other.
  const auto one = new QRadioButton("Envoyer maintenant"), two = new QRadioButton("Programmer l'envoi");
  one->setChecked(true);
  for (const auto widget : std::initializer_list<QWidget *>{check, partly, off, greyed, one, two})
    column->addWidget(widget);
  const auto slider = new QSlider(Qt::Horizontal);
  slider->setValue(40);
  column->addWidget(slider);
  const auto bar = new QProgressBar;
  bar->setValue(62);
  column->addWidget(bar);
  column->addStretch();
  grid->addWidget(choices, 1, 1);

  const auto buttons = new QHBoxLayout;
  // Adds a button to the row and returns it, so that a caller can change its state in the same
  // line. An empty icon name leaves the button without an icon and doesn't ask Icon for one.
  const auto add = [&](const char *text, const char *icon) {
    const auto button = new QPushButton(text);
    if (*icon) button->setIcon(Icon(icon));
    buttons->addWidget(button);
    return button;
  };
  add("Envoyer", "paper-plane-tilt")->setDefault(true);
  add("Aperçu", "eye");
  add("Fermer", "");
  add("Indisponible", "lock")->setEnabled(false);
  add("Supprimer", "trash")->setProperty("danger", true);
  const auto flat = add("Discret", "question");
  flat->setFlat(true);
  buttons->addStretch();
  // The buttons get the page as their parent here, when their layout joins the grid; until then
  // they have none.
  grid->addLayout(buttons, 2, 0, 1, 2);
  page->resize(680, 480);
  return page;
}

std::unique_ptr<QWidget> MainWindow() {
  auto window = std::make_unique<QMainWindow>();
  const auto file = window->menuBar()->addMenu("Fichier");
  for (const auto name : {"Édition", "Affichage", "Message", "Envoi", "Aide"}) window->menuBar()->addMenu(name);
  file->addAction("Ouvrir");
  const auto bar = window->addToolBar("Outils");
  bar->setMovable(false);
  // An empty name stands for a separator, which takes a place among the bar's actions like a
  // button.
  for (const auto name : {"folder-open", "floppy-disk", "", "arrow-u-up-left", "arrow-u-up-right", "", "text-b",
                          "text-italic", "text-underline", "", "link", "image", "table", "", "magnifying-glass"})
    *name ? (void)bar->addAction(Icon(name), name) : (void)bar->addSeparator();
  // Counting the separators at 2 and 5, action 6 is text-b and action 4 is arrow-u-up-right.
  bar->actions()[6]->setCheckable(true);
  bar->actions()[6]->setChecked(true);
  bar->actions()[4]->setEnabled(false);
  const auto tabs = new QTabWidget;
  tabs->setDocumentMode(true);
  const auto tree = new QTreeWidget;
  tree->setHeaderLabels({"Campagne", "Envoyée le", "Destinataires"});
  for (const auto name : {"Soldes d'hiver", "Vœux 2025", "Invitation au salon", "Nouveau catalogue"}) {
    const auto item = new QTreeWidgetItem(tree, {name, "12/01/2025", "4 812"});
    item->setIcon(0, Icon("envelope-simple"));
    // Only Vœux 2025 begins with V and is ticked. The call is made for the others too, since an
    // item without a check state shows no box, like the child added below.
    item->setCheckState(0, name[0] == 'V' ? Qt::Checked : Qt::Unchecked);
  }
  new QTreeWidgetItem(tree->topLevelItem(1), {"Relance", "15/01/2025", "1 204"});
  tree->topLevelItem(1)->setExpanded(true);
  tree->topLevelItem(1)->setSelected(true);
  // Sorting comes on last: it may reorder the items at once, and topLevelItem(1) above must still
  // be Vœux 2025.
  tree->setSortingEnabled(true);
  tree->setColumnWidth(0, 260);
  tabs->addTab(tree, Icon("archive"), "Campagnes");
  tabs->addTab(new QWidget, Icon("users"), "Destinataires");
  tabs->addTab(new QPlainTextEdit("Bonjour"), Icon("envelope-open"), "Message");
  window->setCentralWidget(tabs);
  window->statusBar()->showMessage("4 campagnes");
  window->resize(760, 380);
  return window;
}

std::unique_ptr<QWidget> Menu() {
  auto menu = std::make_unique<QMenu>();
  menu->addAction(Icon("folder-open"), "&Ouvrir…")->setShortcut(QKeySequence::Open);
  menu->addAction(Icon("floppy-disk"), "Enregistrer")->setShortcut(QKeySequence::Save);
  menu->addSeparator();
  const auto check = menu->addAction("Afficher la barre d'état");
  check->setCheckable(true);
  check->setChecked(true);
  menu->addMenu("Campagnes récentes")->addAction("x");
  menu->addAction(Icon("trash"), "Supprimer")->setEnabled(false);
  // Entry 1 is Enregistrer; making it active shows it highlighted without a mouse over it.
  menu->setActiveAction(menu->actions()[1]);
  return menu;
}

// Shows the drawn controls: a column of buttons at the left, and at the right a tab control whose
// first page holds a hint, a panel and two gauges.
std::unique_ptr<QWidget> DrawnControls() {
  auto page = std::make_unique<QWidget>();
  const auto row = new QHBoxLayout(page.get());
  const auto buttons = new QVBoxLayout;
  for (const auto &[icon, text] :
       {std::pair("users", "Destinataires"), std::pair("envelope-open", "Message"), std::pair("prohibit", "Listes"),
        std::pair("paper-plane-tilt", "Envoi"), std::pair("chart-bar", "Résultats")}) {
    const auto button = new TDrawButton;
    button->setText(text);
    button->setIcon(Icon(icon));
    // The buttons share a parent once laid out, so at most one of them stays checked.
    button->setAutoExclusive(true);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // Among these icon names just envelope-open begins with e, so Message is the checked button.
    button->setChecked(*icon == 'e');
    buttons->addWidget(button);
  }
  buttons->addStretch();
  row->addLayout(buttons);

  const auto tabs = new TDrawTab;
  const auto first = new QWidget;
  const auto column = new QVBoxLayout(first);
  const auto hint = new TDrawHintZone;
  hint->SetCaption("Vérifiez l'<b>en-tête</b> avant l'envoi : c'est lui que vos destinataires voient d'abord. <link>En "
                   "savoir plus</link>");
  column->addWidget(hint);
  const auto panel = new TDrawPanel;
  panel->setMinimumHeight(80);
  column->addWidget(panel);
  // One gauge runs an animation without a position, the other stands at 70 of 200, which is 35
  // percent.
  const auto moving = new TimGauge, known = new TimGauge;
  moving->StartAnimation();
  known->SetRange(0, 200);
  known->SetPosition(70);
  column->addWidget(moving);
  column->addWidget(known);
  column->addStretch();
  // AddPage receives a name and an icon but no caption, so the title is set on the page itself
  // beforehand.
  first->setWindowTitle("En-tête");
  tabs->AddPage(first, "tsHeader", "identification-card");
  for (const auto &[name, title, icon] : {std::tuple("tsHtml", "HTML", "code"), std::tuple("tsHidden", "Caché", "x"),
                                          std::tuple("tsText", "Texte", "text-t")}) {
    const auto other = new QWidget;
    other->setWindowTitle(title);
    tabs->AddPage(other, name, icon);
  }
  // Refuses tsHidden, so of the four pages added three may show a tab. ReCreateTabs follows so
  // that the tabs are built with this answer in place.
  tabs->OnIsTabVisible = [](const std::string &name) { return name != "tsHidden"; };
  tabs->ReCreateTabs();
  row->addWidget(tabs, 1);
  page->resize(760, 340);
  return page;
}

// A page with three check boxes for the options dialog. They are tied to no setting, so Apply has
// nothing to do.
class TSampleOptions : public TOptionsPage {
public:
  TSampleOptions() {
    const auto column = new QVBoxLayout(this);
    for (const auto text :
         {"Afficher les destinataires en premier", "Demander avant chaque envoi", "Garder une trace des envois"})
      column->addWidget(new QCheckBox(text));
    column->addStretch();
  }
  void Apply() override {}
};

// The three entries share one maker, and each call of it gives a new page. The closing 1 fits the
// second entry both by its number and by its place counted from 0.
std::unique_ptr<QWidget> Options() {
  const auto make = [] { return new TSampleOptions; };
  return std::make_unique<TFormOptionsAffichage>(std::vector<TOptionsEntry>{{0, "qsProductName", "translate", make},
                                                                            {1, "qsHtmFiles", "code", make},
                                                                            {5, "qsAllFiles", "folders", make}},
                                                 1);
}

// Lays out one label per file of the icon resource, 30 to a row: icon 65 comes to row 2, column 5.
std::unique_ptr<QWidget> AllIcons() {
  auto page = std::make_unique<QWidget>();
  const auto grid = new QGridLayout(page.get());
  grid->setSpacing(4);
  int i = 0;
  for (const auto &file : QDir(":/icons").entryList()) {
    // Takes what stands before the first dot, so a file eye.svg would give eye, the form in which
    // Icon is asked on the other pages.
    const auto name = file.section('.', 0, 0);
    const auto label = new QLabel;
    label->setPixmap(Icon(name.toStdString()).pixmap(32, 32));
    label->setToolTip(name);
    grid->addWidget(label, i / 30, i % 30);
    ++i;
  }
  return page;
}

// Returns as soon as the address is given; nothing here waits until the page has been loaded.
std::unique_ptr<QWidget> HostedPage() {
  auto browser = std::make_unique<TIE4WebBrowser>(PageKind::Program);
  browser->resize(900, 620);
  browser->Navigate2("sample.html");
  return browser;
}

} // namespace

// Calling this builds no widget: the functions are just stored, but the arguments of Form, such as
// the 119 lines of ManyLines, are worked out now. Fields that a question leaves out keep the
// default of its type.
std::vector<TPiece> GalleryPieces() {
  return {
      {"controls", Controls},
      {"drawn-controls", DrawnControls},
      {"main-window", MainWindow},
      {"menu", Menu},
      {"grid", GridPiece},
      {"notice", Form<TMsgForm>(TQuestion{.text = Loc("qsCredentialsPrompt"), .picture = Picture::Information})},
      {"question",
       Form<TMsgForm>(TQuestion{.text = LongText, .buttons = Buttons::YesNoCancel, .picture = Picture::Question})},
      {"delete", Form<TMsgForm>(TQuestion{.text = "Supprimer la campagne « Soldes » ?",
                                          .buttons = Buttons::YesNo,
                                          .picture = Picture::Stopped,
                                          .destroys = true})},
      {"no-more", Form<TMsgForm>(TQuestion{
                      .text = "<b>Attention</b>|Le domaine <link>example.org</link> n'autorise pas cet expéditeur.",
                      .buttons = Buttons::OkCancel,
                      .picture = Picture::Question,
                      .html = true,
                      .noMoreText = "Ne plus afficher ce message"})},
      {"long", Form<TMsgForm>(TQuestion{.text = ManyLines(), .picture = Picture::Error})},
      {"prompt", Form<TPromptForm>(TTextQuestion{.text = "Nom de la nouvelle campagne", .value = "Printemps 2025"})},
      {"choice", Form<TChoiceForm>(TChoiceQuestion{.text = "Une archive porte déjà ce nom.",
                                                   .choices = {"Remplacer l'archive", "Renommer l'ancienne"},
                                                   .picture = Picture::Question})},
      {"choice-list",
       Form<TChoiceForm>(TChoiceQuestion{.text = "Où placer les adresses ?",
                                         .choices = {"Dans une colonne existante", "Dans une nouvelle colonne"}},
                         int(Buttons::OkCancel), std::vector<std::string>{"E-mail", "Copie"})},
      {"date-time",
       Form<TDateTimeForm>(true, 30, std::string("L'envoi commencera à ce moment si l'ordinateur est allumé."))},
      {"credentials", Form<TCredentialsForm>(std::string("marie"), std::string("secret"))},
      {"font",
       Form<TFontForm>(TFontChoice{.name = "Liberation Serif", .size = 18, .bold = true, .color = QColor(0xB03060)})},
      {"wait", Form<TWaitForm>(std::string("Import des destinataires…"), true)},
      {"net-progress", Form<TFormNetProgress>()},
      {"smtp",
       Form<TSmtpSetupForm>(TSmtpSetupFields{.authenticated = true, .userName = "marie", .password = "secret"})},
      {"import-page", Form<TImportForm>(std::string())},
      {"replace-picture", Form<TImgReplaceForm>(std::string("http://www.example.org/images/logo.png"), std::string())},
      {"sound", Form<TSoundForm>(std::string(), std::string())},
      {"replace-text", Form<TTextReplaceForm>(TTextReplaceForm::Replace, std::string("<b>Bonjour</b>"))},
      {"about", Form<TAboutForm>()},
      {"options", Options},
      {"icons", AllIcons},
      {"hosted-page", HostedPage},
  };
}
