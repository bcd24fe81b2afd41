import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings } from '../../settings/index.ts';
import type { EngineCore } from '../engine/parts.ts';
import type { CloudEngineNeeds } from './cloudEngine.ts';
import type { SpeechEngine } from './speechEngine.ts';

/** Whoever dictates locally never loads it. */
export const createLazyCloudEngine =
  (core: EngineCore, more: Pick<CloudEngineNeeds, 'hearLive'> = {}): SpeechEngine =>
  async (...dictation) => {
    const [{ createCloudEngine }, { providerFetch }] = await Promise.all([
      import('./cloudEngine.ts'),
      import('../../providers/providerFetch.ts'),
    ]);
    const needs = { ...core, ...more, bridge, getSettings, logger, fetch: providerFetch };
    return createCloudEngine(needs)(...dictation);
  };
