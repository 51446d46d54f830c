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
  _searchText = std::move(keyword);
  UpdateSearchStatus();
}

// Shows the folders if there are several, none is open and the user is not searching. Otherwise, shows the templates
// that match the open folder and the search text.
void DataCollectionSearch::UpdateSearchStatus() const {
  const bool isSearching = !_searchText.empty();
  const bool showsFolders = !isSearching && !_openFolder && FolderRows.size() > 1;
  for (const auto& folderRow : FolderRows) folderRow->SetActive(showsFolders);
  for (const auto& recentRow : RecentRows) recentRow->SetActive(!isSearching);
  for (const TemplateRow& row : TemplateRows) {
    const bool isInOpenFolder = !_openFolder || row.DataSourceId == *_openFolder;
    const bool matchesSearch = ContainsForUser(row.Name, _searchText);
    row.RowObject->SetActive(isInOpenFolder && matchesSearch && !showsFolders);
    row.DataSourceTitle->SetActive(!_openFolder);
  }
  if (!TemplateRows.empty()) ScrollToTop(*TemplateRows.front().RowObject->Parent());
}

}  // namespace plom
