// How many NMEA sentences of a receiver can be parsed in a second.
#include <benchmark/benchmark.h>

#include <array>

#include "NmeaParser.h"

namespace {

// The five sentences get their checksums before the timing starts, so that only ParseNmea() is
// measured. One iteration parses all five, and the item count is therefore five times the number
// of iterations.
void ParseSentences(benchmark::State& state) {
  constexpr std::array<std::string_view, 5> SENTENCES_WITHOUT_CHECKSUM{
      "$GNGGA,123519.20,5130.0420123,N,00007.4760456,W,4,12,0.7,50.123,M,46.0,M,1.5,0042",
      "$GNGST,123519.20,0.021,0.015,0.012,12.5,0.014,0.013,0.025", "$GNGSA,A,3,04,05,09,12,24,25,29,31,,,,,1.5,0.8,1.2",
      "$GNVTG,54.7,T,34.4,M,5.5,N,10.2,K,D", "$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W"};
  std::vector<std::string> sentencesWithChecksum;
  for (const std::string_view sentence : SENTENCES_WITHOUT_CHECKSUM) {
    unsigned checksumValue = 0;
    // The checksum is the XOR of the characters between '$' and '*', so substr(1) leaves out the
    // '$'.
    for (const char c : sentence.substr(1)) checksumValue ^= static_cast<unsigned char>(c);
    // The XOR of bytes fits in two hexadecimal digits, so the text needs 6 of the 8 bytes,
    // including the final zero.
    char checksum[8];
    std::snprintf(checksum, sizeof checksum, "*%02X\r\n", checksumValue);
    sentencesWithChecksum.push_back(std::string(sentence) + checksum);
  }
  for (auto _ : state)
    for (const std::string& sentenceWithChecksum : sentencesWithChecksum)
      benchmark::DoNotOptimize(plom::ParseNmea(sentenceWithChecksum));
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(sentencesWithChecksum.size()));
}
BENCHMARK(ParseSentences);

}  // namespace
