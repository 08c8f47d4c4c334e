// The input is the stream "Workbook" alone, or a whole file with its container.
#include "exchange/sheets/SheetFuzzer.h"
#include "exchange/sheets/XlsFile.h"
#include <gsf/gsf-outfile-msole.h>
#include <gsf/gsf-output-memory.h>
#include <gsf/gsf-utils.h>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const bool started = (gsf_init(), true);
  if (!started || !size) return 0;
  const std::string_view bytes = BytesOf(data, size);
  if (bytes.starts_with("\xD0\xCF\x11\xE0")) {
    ReadAll<TXlsFile>(FileWith(bytes, "a.xls"));
    return 0;
  }
  GsfOutput *memory = gsf_output_memory_new();
  GsfOutfile *container = gsf_outfile_msole_new(memory);
  GsfOutput *stream = gsf_outfile_new_child(container, "Workbook", FALSE);
  gsf_output_write(stream, size, data);
  gsf_output_close(stream);
  gsf_output_close(GSF_OUTPUT(container));
  const std::string path = FileWith(
      BytesOf(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory)), static_cast<size_t>(gsf_output_size(memory))),
      "a.xls");
  g_object_unref(stream);
  g_object_unref(container);
  g_object_unref(memory);
  ReadAll<TXlsFile>(path);
  return 0;
}
