// How HTML is written that people made in the editor.
#pragma once

struct TSourceOptions {
  bool Preserve = true; // what nobody edited stays as it is; without it the whole source takes this form
  bool LowercaseElementNames = true, LowercaseAttributeNames = true, QuoteAttributeValues = true,
       LowercaseStylePropertyNames = true, IndentSource = true;
  bool AddNbsp = false; // what is empty would get the height of a line
  bool operator==(const TSourceOptions &) const = default;
};
