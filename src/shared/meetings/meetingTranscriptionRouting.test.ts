/*
 * Checks how a user's speech settings become the options that a meeting's transcription runs with.
 * One table covers choices that work, local and through a provider, the other those that must
 * throw. Both go through `resolve`, which lays each row over the same base settings.
 */
import { expect, it } from 'vitest';
import {
  type MeetingSpeechChoice,
  resolveMeetingTranscriptionOptions,
} from './meetingTranscriptionRouting.ts';

/**
 * The default stands second, so a fallback to it cannot be mistaken for taking the first of the
 * list.
 */
const models = [{ id: 'first' }, { id: 'usual', default: true }];
/**
 * No provider is selected here, so the empty choice in the second table ends in
 * `noProviderSelected`.
 */
const resolve = (choice: Partial<MeetingSpeechChoice>) =>
  resolveMeetingTranscriptionOptions({
    transcriptionMode: 'providers',
    byokProviders: ['deepgram', 'corti', 'gemini'].map((id) => ({ id, models })),
    cortiTenant: 'clinic',
    keyterms: ['Orvane'],
    ...choice,
  });

// The model "gone" is not in the list, so the default "usual" takes its place. Tenant and key
// terms are in the base for every row, yet only the Corti options may carry them.
it.each<[Partial<MeetingSpeechChoice>, object]>([
  [
    { transcriptionMode: 'local', localProvider: 'nvidia', whisperModel: 'small' },
    { provider: 'local', localProvider: 'nvidia', localModel: 'parakeet-tdt-0.6b-v3' },
  ],
  [
    { transcriptionMode: 'local', whisperModel: 'small', language: 'pt' },
    { provider: 'local', localModel: 'small', language: 'pt' },
  ],
  [
    { selectedProvider: 'deepgram', selectedModel: 'gone' },
    { provider: 'deepgram-realtime', model: 'usual', mode: 'byok' },
  ],
  [
    { selectedProvider: 'corti', selectedModel: 'first' },
    { provider: 'corti-realtime', model: 'first', mode: 'byok', tenant: 'clinic', keyterms: ['Orvane'] },
  ],
])('turns %o into what the service runs', (choice, options) => {
  expect(resolve(choice)).toEqual(options);
});

// Gemini is refused although it is listed with models of its own. `toThrow` with a string looks
// for it within the error's message.
it.each<[Partial<MeetingSpeechChoice>, string]>([
  [{ selectedProvider: 'gemini' }, 'unsupportedProvider:gemini'],
  [{}, 'noProviderSelected'],
  [{ transcriptionMode: 'self-hosted' }, 'unsupportedSelfHosted'],
])('refuses %o', (choice, code) => {
  expect(() => resolve(choice)).toThrow(code);
});
