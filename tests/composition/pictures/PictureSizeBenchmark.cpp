// Compares the files that the program writes with those of cjpeg and pngquant: build/benchmarks/picture_size_benchmark
// FOLDER, with photos and drawings as PNG files. Each tool gets the settings that give its smallest file that looks no
// worse, by structural similarity; photos are compared with cjpeg, drawings with pngquant.
#include "base/Files.h"
#include "composition/pictures/PicturesFX.h"
#include <QDir>
#include <QElapsedTimer>
#include <QPainter>
#include <QProcess>
#include <cstdio>

namespace {

// Puts transparent pixels on white, so that pictures with and without transparency can be
// compared. The result has four bytes per pixel, which Similarity relies on.
QImage OnWhite(const QImage &picture) {
  QImage result(picture.size(), QImage::Format_RGB32);
  result.fill(Qt::white);
  QPainter(&result).drawImage(0, 0, picture);
  return result;
}

/// The mean over windows of 8 x 8 pixels and the three colours; 1 for the same picture.
double Similarity(const QImage &first, const QImage &second) {
  // A step of half a window makes neighbouring windows overlap.
  constexpr int Window = 8, Step = 4, Count = Window * Window;
  // The usual constants of structural similarity for 8-bit values, (0.01 * 255)² = 6.5025 and
  // (0.03 * 255)² = 58.5225. They keep the divisor above zero in black or even windows.
  constexpr double C1 = 6.5025, C2 = 58.5225;
  // Both pictures must have the same size, because the loops take their bounds from the first and
  // read the second at the same places.
  const QImage a = OnWhite(first), b = OnWhite(second);
  double sum = 0;
  int windows = 0;
  for (int top = 0; top + Window <= a.height(); top += Step)
    for (int left = 0; left + Window <= a.width(); left += Step)
      for (int c = 0; c < 3; c++) {
        double sa = 0, sb = 0, saa = 0, sbb = 0, sab = 0;
        for (int y = top; y < top + Window; y++) {
          const uchar *ra = a.constScanLine(y) + left * 4 + c, *rb = b.constScanLine(y) + left * 4 + c;
          for (int x = 0; x < Window; x++, ra += 4, rb += 4)
            sa += *ra, sb += *rb, saa += *ra * *ra, sbb += *rb * *rb, sab += *ra * *rb;
        }
        // Means, variances and covariance come from the sums, so one pass over the window is
        // enough.
        const double ma = sa / Count, mb = sb / Count;
        const double va = saa / Count - ma * ma, vb = sbb / Count - mb * mb, cov = sab / Count - ma * mb;
        sum += (2 * ma * mb + C1) * (2 * cov + C2) / ((ma * ma + mb * mb + C1) * (va + vb + C2));
        windows++;
      }
  // A picture narrower or lower than 8 pixels has no window and counts as the same.
  return windows > 0 ? sum / windows : 1;
}

std::string Output(const char *program, const QStringList &arguments, const std::string &input) {
  QProcess process;
  process.start(program, arguments);
  process.write(input.data(), qint64(input.size()));
  // The program sees the end of its input only when the channel is closed; without this, waiting
  // for it without a time limit might never end.
  process.closeWriteChannel();
  process.waitForFinished(-1);
  return process.readAllStandardOutput().toStdString();
}

// Rows are added one by one because QImage pads them to multiples of four bytes: 5 pixels take 15
// bytes of a 16-byte row.
std::string Ppm(const QImage &picture) {
  const QImage rgb = OnWhite(picture).convertToFormat(QImage::Format_RGB888);
  std::string result = "P6\n" + std::to_string(rgb.width()) + " " + std::to_string(rgb.height()) + "\n255\n";
  for (int y = 0; y < rgb.height(); y++)
    result.append(reinterpret_cast<const char *>(rgb.constScanLine(y)), size_t(rgb.width()) * 3);
  return result;
}

/// The smallest of a tool's files that looks as good; `file` makes one with a setting from 1 to `most`.
template <class TFile> size_t SmallestAlike(const QImage &picture, double similarity, int most, TFile file) {
  // Halving the range needs a similarity that does not fall as the setting rises. For 100 settings
  // it takes at most 7 tries.
  int low = 1, high = most;
  while (low < high) {
    const int middle = (low + high) / 2;
    const std::string made = file(middle);
    // An empty output, as from a setting that the tool refuses, counts as not good enough.
    if (!made.empty() && Similarity(picture, ReadPicture(made).Pixels) >= similarity) high = middle;
    else low = middle + 1;
  }
  return file(low).size();
}

} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  size_t all = 0, allOthers = 0;
  int larger = 0, count = 0;
  for (const QString &name : QDir(argv[1]).entryList({"*.png"}, QDir::Files, QDir::Name)) {
    const std::string file = ReadFile((argv[1] + ("/" + name)).toStdString());
    const TPicture picture = ReadPicture(file);
    QElapsedTimer clock;
    // Only the optimizing is timed, not reading the file or running the other tools.
    clock.start();
    const TOptimizedPicture ours = OptimizeImage(picture, {}, TPictureKind::ItNone, true);
    const qint64 time = clock.elapsed();
    // This similarity is the mark that the other tool's file has to reach.
    const double similarity = Similarity(picture.Pixels, ReadPicture(ours.Bytes).Pixels);
    const bool isPhoto = ours.Kind == TPictureKind::itJpeg;
    const std::string ppm = Ppm(picture.Pixels);
    const size_t other =
        isPhoto ? SmallestAlike(picture.Pixels, similarity, 100,
                                [&](int quality) {
                                  return Output("cjpeg", {"-optimize", "-quality", QString::number(quality)}, ppm);
                                })
                : SmallestAlike(picture.Pixels, similarity, 255, [&](int colors) {
                    // Settings 1 to 255 stand for 2 to 256 colours.
                    return Output("pngquant", {QString::number(colors + 1), "-"}, file);
                  });
    // The percentage is negative where our file is smaller: 90 bytes against 100 give -10.0 %.
    std::printf("%-40.40s %s %5lld ms  %.4f  %7zu  other %7zu  %+.1f %%\n", qPrintable(name),
                std::string(PictureExtension(ours.Kind)).c_str(), time, similarity, ours.Bytes.size(), other,
                100. * double(ours.Bytes.size()) / double(other) - 100);
    all += ours.Bytes.size(), allOthers += other, count++, larger += ours.Bytes.size() > other;
  }
  std::printf("%d pictures, %d larger; together %zu bytes, others %zu: %+.1f %%\n", count, larger, all, allOthers,
              100. * double(all) / double(allOthers) - 100);
}
