#include "DataCollectionSearch.h"

#include "Culture.h"
#include "Screens.h"

namespace plom {

void DataCollectionSearch::SearchByConcreteDataSourceTemplates(const Guid& datasourceId) {
  _openFolderId = datasourceId;
  UpdateSearchStatus();
}

void DataCollectionSearch::SearchByAllTemplates() {
  _openFolderId.reset();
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
  const bool areFoldersShown = !isSearching && !_openFolderId && FolderRows.size() > 1;
  for (const auto& folderRow : FolderRows) folderRow->SetActive(areFoldersShown);
  for (const auto& recentRow : RecentRows) recentRow->SetActive(!isSearching);
  for (const TemplateRow& templateRow : TemplateRows) {
    const bool isInOpenFolder = !_openFolderId || templateRow.DataSourceId == *_openFolderId;
    const bool matchesSearch = ContainsForUser(templateRow.Name, _searchText);
    templateRow.RowObject->SetActive(isInOpenFolder && matchesSearch && !areFoldersShown);
    templateRow.DataSourceTitle->SetActive(!_openFolderId);
  }
  if (!TemplateRows.empty()) ScrollToTop(*TemplateRows.front().RowObject->Parent());
}

}  // namespace plom
