import { useMemo } from 'react';
import { useSettingsStore } from '../index.ts';
import { useLocalEngines } from '../models/localEngines.ts';
import { useStoodInModels } from '../models/smallRecogniser.ts';
import { buildJobLanes, type JobLanes } from './jobLanes.ts';

/** Whether Orvane can dictate, record meetings, summarise and so on at this moment, and what is missing where it can't. */
export function useJobLanes(): JobLanes {
  const state = useSettingsStore();
  const { engines } = useLocalEngines();
  const stoodInModels = useStoodInModels();
  return useMemo(() => buildJobLanes(state, { engines, stoodInModels }), [state, engines, stoodInModels]);
}
