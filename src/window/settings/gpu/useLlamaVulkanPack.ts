/*
 * Keeps one record about the language-model server's graphics pack and hands it out together with
 * the actions that change it. The card is looked for once on mounting, progress arrives as events,
 * and the rest comes from a poll of server and pack. A successful download goes straight on to
 * activation, which speeds up the poll until an answer ends it or the time limit marks it as
 * failed. Events, polls and actions all merge into the same state, so each sets just the fields it
 * knows about.
 */
import { useCallback, useEffect, useState } from 'react';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { explainFailure } from '../models/downloadFailure.ts';

const POLL_MS = 5000;
const ACTIVATION_POLL_MS = 1000;
/**
 * At one question a second this leaves the server about ten chances to answer.
 */
const ACTIVATION_LIMIT_MS = 10_000;

interface LlamaPackState {
  /**
   * Asked once per mount. It stays false when the question fails.
   */
  hasCard: boolean;
  /** There is such a pack for this system. */
  isOffered: boolean;
  isInstalled: boolean;
  /** The running server works on the card, through this pack. */
  isActive: boolean;
  /** Null while nothing is downloaded. */
  progress: DownloadProgress | null;
  activation: 'none' | 'running' | 'failed';
  error: string | null;
}

const NOTHING_KNOWN: LlamaPackState = {
  hasCard: false,
  isOffered: false,
  isInstalled: false,
  isActive: false,
  progress: null,
  activation: 'none',
  error: null,
};

/** The language-model server's pack for graphics cards. An empty `error` is a failure that gave no reason. */
export function useLlamaVulkanPack() {
  const [state, setState] = useState(NOTHING_KNOWN);
  // Merges into the newest state, since answers arrive in no fixed order. Its identity is stable,
  // so the effects that depend on it don't start again with each render.
  const change = useCallback(
    (news: Partial<LlamaPackState>) => setState((known) => ({ ...known, ...news })),
    [],
  );
  // The poll depends on this flag and not on `activation` itself, so a change from 'failed' to
  // 'none' does not restart it.
  const isActivating = state.activation === 'running';

  useEffect(() => {
    bridge.detectVulkanGpu().then(
      ({ available }) => change({ hasCard: available === true }),
      () => undefined,
    );
    // A last progress event can come after the download was reported as done. Without the check it
    // would bring the progress display back for an installed pack.
    return bridge.onLlamaVulkanDownloadProgress(({ downloaded, total, percentage }) =>
      setState((known) =>
        known.isInstalled
          ? known
          : { ...known, progress: { downloadedBytes: downloaded, totalBytes: total, percentage } },
      ),
    );
  }, [change]);

  useEffect(() => {
    async function ask(): Promise<void> {
      // If either question fails, nothing is changed: the last known state stays until a later
      // poll succeeds.
      const [server, pack] = await Promise.all([bridge.llamaServerStatus(), bridge.getLlamaVulkanStatus()]);
      // Spreading false adds no field, so while the service is still downloading, `progress` keeps
      // what the events have put there.
      change({
        isOffered: pack.supported === true,
        isInstalled: pack.downloaded === true,
        isActive: server.gpuAccelerated === true && server.backend === 'vulkan',
        ...(!pack.downloading && { progress: null }),
        ...((server.gpuAccelerated || pack.downloaded) && { activation: 'none' }),
      });
    }
    const poll = () => void ask().catch(() => undefined);
    // An interval first fires after a full period, so the first question is asked by hand.
    poll();
    const polls = setInterval(poll, isActivating ? ACTIVATION_POLL_MS : POLL_MS);
    // The timer passes its third argument on to `change`.
    const limit = isActivating
      ? setTimeout(change, ACTIVATION_LIMIT_MS, { activation: 'failed' })
      : undefined;
    return () => {
      // Without this, a limit from an activation that has ended could still report a failure.
      clearInterval(polls);
      clearTimeout(limit);
    };
  }, [isActivating, change]);

  async function activate(): Promise<void> {
    // Comes first, so that a rejected reset leaves `activation` as it was. In `download` that
    // rejection ends up as the error shown.
    await bridge.llamaGpuReset();
    change({ activation: 'running' });
  }

  return {
    ...state,
    activate,
    async download() {
      // Zeros instead of null make the download visible before its first event.
      change({ error: null, progress: { downloadedBytes: 0, totalBytes: 0, percentage: 0 } });
      try {
        const { success, cancelled, error = '' } = await bridge.downloadLlamaVulkanBinary();
        // A cancelled download leaves null, a failure without a reason leaves the empty string,
        // and one with a reason leaves its explanation.
        change({
          progress: null,
          isInstalled: success,
          error: success || cancelled ? null : error && explainFailure({ error }).description,
        });
        if (success) await activate();
      } catch (failure) {
        // Also reached when only the activation failed. `isInstalled` is not touched, so the
        // downloaded pack still counts as installed.
        change({ progress: null, error: messageOf(failure) });
      }
    },
    // Changes no state itself; the progress goes when the pending `download` gets its answer or a
    // poll finds nothing downloading.
    cancel: () => bridge.cancelLlamaVulkanDownload(),
    // The state changes even if the deletion fails, and the next successful poll puts back what
    // the service reports. The caller still receives the rejection.
    remove: () =>
      bridge.deleteLlamaVulkanBinary().finally(() => change({ isInstalled: false, activation: 'none' })),
    dismissError: () => change({ error: null }),
  };
}
