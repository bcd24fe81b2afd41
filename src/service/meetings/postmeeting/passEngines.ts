import type { DiarizationEngine, ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import {
  FLUID_DIARIZER_ID,
  FLUID_ENGINE_ID,
  isWellFormedId,
  parseEngineId,
} from '../../../shared/meetings/engineIds.ts';
import type { TranscriptionEngineDeps } from '../engines/engineDeps.ts';
import { listDiarizationEngines, listReprocessEngines } from '../engines/engineLists.ts';

/** Why that entry cannot run now, or null. */
function unavailableIn(list: Array<ReprocessEngine | DiarizationEngine>, id: string): string | null {
  const entry = list.find((candidate) => candidate.id === id);
  return entry ? (entry.unavailableReason ?? null) : 'unknown';
}

/** What a pass can run with at this moment, and what it takes when no request names anything. */
export class PassEngines {
  readonly deps: () => TranscriptionEngineDeps;
  #defaults = { engineId: FLUID_ENGINE_ID, diarizerId: FLUID_DIARIZER_ID };

  constructor(deps: () => TranscriptionEngineDeps) {
    this.deps = deps;
  }

  canRunPass(): boolean {
    return this.deps().helper !== null;
  }

  canTellSpeakers(): boolean {
    return !!this.deps().helper?.diarizer;
  }

  listEngines(): ReprocessEngine[] {
    return listReprocessEngines(this.deps());
  }

  listDiarizers(): DiarizationEngine[] {
    return listDiarizationEngines(this.deps());
  }

  /** One that cannot run now is taken too: its model may be downloaded later. */
  setPostMeetingEngines(chosen: { engineId?: string; diarizerId?: string } | undefined): IpcResult {
    const { engineId = this.#defaults.engineId, diarizerId = this.#defaults.diarizerId } = chosen ?? {};
    if (!parseEngineId(engineId)) return { success: false, error: 'invalid-engine' };
    if (!isWellFormedId(diarizerId)) return { success: false, error: 'invalid-diarizer' };
    this.#defaults = { engineId, diarizerId };
    return { success: true };
  }

  /** Asked anew for each pass, so that it notices a model that was removed since it was chosen. */
  postMeetingDefaults() {
    return {
      defaultEngineId: this.#defaults.engineId,
      defaultDiarizerId: this.#defaults.diarizerId,
      engineUnavailable: (id: string) => unavailableIn(this.listEngines(), id),
      diarizerUnavailable: (id: string) => unavailableIn(this.listDiarizers(), id),
    };
  }

  /** The code that runs engines is loaded when the first one runs. */
  async runs(changes: Partial<TranscriptionEngineDeps> = {}) {
    const [{ createTranscriptionEngines }, { createDiarizationEngines }] = await Promise.all([
      import('../engines/meetingTranscriptionEngines.ts'),
      import('../engines/meetingDiarizationEngines.ts'),
    ]);
    const deps = { ...this.deps(), ...changes };
    return {
      transcribe: createTranscriptionEngines(deps).transcribeWords,
      diarize: createDiarizationEngines(deps).diarize,
    };
  }
}
