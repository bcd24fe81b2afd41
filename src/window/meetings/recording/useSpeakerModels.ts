import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';

type SpeakerModels = 'ready' | 'missing' | 'fetching';

async function look(): Promise<SpeakerModels> {
  const status = await bridge.getDiarizationModelStatus().catch(() => null);
  return status?.available === false ? 'missing' : 'ready';
}

/** The models that tell speakers apart. They are fetched at a start, which may have had no connection. */
export function useSpeakerModels(): { models: SpeakerModels; fetchModels(): Promise<void> } {
  const [models, setModels] = useState<SpeakerModels>('ready');
  useEffect(() => void look().then(setModels), []);
  return {
    models,
    async fetchModels() {
      setModels('fetching');
      await bridge.downloadDiarizationModels().catch(() => null);
      setModels(await look());
    },
  };
}
