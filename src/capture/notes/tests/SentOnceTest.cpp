// Requests that create records must not be repeated if the server has stored the record, but the response is lost: the
// connection breaks, or a gateway returns an error.
#include "DataCollectionApiClient.h"
#include "OrganisationTest.h"
#include "RealityCaptureApiClient.h"
#include "TagsApiClient.h"

namespace plom {
namespace {

using SentOnceTest = OrganisationTest;

// Tries four kinds of record with three outcomes each, so twelve requests lose their response.
// Each must reach the server once and end with an exception that tells the caller that the record
// may exist.
TEST_F(SentOnceTest, DoesNotRepeatRequestWithUnknownOutcome) {
  const std::string serverUrl = Server.Url();
  const CompaniesApiClient companiesClient(serverUrl, SessionProperties());
  const DataCollectionApiClient dataCollectionClient(serverUrl, SessionProperties());
  // The address of the feature layer is taken from a template that the server offers, so that the
  // placemark request is valid.
  const TemplatePtr formTemplate = Run(dataCollectionClient.GetTemplates("acme", "north")).Result().front();
  const FeatureLayerAddress layerAddress{"acme", "north", formTemplate->DataSourceSlug,
                                         formTemplate->FeatureLayerConfigurationId};
  const auto pointGeometry = std::make_shared<PointDto>(NewPosition{Site.Latitude, Site.Longitude, {}});
  const struct {
    const char* RequestPath;
    // Starts a new request on each call, because every record is created once for each gateway
    // status.
    std::function<Routine()> CreateRecord;
  } cases[] = {{"/api/reports", [&] { return companiesClient.CreateNote("acme", "north", {.TextMessage = "Leak"}); }},
               {"/teams/north/tags",
                [&] {
                  return TagsApiClient(serverUrl, SessionProperties())
                      .CreateTag("acme", "north", {.Location = Site, .Comment = "Leak"});
                }},
               {"/placemarks?",
                [&] {
                  return dataCollectionClient.CreatePlacemark(layerAddress, formTemplate->Template->Id, {},
                                                              pointGeometry);
                }},
               {"/reality-captures/video", [&] {
                  return RealityCaptureApiClient(serverUrl, SessionProperties())
                      .CreateRealityCapture("acme", "north", {"film", {}, GnssMode::Internal, 1080, 1920});
                }}};
  for (const auto& [requestPath, createRecord] : cases)
    for (const int gatewayStatus : {0, 502, 504}) {
      SCOPED_TRACE(Format("{0} {1}", requestPath, gatewayStatus));
      Run(companiesClient.GetCompanies());  // leaves an open connection, which the next request uses
      // The same path is requested in several passes, so only the increase can be checked.
      const int requestCountBefore = RequestCount(requestPath);
      // With 0 the fault has no gateway error, which leaves the broken connection. 502 and 504 are
      // the usual errors of a gateway that got no proper answer from the server behind it.
      Server.AddFault({.Path = requestPath, .Status = gatewayStatus, .IsResponseLost = true, .Times = 1});
      EXPECT_TRUE(MayHaveStoredRecord(Run(createRecord()).Exception()));
      // An increase of 2 would mean that the client had repeated the request and could have
      // created a duplicate.
      EXPECT_EQ(RequestCount(requestPath), requestCountBefore + 1);
    }
}

}  // namespace
}  // namespace plom
