// Companies, searches for placemarks, single placemarks and notes.
#pragma once

#include "Company.h"
#include "PlacemarkSearch.h"
#include "RestClient.h"
#include "Tags.h"

namespace plom {

// The comments name the type of each routine's last value.
class CompaniesApiClient {
 public:
  CompaniesApiClient(std::string apiDomain, SessionPtr executionContext);

  Routine GetCompanies() const;                                                // std::vector<CompanyPtr>
  Routine GetCompany(const std::string& slug, const std::string& team) const;  // CompanyPtr, with its layers

  // PlacemarksSearchResultPtr. The answer is read on a pool thread: it may hold thousands of placemarks.
  Routine GetPlacemarksInRadiusDelayed(const std::string& companySlug, const std::string& teamSlug,
                                       const PlacemarkSearchInRadiusRequest& search) const;
  Routine GetPlacemarksInBBoxDelayed(const std::string& companySlug, const std::string& teamSlug,
                                     PlacemarkSearchInBboxRequest search) const;  // without DisplayAtCalibration
  Routine GetPlacemarksInBBox(const std::string& companySlug, const std::string& teamSlug,
                              const PlacemarkSearchInBboxRequest& search) const;

  Routine GetPlacemark(const std::string& companySlug, const std::string& teamSlug, const std::string& dataSourceSlug,
                       const std::string& placemarkId) const;  // std::shared_ptr<PlacemarkFullDataViewModel>

  struct Note {
    double Latitude = 0;
    double Longitude = 0;
    double Azimuth = 0;  // degrees
    std::string DeviceId;
    std::string ScreenshotUrl;  // addresses of uploaded files; empty for none
    std::string VoiceRecordingUrl;
    std::string TextMessage;
    std::string VideoRecord;
    PlacemarkPtr LinkedObject;  // or none
  };
  Routine CreateNote(const std::string& companySlug, const std::string& teamSlug, const Note& note) const;

  // double: metres that a receiver of that model reaches. An empty name is an std::invalid_argument.
  Routine GetGnssDeviceAccuracy(const std::string& name) const;

  Routine CreatePlacemark(const std::string& companySlug, const struct CreatePlacemarkViewModel& model) const;
  Routine CreateInspectionResult(const InspectionResultViewModel& viewModel, const std::string& companySlug) const;
  Routine GetAttachmentsAssociatedWithPlacemark(
      const std::string& companySlug, const std::string& teamSlug, const std::string& dataSourceSlug,
      const Guid& featureLayerConfigurationId,
      const std::string& placemarkId) const;  // std::vector<AttachmentsAssociatedWithPlacemarkViewModel>
  Routine GetAttachmentsFile(const std::string& companySlug, const std::string& teamSlug,
                             const std::string& dataSourceSlug, const Guid& featureLayerConfigurationId,
                             const std::string& placemarkId,
                             const std::string& attachmentId) const;  // AttachmentFileStream
  Routine SearchPlacemarkByText(const std::string& searchText, const std::string& companySlug,
                                const std::string& teamSlug) const;  // PlacemarksTextSearchResult

 private:
  RestClient _client;
};

}  // namespace plom
