/*
 * Builds the French text for a pattern that failed to compile: a message for the code, then the
 * pattern as far as nodes were made for it, then a mark where it stops. RegexErrorText joins the
 * parts and cuts the result to length. TPatternWriter goes through the nodes in order and spells
 * each one back into its buffer, so the spelling depends on the node and not on what was typed: an
 * opDigit comes out as [0-9].
 */
#include "engine/regex/RegexCompiler.h"

using enum RegexOp;

namespace {

const char *RegexMessage(RegexError code) {
  switch (code) {
  case RegexError::None: return "Succes";
  case RegexError::NoMatch: return "Aucune correspondance trouve";
  case RegexError::NothingToRepeat: return "Utilisation illegale d'operateur de repetition";
  case RegexError::BadRange: return "Utilisation illegale de l'operateur intervalle";
  case RegexError::BadEscape: return "Caractere d'echappement invalide";
  case RegexError::BadBackReference: return "Reference arriere invalide";
  case RegexError::MissingBrace: return "Accolade manquante }";
  case RegexError::MissingParenthesis: return "Parenthese manquante )";
  case RegexError::MissingBracket: return "Crochet manquant ]";
  case RegexError::BadInterval: return "Contenu d'accolade invalide { }";
  case RegexError::NoMemory: return "Pas assez de memoire";
  case RegexError::Unspecific: return "Erreur non specifique";
  case RegexError::BadClosingParenthesis: return "Parenthese fermante invalide )";
  case RegexError::ForbiddenCharacter: return "Charactere interdit";
  }
  // Reached by a number outside the enum, which a cast can produce. The switch has no default, so
  // a compiler can warn when a new code lacks its message.
  return "Code d'erreur inconnu";
}

/// Writes a program's nodes back as a pattern.
class TPatternWriter {
public:
  TPatternWriter(const RegexProgram &program, size_t maxLength) : program_(program), maxLength_(maxLength) {}

  std::string Write() {
    for (const RegexNode &node : program_.Nodes) {
      WriteNode(node);
      // A quantifier follows the closing parenthesis, so a group's counts are written at its
      // closing node and not at its opener. An opAlt must be left out because its MinCount is no
      // count but the index of the node to go on with.
      if (node.Op != opOpen && node.Op != opOpenChoice && node.Op != opAlt) WriteCounts(node);
      // Tested after a whole node, so the text can pass the limit by what one node writes;
      // RegexErrorText makes the exact cut.
      if (text_.size() > maxLength_) break;
    }
    return std::move(text_);
  }

private:
  void WriteNode(const RegexNode &node) {
    switch (node.Op) {
    case opChar:
    case opString: return WriteLiterals(node.A, node.B);
    case opNotChar: return Put("[^", Literal(node.A), "]");
    case opSet:
    case opNotSet: return WriteClass(node);
    case opCharList:
    case opNotCharList:
      text_ += node.Op == opCharList ? "[" : "[^";
      WriteLiterals(node.A, node.B);
      text_ += ']';
      return;
    // A and B are places in Literals that hold the two ends, not the bytes themselves.
    case opRange: return Put("[", Literal(node.A), "-", Literal(node.B), "]");
    case opNotRange: return Put("[^", Literal(node.A), "-", Literal(node.B), "]");
    case opOpen:
    case opOpenChoice: return Put("(", program_.Alts[node.A].NonCapturing ? "?:" : "");
    case opBackRef: return Put("\\", static_cast<char>('0' + node.A));
    default: text_ += FixedText(node.Op);
    }
  }

  static const char *FixedText(RegexOp op) {
    switch (op) {
    case opAny: return ".";
    case opTab: return "\\t";
    case opNewLine: return "\\n";
    case opReturn: return "\\r";
    case opBackspace: return "\\b";
    case opAlnum: return "[0-9A-Za-z]";
    case opNotAlnum: return "[^0-9A-Za-z]";
    case opWord: return "[0-9A-Za-z_]";
    case opNotWord: return "[^0-9A-Za-z_]";
    case opSpace: return "[ \\t\\n\\r\\f]";
    case opNotSpace: return "[^ \\t\\n\\r\\f]";
    case opDigit: return "[0-9]";
    case opNotDigit: return "[^0-9]";
    case opClose:
    case opCloseChoice: return ")";
    case opEol: return "$";
    case opBol: return "^";
    case opAlt: return "|";
    case opCaseExact: return "(?-i)";
    case opCaseFold: return "(?i)";
    default: return "";
    }
  }

  void WriteClass(const RegexNode &node) {
    text_ += node.Op == opSet ? "[" : "[^";
    // A to B is half open here, unlike the inclusive A to B of literals.
    for (uint32_t i = node.A; i < node.B; ++i) WriteClassItem(program_.ClassItems[i]);
    text_ += ']';
  }

  void WriteClassItem(const RegexClassItem &item) {
    switch (item.Kind) {
    case opChar:
    case opString: return WriteLiterals(item.Lo, item.Hi);
    case opRange: return Put(Literal(item.Lo), "-", Literal(item.Hi));
    case opTab:
    case opNewLine:
    case opReturn:
    case opBackspace: return Put(FixedText(item.Kind));
    case opWord: return Put("0-9A-Za-z_");
    // A negated kind can't be spelled as plain ranges beside other items, so it keeps its escape.
    // The positive kinds are bare ranges because the brackets are already open.
    case opNotWord: return Put("\\W");
    case opSpace: return Put(" \\t\\n\\r\\f");
    case opNotSpace: return Put("\\S");
    case opDigit: return Put("0-9");
    case opNotDigit: return Put("\\D");
    default: return;
    }
  }

  // Both ends are included. A control byte becomes two hex digits, high half first: 10 gives \x0A,
  // which keeps line breaks out of the text.
  void WriteLiterals(uint32_t first, uint32_t last) {
    static constexpr char hex[] = "0123456789ABCDEF";
    for (uint32_t i = first; i <= last; ++i) {
      const char c = Literal(i);
      const auto byte = static_cast<uint8_t>(c);
      if (byte < 32) Put("\\x", hex[byte >> 4], hex[byte & 15]);
      else if (std::string_view("$()*+.?[\\^|").find(c) != std::string_view::npos) Put("\\", c);
      else text_ += c;
    }
  }

  // Takes the shortest form: 0 to unlimited gives *, 2 to unlimited {2,}, 0 to 3 {,3}, 3 to 3 {3},
  // and 1 to 1 nothing. A lazy item gets its ? after that.
  void WriteCounts(const RegexNode &node) {
    const uint32_t least = node.MinCount, most = node.MaxCount;
    if (most == RegexUnlimited && least <= 1) {
      text_ += least == 0 ? "*" : "+";
    } else if (least == 0 && most == 1) {
      text_ += '?';
    } else if (least != 1 || most != 1) {
      Put("{", least > 0 ? std::to_string(least) : "");
      if (most != least) Put(",", most == RegexUnlimited ? "" : std::to_string(most));
      text_ += '}';
    }
    if (node.Lazy) text_ += '?';
  }

  char Literal(uint32_t index) const { return program_.Literals[index]; }
  template <class... Parts> void Put(const Parts &...parts) { ((text_ += parts), ...); }

  const RegexProgram &program_;
  size_t maxLength_;
  std::string text_;
};

} // namespace

std::string RegexErrorText(RegexError code, const RegexProgram &program, size_t maxLength) {
  std::string text = RegexMessage(code);
  text += " apres " + TPatternWriter(program, maxLength).Write() + " <-";
  // Message, pattern and mark share the limit, so a long pattern loses the mark first. The min
  // keeps resize from padding a short text with zero bytes.
  text.resize(std::min(text.size(), maxLength));
  return text;
}
