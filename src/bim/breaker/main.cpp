// Tests the converters with damaged models. Build it with sanitizers: they report what a malicious file could do. If a
// converter throws an exception, it has refused the file, which is correct.
#include <cstdlib>
#include <iostream>
#include <random>
#include <thread>

#include "DemoBuilding.h"
#include "EngineLog.h"
#include "MeshConverters.h"

using namespace plom;

namespace {

// An undamaged file with the node that selects its converter. The workers damage copies of Mesh;
// Texture stays as it is.
struct Sample {
  BimNodeViewModel Node;
  std::string Mesh, Texture;
};

// Returns a file that uses all features of the converter: instances, morph targets, bones, lines, sparse accessors and
// textures. It is small, so that random damage soon hits each part.
std::string CreateFileWithAllFeatures(GlbWriter::Compression compression) {
  GlbWriter writer(compression);
  MeshData squareMesh;
  squareMesh.Positions = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  squareMesh.Normals.resize(4, FORWARD);
  squareMesh.Uv0 = {{0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0}};
  squareMesh.Indices() = {0, 1, 2, 0, 2, 3};
  const std::string primitive = writer.AddMesh(squareMesh);
  // The skinned mesh uses the same accessors for its vertices as the first one and adds joints and
  // weights.
  std::string skinnedPrimitive = primitive;
  const int jointAccessor =
                writer.AddNumbers(std::vector<glm::u8vec4>{{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 0, 0, 0}, {1, 1, 0, 0}}),
            weightAccessor = writer.AddNumbers(std::vector<Vector4>(4, {0.5f, 0.5f, 0, 0})),
            bindMatrixAccessor = writer.AddNumbers(std::vector<Matrix4>(2, Matrix4(1))),
            instancePositionAccessor = writer.AddNumbers(std::vector{Vector3(2, 0, 0), Vector3(3, 0, 0)}),
            instanceRotationAccessor = writer.AddNumbers(std::vector<Vector4>(2, {0, 0, 0, 1})),
            linePositionAccessor = writer.AddSparsePositions(3, {1, 2}, {{1, 0, 0}, {1, 1, 0}}),
            morphOffsetAccessor = writer.AddSparsePositions(4, {1, 2}, {{1, 0, 0}, {1, 0, 0}}),
            imageView = writer.AddPicture(EncodePng(Image(8, 8, WHITE)));
  // Inserted directly behind the brace, so that the comma at the end of the new members leaves
  // valid JSON.
  skinnedPrimitive.insert(skinnedPrimitive.find('{') + 1,
                          Format(R"("JOINTS_0":{0},"WEIGHTS_0":{1},)", jointAccessor, weightAccessor));
  // The root moves everything by -4,500,000, and nodes 1 and 2 move back by 4,500,000 and
  // 4,500,001, so they end at 0 and 1. Node 2 holds the two instances. Node 3 has the skin, whose
  // joints are nodes 4 and 5; node 4 also carries the lines. Doubled braces are literal braces for
  // Format().
  return writer.CreateFile(Format(
      R"("scenes":[{{"nodes":[0]}}],"nodes":[{{"children":[1,2,3,4,5],"translation":[-4500000,0,0]}},{{"mesh":0,)"
      R"("translation":[4500000,0,0]}},{{"mesh":0,"translation":[4500001,0,0],"extensions":{{"EXT_mesh_gpu_instancing":)"
      R"({{"attributes":{{"TRANSLATION":{0},"ROTATION":{1}}}}}}}}},{{"mesh":1,"skin":0}},{{"mesh":2}},{{"scale":[2,2,2]}}],)"
      R"("skins":[{{"joints":[4,5],"inverseBindMatrices":{2}}}],"meshes":[{{"weights":[0.5],"primitives":[{{{3},"material":0,)"
      R"("targets":[{{"POSITION":{7},"NORMAL":{7}}}]}}]}},)"
      R"({{"primitives":[{{{4}}}]}},{{"primitives":[{{"attributes":{{"POSITION":{5}}},"mode":3}}]}}],)"
      R"("materials":[{{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"extensions":{{"KHR_texture_transform":)"
      R"({{"scale":[3,3],"rotation":0.5}}}}}}}}}}],"textures":[{{"source":0,"sampler":0}}],"samplers":[{{"wrapS":33071}}],)"
      R"("images":[{{"bufferView":{6}}}])",
      instancePositionAccessor, instanceRotationAccessor, bindMatrixAccessor, primitive, skinnedPrimitive,
      linePositionAccessor, imageView, morphOffsetAccessor));
}

std::vector<Sample> CreateSamples() {
  const DemoBuilding building(0);
  std::vector<Sample> samples;
  const auto addSample = [&](BimNodeType type, bool isInteractive, std::string mesh, std::string texture = {}) {
    Sample sample{{}, std::move(mesh), std::move(texture)};
    sample.Node.Type = type;
    sample.Node.IsInteractive = isInteractive;
    sample.Node.Metadata = FromJson<BimNodeMetadataViewModel>(
        R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":64}}})");
    samples.push_back(std::move(sample));
  };
  const std::string encodedTexture = EncodePng(Image(8, 8, WHITE));
  addSample(BimNodeType::I3sMesh, true, building.CreateI3sMesh(), encodedTexture);
  addSample(BimNodeType::I3sMesh, false, building.CreateI3sMesh(), encodedTexture);
  addSample(BimNodeType::IModel, true, building.CreateIModel());
  using enum GlbWriter::Compression;
  // Three demo buildings and four files of CreateFileWithAllFeatures() join the three samples
  // above, which makes ten. The demo building is left out for Quantized.
  for (const auto compression : {None, Views, Meshes, Quantized}) {
    if (compression != Quantized) addSample(BimNodeType::GlbModel, true, building.CreateGlb(compression));
    addSample(BimNodeType::GlbModel, true, CreateFileWithAllFeatures(compression));
  }
  return samples;
}

// Damages files in a sequence that depends on the seed alone, so a run of one generator can be
// repeated. The random state changes with each call, so each thread needs a generator of its own.
class DamageGenerator {
 public:
  explicit DamageGenerator(std::uint64_t seed) : _random(seed) {}

  std::string DamageRandomly(std::string bytes) {
    // Makes one to four changes. It stops at an empty file, because RandomBelow() needs a limit of
    // at least 1.
    for (std::size_t i = 1 + RandomBelow(4); i > 0 && !bytes.empty(); --i) {
      const std::size_t byteOffset = RandomBelow(bytes.size());
      switch (RandomBelow(6)) {
        case 0: bytes.resize(byteOffset); break;
        case 1: bytes[byteOffset] = static_cast<char>(RandomBelow(256)); break;
        case 2: bytes.erase(byteOffset, RandomBelow(16)); break;
        // substr() returns a copy, so the insertion can't disturb the bytes that it reads.
        case 3: bytes.insert(byteOffset, bytes.substr(RandomBelow(bytes.size()), RandomBelow(64))); break;
        // Rounds down to a multiple of four: offset 10 becomes 8.
        case 4: OverwriteNumber(bytes, byteOffset / 4 * 4); break;
        default: ChangeDigit(bytes, byteOffset);
      }
    }
    return bytes;
  }
  std::size_t RandomBelow(std::size_t limit) {
    // The distribution includes both ends, therefore the 1 is subtracted. A limit of 0 would wrap
    // around to the largest number.
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(_random);
  }

 private:
  // Overwrites an aligned 32-bit number, such as a count or an offset, with a value that is often invalid.
  void OverwriteNumber(std::string& bytes, std::size_t byteOffset) {
    constexpr std::uint32_t NUMBERS[] = {0, 1, 3, 24, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x55555555, 0x7F800000};
    const std::uint32_t number = NUMBERS[RandomBelow(std::size(NUMBERS))];
    // Fewer than four bytes after the offset are left unchanged, so the file never grows here.
    if (byteOffset + sizeof(number) <= bytes.size()) std::memcpy(&bytes[byteOffset], &number, sizeof(number));
  }
  // Replaces the first digit after the offset by a random one, for example in an index. Usually, the JSON stays valid.
  void ChangeDigit(std::string& bytes, std::size_t byteOffset) {
    const std::size_t digitOffset = bytes.find_first_of("0123456789", byteOffset);
    if (digitOffset != std::string::npos) bytes[digitOffset] = static_cast<char>('0' + RandomBelow(10));
  }

  std::mt19937_64 _random;
};

// Runs all conversions of a file and tells whether they finished without a std::exception. An
// exception of another type isn't caught, and would end the program if it left a worker thread.
bool IsModelAccepted(const Sample& sample, std::string mesh) {
  static const I3sMeshConverter i3sConverter;
  static const IModelConverter iModelConverter;
  static const GlbModelConverter glbConverter;
  // The node's type is the index, so the order must be that of BimNodeType.
  static const BaseBinConverter* const converters[]{&i3sConverter, &iModelConverter, &glbConverter};
  const auto toBytesPtr = [](std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); };
  const NodeResources resources{toBytesPtr(std::move(mesh)),
                                sample.Texture.empty() ? nullptr : toBytesPtr(sample.Texture)};
  try {
    // The chunks must be called too, since a converter can refuse a file in either step.
    for (const auto& convertChunk :
         converters[static_cast<int>(sample.Node.Type)]->CreateConversions(sample.Node, resources))
      convertChunk();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

int main(int argumentCount, char** arguments) {
  // COUNT must be a number. A SEED that can't be parsed is replaced by the default of 1.
  if (argumentCount > 3 || (argumentCount > 1 && !ParseInteger(arguments[1]))) {
    std::cout << "plom-model-breaker [COUNT [SEED]]: converts COUNT damaged models, by default 1,000,000.\n";
    return EXIT_FAILURE;
  }
  const auto integerArgument = [&](int index, std::int64_t defaultValue) {
    return argumentCount > index ? ParseInteger(arguments[index]).value_or(defaultValue) : defaultValue;
  };
  SetConsoleLogEnabled(false);
  const std::vector<Sample> samples = CreateSamples();
  // The counts at the end mean something only if each sample is accepted before it is damaged.
  for (const Sample& sample : samples)
    if (!IsModelAccepted(sample, sample.Mesh)) {
      std::cerr << "A model without damage was refused.\n";
      return EXIT_FAILURE;
    }
  // hardware_concurrency() may return 0, and half of 1 is 0 as well, so at least one thread is
  // requested.
  const std::int64_t modelCount = integerArgument(1, 1'000'000),
                     threadCount = std::max(1u, std::thread::hardware_concurrency() / 2);
  std::atomic<std::int64_t> remainingModelCount = modelCount, acceptedModelCount = 0;
  std::vector<std::jthread> workers;
  // Multiplying by the thread count keeps the seeds of different runs apart: with 8 threads, SEED
  // 1 gives 8 to 15 and SEED 2 gives 16 to 23.
  for (std::int64_t i = 0; i < threadCount; ++i)
    workers.emplace_back([&, seed = integerArgument(2, 1) * threadCount + i] {
      DamageGenerator damageGenerator(static_cast<std::uint64_t>(seed));
      // Taking a model and counting it down is one atomic step, so the threads together convert
      // exactly modelCount models. How many each of them takes depends on their speed.
      while (--remainingModelCount >= 0) {
        const Sample& sample = samples[damageGenerator.RandomBelow(samples.size())];
        acceptedModelCount += IsModelAccepted(sample, damageGenerator.DamageRandomly(sample.Mesh));
      }
    });
  // Destroying a std::jthread waits for its end, so the counts are final when they are printed.
  workers.clear();
  std::cout << modelCount << " damaged models: " << modelCount - acceptedModelCount << " refused, "
            << acceptedModelCount << " accepted.\n";
}
