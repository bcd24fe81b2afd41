/*
 * Drives the recorder with a fake microphone, media recorder and bridge, and checks the order of
 * what happens. The fakes, the status and the results all write to one list, `happened`, so a test
 * can compare a whole run. The microphone opens only when the test resolves its promise, which
 * leaves room to act while it is still being asked for.
 */
import { expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { FileTranscription } from '../../speech/transcribeAudioFile.ts';
import { type VoiceDraftNeeds, VoiceDraftRecorder } from './voiceDraftRecorder.ts';

/**
 * Hands over its single piece and then reports the end, both within `stop`. The order matters,
 * because the blob is put together in `onstop` and a later piece would be missing from it.
 */
class SpokenRecorder {
  state = 'inactive';
  ondataavailable?: (event: { data: Blob }) => void;
  onstop?: () => void;
  start(): void {
    this.state = 'recording';
  }
  stop(): void {
    this.state = 'inactive';
    this.ondataavailable?.({ data: new Blob(['words']) });
    this.onstop?.();
  }
}

/**
 * Without an argument the transcription succeeds but brings no text.
 */
function prepare(transcribe: () => Promise<FileTranscription> = async () => ({ success: true })) {
  const happened: string[] = [];
  const note = (what: string) => void happened.push(what);
  const microphone = deferred<void>();
  const audio = {
    createListeningContext: () => ({
      createAnalyser: () => ({}),
      createMediaStreamSource: () => ({ connect: () => undefined }),
      close: async () => undefined,
    }),
    createRecorder: () => new SpokenRecorder(),
  };
  const draft = new VoiceDraftRecorder({
    audio: audio as unknown as VoiceDraftNeeds['audio'],
    async openMicrophone() {
      note('opened');
      await microphone.promise;
      return { getTracks: () => [{ stop: () => note('released') }] } as unknown as MediaStream;
    },
    bridge: {
      saveTempAudio: async () => ({ success: true, path: 'draft.webm' }),
      async deleteTempAudio(path) {
        note(`deleted ${path}`);
        return { success: true };
      },
      spokenMessageChanged: (isSpoken) => note(isSpoken ? 'speaks' : 'has spoken'),
    },
    transcribe,
    show: note,
    onError: (message) => note(`error: ${message}`),
  });
  const start = () => draft.start((text) => note(`text: ${text}`));
  return {
    draft,
    start,
    microphone,
    happened,
    // A `stop` that comes before the media recorder exists does nothing, so a test waits for this
    // status before it ends a recording.
    records: () => vi.waitUntil(() => happened.includes('recording')),
  };
}

// ' Hello ' arrives trimmed, and a blank text counts as nothing heard and gives the empty message.
// A rejected promise ends like a failed result, with the message of its error.
it.each<[string, () => Promise<FileTranscription>]>([
  ['text: Hello', async () => ({ success: true, text: ' Hello ' })],
  ['error: ', async () => ({ success: true, text: ' ' })],
  ['error: No model', async () => ({ success: false, error: 'No model' })],
  ['error: Gone', () => Promise.reject(new Error('Gone'))],
])('opens one microphone for two clicks, leaves no file, and ends with "%s"', async (outcome, transcribe) => {
  const { draft, start, microphone, happened, records } = prepare(transcribe);
  // The first call sets the draft before it waits for anything, so the second returns at once and
  // 'opened' is noted a single time.
  const over = Promise.all([start(), start()]);
  microphone.resolve();
  await records();
  draft.stop();
  await over;
  expect(happened).toEqual([
    'opened',
    'speaks',
    'recording',
    'has spoken',
    'released',
    'transcribing',
    'deleted draft.webm',
    outcome,
    'idle',
  ]);
});

it('releases a microphone that opens after its view has gone', async () => {
  const { draft, start, microphone, happened } = prepare();
  const over = start();
  // There is no recorder yet, so this just marks the draft. The mark is read once the microphone
  // is open, which is why 'speaks' is missing, while the cleanup still notes 'has spoken' and
  // 'released'.
  draft.cancel();
  microphone.resolve();
  await over;
  expect(happened).toEqual(['opened', 'has spoken', 'released', 'idle']);
});

it('transcribes nothing of a cancelled draft', async () => {
  const { draft, start, microphone, happened, records } = prepare();
  const over = start();
  microphone.resolve();
  await records();
  draft.cancel();
  await over;
  expect(happened).toEqual(['opened', 'speaks', 'recording', 'has spoken', 'released', 'idle']);
});

it('hears out what was spoken for a conversation that the user has left, and takes the next at once', async () => {
  const heard = deferred<FileTranscription>();
  const { draft, start, microphone, happened, records } = prepare(() => heard.promise);
  microphone.resolve();
  const over = start();
  await records();
  draft.leave();
  const next = start();
  await vi.waitUntil(() => happened.filter((what) => what === 'recording').length === 2);
  heard.resolve({ success: true, text: 'Hello' });
  await over;
  // The text is the last entry because no 'idle' follows it: the second draft is the current one
  // by then, and the end of the first must not touch its status.
  expect(happened.at(-1)).toBe('text: Hello');
  draft.cancel();
  await next;
});

it('says nothing more once it is cancelled', async () => {
  const heard = deferred<FileTranscription>();
  const { draft, start, microphone, happened, records } = prepare(() => heard.promise);
  const over = start();
  microphone.resolve();
  await records();
  draft.stop();
  // The mark is set in the same turn as the stop, so it is there before `start` goes on from the
  // finished recording.
  draft.cancel();
  heard.resolve({ success: false, error: 'No model' });
  await over;
  expect(happened).not.toContain('error: No model');
});
