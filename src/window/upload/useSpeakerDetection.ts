import { useEffect, useEffectEvent, useState } from 'react';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import type { UploadTranscriptionConfig } from '../../shared/bridge/audioFiles.ts';
import { clamp } from '../../shared/clamp.ts';
import { MAX_SPEAKER_COUNT } from '../../shared/speakers/constants.ts';
import { speakersToldBy } from '../../shared/speech/fileProvider.ts';
import { bridge } from '../bridge/index.ts';
import { useLocalStorage } from '../settings/index.ts';
import type { UploadDiarizationOptions } from './uploadRequests.ts';

export const SPEAKER_COUNTS = { min: 2, max: MAX_SPEAKER_COUNT };

/** Null lets the service find the number out. */
export function parseSpeakerCount(text: string): number | null {
  const count = text.trim() === '' ? Number.NaN : Math.round(Number(text));
  return Number.isNaN(count) ? null : clamp(count, SPEAKER_COUNTS.min, SPEAKER_COUNTS.max);
}

const STORED_COUNT = {
  serialize: (count: number | null) => String(count ?? ''),
  deserialize: parseSpeakerCount,
};

async function hasSpeakerModels(): Promise<boolean> {
  const [engines, status] = await Promise.all([
    bridge.listDiarizationEngines().catch(() => []),
    bridge.getDiarizationModelStatus().catch(() => null),
  ]);
  const isUsable = engines.some(({ downloaded, unavailableReason }) => downloaded && !unavailableReason);
  return isUsable || status?.modelsDownloaded === true;
}

const fetchSpeakerModels = singleFlight(async () => {
  if (await hasSpeakerModels()) return true;
  await bridge.downloadDiarizationModels().catch(() => null);
  return hasSpeakerModels();
});

export type SpeakerDetection = ReturnType<typeof useSpeakerDetection>;

/** Whether an upload's speakers are told apart, and the local models that this may need. */
export function useSpeakerDetection(config: UploadTranscriptionConfig) {
  const [enabled, setEnabled] = useLocalStorage('uploadDiarizationEnabled', false);
  const [count, setCount] = useLocalStorage('uploadDiarizationNumSpeakers', null, STORED_COUNT);
  const [models, setModels] = useState<'unknown' | 'ready' | 'fetching' | 'failed'>('unknown');
  const needsModels = models !== 'ready' && speakersToldBy(config) === 'local model';

  async function ensureModels(): Promise<boolean> {
    setModels('fetching');
    const areReady = await fetchSpeakerModels();
    setModels(areReady ? 'ready' : 'failed');
    return areReady;
  }

  async function switchTo(isOn: boolean): Promise<void> {
    setEnabled(isOn);
    if (isOn && needsModels && !(await ensureModels())) setEnabled(false);
  }

  const takeFirstLook = useEffectEvent((areReady: boolean) => {
    if (areReady) setModels('ready');
    else if (enabled) void switchTo(true);
  });
  useEffect(() => void hasSpeakerModels().then(takeFirstLook), []);

  return {
    enabled,
    count,
    models,
    switchTo,
    typeCount: (text: string) => setCount(parseSpeakerCount(text)),
    /** Without models the upload goes ahead all the same, and its answer carries a warning. */
    async prepare(): Promise<UploadDiarizationOptions> {
      if (enabled && needsModels) await ensureModels();
      return { enabled, numSpeakers: enabled ? count : null };
    },
  };
}
