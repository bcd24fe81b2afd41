import { expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { FileTranscription } from '../../speech/transcribeAudioFile.ts';
import { type VoiceDraftNeeds, VoiceDraftRecorder } from './voiceDraftRecorder.ts';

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
    },
    transcribe,
    show: note,
    onTranscript: (text) => note(`text: ${text}`),
    onError: (message) => note(`error: ${message}`),
  });
  return { draft, microphone, happened, records: () => vi.waitUntil(() => happened.includes('recording')) };
}

it.each<[string, () => Promise<FileTranscription>]>([
  ['text: Hello', async () => ({ success: true, text: ' Hello ' })],
  ['error: ', async () => ({ success: true, text: ' ' })],
  ['error: No model', async () => ({ success: false, error: 'No model' })],
  ['error: Gone', () => Promise.reject(new Error('Gone'))],
])('opens one microphone for two clicks, leaves no file, and ends with "%s"', async (outcome, transcribe) => {
  const { draft, microphone, happened, records } = prepare(transcribe);
  const over = Promise.all([draft.start(), draft.start()]);
  microphone.resolve();
  await records();
  draft.stop();
  await over;
  expect(happened).toEqual([
    'opened',
    'recording',
    'released',
    'transcribing',
    'deleted draft.webm',
    outcome,
    'idle',
  ]);
});

it('releases a microphone that opens after its view has gone', async () => {
  const { draft, microphone, happened } = prepare();
  const over = draft.start();
  draft.cancel();
  microphone.resolve();
  await over;
  expect(happened).toEqual(['opened', 'released', 'idle']);
});

it('transcribes nothing of a cancelled draft', async () => {
  const { draft, microphone, happened, records } = prepare();
  const over = draft.start();
  microphone.resolve();
  await records();
  draft.cancel();
  await over;
  expect(happened).toEqual(['opened', 'recording', 'released', 'idle']);
});

it('says nothing more once its view has gone', async () => {
  const heard = deferred<FileTranscription>();
  const { draft, microphone, happened, records } = prepare(() => heard.promise);
  const over = draft.start();
  microphone.resolve();
  await records();
  draft.stop();
  draft.cancel();
  heard.resolve({ success: false, error: 'No model' });
  await over;
  expect(happened).not.toContain('error: No model');
});
