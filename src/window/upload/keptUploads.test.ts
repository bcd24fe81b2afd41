import { expect, it, onTestFinished } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { restoreUploads } from './keptUploads.ts';
import { addToQueue, removeFromQueue, useUploadQueue } from './uploadQueue.ts';

it('puts back what was cut short, takes nothing twice, and tells the service of each change in what is left', async () => {
  const talk = { name: 'talk.mp3', path: '/talk.mp3', sizeBytes: 1 };
  const service = fakeService({ getKeptUploads: () => [talk] });
  onTestFinished(service.stop);
  expect(await restoreUploads()).toBe(true);
  addToQueue([talk, 'https://example.org/talk', 'https://example.org/talk']);
  const [first] = useUploadQueue.getState().queue;
  expect(first).toMatchObject({ name: 'talk.mp3', status: 'queued' });
  removeFromQueue(first?.id ?? '');
  await expect
    .poll(() => service.calls.filter(([name]) => name === 'keepUploads').map(([, sources]) => sources))
    .toEqual([[talk, 'https://example.org/talk'], ['https://example.org/talk']]);
});
