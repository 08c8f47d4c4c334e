// What the names in the report's templates stand for.
#include "reports/statistics/RtfText.h"
#include "reports/statistics/TrackingReport.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include "shared/Version.h"
#include <algorithm>

namespace {

using TReport = TTrackingReport;
using TValue = TReport::TValue;

std::string Number(const char *format, double value) {
  const TFormatValue values[] = {value};
  return FormatText(format, values, 1);
}
// A whole of zero or less gives 0, so an empty campaign shows "0.0 %" and nothing is divided by
// zero.
double Ratio(int64_t part, int64_t whole) { return whole <= 0 ? 0 : double(part) / double(whole); }
// A negative part counts as 0, but nothing caps the result at the top: 300 clicks on 200 messages
// give "150.0 %", since totals count repeated hits of the same person.
std::string Percent(int64_t part, int64_t whole, const char *format = "%2.1f %%") {
  return Number(format, part < 0 ? 0 : Ratio(part, whole) * 100);
}
// Nobody to share among gives the text for an unknown value rather than 0; 7 clicks by 2 people
// give "3.5".
std::string Average(int64_t all, int64_t people) {
  return people == 0 ? Loc("qsReportValueUnknown") : Number("%2.1f", Ratio(all, people));
}

// The base of the success ratios. When it comes to zero or less, Ratio turns every share of it
// into 0.
int64_t Delivered(const TReport &r) { return r.Setup().CampaignEmailCount - r.Setup().NPAI; }
// An unknown number becomes 0 here, so whoever must tell it from a real 0 asks Abuses itself, as
// CAMPAIGN_ABUSES_COUNT does through IfKnown.
int64_t Complaints(const TReport &r) { return r.Setup().Abuses.value_or(0); }
// The value is an argument and so is worked out in either case; the check decides only which text
// is shown.
std::string IfRouted(const TReport &r, const std::string &value) {
  return r.Setup().IsRouted ? value : Loc("qsReportValueUnknown");
}
// The base differs from that of OfSent. With 1000 messages sent and 200 returned, 100 people are
// 12.5 % here and 10.0 % there. What was delivered can't be told without routing, hence the check.
std::string OfDelivered(const TReport &r, int64_t part) { return IfRouted(r, Percent(part, Delivered(r))); }
std::string OfSent(const TReport &r, int64_t part) { return Percent(part, r.Setup().CampaignEmailCount); }
/// Returned mail may have been collected from other places.
bool KnowsReturned(const TReport &r) { return r.Setup().IsRouted || r.Setup().NPAI > 0; }
// Keeps a count of 0 that is known apart from one that nobody could tell.
std::string IfKnown(bool isKnown, int64_t count) { return isKnown ? NumberText(count) : Loc("qsReportValueUnknown"); }
/// "25.4 % of recipients"
std::string Share(const TReport &r, int64_t people) { return OfSent(r, people) + " " + Loc("qsReportOfSent"); }

/// What the figures count, and what came too early or too late for them.
std::string PeriodNote(const TReportCounters &c) {
  // The number of days comes from a newly made period, not from that of this report. The sentences
  // after it are added only for counts above zero, so a report without stray hits has this one
  // alone.
  std::string note = LocFormat("qsReportPeriodNote", TReportPeriod().Days());
  if (c.EarlierHits > 0) note += " " + LocFormat("qsReportEarlierHits", NumberText(c.EarlierHits));
  if (c.BeyondCharts > 0)
    note += " " + LocFormat("qsReportBeyondCharts", TReportPeriod::LongestDayRange, NumberText(c.BeyondCharts));
  if (c.LaterHits > 0) note += " " + LocFormat("qsReportLaterHits", NumberText(c.LaterHits));
  return note;
}

/// "(5.0 %)", or nothing when it isn't known.
std::string InBrackets(const TReport &r, int64_t part) {
  // The base is all that was sent, as in OfSent: 50 of 1000 give "(5.0 %)". Strong divides by what
  // was delivered instead.
  return r.Setup().IsRouted ? Percent(part, r.Setup().CampaignEmailCount, "(%2.1f %%)") : "";
}
/// The same in bold behind its name.
std::string Strong(const TReport &r, const char *name, int64_t part, TValue::TForm form) {
  if (!r.Setup().IsRouted) return "";
  const std::string share = Percent(part, Delivered(r));
  // The name is escaped here for its kind of page, because the result carries markup and Expand
  // doesn't escape values of the Html and Rtf forms. The form passed in must therefore be the one
  // its entry in Variables declares. In RTF the space after "\b" and "\b0" ends the control word
  // and isn't shown.
  return form == TValue::Html ? "(" + StringToHtml(Loc(name)) + " <b>" + share + "</b>)"
                              : "(" + RtfText(Loc(name)) + " \\b " + share + "\\b0 )";
}

// Takes a plain function pointer, so the lambdas given to it can't capture anything. Options
// follow the order of ChartPeriods: the first is the period that the "_SELECT_VALUE" names and
// FRAME_DEFAULT_URI show at the start.
std::string Options(std::string (*fileOf)(const TChartPeriod &)) {
  std::string options;
  for (const TChartPeriod &period : ChartPeriods)
    options += "<option value=\"" + fileOf(period) + "\">" + period.Label() + "</option>\r\n";
  return options;
}

/// A caption as a text of a script inside an attribute: nothing in it ends either.
std::string InScript(std::string_view text) {
  std::string result;
  for (const char c : text) {
    char escape[8] = {c};
    if (static_cast<uint8_t>(c) < ' ' || std::string_view("'\"\\<>&").find(c) != std::string_view::npos)
      std::snprintf(escape, sizeof escape, "\\u%04x", static_cast<uint8_t>(c));
    result += escape;
  }
  return result;
}

// Writes an area for each rectangle, so a link broken over two lines has two with the same caption
// and percentage. HotSpots is a public member that must be filled before the page using this map
// is built; while it is empty, the map has no areas.
std::string HotSpotMap(const TReport &r) {
  std::string map = "<MAP name=\"MailHotSpots\">\r\n";
  for (const THotspotRect &zone : r.HotSpots)
    for (const THotspotRect::TRect &rect : zone.Rects) {
      map += "<AREA shape=\"rect\" coords=\"";
      // The order left, top, right, bottom is the one HTML expects of a rectangle. The last edge
      // follows without a comma: "10,20,110,40".
      for (const int edge : {rect.Left, rect.Top, rect.Right}) map += std::to_string(edge) + ",";
      map += std::to_string(rect.Bottom) + "\" onmouseover=\"EnterContent('ToolTip','" + InScript(zone.Caption) +
             "','" + std::to_string(zone.Percent) + "');  Activate();\" onmouseout=\"deActivate()\">\r\n";
    }
  return map + "</MAP>";
}

// The entry in Variables declares this as Html, so it reaches the page unescaped. The labels are
// constants without markup characters, and a new one has to stay so.
std::string DebugInfo(const TReportCounters &c) {
  const std::pair<const char *, int64_t> counters[] = {
      {"ouvertures distinctes(réelles ou virtuelles) ", c.Openers},
      {"(1)ouverture réelles distinctes", c.RealOpeners},
      {"clics disctincts sans ouverture réelle", c.ClickersWithoutOpen},
      {"(3)click disctincts avec ouverture réelle", c.ClickersWithOpen},
      {"ouvertures cumulées réelles", c.RealOpens},
      {"ouvertures cumulées virtuelles", c.VirtualOpens},
      {"nombre de hits total", c.Hits},
      {"nombre de hits ceux utilisés dans la période", c.HitsInPeriod},
      {"nombre d'emails disctincts", c.People},
      {"(2)click distinct par destinataire", c.Clickers},
      {"clicks cumulés", c.Clicks},
      {"compteurs distincts de désincriptions", c.Unsubscribers},
      {"ouvertures estimées (1) * (2) / (3)", c.EstimatedOpeners}};
  std::string text;
  for (const auto &[label, value] : counters) text += "[" + std::string(label) + "]= " + std::to_string(value) + "\r\n";
  return text;
}

struct TVariable {
  // Compared without regard to case in GetVariableValue.
  std::string_view Name;
  // A function pointer, so an entry can work only with the report and the counters it is given,
  // and is worked out again each time a template names it.
  std::string (*Read)(const TReport &r, const TReportCounters &c);
  // Tells Expand whether to escape. An entry whose text carries markup needs Html or Rtf, or its
  // tags would be shown as text; an entry with a caption or a name from outside stays Plain, or
  // its characters could break the page.
  TValue::TForm Form = TValue::Plain;
};

// Makes an expression a lambda without captures, which turns into the pointer in Read. The
// declared return type lets literals such as "true" and whole strings stand in the same table.
// Commas must lie inside round brackets, or the preprocessor takes them for a second argument.
#define VALUE(expression)                                                                                              \
  []([[maybe_unused]] const TReport &r, [[maybe_unused]] const TReportCounters &c) -> std::string { return expression; }

// Searched from the top, so the first of two equal names would win. FRAME_CHART_URI,
// FRAME_DEFAULT_URI, FRAME_KIND and PAGE depend on the page being built; GetVariableValue answers
// them before it looks here, and an entry of the same name would never be reached.
const TVariable Variables[] = {
    {"LANGUAGE", VALUE(std::string(CommonLanguageCode(InterfaceLanguage())))},
    // The campaign
    {"CAMPAIGN_NAME", VALUE(r.Setup().CampaignName)},
    {"APPLICATION_NAME", VALUE(ProductTitle() + " - " + ProductVersion())},
    {"EXPORT_DATE", VALUE(DateText(TDateTime::Now()))},
    {"CAMPAIGN_START_DATE", VALUE(DateAndTimeInWords(r.Setup().FirstDate))},
    {"CAMPAIGN_EMAIL_COUNT", VALUE(NumberText(r.Setup().CampaignEmailCount))},
    {"CAMPAIGN_SUCCESSFULLY_COUNT", VALUE(IfRouted(r, NumberText(Delivered(r))))},
    {"CAMPAIGN_SUCCESSFULLY_RATIO", VALUE(IfRouted(r, OfSent(r, Delivered(r))))},
    {"CAMPAIGN_NPAI_COUNT", VALUE(IfKnown(KnowsReturned(r), r.Setup().NPAI))},
    {"CAMPAIGN_NPAI_RATIO", VALUE(InBrackets(r, r.Setup().NPAI))},
    {"CAMPAIGN_ABUSES_COUNT", VALUE(IfKnown(r.Setup().Abuses.has_value(), Complaints(r)))},
    {"CAMPAIGN_ABUSES_RATIO", VALUE(InBrackets(r, Complaints(r)))},
    {"CAMPAIGN_UNSUBSCRIBE_COUNT", VALUE(NumberText(c.Unsubscribers))},
    {"CAMPAIGN_UNSUBSCRIBE_RATIO", VALUE(OfSent(r, c.Unsubscribers))},
    {"PERIOD_NOTE", VALUE(PeriodNote(c))},
    {"DELIVERY_VISIBLE", VALUE(r.Setup().IsRouted ? "true" : "false")},
    {"NPAI_VISIBLE", VALUE(KnowsReturned(r) ? "true" : "false")},
    {"ABUSES_VISIBLE", VALUE(r.Setup().Abuses ? "true" : "false")},
    {"CAMPAIGN_TRANSFORM", VALUE("0")},

    // Openings and clicks
    {"SUCCESS_OPEN_RATIO", VALUE(OfDelivered(r, c.Opens()))},
    {"SUCCESS_CLIC_RATIO", VALUE(OfDelivered(r, c.Clicks))},
    {"REACT_RATIO", VALUE(Percent(c.Clickers, c.Openers))},
    {"CLICK_DISTINCT_SUCCESS_RATIO", VALUE(OfDelivered(r, c.Clickers))},
    {"AVERAGE_CLICK_RECIPIENT", VALUE(Average(c.Clicks, c.Clickers))},
    {"OPEN_DISTINCT_SUCCESS_RATIO", VALUE(OfDelivered(r, c.Openers))},
    {"AVERAGE_OPEN_RECIPIENT", VALUE(Average(c.Opens(), c.Openers))},
    {"SUCCESS_OPEN_RATIO_GLOBAL", VALUE(Strong(r, "qsStatsPrn88", c.Opens(), TValue::Html)), TValue::Html},
    {"SUCCESS_CLIC_RATIO_GLOBAL", VALUE(Strong(r, "qsStatsPrn89", c.Clicks, TValue::Html)), TValue::Html},
    {"SUCCESS_OPEN_RATIO_GLOBAL_RTF", VALUE(Strong(r, "qsStatsPrn88", c.Opens(), TValue::Rtf)), TValue::Rtf},
    {"SUCCESS_CLIC_RATIO_GLOBAL_RTF", VALUE(Strong(r, "qsStatsPrn89", c.Clicks, TValue::Rtf)), TValue::Rtf},
    {"HIT_COUNT", VALUE(NumberText(c.Hits))},
    {"HIT_USED", VALUE(NumberText(c.HitsInPeriod))},
    {"EMAIL_COUNT", VALUE(NumberText(c.People))},
    {"OPEN_DISTINCT_COUNT", VALUE(NumberText(c.Openers))},
    {"OPEN_DISTINCT_RATIO", VALUE(OfSent(r, c.Openers))},
    {"OPEN_TOTAL_COUNT", VALUE(NumberText(c.Opens()))},
    {"OPEN_TOTAL_RATIO", VALUE(OfSent(r, c.Opens()))},
    {"OPEN_ESTIMATE_COUNT", VALUE(c.EstimatedOpeners == 0 ? "nc" : NumberText(c.EstimatedOpeners))},
    {"OPEN_ESTIMATE_RATIO", VALUE(c.EstimatedOpeners == 0 ? "nc" : OfSent(r, c.EstimatedOpeners))},
    {"OPEN_ESTIMATE_VISIBLE", VALUE(c.EstimatedOpeners == 0 ? "false" : "true")},
    {"OPEN_PROSPECT_AVERAGE", VALUE(Number("%2.2f", Ratio(c.Opens(), c.Openers)))},
    {"CLICK_DISTINCT_COUNT", VALUE(NumberText(c.Clickers))},
    {"CLICK_DISTINCT_RATIO", VALUE(OfSent(r, c.Clickers))},
    {"CLICK_DISTINCT_OPEN_RATIO", VALUE(Percent(c.Clickers, c.People))},
    {"CLICK_TOTAL_COUNT", VALUE(NumberText(c.Clicks))},
    {"CLICK_TOTAL_RATIO", VALUE(OfSent(r, c.Clicks))},
    {"CLICK_TOTAL_OPEN_RATIO", VALUE(Percent(c.Clicks, c.People))},
    {"CLICK_PROSPECT_AVERAGE", VALUE(Number("%2.2f", Ratio(c.Clicks, c.Clickers)))},
    {"CLICK_UNSUBSCRIBE_COUNT", VALUE(NumberText(c.Unsubscribers))},

    // Parts of all people, who say so
    {"OPENERS_SHARE", VALUE(Share(r, c.Openers))},
    {"CLICKERS_SHARE", VALUE(Share(r, c.Clickers))},
    {"UNSUBSCRIBED_SHARE", VALUE(Share(r, c.Unsubscribers))},
    {"ESTIMATE_SHARE", VALUE(Share(r, c.EstimatedOpeners))},
    {"NPAI_SHARE", VALUE(Share(r, r.Setup().NPAI))},
    {"ABUSES_SHARE", VALUE(Share(r, Complaints(r)))},

    // Choices of a period
    {"BOARD_SELECT_OPTIONS", VALUE(Options([](const TChartPeriod &p) { return BoardName(p) + ".bmp"; })), TValue::Html},
    {"OPEN_SELECT_OPTIONS",
     VALUE(Options([](const TChartPeriod &p) { return ChartName(ChartKind::Opens, p) + ".htm"; })), TValue::Html},
    {"CLICK_SELECT_OPTIONS",
     VALUE(Options([](const TChartPeriod &p) { return ChartName(ChartKind::Clicks, p) + ".htm"; })), TValue::Html},
    {"BOARD_SELECT_VALUE", VALUE(ChartPeriods[0].Label())},
    {"OPEN_SELECT_VALUE", VALUE(ChartPeriods[0].Label())},
    {"CLICK_SELECT_VALUE", VALUE(ChartPeriods[0].Label())},

    {"MAILHOTSPOTMAP", VALUE(HotSpotMap(r)), TValue::Html},
    {"DEBUGINFO", VALUE(DebugInfo(c)), TValue::Html},
};
#undef VALUE

} // namespace

// Expand asks here after its own commands and before the language texts. None is therefore no
// error: the name may still be a language key, and otherwise its marker stays in the page.
std::optional<TValue> TTrackingReport::GetVariableValue(std::string_view name, const TPageState &state) const {
  // The picture that BuildCharts draws for the same kind and period, such as "click_24h.bmp". Both
  // sides take the name from ChartName, so they agree as long as neither builds it alone.
  if (EqualNoCase(name, "FRAME_CHART_URI")) return TValue{ChartName(state.Kind, state.Period) + ".bmp"};
  if (EqualNoCase(name, "FRAME_DEFAULT_URI")) return TValue{ChartName(state.Kind, ChartPeriods[0]) + ".htm"};
  if (EqualNoCase(name, "FRAME_KIND")) return TValue{state.Period.IsHourly() ? "hours" : "days"};
  if (EqualNoCase(name, "PAGE")) return TValue{state.Sheet};
  const auto variable =
      std::ranges::find_if(Variables, [&](const TVariable &known) { return EqualNoCase(known.Name, name); });
  if (variable == std::end(Variables)) return {};
  // Counters() holds the results of AnalyzeHits, which has to run before any page is expanded.
  return TValue{variable->Read(*this, Counters()), variable->Form};
}
