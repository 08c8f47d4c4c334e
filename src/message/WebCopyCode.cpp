/*
 * Writes the pieces of a PHP or ASP page and of the grids it reads. The page starts with
 * GetWriteInit, whose code finds the recipient's line and turns its values into variables with
 * names from FieldName. Behind it stand the message's texts from GetWriteText, and code from
 * GetWriteSubstVar and GetWriteTestRef that uses those variables. Text for a string in the code
 * passes through InString, and Outside leads code out of such a string and back.
 */
#include "message/WebCopyCode.h"
#include "message/MessagePolicy.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>

namespace {

constexpr std::string_view PhpLookUp = R"(
function bad($text='<h1>HTTP/1.0 400 Bad Request</h1>')
{
  header('HTTP/1.0 400 Bad Request');
  echo $text;
 exit();
}

function WordInSentence($word, $sentence)
{
  $ExplodedSentence = explode(' ', $sentence);

  for($i=0; $i<count($ExplodedSentence); $i++)
    {
    if(strcasecmp($word, $ExplodedSentence[$i])==0){
      return true;}
    }
 return false;
}

function FindLine($sources, $n, $md5)
{
  for($i=-1; $i<count($sources); $i++)
    {
    $source = $sources[$i<0 ? min($n, count($sources)-1) : $i];
    if(!file_exists($source) OR strpos(file_get_contents($source), "array('".$md5."'")===false){
      continue;}
    include $source;
    for($line=1; $line<count($grille); $line++)
      {
      if($grille[$line][0]===$md5){
        return array($grille[0], $grille[$line]);}
      }
    }
 return array();
}

if(isset($_GET['n']) AND is_numeric($_GET['n']) AND $_GET['n']>=0 AND $_GET['n']<=1000000000)
  {
  $n=(int)$_GET['n'];
  }
else
  {
  bad();
  }

if(isset($_GET['md5']) AND is_string($_GET['md5']) AND strlen($_GET['md5'])==22)
  {
  $md5=$_GET['md5'];
  }
else
  {
  bad();
  }

$content = FindLine($sources, $n, $md5);
if(isset($content[1]))
  {
  for($i=0; $i<count($content[0]); $i++)
    {
    $content[0][$i]=strtolower($content[0][$i]);
    ${$content[0][$i]}=$content[1][$i];
    }
  }
else
  {
  bad($gone);
  })";

// Ends in the middle of a loop: GetWriteInit puts the choice of the grid behind it, and AspLookUp
// has the "next" that closes it. The first round takes the n of the request, capped at the last
// grid; the later ones go through the grids from 0.
constexpr std::string_view AspFunctions = R"(
function bad(text)
  Response.Status ="HTTP/1.0 400 Bad Request"
  response.write text
  response.end
end function

function WordInSentence(word, sentence)
  to_return = false
  ExplodedSentence = split(sentence, " ", -1 ,1)
  for i=0 to Ubound(ExplodedSentence)
    if StrComp(word, ExplodedSentence(i), 1)=0 then 
      to_return = true
      exit for
    end if
  next
  WordInSentence = to_return
end function

n=0
if isnumeric(Request("n") & "") then n=CDbl(Request("n") & "") else bad "<h1>HTTP/1.0 400 Bad Request</h1>"
if n<0 then bad "<h1>HTTP/1.0 400 Bad Request</h1>"
if n>ubound(sources) then n=ubound(sources)

md5=Request("md5") & ""
if len(md5)<>22 then bad "<h1>HTTP/1.0 400 Bad Request</h1>"

fill_array=false
dim content(2)
for source=-1 to ubound(sources)
if source>=0 then n=source
)";

constexpr std::string_view AspLookUp = R"(for i=1 to ubound(grille)
  if(grille(i)(0)=md5)then
    content(0) = grille(0)
    content(1) = grille(i)
    fill_array=true
    exit for
  end if
next
if fill_array then exit for
next
if(fill_array=true)then
)";

/// Names that the pages use themselves, or their languages: a list may have a column "Date" or "This".
constexpr std::string_view TakenNames =
    " abs and array asc atn bad byref byval call case cbool cbyte ccur cdate cdbl chr cint class clng const content "
    "cos createobject csng cstr date dateadd datediff datepart dateserial datevalue day dim do each else elseif empty "
    "end eqv erase err error escape eval execute executeglobal exit exp explodedsentence explicit false fill_array "
    "filter fix for formatcurrency formatdatetime formatnumber formatpercent function get getlocale getobject getref "
    "globals grille hex hour i if imp in inputbox instr instrrev int is isarray isdate isempty isnull isnumeric "
    "isobject join lbound lcase left len let loadpicture log loop ltrim me mid minute mod month monthname msgbox n new "
    "next not nothing now null oct on option or preserve private property public randomize redim rem replace request "
    "response resume rgb right rnd round rtrim scriptengine second select server session set setlocale sgn sin sources "
    "space split sqr step stop strcomp string strreverse sub tan then this time timer timeserial timevalue to "
    "to_return trim true typename ubound ucase unescape until vartype weekday weekdayname wend while with "
    "wordinsentence xor year application ";

std::string WithCrLf(std::string_view code) { return Replace(code, "\n", "\r\n"); }

} // namespace

std::string TWebCopyCode::GetGridFileName(int number) const {
  return "grille" + std::to_string(number) + (isPhp_ ? ".php" : ".asp");
}

// With spaces around it only a whole name is found: "date" becomes "c_date", but "dat" stays. What
// starts with a digit or "_" gets the prefix, too: "1st" becomes "c_1st".
std::string TWebCopyCode::FieldName(std::string_view token) const {
  const std::string name = LowerText(token);
  const bool isPlain = !name.empty() && name[0] >= 'a' && name[0] <= 'z';
  const bool isTaken = TakenNames.find(" " + name + " ") != std::string_view::npos;
  return isPlain && !isTaken ? name : "c_" + name;
}

// Grids

void TWebCopyCode::AppendLine(std::string &grid, const std::vector<std::string> &values) const {
  const char *separator = "array(";
  for (const std::string &value : values) {
    (grid += separator) += GetQuotedField(value);
    separator = isPhp_ ? "," : ", ";
  }
  grid += ")";
}

std::string TWebCopyCode::GetQuotedField(std::string_view value) const {
  return isPhp_ ? "'" + InString(value) + "'" : "\"" + InString(value) + "\"";
}

/// The text for between the quotes.
std::string TWebCopyCode::InString(std::string_view text) const {
  // Backslashes go first, else those put before the quotes would be doubled, too.
  if (isPhp_) return Replace(Replace(text, "\\", "\\\\"), "'", "\\'");
  // "%>" would end the code even within a string, so it is split over two strings. The text's own
  // quotes are doubled before this adds new ones.
  std::string code = Replace(Replace(text, "\"", "\"\""), "%>", "%\" & \">");
  // A string can't go over a line end in ASP. "\r\n" is folded first, so that it gives one break
  // and not two.
  return Replace(Replace(Replace(code, "\r\n", "\n"), "\r", "\n"), "\n", "\" & vbCrLf & \"");
}

// The page

std::string TWebCopyCode::GetWriteInit(int lastGrid, const std::vector<std::string> &fields,
                                       const TWebCopyFrame &frame) const {
  std::string sources;
  for (int grid = 0; grid <= lastGrid; ++grid) sources += (grid ? ", " : "") + GetQuotedField(GetGridFileName(grid));
  // Else the site's own charset holds, whatever the page says.
  std::string charset = frame.Charset;
  // The charset is written between quotes as it is, so only characters that such names need may
  // stay; "windows-1252" passes unchanged.
  std::erase_if(charset, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)) && c != '-' && c != '_'; });
  if (isPhp_)
    return "<?php\r\nheader('Content-Type: text/html; charset=" + charset +
           "');\r\nheader(\"Content-Security-Policy: " + std::string(PolicyOfMessage) + "\");\r\n$sources = array(" +
           sources + ");\r\n$gone = " + GetQuotedField(frame.Gone) + ";\r\n" + WithCrLf(PhpLookUp) + "?>\r\n";
  std::string code = "<%\r\nResponse.Charset = \"" + charset +
                     "\"\r\nResponse.AddHeader \"Content-Security-Policy\", \"" + std::string(PolicyOfMessage) +
                     "\"\r\nsources=array(" + sources + ")\r\n" + WithCrLf(AspFunctions) + "select case n\r\n";
  // ASP reads in its includes before any code runs, so a variable can't choose the file: each grid
  // gets a case of its own.
  for (int grid = 0; grid <= lastGrid; ++grid)
    code += " case " + std::to_string(grid) + "\r\n   %><!-- #include FILE=\"" + GetGridFileName(grid) + "\" --><%\r\n";
  code += "End Select\r\n\r\n" + WithCrLf(AspLookUp);
  // Goes by position, so `fields` must have the order of the grid's columns; the PHP page takes
  // the names from the grid instead.
  for (size_t i = 0; i < fields.size(); ++i) code += "  " + fields[i] + "=content(1)(" + std::to_string(i) + ")\r\n";
  return code + "else\r\n  bad " + GetQuotedField(frame.Gone) + "\r\nend if\r\n%>\r\n";
}

std::string TWebCopyCode::GetTrial(std::string_view sign, std::string_view proof) const {
  // Cut in two, the proof doesn't stand whole in the code, only in what the code prints: "abcd" is
  // written as "ab" and "cd".
  const std::string first(proof.substr(0, proof.size() / 2)), second(proof.substr(proof.size() / 2));
  if (isPhp_) return "<?php\r\n// " + std::string(sign) + "\r\necho '" + first + "'.'" + second + "';\r\n?>";
  return "<%\r\n' " + std::string(sign) + "\r\nresponse.write \"" + first + "\" & \"" + second + "\"\r\n%>";
}

/// A message from elsewhere may hold what servers run, also cut by a field: what the text only begins, the value or text
/// behind it may end.
std::string TWebCopyCode::GetWriteText(std::string_view text, bool inString) const {
  if (inString) return InString(text);
  const auto isRun = [this](std::string_view at) {
    // Compares no more of the mark than there is text left, so "<scr" at the end counts as
    // "<script".
    const auto begins = [at](std::string_view mark) { return BeginsNoCase(at, mark.substr(0, at.size())); };
    if (begins("<?") || begins("<%") || begins("<script")) return true;
    if (isPhp_) return false;
    if (begins("<object") || begins("<!--")) {
      // A comment counts only if its first sign is "#", as in "<!-- #include", or if the text ends
      // before that can be seen.
      const size_t inside = at.starts_with("<!--") ? at.find_first_not_of(" \t\r\n", 4) : std::string_view::npos;
      return inside == std::string_view::npos || at[inside] == '#';
    }
    return false;
  };
  // PHP drops one line end that follows its code.
  std::string page = isPhp_ && (text.starts_with('\r') || text.starts_with('\n')) ? "\n" : "";
  for (size_t i = 0; i < text.size(); ++i) {
    // The "<" is printed by code, so the server doesn't meet the mark, while the reader gets the
    // same text.
    if (text[i] == '<' && isRun(text.substr(i))) page += isPhp_ ? "<?php echo '<'; ?>" : "<% response.write \"<\" %>";
    else page += text[i];
  }
  return page;
}

std::string TWebCopyCode::Outside(const std::string &code, bool inString) const {
  if (!inString) return code;
  // Ends the open string and its block of code, puts `code` behind it, and starts a new string for
  // the text that follows. So fields and conditions can stand within a conditional text.
  return isPhp_ ? "'?>" + code + "<?php echo '" : "\"%>" + code + "<% response.write \"";
}

std::string TWebCopyCode::GetWriteSubstVar(std::string_view field, bool inString) const {
  const std::string name(field);
  return Outside(isPhp_ ? "<?php echo $" + name + "; ?>" : "<% response.write " + name + " %>", inString);
}

std::string TWebCopyCode::GetWriteTestRef(std::string_view word, std::string_view text, bool inString) const {
  // The text is put in as it is: it may already hold quotes and blocks from Outside, which
  // escaping would spoil.
  const std::string name = LowerText(word), shown(text);
  if (isPhp_)
    return Outside("<?php \r\nif(WordInSentence('" + name + "',$ref_parts)){ \r\n  echo '" + shown + "';\r\n}\r\n?>",
                   inString);
  return Outside("<% \r\nif(WordInSentence(\"" + name + "\", ref_parts)) then \r\n  response.write \"" + shown +
                     "\"\r\nend if\r\n%>",
                 inString);
}
