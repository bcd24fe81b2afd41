import { useEffect } from 'react';
import { create } from 'zustand';
import { bridge } from '../../bridge/index.ts';
import { i18n } from '../index.ts';
import type { LocalModelOption } from './modelCatalogs.ts';

/** No maker's mark has this name, so the product's own stands for it. */
export const OWN_ENGINE_LOGO = 'built-in';

export const smallRecogniserName = (): string => i18n.t('settingsView.models.smallRecogniser');

const useStandIns = create<readonly string[]>(() => []);

async function readStandIns(): Promise<void> {
  const list = await bridge.listWhisperModels().catch(() => null);
  const ids = (list?.models ?? []).filter(({ standIn }) => standIn).map(({ model }) => model);
  if (ids.join() !== useStandIns.getState().join()) useStandIns.setState(ids, true);
}

/**
 * The Whisper models in whose place the small recogniser answers, on a computer that could not download any. It is
 * far less accurate, so nothing may call it by their names.
 */
export function useStoodInModels(): readonly string[] {
  useEffect(() => void readStandIns(), []);
  return useStandIns();
}

export const asSmallRecogniser = (model: LocalModelOption): LocalModelOption => ({
  ...model,
  logo: OWN_ENGINE_LOGO,
  name: smallRecogniserName(),
  size: '',
  descriptionKey: 'smallRecogniser',
  isOffered: false,
});
