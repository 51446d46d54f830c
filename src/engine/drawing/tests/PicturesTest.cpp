/*
 * Checks what works without a graphics context: encoding and decoding pictures, colour notations,
 * mesh validation, fonts and kerning. Intact files are decoded and compared with known pixels.
 * Damaged files are made by cutting or patching encoded pictures; decoding them must throw or, for
 * JPGs without their tables, give a result that does not depend on old memory contents. Two
 * helpers build special cases for the memory test: a small PNG that expands enormously, and a JPG
 * without segments of one kind.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "Graphics.h"
#include "Kerning.h"
#include "TemporaryFolder.h"
#include "Text.h"

namespace plom {
namespace {

TEST(Images, EncodesAndDecodesPngAndJpg) {
  Image image(3, 2, {1, 0, 0, 1});
  image.SetPixel(0, 0, {0, 1, 0, 0.5f});
  EXPECT_EQ(DecodeImage(EncodePng(image)).Rgba, image.Rgba);
  // JPG is lossy, so only the size is compared exactly, and the colour with a tolerance.
  const Image photo = DecodeImage(EncodeJpg(Image(16, 8, {1, 0, 0, 1}), 90));
  EXPECT_EQ(photo.Width, 16);
  EXPECT_NEAR(photo.PixelAt(3, 3).R, 1, 0.02);
}

constexpr const char* PROGRESSIVE_JPG =
    "/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAAMCAgMCAgMDAwMEAwMEBQgFBQQEBQoHBwYIDAoMDAsKCwsNDhIQDQ4RDgsLEBYQERMUFRUVDA8X"
    "GBYUGBIUFRT/wgALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAAB//aAAgBAQAAAAEY/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgB"
    "AQABBQJ//8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgBAQAGPwJ//8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgBAQABPyF//9oACAEBAAAA"
    "EP8A/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgBAQABPxB//9k=";  // one dark pixel

TEST(Images, DecodesAllPixelFormats) {
  const struct {
    const char* Kind;
    const char* File;
    std::vector<const char*> Pixels;  // row by row from the top left
  } cases[] = {
      {"16 bits, interlaced",
       "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACEAIAAAHaQ3amAAAAE0lEQVR42mP4/58BApAYIMDAAAB0pgn3j8Md+QAAAABJRU5ErkJggg==",
       {"#FF0000FF", "#00FF00FF", "#0000FFFF", "#FFFF00FF"}},
      {"palette with transparent colours",
       "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAMAAABFaP0WAAAADFBMVEX/AAAA/wAAAP///wDWAo97AAAAAnRSTlP/gAgPs2oAAAAOSURBVHja"
       "Y2BgZGBiBgAAEQAHg8pkZAAAAABJRU5ErkJggg==",
       {"#FF0000FF", "#00FF0080", "#0000FFFF", "#FFFF00FF"}},
      {"grey with transparency",
       "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAQAAADYv8WvAAAAEklEQVR42mP4/5+hgaHBwfg/ABgeBHEiufwKAAAAAElFTkSuQmCC",
       {"#FFFFFFFF", "#00000080", "#80808040", "#333333FF"}},
      {"printing colours",
       "/9j/7gAOQWRvYmUAZAAAAAAA/9sAQwADAgIDAgIDAwMDBAMDBAUIBQUEBAUKBwcGCAwKDAwLCgsLDQ4SEA0OEQ4LCxAWEBETFBUVFQwPFxgW"
       "FBgSFBUU/8AAFAgAAQABBEMRAE0RAFkRAEsRAP/EABQAAQAAAAAAAAAAAAAAAAAAAAn/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/9oADgRDAE0A"
       "WQBLAAA/AFTFUKoqb//Z",
       {"#FF0000FF"}},
      {"grey, progressive", PROGRESSIVE_JPG, {"#333333FF"}},
  };
  for (const auto& [kind, file, pixels] : cases) {
    const Image image = DecodeImage(FromBase64(file));
    // The expected pixels start at the top, but PixelAt counts rows from the bottom. In a 2 × 2
    // image, i = 1 is pixel (1, 1) and i = 2 is pixel (0, 0).
    for (int i = 0; i < static_cast<int>(pixels.size()); ++i)
      EXPECT_EQ(ToText(image.PixelAt(i % image.Width, image.Height - 1 - i / image.Width)), pixels[i])
          << kind << ' ' << i;
  }
}

TEST(Images, DecodingThrowsForDamagedFiles) {
  const std::string png = EncodePng(Image(64, 64, WHITE)), jpg = EncodeJpg(Image(64, 64, {1, 0, 0, 1}));
  // The last two bytes are the end marker. Putting it back after the cut gives a file that looks
  // complete but lacks picture data.
  const std::string truncatedJpg = jpg.substr(0, jpg.size() - 20), endMarker = jpg.substr(jpg.size() - 2);
  std::string jpgWithTooManyCodes = jpg;
  // The Huffman table claims to have 4080 codes, but has only space for 256.
  jpgWithTooManyCodes.replace(jpgWithTooManyCodes.find("\xFF\xC4") + 5, 16, 16, '\xFF');
  // A progressive JPG may have many scans, and each one costs decoding time however small the
  // picture is.
  std::string jpgWithTooManyScans = FromBase64(PROGRESSIVE_JPG);
  const std::string lastScan = jpgWithTooManyScans.substr(jpgWithTooManyScans.rfind("\xFF\xDA"));
  // The copied scan includes the end marker, so each round overwrites the old marker and leaves a
  // new one. The file stays well-formed and only the number of scans grows.
  for (int i = 0; i < 1000; ++i) jpgWithTooManyScans.replace(jpgWithTooManyScans.size() - 2, 2, lastScan);
  // The last 12 bytes of a PNG are its empty end chunk: length, type and checksum with 4 bytes
  // each. All picture data is still there without it.
  const std::map<std::string, std::string> damagedFiles = {
      {"empty", ""},
      {"no image", "nonsense"},
      {"half a PNG", png.substr(0, png.size() / 2)},
      {"PNG without its end", png.substr(0, png.size() - 12)},
      {"truncated JPG", truncatedJpg},
      {"truncated JPG with an end", truncatedJpg + endMarker},
      {"JPG without its end", jpg.substr(0, jpg.size() - 2)},
      {"too many codes", jpgWithTooManyCodes},
      {"too many scans", jpgWithTooManyScans},
  };
  for (const auto& [faultName, bytes] : damagedFiles) EXPECT_THROW(DecodeImage(bytes), std::runtime_error) << faultName;
  EXPECT_THROW(ReadImage("no such file.png"), std::runtime_error);

  std::string hugeJpg = jpg;
  // The size follows the marker (2 bytes), the segment length (2) and the bit depth (1), hence the
  // offset of 5. Height and width take two bytes each.
  hugeJpg.replace(hugeJpg.find("\xFF\xC0") + 5, 4, "\x3F\xFF\x3F\xFF");  // claims 16383 × 16383 pixels
  EXPECT_THROW(SizeOfImage(hugeJpg), std::runtime_error);
}

// Returns a PNG that claims 64 × 64 pixels, but decompresses to 100 MB.
std::string MakeDecompressionBomb() {
  // The text holds one character per bit, in the order in which a Deflate decoder reads them. One
  // zero byte is followed by 387,597 copies of 258 bytes at 13 bits each, so about 630 kB expand
  // to 100 MB.
  std::string compressedBits = "110";  // header of the last block, with fixed Huffman codes
  const std::string zeroByte = "00110000", repeat258Times = "11000101", distanceOne = "00000", endOfBlock = "0000000";
  compressedBits += zeroByte;
  for (int bytes = 0; bytes < 100'000'000; bytes += 258) compressedBits += repeat258Times + distanceOne;
  compressedBits += endOfBlock;
  std::string compressedData("\x78\x01", 2);
  // Two header bytes, the bits rounded up to whole bytes, and four bytes for the checksum. The new
  // bytes are zero, which the loop below needs because it only sets bits.
  compressedData.resize(2 + (compressedBits.size() + 7) / 8 + 4);
  for (std::size_t i = 0; i < compressedBits.size(); ++i)
    compressedData[2 + i / 8] |= static_cast<char>((compressedBits[i] - '0') << i % 8);

  // The signature has 8 bytes and the header chunk 25: length 4, type 4, content 13, checksum 4.
  constexpr std::size_t HEADER_SIZE = 33;
  std::string png = EncodePng(Image(64, 64)).substr(0, HEADER_SIZE);
  // PNG stores the length of a chunk with the highest byte first.
  for (int shift = 24; shift >= 0; shift -= 8) png += static_cast<char>(compressedData.size() >> shift & 0xff);
  return png + "IDAT" + compressedData;
}

// Damages a JPG: removes all segments of one kind, such as Huffman tables, which other segments need.
std::string RemoveSegments(std::string jpg, char kind) {
  // Segments begin after the two bytes of the start marker. The loop stops at the first scan,
  // because compressed data without a length follows its header.
  for (std::size_t segmentStart = 2; segmentStart + 4 < jpg.size() && jpg[segmentStart + 1] != '\xDA';) {
    // The stored length counts its own two bytes but not the marker, hence the additional 2. The
    // bytes 00 43 mean 67, so the segment takes 69 bytes.
    const std::size_t segmentLength = 2 + static_cast<unsigned char>(jpg[segmentStart + 2]) * 256u +
                                      static_cast<unsigned char>(jpg[segmentStart + 3]);
    // After erasing, the next segment begins at the same position, so segmentStart must not
    // advance.
    if (jpg[segmentStart + 1] == kind)
      jpg.erase(segmentStart, segmentLength);
    else
      segmentStart += segmentLength;
  }
  return jpg;
}

// A damaged file must not take much memory, and uninitialised memory must not become its pixels.
TEST(Images, DecodingDamagedFilesNeedsLittleMemory) {
  // The peak of a process never falls. A difference between two calls therefore shows only memory
  // beyond everything used before; Linux counts it in kilobytes.
  const auto peakMemoryKilobytes = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
  };
  // Built before the first measurement, so that the memory for its long bit string does not count
  // as the decoder's.
  const std::string decompressionBomb = MakeDecompressionBomb();
  const auto peakBeforeDecoding = peakMemoryKilobytes();
  EXPECT_THROW(DecodeImage(decompressionBomb), std::runtime_error);
  EXPECT_LT(peakMemoryKilobytes() - peakBeforeDecoding, 50'000);
  const std::string photo = EncodeJpg(Image(64, 64, {1, 0, 0, 1}));
  for (const char kind : {'\xC4', '\xDB'}) {  // Huffman tables, quantisation tables
    const std::string damagedPhoto = RemoveSegments(photo, kind);
    // Makes sure that a segment was really removed, as the comparison below would also succeed for
    // an undamaged photo.
    ASSERT_LT(damagedPhoto.size(), photo.size());
    const auto decodeInMemoryFilledWith = [&](int fillByte) {
      constexpr std::size_t BLOCK_BYTES = 100'000;
      // Without volatile the compiler could drop these writes, because the block is freed without
      // being read.
      auto* block = static_cast<volatile char*>(std::malloc(BLOCK_BYTES));
      for (std::size_t i = 0; i < BLOCK_BYTES; ++i) block[i] = static_cast<char>(fillByte);
      std::free(const_cast<char*>(block));  // the decoder's uninitialised memory now has this value
      try {
        return DecodeImage(damagedPhoto).Rgba;
      } catch (const std::runtime_error&) {
        // An exception is as good as a picture here. Both runs must only agree, and two empty
        // lists do.
        return std::vector<std::uint8_t>();
      }
    };
    // Pixels taken over from uninitialised memory would differ between the two fill values.
    EXPECT_EQ(decodeInMemoryFilledWith(0x7f), decodeInMemoryFilledWith(1));
  }
}

// Also tests cropping.
TEST(Images, ResizingIgnoresColoursOfTransparentPixels) {
  Image image(2, 1, {1, 0, 0, 1});
  image.SetPixel(1, 0, {0, 0, 1, 0});
  const Colour averageColour = Resized(image, 1, 1).PixelAt(0, 0);
  // Colours are weighted by their alpha: (1 × red + 0 × blue) / 1 is pure red. A plain average
  // would give half red and half blue.
  EXPECT_EQ(averageColour.R, 1);
  EXPECT_EQ(averageColour.B, 0);
  EXPECT_NEAR(averageColour.A, 0.5, 0.01);
  EXPECT_EQ(Cropped(image, 1, 0, 1, 1).PixelAt(0, 0).A, 0);
  // Columns 1 and 2 are requested, but the image has only columns 0 and 1.
  EXPECT_THROW(Cropped(image, 1, 0, 2, 1), std::out_of_range);
  EXPECT_EQ(Resized(Image(), 2, 2).PixelAt(1, 1), TRANSPARENT);
}

TEST(Images, DecodedTexturesAreLimitedTo2048Pixels) {
  for (const Colour colour : {Colour{1, 0, 0, 1}, Colour{1, 0, 0, 0.2f}}) {
    // The longer side is halved from 4096 to 2048, and the width follows from 30 to 15 to keep the
    // aspect ratio.
    const TexturePtr photo = Texture::Decode(EncodePng(Image(30, 4096, colour)));
    EXPECT_EQ(std::pair(photo->Width(), photo->Height()), std::pair(15, 2048));
    EXPECT_EQ(photo->IsOpaque(), colour.A == 1);
    EXPECT_EQ(photo->PixelSource()().Height, 2048);  // the pixels can be restored in a new graphics context
  }
}

TEST(Colours, ParsesAllNotations) {
  EXPECT_EQ(ParseColour("#F00"), (Colour{1, 0, 0, 1}));
  EXPECT_EQ(ParseColour("00ff0000"), (Colour{0, 1, 0, 0}));
  // 0.5 × 255 is 127.5, which is rounded up to 128, or 80 in hexadecimal.
  EXPECT_EQ(ToText({1, 0.5f, 0, 1}), "#FF8000FF");
  for (const char* text : {"", "#", "#12345", "#GG0000", "red"}) EXPECT_FALSE(ParseColour(text)) << text;
}

TEST(MeshData, RejectsInvalidIndicesAndListLengths) {
  MeshData data;
  data.Positions = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}};
  // Three positions allow the indices 0 to 2, so 3 is just out of range.
  data.Indices() = {0, 1, 3};
  EXPECT_THROW(Mesh{data}, std::invalid_argument);
  data.Indices() = {0, 2, 1};
  // A list of normals must have one entry per position; here it has one for three.
  data.Normals = {UP};
  EXPECT_THROW(Mesh{data}, std::invalid_argument);
  data.RecalculateNormals();
  EXPECT_EQ(data.Normals[0], UP);  // seen from above, the triangle is clockwise
}

TEST(Fonts, ErrorNamesTheDamagedFile) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // runs in a new process, which has not loaded fonts yet
  const auto measureTextWithDamagedFont = [] {
    {
      // std::exit does not destroy local objects. This block ends before it, so that the temporary
      // folder is destroyed first.
      const TemporaryFolder folder;
      std::filesystem::create_directories(folder / "Fonts");
      folder.Write("Fonts/Roboto-Regular.ttf", ReadFile("resources/Fonts/Roboto-Regular.ttf").substr(0, 5000));
      SetResourceFolder(folder.Path);
      try {
        MeasureText("x", {});
      } catch (const std::runtime_error& error) {
        // The death test compares its pattern with what the process writes to stderr. If nothing
        // is thrown, nothing is written and the test fails.
        std::fputs(error.what(), stderr);
      }
    }
    std::exit(0);
  };
  EXPECT_EXIT(measureTextWithDamagedFont(), ::testing::ExitedWithCode(0),
              "The font .*Roboto-Regular.ttf is missing or damaged.");
}

TEST(Fonts, IgnoresDamagedKerningTables) {
  std::vector<std::uint8_t> tableBytes(200);
  for (int seed = 1; seed < 200; ++seed) {
    // The seed fixes all bytes of a table, so a failure can be repeated. Only the top four bits
    // are kept, which gives bytes from 0 to 15.
    std::uint32_t randomNumber = static_cast<std::uint32_t>(seed);
    for (auto& byte : tableBytes)
      byte = static_cast<std::uint8_t>((randomNumber = randomNumber * 1664525 + 1013904223) >> 28);
    Kerning(tableBytes).AdjustmentBetween(3, 4);  // must end, and read only inside the table
  }
  EXPECT_EQ(Kerning().AdjustmentBetween(1, 2), 0);
}

TEST(Graphics, StartFailsWithoutGraphicsContext) {
  ASSERT_FALSE(HasGraphics());
  try {
    StartGraphics();
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "There is no graphics context, so nothing can be drawn.");
  }
  EXPECT_FALSE(HasGraphics());
  DrawFrame({});  // must not throw
  EXPECT_THROW(CaptureScreen(), std::runtime_error);
  // A texture made from an image can return its pixels even though no graphics context exists.
  const auto texture = std::make_shared<Texture>(Image(2, 2, WHITE));
  EXPECT_EQ(texture->Pixels().PixelAt(1, 1), WHITE);
}

}  // namespace
}  // namespace plom
