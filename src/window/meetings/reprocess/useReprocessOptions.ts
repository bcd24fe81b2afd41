import { useEffect, useState } from 'react';
import type {
  DiarizationEngine,
  MeetingPipelineInfo,
  ReprocessEngine,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { useQwenAsrDownloads } from '../../settings/models/useQwenAsrDownloads.ts';

export interface ReprocessOptions {
  info: MeetingPipelineInfo;
  engines: ReprocessEngine[];
  diarizers: DiarizationEngine[];
}

/** What a note's recording can be run through. An engine that has been downloaded meanwhile joins in. */
export function useReprocessOptions(noteId: number) {
  const [options, setOptions] = useState<ReprocessOptions | 'loading' | 'failed'>('loading');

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
  return { options, ...downloading };
}
