import { DEFAULT_REDO, type MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';

/** What one pass runs with. */
export interface ReprocessPlan {
  /** Null for the pass that follows a recording. */
  requestId: string | null;
  redo: { words: boolean; speakers: boolean };
  engineId: string;
  diarizerId: string;
  numSpeakers: number | null;
  language: string | null;
  skipSpeakers?: true;
}

/** The user's request goes first, then what the last pass ran with, then the settings. */
export function resolvePlan(
  { pendingRequest: request, pipeline: last }: Pick<MeetingAudioMeta, 'pendingRequest' | 'pipeline'>,
  defaults: Pick<ReprocessPlan, 'engineId' | 'diarizerId'>,
): ReprocessPlan {
  return {
    requestId: request?.id ?? null,
    redo: request?.redo ?? DEFAULT_REDO,
    engineId: request?.engineId ?? last?.engineId ?? defaults.engineId,
    diarizerId: request?.diarizerId ?? last?.diarizerId ?? defaults.diarizerId,
    numSpeakers: request?.numSpeakers === undefined ? (last?.numSpeakers ?? null) : request.numSpeakers,
    language: request?.language ?? null,
    ...(request?.skipSpeakers && { skipSpeakers: true }),
  };
}
