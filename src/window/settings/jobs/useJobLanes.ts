import { useMemo } from 'react';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { useSettingsStore } from '../index.ts';
import { useStoodInModels } from '../models/smallRecogniser.ts';
import { useMissingSpeechModels } from '../models/useMissingSpeechModels.ts';
import { buildJobLanes, type JobLanes } from './jobLanes.ts';

/** Without the engines of the pass after a meeting, its lane cannot know that it falls back. */
export function useJobLanes(postMeetingEngines: readonly ReprocessEngine[] | null = null): JobLanes {
  const state = useSettingsStore();
  const stoodInModels = useStoodInModels();
  const missingModels = useMissingSpeechModels();
  return useMemo(
    () => buildJobLanes(state, { postMeetingEngines, stoodInModels, missingModels }),
    [state, postMeetingEngines, stoodInModels, missingModels],
  );
}
