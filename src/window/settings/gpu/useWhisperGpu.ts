import { useCallback, useEffect, useState } from 'react';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { explainFailure, isCancellation } from '../models/downloadFailure.ts';
import { findWhisperPack, WHISPER_PACKS, type WhisperGpuBackend } from './whisperPack.ts';

const POLL_MS = 5000;
const ACTIVATION_POLL_MS = 1000;
/** A first start on a graphics card can take two minutes. */
const ACTIVATION_LIMIT_MS = 150_000;

interface WhisperGpuState {
  /** The pack for this machine; null without a usable card, and until it is known. */
  gpuBackend: WhisperGpuBackend | null;
  gpuOffered: boolean;
  gpuDownloaded: boolean;
  gpuDownloading: boolean;
  gpuProgress: DownloadProgress;
  /** Why the last download did not arrive. */
  gpuError: string | null;
  /** The service went back to the processor and stays there until a retry. */
  gpuFailed: boolean;
  /** The server restarts onto the card. */
  gpuActivating: boolean;
  /** What the running server says. One that crashed on the card goes on without it and without a word. */
  gpuActive: boolean;
}

const NOTHING_KNOWN: WhisperGpuState = {
  gpuBackend: null,
  gpuOffered: false,
  gpuDownloaded: false,
  gpuDownloading: false,
  gpuProgress: { downloadedBytes: 0, totalBytes: 0, percentage: 0 },
  gpuError: null,
  gpuFailed: false,
  gpuActivating: false,
  gpuActive: false,
};

/** The whisper server's pack for graphics cards. `active` while a whisper model is in play: nothing is asked before. */
export function useWhisperGpu(active: boolean) {
  const [state, setState] = useState(NOTHING_KNOWN);
  const change = useCallback(
    (news: Partial<WhisperGpuState>) => setState((known) => ({ ...known, ...news })),
    [],
  );
  const { gpuBackend, gpuDownloaded, gpuDownloading, gpuActivating } = state;
  const pack = WHISPER_PACKS[gpuBackend ?? 'vulkan'];

  useEffect(() => {
    if (!active || bridge.getPlatform() === 'darwin') return;
    let isWanted = true;
    findWhisperPack().then(
      (found) => {
        if (!isWanted || !found) return;
        change({
          gpuBackend: found.backend,
          gpuOffered: found.isOffered,
          gpuDownloaded: found.isInstalled,
          gpuFailed: found.hasFailed,
        });
      },
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [active, change]);

  useEffect(() => {
    if (gpuDownloading) return pack.onProgress((gpuProgress) => change({ gpuProgress }));
  }, [gpuDownloading, pack, change]);

  useEffect(() => {
    if (!active || !gpuDownloaded) return;
    let isWanted = true;
    const ask = async () => {
      const { gpuAccelerated } = await bridge.whisperServerStatus();
      if (isWanted) change({ gpuActive: gpuAccelerated, ...(gpuAccelerated && { gpuActivating: false }) });
    };
    const poll = () => void ask().catch(() => undefined);
    poll();
    const timer = setInterval(poll, gpuActivating ? ACTIVATION_POLL_MS : POLL_MS);
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }, [active, gpuDownloaded, gpuActivating, change]);

  useEffect(() => {
    if (!gpuActivating) return;
    const timer = setTimeout(change, ACTIVATION_LIMIT_MS, { gpuActivating: false });
    return () => clearTimeout(timer);
  }, [gpuActivating, change]);

  useEffect(() => {
    const onFallback = () => change({ gpuFailed: true, gpuActivating: false, gpuActive: false });
    const stops = [
      bridge.onCudaFallbackNotification(onFallback),
      bridge.onGpuFallbackNotification(onFallback),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [change]);

  return {
    ...state,
    async handleGpuDownload() {
      change({ gpuDownloading: true, gpuError: null });
      const {
        success,
        willRestart = false,
        error,
      } = await pack
        .download()
        .catch((failure) => ({ success: false, willRestart: false, error: messageOf(failure) }));
      change({ gpuDownloading: false });
      if (success) change({ gpuDownloaded: true, gpuFailed: false, gpuActivating: willRestart });
      else if (!isCancellation({ error })) change({ gpuError: explainFailure({ error }).description });
    },
    async handleGpuRetry() {
      change({ gpuFailed: false });
      const { willRestart } = await bridge.whisperGpuRetry();
      change({ gpuActivating: willRestart });
    },
    async handleGpuDelete() {
      const { success } = await pack.remove();
      if (success) change({ gpuDownloaded: false, gpuFailed: false, gpuActivating: false, gpuActive: false });
    },
    async handleGpuCancel() {
      await pack.cancel();
      change({ gpuDownloading: false });
    },
  };
}
