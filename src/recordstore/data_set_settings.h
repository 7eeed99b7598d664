// Settings that hold for all datasets of the program.
#pragma once

namespace tervak {

struct TDataSetSettings {
  bool ChangeAfterOpen = true;         // those who follow hear of a change behind AfterOpen
  bool FollowInsertingMaster = false;  // details follow a master that inserts, and show for an empty one
  bool ConvertDefaultValues = false;   // literals in default expressions are values already, without quotes
  bool ReturnFailedUpdates = false;    // uaFail from OnUpdateRecord marks the record and raises nothing
};
inline TDataSetSettings DataSetSettings;

}  // namespace tervak
