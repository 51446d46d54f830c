#include "DataCollectionSearch.h"

#include "Culture.h"
#include "Screens.h"

namespace plom {

void DataCollectionSearch::SearchByConcreteDataSourceTemplates(const Guid& datasourceId) {
  _openFolder = datasourceId;
  UpdateSearchStatus();
}

void DataCollectionSearch::SearchByAllTemplates() {
  _openFolder.reset();
  UpdateSearchStatus();
}

void DataCollectionSearch::UpdateSearchResult(std::string keyword) {
  _lastKeyword = std::move(keyword);
  UpdateSearchStatus();
}

// If there is only one folder, its templates are listed instead.
void DataCollectionSearch::UpdateSearchStatus() const {
  const bool isSearching = !_lastKeyword.empty();
  const bool showsFolders = !isSearching && !_openFolder && Folders.size() > 1;
  for (const auto& folder : Folders) folder->SetActive(showsFolders);
  for (const auto& recent : Recent) recent->SetActive(!isSearching);
  for (const TemplateRow& row : Templates) {
    const bool isInOpenFolder = !_openFolder || row.DataSourceId == *_openFolder;
    const bool matches = ContainsForUser(row.Name, _lastKeyword);
    row.Row->SetActive(isInOpenFolder && matches && !showsFolders);
    row.DataSourceTitle->SetActive(!_openFolder);
  }
  if (!Templates.empty()) ScrollToTop(*Templates.front().Row->Parent());
}

}  // namespace plom
