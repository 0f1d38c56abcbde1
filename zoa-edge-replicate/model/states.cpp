#include "zoa-edge-replicate/model/states.h"

#include <initializer_list>
#include <utility>

namespace zoa_edge_replicate::model {

namespace {

const char* name_of(auto value, std::initializer_list<const char*> names) {
  const std::size_t index = std::to_underlying(value);
  return index < names.size() ? names.begin()[index] : nullptr;
}

}  // namespace

const char* to_string(ErrorReason value) {
  return name_of(value, {nullptr,
                         "InvalidJSON",
                         "InvalidMultipart",
                         "NotLeaderDevice",
                         "InvalidStateTransaction",
                         nullptr,
                         "RevertLocalDevice",
                         "StopLocalServices",
                         "StartLocalServices",
                         "BackupLocalDevice",
                         "BackupLocalConfigs",
                         "InvalidHost",
                         "Unauthorized",
                         "TLSFailure",
                         "NotFound",
                         "MQTTPublish",
                         "MQTTInvalidParams",
                         "MQTTBrokerOffline",
                         "MQTTError",
                         "DemoteToFollower",
                         "UnregisterSource",
                         "RegisterSource",
                         "CouldNotRemoveConfigFiles",
                         "UnknownError",
                         "InvalidBackup"});
}

const char* to_string(ChangeLeaderState value) {
  return name_of(value, {"idle", "ongoing", "failed", "readyToCommit", "reverting", "committing",
                         "blockedTemporaryLeaderTesting"});
}

const char* to_string(ChangeLeaderSubstate value) {
  return name_of(
      value,
      {nullptr, "oldLeaderStoppingDezuServices", "newLeaderStoppingDezuServices", "bothConcurrentBackupRestoreTransfer",
       "newLeaderUpgradeAndPromoteToLeader", "newLeaderStartingDezuServices", "oldLeaderBackingUpConfigurations",
       "oldLeaderDemoteToFollower", "oldLeaderNotifyingFollowersAboutNewLeader", "oldLeaderRemovingPlayerSources",
       "oldLeaderPurgeLeaderOnlyConf", "oldLeaderStartingDezuServices", "newLeaderReverting", "oldLeaderReverting"});
}

const char* to_string(BackupRestoreState value) {
  return name_of(value, {"brsIdle", "brsBackingUp", "brsRestoring", "brsRestored", "brsUpgrading", "brsUpgraded",
                         "brsReverting", "brsCommitting"});
}

const char* to_string(ExportImportState value) {
  return name_of(value, {"idle", "exporting", "importing", "importSuccess", "importReverting", "fatalError",
                         "committing", "importFailedReverting", "stateNotSet"});
}

const char* to_string(ExportImportSubstate value) {
  return name_of(value, {nullptr, "stoppingDezuServices", "exporting", "upgradeAndPromoteToLeader", "importingFiles",
                         "startingDezuServices", "dezuServicesNotStarted"});
}

const char* to_string(ImportApplication value) { return name_of(value, {nullptr, "existingSite", "noSite"}); }

const char* to_string(AcknowledgeableResult value) {
  return name_of(value, {"noResult", "exportSuccess", "exportFailed", "importFailed"});
}

const char* to_string(ResultError value) {
  return name_of(value, {nullptr, "unpackError", "multipartParsingError", "abortedByClient", "upgradeFailed",
                         "stopServicesFailed", "startServicesFailed", "exportFailed", "mixDeskOwnershipConflict",
                         "startingRevertTransactionFailed", "forbiddenContent"});
}

const char* to_string(ServiceManagerState value) {
  return name_of(value, {"SVCS_RUNNING", "SVCS_STOPPING", "SVCS_STOPPED", "SVCS_STARTING"});
}

}  // namespace zoa_edge_replicate::model
