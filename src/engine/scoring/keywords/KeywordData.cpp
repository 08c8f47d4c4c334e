/*
 * The assembler puts the bytes of "Keywords.kwo" into read-only data between two hidden symbols,
 * whose distance gives GetKeywordData the length of its block.
 */
#include "engine/scoring/keywords/KeywordData.h"

__asm__(R"(
  .section .rodata
  .balign 16
  .hidden KeywordDatabase
  .hidden KeywordDatabaseEnd
  .global KeywordDatabase
  .global KeywordDatabaseEnd
KeywordDatabase:
  .incbin "Keywords.kwo"
KeywordDatabaseEnd:
  .text
)");

extern "C" [[gnu::visibility("hidden")]] const char KeywordDatabase[], KeywordDatabaseEnd[];

void GetKeywordData(TBlock &database) {
  database = TBlock(KeywordDatabase, static_cast<int32_t>(KeywordDatabaseEnd - KeywordDatabase));
}
