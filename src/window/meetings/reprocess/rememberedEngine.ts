/*
 * Reads and writes engine ids in localStorage, each access wrapped in attempt with a fallback. A
 * missing or empty entry reads as null, which for the configured engine turns into
 * FLUID_ENGINE_ID.
 */
import { attempt } from '../../../shared/attempt.ts';
import { FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';

const REMEMBERED_KEY = 'orvane.reprocessEngine';

const read = (key: string): string | null => attempt(() => localStorage.getItem(key) || null, null);

/** The engine of the last request that the user sent. */
export const readRememberedReprocessEngine = (): string | null => read(REMEMBERED_KEY);

export const readConfiguredPostMeetingEngine = (): string => read('postMeetingEngineId') ?? FLUID_ENGINE_ID;

export function rememberReprocessEngine(engineId: string): void {
  attempt(() => localStorage.setItem(REMEMBERED_KEY, engineId), undefined);
}
