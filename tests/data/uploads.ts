import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { ProcessUploadOptions } from '../../src/shared/bridge/audioFiles.ts';

/** A person reads from a novel. Even the small recogniser hears these words in it. */
export const HUMAN_SPEECH = {
  file: '/usr/share/pocketsphinx/test/data/librivox/sense_and_sensibility_01_austen_64kb-0890.wav',
  words: 'rather selfish',
};

/** A file for the local base model, without speakers. */
export const uploadOf = (filePath: string): ProcessUploadOptions => ({
  filePath,
  sourceName: basename(filePath),
  requestId: randomUUID(),
  folderId: null,
  preserveTitle: false,
  diarization: { enabled: false },
  transcription: {
    useLocalWhisper: true,
    localTranscriptionProvider: 'whisper',
    whisperModel: 'base',
    parakeetModel: 'parakeet-tdt-0.6b-v3',
    cohereModel: '',
    cloudTranscriptionProvider: '',
    cloudTranscriptionBaseUrl: '',
    cloudTranscriptionModel: '',
    language: 'en',
  },
});
