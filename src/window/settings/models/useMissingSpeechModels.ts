import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';

/** A list that cannot be read says nothing about its models. */
async function readMissing(): Promise<string[]> {
  const lists = await Promise.all(
    [bridge.listWhisperModels, bridge.listParakeetModels].map((list) => list().catch(() => null)),
  );
  return lists.flatMap((list) =>
    (list?.models ?? []).filter(({ downloaded }) => !downloaded).map(({ model }) => model),
  );
}

/** The local speech models that are not on this computer; none before that is known. */
export function useMissingSpeechModels(): readonly string[] {
  const [missing, setMissing] = useState<readonly string[]>([]);
  useEffect(() => {
    let isWanted = true;
    const read = () => void readMissing().then((found) => isWanted && setMissing(found));
    read();
    window.addEventListener(LOCAL_MODELS_CHANGED_EVENT, read);
    return () => {
      isWanted = false;
      window.removeEventListener(LOCAL_MODELS_CHANGED_EVENT, read);
    };
  }, []);
  return missing;
}
