// Decides which rows of the template list are visible: the folders, the open folder's templates, or the search results.
#pragma once

#include "Graphics2d.h"
#include "Guid.h"

namespace plom {

struct TemplateRow {
  Ref<SceneObject> Row;
  Ref<SceneObject> DataSourceTitle;
  std::string Name;  // name of the feature layer
  Guid DataSourceId;
};

class DataCollectionSearch {
 public:
  std::vector<Ref<SceneObject>> Folders;
  std::vector<TemplateRow> Templates;
  std::vector<Ref<SceneObject>> Recent;

  void SearchByConcreteDataSourceTemplates(const Guid& datasourceId);
  void SearchByAllTemplates();
  void UpdateSearchResult(std::string keyword);

 private:
  void UpdateSearchStatus() const;
  std::optional<Guid> _openFolder;
  std::string _lastKeyword;
};

}  // namespace plom
