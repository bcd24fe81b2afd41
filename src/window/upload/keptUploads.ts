import type { UploadSource } from '../../shared/bridge/audioFiles.ts';
import { bridge } from '../bridge/index.ts';
import { singleUpload } from './singleUpload.ts';
import { addToQueue, isFinished, useUploadQueue } from './uploadQueue.ts';

function unfinishedSources(): UploadSource[] {
  const single = singleUpload.store.getState();
  // What was fetched from an address lies in a temporary file
  const file = single.phase === 'transcribing' && !single.file.fromUrl ? [single.file] : [];
  const waiting = useUploadQueue.getState().queue.filter((item) => !isFinished(item));
  return [...file, ...waiting.map(({ source }) => source)];
}

/** Puts back what a quit, a crash or a reload has cut short, and keeps the service told. Answers whether there was any. */
export async function restoreUploads(): Promise<boolean> {
  const kept = await bridge.getKeptUploads();
  if (kept.length > 0) addToQueue(kept);
  let told = JSON.stringify(kept);
  const tell = () => {
    const sources = unfinishedSources();
    const now = JSON.stringify(sources);
    if (now !== told) bridge.keepUploads(sources);
    told = now;
  };
  useUploadQueue.subscribe(tell);
  singleUpload.store.subscribe(tell);
  return kept.length > 0;
}
