// Loads the tags round the user, and creates and removes their markers in the scene.
#pragma once

#include <map>
#include <set>

#include "ILog.h"
#include "ISceneManager.h"
#include "PlainTag.h"
#include "SceneLoad.h"

namespace plom {

class SceneTags : public Component {
 public:
  // Builds a tag's marker. The marker needs a TagPreviewController, and a renderer on the same object or a child of it.
  Template MarkerTemplate = &BuildPlainTag;
  std::map<TagType, TexturePtr> TagPictures;

  void Initialize(ISceneManager& sceneManager);

  // Replaces the tags by those near the load's centre. If the request fails or takes too long, old tags stay, and
  // cached tags near the centre are added.
  Routine Load(SceneLoad load, GeoCoordinate originLocation);
  void Clear();

  // The functions of ISceneTags with similar names call these, and are described there.
  void Create(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation);
  Ref<TagPreviewController> Find(const Guid& tagId) const;
  void RemoveFromScene(const Guid& tagId);
  void Remove(const Guid& tagId);

  // Sets the shader of all markers, also of later ones. In TransparentMode, markers get the shader with which they were
  // built. With justForUnderground, markers above the ground keep their shader.
  void SetRenderMode(RenderMode mode, bool justForUnderground);

 private:
  void Build(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation);
  void BuildCachedTags(const SceneLoad& load, const GeoCoordinate& originLocation);
  void ApplyRenderModeToMarker(TagPreviewController& marker) const;

  Ref<ISceneManager> _sceneManager;
  std::map<Guid, Ref<TagPreviewController>> _loadedTags;  // the markers in the scene, by tag
  std::map<Guid, TagPtr> _cachedTags;                     // of one team; they stay when the scene is cleaned
  std::string _cachedTeamKey;
  int _loadNumber = 0;
  // Tags that the user has changed since the newest load began. The response to this load may lack these changes.
  std::set<Guid> _changedTagIds;
  std::string _defaultMarkerShader;  // the shader with which markers are built
  RenderMode _renderMode = RenderMode::TransparentMode;
  bool _isRenderModeJustForUnderground = false;
  LogPtr _log;
};

}  // namespace plom
