import { useEffect, useEffectEvent, useState } from 'react';
import { create } from 'zustand';
import type { MeetingInsights } from '../../../shared/bridge/noteRecords.ts';
import type { MeetingReprocessState } from '../../../shared/bridge/postMeetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { isPassOver } from '../note/usePostMeetingPass.ts';
import {
  generateMeetingInsights,
  type InsightsRequest,
  noteFormattingReady,
} from './generateMeetingInsights.ts';

export interface MeetingInsightsOptions extends InsightsRequest {
  /** Of the transcript that the stored insights were made from. */
  storedHash: string | undefined;
  isRecording: boolean;
  /** Null until it is known, also after a stop. */
  hasAudio: boolean | null;
  reprocessState: MeetingReprocessState | null;
  reprocessing: boolean;
  /** The one that was given when the request began: it knows the timeline of those turns. */
  save(insights: MeetingInsights): Promise<unknown>;
}

export interface MeetingInsightsControl {
  modelReady: boolean;
  generating: boolean;
  /** Answers whether there was something to save. */
  generate(): Promise<boolean>;
}

/** Also lets the rebuilt transcript arrive after the news that it is done. */
const AUTO_DEBOUNCE_MS = 3000;

/** By note. A request outlives the page that made it, and the note's next page joins it. */
const useInFlight = create<Partial<Record<number, Promise<boolean>>>>(() => ({}));
/** By note, the transcript that had its one automatic attempt. */
const autoAttempted = new Map<number, string>();
/** Notes whose pass has ended, also while their user was elsewhere: what they lack is made when he comes to them. */
const becameFinal = new Set<number>();

export const followFinalTranscripts = (): (() => void) =>
  bridge.onMeetingReprocessState(({ noteId, state }) => void (isPassOver(state) && becameFinal.add(noteId)));

async function generateAndSave(options: MeetingInsightsOptions): Promise<boolean> {
  try {
    const insights = await generateMeetingInsights(options);
    if (insights) await options.save(insights);
    return insights !== null;
  } catch (error) {
    void logger.warn('Meeting insights failed', { noteId: options.noteId, error: messageOf(error) }, 'notes');
    return false;
  }
}

function run(options: MeetingInsightsOptions): Promise<boolean> {
  const { noteId } = options;
  becameFinal.delete(noteId);
  const request =
    useInFlight.getState()[noteId] ??
    generateAndSave(options).finally(() => useInFlight.setState({ [noteId]: undefined }));
  useInFlight.setState({ [noteId]: request });
  return request;
}

/** A transcript is final when its pass is over, or when its recording has left no audio for one. */
function useFinalTranscript(options: MeetingInsightsOptions) {
  const { noteId, storedHash, isRecording, hasAudio, reprocessState } = options;
  const [isWanted, setWanted] = useState(() => !storedHash && becameFinal.has(noteId));
  const [awaitsAudio, setAwaitsAudio] = useState(false);
  useEffect(() => {
    if (reprocessState && isPassOver(reprocessState)) setWanted(true);
  }, [reprocessState]);
  if (isRecording && !awaitsAudio) setAwaitsAudio(true);
  if (!isRecording && awaitsAudio && hasAudio !== null) {
    setAwaitsAudio(false);
    if (!hasAudio) setWanted(true);
  }
  return { isWanted, awaitsAudio, forgetWish: () => setWanted(false) };
}

/** Makes chapters, actions and questions when a transcript has become final, and again when it has changed. */
export function useMeetingInsights(options: MeetingInsightsOptions): MeetingInsightsControl {
  const { noteId, hash, storedHash } = options;
  const modelReady = useSettingsStore(noteFormattingReady);
  const generating = useInFlight((requests) => requests[noteId] !== undefined);
  const { isWanted, awaitsAudio, forgetWish } = useFinalTranscript(options);
  const isStale = Boolean(storedHash) && storedHash !== hash;
  const isAtRest = !awaitsAudio && !options.reprocessing && !generating;
  const isDue = modelReady && isAtRest && options.turns.length > 0 && (isWanted || isStale);

  const runByItself = useEffectEvent(() => {
    autoAttempted.set(noteId, hash);
    forgetWish();
    void run(options);
  });
  useEffect(() => {
    if (!isDue || autoAttempted.get(noteId) === hash) return;
    const timer = setTimeout(runByItself, AUTO_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [isDue, noteId, hash]);

  return { modelReady, generating, generate: () => run(options) };
}
