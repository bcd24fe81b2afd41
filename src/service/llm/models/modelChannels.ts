/*
 * Connects requests from the windows to the model manager and turns its failures into plain
 * answers. A download is also entered in a shared tracker, which numbers its events, and its
 * progress, end or error is pushed to the control panel. Deletions only answer the caller.
 */
import { only } from '../../../shared/bridge/member.ts';
import { localModelMembers } from '../../../shared/bridge/reasoning.ts';
import type { LocalLLMDownloadProgressEvent } from '../../../shared/bridge/reasoningRecords.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { ModelDownloadNeeds } from '../../speech/modelDownloads.ts';
import { whenLoaded } from '../../speech/whenLoaded.ts';
import { toModelFailure } from '../modelError.ts';
import { alreadyDownloading, type ModelManager } from './modelManager.ts';

export interface ModelChannelNeeds extends Pick<ModelDownloadNeeds, 'downloads' | 'trackTelemetry'> {
  models: ModelManager;
  controlPanel(): ShellWindow | null;
}

const members = only(
  localModelMembers,
  'modelGetAll',
  'modelCheck',
  'modelDownload',
  'modelDelete',
  'modelDeleteAll',
  'modelCancelDownload',
);

/**
 * The rejection is turned into an answer, so the window receives the code and details and not a
 * thrown error.
 */
const outcomeOf = (work: Promise<void>) => work.then(() => ({ success: true }), toModelFailure);

/** The language model files, for the windows. */
export function registerModelChannels(
  hub: Hub,
  { models, downloads, controlPanel, trackTelemetry }: ModelChannelNeeds,
): void {
  const tell = (event: LocalLLMDownloadProgressEvent) =>
    whenLoaded(controlPanel(), (panel) => hub.push.to(panel, 'onModelDownloadProgress', event));

  async function download(modelId: string) {
    // Nothing is awaited between this check and the start, so two quick requests for one model
    // cannot both pass. The refused one pushes no event and leaves the running download's entry
    // alone.
    if (downloads.has('llm', modelId)) return toModelFailure(alreadyDownloading(modelId));
    downloads.start('llm', modelId);
    // The last event takes its sizes and sequence from the tracker. The zeros stand in when it has
    // no entry to give.
    const finish = () =>
      downloads.finish('llm', modelId) ?? { sequence: 0, downloadedBytes: 0, totalBytes: 0 };
    try {
      const path = await models.downloadModel(modelId, ({ progress, downloadedBytes, totalBytes }) => {
        // The sequence comes from the tracker and not from a counter here, so progress and the
        // closing event share one numbering.
        const { sequence } = downloads.update('llm', modelId, { progress, downloadedBytes, totalBytes });
        tell({
          type: 'progress',
          modelId,
          progress,
          downloadedSize: downloadedBytes,
          totalSize: totalBytes,
          sequence,
        });
      });
      const { sequence, downloadedBytes: downloadedSize, totalBytes: totalSize } = finish();
      tell({ type: 'complete', modelId, progress: 100, downloadedSize, totalSize, sequence });
      trackTelemetry('model_downloaded', { model_id: modelId });
      return { success: true, path };
    } catch (failure) {
      // success belongs to the answer only. The pushed event carries the error text with its code
      // and details.
      const { success, ...reason } = toModelFailure(failure);
      tell({ type: 'error', modelId, ...reason, sequence: finish().sequence });
      return { success, ...reason };
    }
  }

  hub.handle(members, {
    modelGetAll: () => models.getAllModels(),
    modelCheck: (_window, id) => models.isModelDownloaded(id),
    modelDownload: (_window, id) => download(id),
    modelDelete: (_window, id) => outcomeOf(models.deleteModel(id)),
    modelDeleteAll: () => outcomeOf(models.deleteAllModels()),
    modelCancelDownload: (_window, id) => ({ success: models.cancelDownload(id) }),
  });
}
