// The states of the service's operations, and their names in GET /status and in the log.
#pragma once

#include <cstdint>

#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::model {

enum class ChangeLeaderState : std::uint32_t {
  Idle,
  Ongoing,
  Failed,
  ReadyToCommit,
  Reverting,
  Committing,
  BlockedTemporaryLeaderTesting,  // only reported, by the new leader
};

// Up to OldLeaderStartingDezuServices in the order in which a change of leader takes them.
enum class ChangeLeaderSubstate : std::uint32_t {
  None,
  OldLeaderStoppingDezuServices,
  NewLeaderStoppingDezuServices,
  BothConcurrentBackupRestoreTransfer,
  NewLeaderUpgradeAndPromoteToLeader,
  NewLeaderStartingDezuServices,
  OldLeaderBackingUpConfigurations,
  OldLeaderDemoteToFollower,
  OldLeaderNotifyingFollowersAboutNewLeader,
  OldLeaderRemovingPlayerSources,
  OldLeaderPurgeLeaderOnlyConf,
  OldLeaderStartingDezuServices,
  NewLeaderReverting,
  OldLeaderReverting,
};

enum class BackupRestoreState : std::uint32_t {
  Idle,
  BackingUp,
  Restoring,
  Restored,
  Upgrading,
  Upgraded,
  Reverting,
  Committing,
};

enum class ExportImportState : std::uint32_t {
  Idle,
  Exporting,
  Importing,
  ImportSuccess,
  ImportReverting,
  FatalError,  // left only by a restart of the service
  Committing,
  ImportFailedReverting,
  StateNotSet,
};

enum class ExportImportSubstate : std::uint32_t {
  None,
  StoppingDezuServices,
  Exporting,
  UpgradeAndPromoteToLeader,
  ImportingFiles,
  StartingDezuServices,
  DezuServicesNotStarted,
};

enum class ImportApplication : std::uint32_t { None, ExistingSite, NoSite };

enum class AcknowledgeableResult : std::uint32_t { NoResult, ExportSuccess, ExportFailed, ImportFailed };

enum class ResultError : std::uint32_t {
  None,
  UnpackError,
  MultipartParsingError,
  AbortedByClient,
  UpgradeFailed,
  StopServicesFailed,
  StartServicesFailed,
  ExportFailed,
  MixDeskOwnershipConflict,
  StartingRevertTransactionFailed,
  ForbiddenContent,
};

enum class ServiceManagerState : std::uint32_t { Running, Stopping, Stopped, Starting };

// Null for a value without a name, which every `None` is.
const char* to_string(ErrorReason value);
const char* to_string(ChangeLeaderState value);
const char* to_string(ChangeLeaderSubstate value);
const char* to_string(BackupRestoreState value);
const char* to_string(ExportImportState value);
const char* to_string(ExportImportSubstate value);
const char* to_string(ImportApplication value);
const char* to_string(AcknowledgeableResult value);
const char* to_string(ResultError value);
const char* to_string(ServiceManagerState value);

}  // namespace zoa_edge_replicate::model
