// Reads placemark records from 10 MB of JSON. Compares this with only parsing the text.
#include <benchmark/benchmark.h>
#include <simdjson.h>

#include "Json.h"
#include "PlacemarkSearch.h"

namespace {

// Both benchmarks read the same text, which is made from 10,000 records at the first call and then
// kept. ParseJsonOnly stops at simdjson's own document, while ReadRecords also creates the record
// objects. Both report bytes per second for the same size, so the difference shows the cost of the
// objects.
const std::string& SearchResponseJson() {
  static const std::string responseJson = [] {
    plom::PlacemarksSearchResult searchResult;
    for (int i = 0; i < 10000; ++i) {
      auto placemark = std::make_shared<plom::PlacemarkBaseDataViewModel>();
      placemark->Id = "pipe-" + std::to_string(i);
      placemark->CompanyId = placemark->DataSourceId = placemark->SceneLayer = plom::Guid::New();
      placemark->Title = "Water main " + std::to_string(i);
      placemark->LayerName = "Mains";
      placemark->MainColor = "#0080FF";
      // The small steps give numbers with many digits: for i = 1 the latitude is about 51.5000001.
      placemark->Latitude = 51.5 + i * 1e-7;
      placemark->Longitude = -0.12 + i * 1.3e-7;
      placemark->ObjectType = plom::ObjectType::Line;
      placemark->GeometryType = plom::GeometryType::Line;
      auto geometry = std::make_shared<plom::LineGeometry>();
      geometry->Points = {{51.5 + i * 1e-7, -0.12, 11.25}, {51.6, -0.12 - i * 1e-7, 11.5}};
      placemark->Geometry = geometry;
      placemark->ObjectTypeData = std::make_shared<plom::PipeLineDataViewModel>();
      placemark->ObjectTypeData->ObjectType = plom::ObjectType::Line;
      searchResult.PlacemarkBaseDataList.push_back(placemark);
    }
    std::string json = plom::ToJson(searchResult);
    // simdjson may read some bytes beyond the end of the text. If the string has enough spare
    // capacity, parse() uses it directly. Otherwise it would copy the text first, and this copy
    // would be measured too.
    json.reserve(json.size() + 64);
    return json;
  }();
  return responseJson;
}

void ParseJsonOnly(benchmark::State& state) {
  const std::string& responseJson = SearchResponseJson();
  for (auto _ : state) {
    // A new parser in each iteration means that the allocation of its buffers is measured as well.
    simdjson::dom::parser parser;
    benchmark::DoNotOptimize(parser.parse(responseJson).error());
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * responseJson.size()));
}
BENCHMARK(ParseJsonOnly)->Unit(benchmark::kMillisecond);

void ReadRecords(benchmark::State& state) {
  const std::string& responseJson = SearchResponseJson();
  for (auto _ : state) benchmark::DoNotOptimize(plom::FromJson<plom::PlacemarksSearchResult>(responseJson));
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * responseJson.size()));
}
BENCHMARK(ReadRecords)->Unit(benchmark::kMillisecond);

}  // namespace
