#include "backend/storage/CloudStorageSettings.h"

#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::CloudStorageSettings, FIELD_AS(compression, "_compression"),
    FIELD_AS(autoSyncOnAuth, "_autoSyncOnAuth"), FIELD_AS(enableObjectCache, "_enableObjectCache"),
    FIELD_AS(enableAutomaticBacking, "_enableAutomaticBacking"), FIELD_AS(enableFlushBatching, "_enableFlushBatching"),
    FIELD_AS(conflictResolverClass, "_conflictResolverClass"), FIELD_AS(enableFlushMetrics, "_enableFlushMetrics"),
    FIELD_AS(captureRate, "_captureRate"), FIELD_AS(maxFlushRetries, "_maxFlushRetries"),
    FIELD_AS(retryBaseDelayMs, "_retryBaseDelayMs"), FIELD_AS(retryMaxDelayMs, "_retryMaxDelayMs"),
    FIELD_AS(maxSyncRetries, "_maxSyncRetries"), FIELD_AS(syncRetryBaseDelayMs, "_syncRetryBaseDelayMs"),
    FIELD_AS(syncRetryMaxDelayMs, "_syncRetryMaxDelayMs"), FIELD_AS(maxSyncWaitRetries, "_maxSyncWaitRetries"));
