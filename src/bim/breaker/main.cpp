// Feeds damaged models to the converters, as many as asked for. Build it under the sanitizers: they tell what a hostile
// file could do. Whatever a converter throws is a refusal and fine.
#include <cstdlib>
#include <iostream>
#include <random>
#include <thread>

#include "DemoBuilding.h"
#include "EngineLog.h"
#include "MeshConverters.h"

using namespace plom;

namespace {

struct Sample {
  BimNodeViewModel Node;
  std::string Mesh, Texture;
};

// A wall with a sign, doors at several places, a barrier on bones and a wire: little, so that damage finds all of it.
std::string EveryPart(GlbWriter::Packing packing) {
  GlbWriter writer(packing);
  MeshData shape;
  shape.Positions = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  shape.Normals.resize(4, FORWARD);
  shape.Uv0 = {{0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0}};
  shape.Indices() = {0, 1, 2, 0, 2, 3};
  const std::string wall = writer.AddMesh(shape);
  std::string barrier = wall;
  const int joints = writer.Add(std::vector<glm::u8vec4>{{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 0, 0, 0}, {1, 1, 0, 0}}),
            weights = writer.Add(std::vector<Vector4>(4, {0.5f, 0.5f, 0, 0})),
            toBones = writer.Add(std::vector<Matrix4>(2, Matrix4(1))),
            places = writer.Add(std::vector{Vector3(2, 0, 0), Vector3(3, 0, 0)}),
            turns = writer.Add(std::vector<Vector4>(2, {0, 0, 0, 1})),
            wire = writer.AddSparse(3, {1, 2}, {{1, 0, 0}, {1, 1, 0}}),
            open = writer.AddSparse(4, {1, 2}, {{1, 0, 0}, {1, 0, 0}}),
            picture = writer.AddPicture(EncodePng(Image(8, 8, WHITE)));
  barrier.insert(barrier.find('{') + 1, Format(R"("JOINTS_0":{0},"WEIGHTS_0":{1},)", joints, weights));
  return writer.File(Format(
      R"("scenes":[{{"nodes":[0]}}],"nodes":[{{"children":[1,2,3,4,5],"translation":[-4500000,0,0]}},{{"mesh":0,)"
      R"("translation":[4500000,0,0]}},{{"mesh":0,"translation":[4500001,0,0],"extensions":{{"EXT_mesh_gpu_instancing":)"
      R"({{"attributes":{{"TRANSLATION":{0},"ROTATION":{1}}}}}}}}},{{"mesh":1,"skin":0}},{{"mesh":2}},{{"scale":[2,2,2]}}],)"
      R"("skins":[{{"joints":[4,5],"inverseBindMatrices":{2}}}],"meshes":[{{"weights":[0.5],"primitives":[{{{3},"material":0,)"
      R"("targets":[{{"POSITION":{7},"NORMAL":{7}}}]}}]}},)"
      R"({{"primitives":[{{{4}}}]}},{{"primitives":[{{"attributes":{{"POSITION":{5}}},"mode":3}}]}}],)"
      R"("materials":[{{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"extensions":{{"KHR_texture_transform":)"
      R"({{"scale":[3,3],"rotation":0.5}}}}}}}}}}],"textures":[{{"source":0,"sampler":0}}],"samplers":[{{"wrapS":33071}}],)"
      R"("images":[{{"bufferView":{6}}}])",
      places, turns, toBones, wall, barrier, wire, picture, open));
}

std::vector<Sample> Samples() {
  const DemoBuilding hall(0);
  std::vector<Sample> samples;
  const auto add = [&](BimNodeType type, bool isInteractive, std::string mesh, std::string texture = {}) {
    Sample sample{{}, std::move(mesh), std::move(texture)};
    sample.Node.Type = type;
    sample.Node.IsInteractive = isInteractive;
    sample.Node.Metadata = FromJson<BimNodeMetadataViewModel>(
        R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":64}}})");
    samples.push_back(std::move(sample));
  };
  const std::string picture = EncodePng(Image(8, 8, WHITE));
  add(BimNodeType::I3sMesh, true, hall.I3sMesh(), picture);
  add(BimNodeType::I3sMesh, false, hall.I3sMesh(), picture);
  add(BimNodeType::IModel, true, hall.IModel());
  using enum GlbWriter::Packing;
  for (const auto packing : {None, Views, Meshes, Quantized}) {
    if (packing != Quantized) add(BimNodeType::GlbModel, true, hall.Glb(packing));
    add(BimNodeType::GlbModel, true, EveryPart(packing));
  }
  return samples;
}

class Breaker {
 public:
  explicit Breaker(std::uint64_t seed) : _random(seed) {}

  std::string Damaged(std::string bytes) {
    for (std::size_t i = 1 + Below(4); i > 0 && !bytes.empty(); --i) {
      const std::size_t place = Below(bytes.size());
      switch (Below(6)) {
        case 0: bytes.resize(place); break;
        case 1: bytes[place] = static_cast<char>(Below(256)); break;
        case 2: bytes.erase(place, Below(16)); break;
        case 3: bytes.insert(place, bytes.substr(Below(bytes.size()), Below(64))); break;
        case 4: WriteNumber(bytes, place / 4 * 4); break;
        default: ChangeDigit(bytes, place);
      }
    }
    return bytes;
  }
  std::size_t Below(std::size_t limit) { return std::uniform_int_distribution<std::size_t>(0, limit - 1)(_random); }

 private:
  // Where counts, sizes and offsets stand.
  void WriteNumber(std::string& bytes, std::size_t place) {
    constexpr std::uint32_t NUMBERS[] = {0, 1, 3, 24, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x55555555, 0x7F800000};
    const std::uint32_t number = NUMBERS[Below(std::size(NUMBERS))];
    if (place + sizeof(number) <= bytes.size()) std::memcpy(&bytes[place], &number, sizeof(number));
  }
  // The next one in a description, which stays readable.
  void ChangeDigit(std::string& bytes, std::size_t place) {
    const std::size_t digit = bytes.find_first_of("0123456789", place);
    if (digit != std::string::npos) bytes[digit] = static_cast<char>('0' + Below(10));
  }

  std::mt19937_64 _random;
};

bool IsAccepted(const Sample& sample, std::string mesh) {
  static const I3sMeshConverter i3s;
  static const IModelConverter iModel;
  static const GlbModelConverter glb;
  static const BaseBinConverter* const converters[]{&i3s, &iModel, &glb};
  const auto share = [](std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); };
  const NodeResources resources{share(std::move(mesh)), sample.Texture.empty() ? nullptr : share(sample.Texture)};
  try {
    for (const auto& convert : converters[static_cast<int>(sample.Node.Type)]->Plan(sample.Node, resources)) convert();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

int main(int argumentCount, char** arguments) {
  if (argumentCount > 3 || (argumentCount > 1 && !ParseInteger(arguments[1]))) {
    std::cout
        << "plom-model-breaker [COUNT [SEED]]: converts so many damaged models, 1,000,000 unless told otherwise.\n";
    return EXIT_FAILURE;
  }
  const auto argument = [&](int index, std::int64_t otherwise) {
    return argumentCount > index ? ParseInteger(arguments[index]).value_or(otherwise) : otherwise;
  };
  SetConsoleLog(false);
  const std::vector<Sample> samples = Samples();
  for (const Sample& sample : samples)
    if (!IsAccepted(sample, sample.Mesh)) {
      std::cerr << "A sound model was refused.\n";
      return EXIT_FAILURE;
    }
  const std::int64_t count = argument(1, 1'000'000), threads = std::max(1u, std::thread::hardware_concurrency() / 2);
  std::atomic<std::int64_t> left = count, accepted = 0;
  std::vector<std::jthread> workers;
  for (std::int64_t i = 0; i < threads; ++i)
    workers.emplace_back([&, seed = argument(2, 1) * threads + i] {
      Breaker breaker(static_cast<std::uint64_t>(seed));
      while (--left >= 0) {
        const Sample& sample = samples[breaker.Below(samples.size())];
        accepted += IsAccepted(sample, breaker.Damaged(sample.Mesh));
      }
    });
  workers.clear();
  std::cout << count << " damaged models: " << count - accepted << " refused, " << accepted << " drawn.\n";
}
