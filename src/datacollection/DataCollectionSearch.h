// Decides which rows of the template list are visible: the folders, the open folder's templates, or the search results.
#pragma once

#include "Graphics2d.h"
#include "Guid.h"

namespace plom {

struct TemplateRow {
  Ref<SceneObject> RowObject;
  Ref<SceneObject> DataSourceTitle;
  std::string Name;  // name of the feature layer
  Guid DataSourceId;
};

class DataCollectionSearch {
 public:
  std::vector<Ref<SceneObject>> FolderRows;
  std::vector<TemplateRow> TemplateRows;
  std::vector<Ref<SceneObject>> RecentRows;

  void SearchByConcreteDataSourceTemplates(const Guid& datasourceId);
  void SearchByAllTemplates();
  void UpdateSearchResult(std::string keyword);

 private:
  void UpdateSearchStatus() const;
  std::optional<Guid> _openFolderId;
  std::string _searchText;
};

}  // namespace plom
