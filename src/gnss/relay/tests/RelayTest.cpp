#include <atomic>
#include <thread>

#include "AppSettings.h"
#include "BridgeGnssProvider.h"
#include "DemoServer.h"
#include "GnssMessages.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "RelayPeer.h"
#include "TestReceiver.h"

namespace plom {
namespace {

using ::testing::ElementsAre;

TEST(RelayProtocol, JoinsFramesFromStreamParts) {
  const std::vector<ProtocolMessage> messages{ConnectProducer{"b", "Van, grey"},
                                              ConnectProducer{"", "Van"},
                                              ConnectConsumer{"b", "d", "token"},
                                              DataContent{std::string("\0{}", 3)},
                                              ConsumerList{},
                                              ConsumerList{{"one", "two"}}};
  std::string stream;
  for (const ProtocolMessage& message : messages) stream += SerializeMessage(message);
  EXPECT_EQ(SerializeMessage(ConsumerList{}), std::string("\5\0\0\0\3", 5));
  for (const std::size_t chunkSize : {1u, 7u, 1000u}) {
    FrameReader reader;
    std::vector<ProtocolMessage> readMessages;
    for (std::size_t i = 0; i < stream.size(); i += chunkSize) {
      reader.Add(std::string_view(stream).substr(i, chunkSize));
      while (auto message = reader.ReadNextMessage()) readMessages.push_back(std::move(*message));
    }
    EXPECT_EQ(readMessages, messages);
  }
}

TEST(RelayProtocol, RejectsInvalidFrames) {
  using enum ProtocolFault;
  for (const auto& [bytes, expectedFault] : std::vector<std::pair<std::string, ProtocolFault>>{
           {std::string("\xff\xff\xff\xff", 4), NegativeMessageSize},
           {std::string("\0\0\1\0", 4), ToBigMessageSize},
           {std::string("\4\0\0\0", 4), IncorrectMessageFormat},
           {std::string("\5\0\0\0\4", 5), UnknownMessageType},
           {std::string("\x0b\0\0\0\0YQ==,,", 11), WrongConsumerConnectParameters},
           {std::string("\x08\0\0\0\3???", 8), IncorrectMessageFormat}}) {
    FrameReader reader;
    reader.Add(bytes);
    EXPECT_EQ(ExceptionMessageOf([&] { reader.ReadNextMessage(); }), ToText(expectedFault));
  }
}

GnssData CreateFix(double latitude) {
  GnssMetaInfo meta;
  meta.IsValid = meta.IsTrusted = true;
  meta.HorizontalAccuracy = 0.02;
  meta.Gga.FixTime = std::chrono::milliseconds(45319200);
  meta.Gsa.SVs = {4, 5};
  meta.RawData = "raw";
  return {latitude, -73.6, 18, meta};
}

TEST(GnssMessages, ReadingRestoresWrittenMessage) {
  const std::string text = WriteGnssMessage(CreateFix(45.5));
  const auto message = ReadGnssMessage(text);
  const GnssData& readFix = dynamic_cast<const GnssDataMessage&>(*message).GnssData;
  EXPECT_EQ(readFix.Latitude, 45.5);
  EXPECT_EQ(readFix.Altitude, 18);
  EXPECT_EQ(readFix.MetaInfo.Gga.FixTime, std::chrono::milliseconds(45319200));
  EXPECT_FALSE(readFix.MetaInfo.Gga.TimeSinceLastDgpsUpdate);  // an empty value is written as the longest duration
  EXPECT_EQ(readFix.MetaInfo.Gsa.SVs, (std::vector{4, 5}));
  const auto antennaMessage =
      ReadGnssMessage(R"({"MessageType":1,"AntennaPositionOffset":{"Offset":{"x":0,"y":2,"z":0}}})");
  EXPECT_EQ(dynamic_cast<const AntennaPositionOffsetMessage&>(*antennaMessage).AntennaPositionOffset.Offset.y, 2);

  for (const std::string& textWithoutAccuracy :
       {Replace(text, "HorizontalAccuracy", "Other"), Replace(text, ":0.02", ":-1")}) {
    ASSERT_NE(textWithoutAccuracy, text);
    const auto messageWithoutAccuracy = ReadGnssMessage(textWithoutAccuracy);
    EXPECT_EQ(dynamic_cast<const GnssDataMessage&>(*messageWithoutAccuracy).GnssData.MetaInfo.HorizontalAccuracy,
              GnssData::PRECISION_LIMIT);
  }

  EXPECT_EQ(ExceptionMessageOf([] { ReadGnssMessage(R"({"MessageType":2})"); }), "Unsupported type of message 2");
  // If a part is missing, the message is rejected. It must not become a fix at 0, 0.
  for (const char* member : {"Latitude", "MetaInfo", "Gga", "RawData"})
    EXPECT_NE(ExceptionMessageOf([&] { ReadGnssMessage(Replace(text, member, "Other")); }), "") << member;
  EXPECT_NE(ExceptionMessageOf([&] { ReadGnssMessage(Replace(text, "45.5", "455")); }), "");
  for (std::size_t i = 0; i < text.size(); ++i)
    EXPECT_NE(ExceptionMessageOf([&] { ReadGnssMessage(text.substr(0, i)); }), "");
}

struct MessageCounter : IMessageDispatcher {
  void DispatchMessage(const IGnssMessage*) override { ++Count; }
  int Count = 0;
};

class BridgeTest : public PlomTest {
 protected:
  BridgeTest() {
    AppSettings::Instance().IdentityServerUrl = Server.Url();
    const IdentityApiClient client(Server.Url(), SessionProperties());
    const auto signInTask = Run(client.SignInSuperDeviceByDeviceId(DeviceType::Android, "d", "n"));
    Session->SetProperty("IdentityData", signInTask.Result());
  }
  void StartListening() {
    auto& mainThreadQueue = RoutineHost->Object().GetOrAdd<ExecuteOnMainThread>();
    Provider = std::make_unique<BridgeGnssProvider>(&*RoutineHost, &mainThreadQueue, "van", "Van",
                                                    &RoutineHost->Object().GetOrAdd<TestNtpProvider>(), "127.0.0.1",
                                                    Port, DispatchedMessages);
    Provider->StartListenDeviceAsync(
        "", [this](const auto& name, const auto& address) { CallbackTexts.push_back(name + " " + address); },
        [this](const ErrorReason& reason) { CallbackTexts.push_back(reason.ErrorMessage); },
        [this](const GnssData& fix) { Latitudes.push_back(fix.Latitude); });
  }
  // Runs frames in real time, which the network needs. The virtual clock stands still.
  bool WaitUntil(const std::function<bool()>& condition) {
    for (int i = 0; i < 5000 && !condition(); ++i) {
      Rig.RunFrames(1, 0);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return condition();
  }

  DemoServer Server;
  std::optional<RelayPeer> Peer{std::in_place};
  std::uint16_t Port = Peer->Port();
  const std::shared_ptr<MessageCounter> DispatchedMessages = std::make_shared<MessageCounter>();
  std::unique_ptr<BridgeGnssProvider> Provider;
  std::vector<std::string> CallbackTexts;
  std::vector<double> Latitudes;
};

// An invalid message is ignored, but an invalid frame ends the connection.
TEST_F(BridgeTest, ForwardsFixesAndMessages) {
  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return !Peer->Consumers().empty(); }));
  EXPECT_THAT(CallbackTexts, ElementsAre("Van van"));
  EXPECT_EQ(Peer->Consumers().front().BridgeId, "van");
  EXPECT_EQ(Rig.LogCount(Peer->Consumers().front().AccessToken), 0);
  Peer->SendToConsumers(WriteGnssMessage(CreateFix(45.5)));
  Peer->SendToConsumers("{\"MessageType\":0}");  // invalid, so it is ignored
  Peer->SendToConsumers(R"({"MessageType":1})");
  Peer->SendToConsumers(WriteGnssMessage(CreateFix(46.5)));
  ASSERT_TRUE(WaitUntil([&] { return Latitudes.size() == 2; }));
  EXPECT_EQ(DispatchedMessages->Count, 1);

  const std::string validFrame = SerializeMessage(DataContent{WriteGnssMessage(CreateFix(47.5))});
  Peer->SendRaw(validFrame + std::string("\5\0\0\0\7", 5) + validFrame);
  ASSERT_TRUE(WaitUntil([&] { return CallbackTexts.size() == 2; }));
  EXPECT_EQ(Latitudes.back(), 47.5);  // the fix before the invalid frame; later ones are ignored
  EXPECT_EQ(Latitudes.size(), 3u);
  EXPECT_EQ(CallbackTexts.back(), "Connection failed");
}

TEST_F(BridgeTest, FastSenderWaitsForMainThread) {
  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return !Peer->Consumers().empty(); }));
  constexpr std::size_t MAX_SENT_BYTES = 100 << 20;
  std::atomic<std::size_t> sentByteCount = 0;
  std::jthread senderThread([&] {
    const std::string frame = SerializeMessage(DataContent{std::string(60000, ' ')});
    while (sentByteCount < MAX_SENT_BYTES) {
      Peer->SendRaw(frame);
      sentByteCount += frame.size();
    }
  });
  for (std::size_t previousByteCount = 1; previousByteCount != sentByteCount;) {  // waits until the sender is blocked
    previousByteCount = sentByteCount;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  EXPECT_LT(sentByteCount, MAX_SENT_BYTES / 2);
  Provider->StopListenDevice();  // closes the connection, which ends the sender
}

TEST_F(BridgeTest, ReportsLostConnectionOnlyOnce) {
  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return CallbackTexts.size() == 1; }));
  Rig.Wait(20);  // longer than the connection timeout
  ASSERT_EQ(CallbackTexts.size(), 1u);
  Peer->CloseConnections();
  ASSERT_TRUE(WaitUntil([&] { return CallbackTexts.size() == 2; }));
  Rig.Wait(20);
  EXPECT_THAT(CallbackTexts, ElementsAre("Van van", "Connection failed"));

  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return CallbackTexts.size() == 3; }));
  Provider->StopListenDevice();  // from now on, the provider reports no error
  Peer->CloseConnections();
  Rig.Wait(20);
  EXPECT_EQ(CallbackTexts.size(), 3u);
}

TEST_F(BridgeTest, ReportsRefusedConnectionAsTimeout) {
  Peer.reset();
  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return Rig.LogCount("Consumer disconnected") == 1; }));
  EXPECT_TRUE(CallbackTexts.empty());
  Rig.Wait(8);
  EXPECT_THAT(CallbackTexts, ElementsAre("Connection failed"));
}

TEST_F(BridgeTest, ReportsErrorWithoutAccessToken) {
  Server.AddFault({.Path = "gnssbridgeaccess", .Status = 500});
  StartListening();
  ASSERT_TRUE(WaitUntil([&] { return !CallbackTexts.empty(); }));
  EXPECT_THAT(CallbackTexts, ElementsAre("No paired devices!"));
}

}  // namespace
}  // namespace plom
