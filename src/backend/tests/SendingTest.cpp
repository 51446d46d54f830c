// Tests that a form's submissions are sent one after the other, and that the user gets a message about each outcome.
#include "Sending.h"

#include <gmock/gmock.h>

#include "BackendRig.h"
#include "LoaderController.h"
#include "Refusal.h"
#include "TestNotificationManager.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The test plays the server: Submitter runs its routines on RoutineHost, and a sent request stays
// open until the test sets NextResponse through Respond().
class SendingTest : public BackendTest {
 protected:
  SendingTest() {
    Loader = &SceneObject::Create("Loader")->Add<LoaderController>();
    Notifications = &RoutineHost->Object().Add<TestNotificationManager>();
  }
  // SentContents grows when Submitter starts the requests, not when Submit() is called. It
  // therefore shows which submissions were really sent, and in which order.
  void Submit(const std::string& content, bool waitsWithoutTimeout = false) {
    IsFormOpen = false;
    Submitter.Send({.SendRequests =
                        [this, content] {
                          SentContents.push_back(content);
                          return Submitter.RunAndReportOutcome(WaitForResponse(&NextResponse), "stored", "refused");
                        },
                    .OnStored = [this] { ++StoredCount; },
                    .ReopenForm = [this] { IsFormOpen = true; },
                    .ReloadRecord = [this] { ++ReloadCount; },
                    .WaitsWithoutTimeout = waitsWithoutTimeout});
  }
  enum class Response { Pending, Stored, Refused, Unknown, Deleted };
  static Routine WaitForResponse(Response* response) {
    const Until hasResponse{[response] { return *response != Response::Pending; }};
    co_yield hasResponse;
    // Takes the response out, so that one Respond() answers one request. Otherwise the next
    // submission would at once end with the same answer.
    const Response receivedResponse = std::exchange(*response, Response::Pending);
    if (receivedResponse == Response::Deleted) throw RecordDeleted();
    // Refused and Unknown throw the same type and differ in the last argument: true means that the
    // server may have stored the record.
    if (receivedResponse != Response::Stored)
      throw RequestFailure(ErrorReason(std::string("No.")), nullptr, receivedResponse == Response::Unknown);
  }
  void Respond(Response response) {
    NextResponse = response;
    Rig.RunFrames(4);
  }
  // Empties the list, so that each expectation sees just the toasts since the previous call.
  std::vector<std::string> TakeToasts() { return std::exchange(Notifications->Texts, {}); }

  Sending Submitter{*RoutineHost};
  Response NextResponse = Response::Pending;
  std::vector<std::string> SentContents;
  int StoredCount = 0, ReloadCount = 0;
  bool IsFormOpen = true;
  Ref<LoaderController> Loader;
  Ref<TestNotificationManager> Notifications;
};

constexpr const char* MAY_BE_STORED_KEY = "SystemMessages/may_have_been_stored";

TEST_F(SendingTest, AcceptsResponseAfterTimeout) {
  Submit("A");
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(true);  // time in the background does not count for the timeout
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(false);
  // 30 before the pause and 14 after it make 44 of counted waiting, at which the loader still
  // shows. The two frames further down pass the limit.
  Rig.Wait(14, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsFormOpen);
  Rig.RunFrames(2, 1);
  EXPECT_FALSE(Loader->IsShown());
  // The timeout gives the form back, but the request goes on, so its late answer must still be
  // reported.
  EXPECT_TRUE(IsFormOpen && Submitter.IsInProgress());
  EXPECT_THAT(TakeToasts(), ElementsAre(MAY_BE_STORED_KEY));
  EXPECT_EQ(ReloadCount, 1);
  Respond(Response::Stored);
  EXPECT_EQ(StoredCount, 1);
  EXPECT_THAT(TakeToasts(), ElementsAre("stored"));
  Rig.Wait(60, 1);
  EXPECT_THAT(TakeToasts(), IsEmpty());
  EXPECT_THAT(SentContents, ElementsAre("A"));
}

// B is replaced by C while A is on its way, so B is never sent. An unknown outcome drops C as well
// and reopens the form.
TEST_F(SendingTest, SendsNewestPendingSubmissionAfterResponse) {
  const struct {
    Response FirstResponse;
    std::vector<std::string> SentContents, ShownToasts;
  } cases[] = {{Response::Stored, {"A", "C"}, {"stored", "stored"}},
               {Response::Refused, {"A", "C"}, {"stored"}},
               {Response::Unknown, {"A"}, {MAY_BE_STORED_KEY}}};
  for (const auto& testCase : cases) {
    SentContents.clear();
    StoredCount = 0;
    for (const char* content : {"A", "B", "C"}) Submit(content);
    Respond(testCase.FirstResponse);
    EXPECT_EQ(IsFormOpen, testCase.FirstResponse == Response::Unknown);
    EXPECT_EQ(Loader->IsShown(), !IsFormOpen);
    if (!IsFormOpen) Respond(Response::Stored);
    // Both A and C are stored in the first case, yet OnStored runs once, for C: A was no longer
    // the newest submission when its answer came.
    EXPECT_EQ(StoredCount, IsFormOpen ? 0 : 1);
    EXPECT_EQ(SentContents, testCase.SentContents);
    EXPECT_EQ(TakeToasts(), testCase.ShownToasts);
    EXPECT_FALSE(Loader->IsShown() || Submitter.IsInProgress());
  }
  Submit("A");
  Submit("B");
  // Without B waiting, the refusal of A is shown and reopens the form. In the cases above, the
  // waiting C suppressed that toast.
  Submitter.CancelPendingSubmission();
  Respond(Response::Refused);
  EXPECT_TRUE(IsFormOpen);
  EXPECT_THAT(TakeToasts(), ElementsAre("refused"));
}

TEST_F(SendingTest, ReloadsRecordAfterEachFailure) {
  const std::pair<Response, const char*> cases[] = {{Response::Refused, "refused"},
                                                    {Response::Unknown, MAY_BE_STORED_KEY},
                                                    {Response::Deleted, "SystemMessages/gone_from_record"}};
  for (const auto& [response, toastText] : cases) {
    ReloadCount = 0;
    Submit("A");
    Respond(response);
    EXPECT_TRUE(IsFormOpen);
    EXPECT_EQ(ReloadCount, 1) << toastText;
    EXPECT_THAT(TakeToasts(), ElementsAre(toastText));
  }
}

TEST_F(SendingTest, KeepsWaitingIfTimeoutIsDisabled) {
  Submit("A", true);
  // 300 is far beyond the limit that AcceptsResponseAfterTimeout passes after 44.
  Rig.Wait(300, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsFormOpen);
  Respond(Response::Refused);
  EXPECT_TRUE(IsFormOpen && !Loader->IsShown());
  EXPECT_THAT(TakeToasts(), ElementsAre("refused"));
}

}  // namespace
}  // namespace plom
