// What the user sends when the connection breaks right after the organisation has stored it.
#include "DataCollectionApiClient.h"
#include "OrganisationTest.h"
#include "RealityCaptureApiClient.h"
#include "TagsApiClient.h"

namespace plom {
namespace {

using SentOnceTest = OrganisationTest;

TEST_F(SentOnceTest, IsStoredOnceAndItsSenderLearnsThatItMayBe) {
  const std::string url = Server.Url();
  const CompaniesApiClient companies(url, SessionProperties());
  const DataCollectionApiClient collection(url, SessionProperties());
  const TemplatePtr form = Run(collection.GetTemplates("acme", "north")).Result().front();
  const FeatureLayerAddress layer{"acme", "north", form->DataSourceSlug, form->FeatureLayerConfigurationId};
  const auto point = std::make_shared<PointDto>(NewPosition{Site.Latitude, Site.Longitude, {}});
  const struct {
    const char* Path;
    Routine Sending;
  } cases[] = {
      {"/api/reports", companies.CreateNote("acme", "north", {.TextMessage = "Leak"})},
      {"/teams/north/tags",
       TagsApiClient(url, SessionProperties()).CreateTag("acme", "north", {.Location = Site, .Comment = "Leak"})},
      {"/placemarks?", collection.CreatePlacemark(layer, form->Template->Id, {}, point)},
      {"/reality-captures/video",
       RealityCaptureApiClient(url, SessionProperties())
           .CreateRealityCapture("acme", "north", {"film", {}, GnssMode::Internal, 1080, 1920})}};
  for (const auto& [path, sending] : cases) {
    SCOPED_TRACE(path);
    Run(companies.GetCompanies());  // leaves a connection that could be used again
    const int before = Requested(path);
    Server.Fail({.Path = path, .IsAnswerLost = true, .Times = 1});
    EXPECT_TRUE(MayHaveCreated(Run(sending).Exception()));
    EXPECT_EQ(Requested(path), before + 1);
  }
}

}  // namespace
}  // namespace plom
