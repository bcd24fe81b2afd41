import { useEffect, useState } from 'react';
import type {
  DiarizationEngine,
  MeetingPipelineInfo,
  ReprocessEngine,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { getSettings } from '../../settings/index.ts';
import { useQwenAsrDownloads } from '../../settings/models/useQwenAsrDownloads.ts';
import { type ReprocessChoices, sendReprocessRequest } from './reprocessRequest.ts';

export interface ReprocessOptions {
  info: MeetingPipelineInfo;
  engines: ReprocessEngine[];
  diarizers: DiarizationEngine[];
}

/**
 * What a note's recording can be run through, and the way to have it done. An engine that has been downloaded
 * meanwhile joins in.
 */
export function useReprocessRequest(noteId: number, onQueued: () => void) {
  const [options, setOptions] = useState<ReprocessOptions | 'loading' | 'failed'>('loading');
  const [submitting, setSubmitting] = useState(false);
  const [refusalKey, setRefusalKey] = useState<string | null>(null);

  useEffect(() => {
    let isWanted = true;
    Promise.all([
      bridge.getMeetingPipelineInfo(noteId),
      bridge.listReprocessEngines(),
      bridge.listDiarizationEngines(),
    ]).then(
      ([info, engines, diarizers]) => isWanted && setOptions({ info, engines, diarizers }),
      () => isWanted && setOptions('failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [noteId]);

  const downloading = useQwenAsrDownloads(() =>
    bridge.listReprocessEngines().then(
      (engines) => setOptions((known) => (typeof known === 'string' ? known : { ...known, engines })),
      () => undefined,
    ),
  );

  async function submit(choices: Omit<ReprocessChoices, 'preferredLanguage'>): Promise<void> {
    setSubmitting(true);
    setRefusalKey(null);
    const { preferredLanguage } = getSettings();
    const refused = await sendReprocessRequest((request) => bridge.reprocessMeetingNote(noteId, request), {
      ...choices,
      preferredLanguage,
    });
    setSubmitting(false);
    setRefusalKey(refused);
    if (!refused) onQueued();
  }

  return { options, submitting, refusalKey, submit, ...downloading };
}
