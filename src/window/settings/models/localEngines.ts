import { useEffect } from 'react';
import { create } from 'zustand';
import type { DiarizationEngine, ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';

/** What can transcribe on this computer, and what of it is on the disk. */
interface LocalEngines {
  /** Every local speech model is one. Null until they were first read. */
  engines: readonly ReprocessEngine[] | null;
  diarizers: readonly DiarizationEngine[];
  loadFailed: boolean;
}

const useEngines = create<LocalEngines>(() => ({ engines: null, diarizers: [], loadFailed: false }));

async function askService(): Promise<Partial<LocalEngines>> {
  try {
    const [engines, diarizers] = await Promise.all([
      bridge.listReprocessEngines(),
      bridge.listDiarizationEngines(),
    ]);
    if (!Array.isArray(engines)) throw new Error('The service lists no engines');
    return { engines, diarizers: Array.isArray(diarizers) ? diarizers : [], loadFailed: false };
  } catch (error) {
    void logger.warn('The local engines could not be listed', { error: messageOf(error) }, 'settings');
    return { loadFailed: true };
  }
}

/** As the disk is now. Empty where the service cannot say. */
export const listLocalEngines = async (): Promise<readonly ReprocessEngine[]> =>
  (await askService()).engines ?? [];

/** The newest question to the service, until it is answered. */
let reading: Promise<void> | null = null;

export function readLocalEngines(): Promise<void> {
  const read = askService().then((answer) => {
    if (reading !== read) return;
    reading = null;
    useEngines.setState(answer);
  });
  reading = read;
  return read;
}

let followers = 0;

/** Views that appear together ask once. */
function follow(): () => void {
  if (!reading) void readLocalEngines();
  if (followers++ === 0) window.addEventListener(LOCAL_MODELS_CHANGED_EVENT, readLocalEngines);
  return () => {
    if (--followers === 0) window.removeEventListener(LOCAL_MODELS_CHANGED_EVENT, readLocalEngines);
  };
}

/** Up to date for as long as a view shows it. */
export function useLocalEngines(): LocalEngines {
  useEffect(follow, []);
  return useEngines();
}
