/*
 * Holds one table of cloud speech services from which both the lookups at run time and the id
 * types at compile time are drawn. The rows are checked against `TranscriptionProviderData` yet
 * keep their literal values, so an edit to a row's `live` or `recordings` also moves its id from
 * one type to another, and code typed by those ids is checked anew. Order counts: the first row is
 * the fallback for an unknown choice.
 */
import {
  descriptionKeyOf,
  type TranscriptionModelDefinition,
  type TranscriptionProviderData,
} from './modelEntries.ts';

/**
 * Takes the provider first, so that a service with several models names itself once. `more` is
 * spread last and can therefore replace the derived key. The declared return type widens ids to
 * plain strings: provider ids become literal types below, model ids don't.
 */
const model =
  (provider: string) =>
  (
    id: string,
    name: string,
    description: string,
    more: Partial<TranscriptionModelDefinition> = {},
  ): TranscriptionModelDefinition => ({
    id,
    name,
    description,
    descriptionKey: descriptionKeyOf('transcription', id, provider),
    ...more,
  });
/**
 * Marks single models, not services: `gemini-3.5-transcribe-live` has it and
 * `gemini-3.5-transcribe` doesn't.
 */
const streaming = { streaming: true } as const;

const openai = model('openai');
const groq = model('groq');
const assemblyai = model('assemblyai');
/**
 * Replaces the usual key by one without the provider's prefix. `corti-transcribe` would otherwise
 * end in `corti_corti_transcribe`; with this it ends in `corti_transcribe`. Tinfoil passes
 * `tinfoil_voxtral`, which is no model id, so its key stays the same when the model behind it
 * changes.
 */
const ownKey = (id: string) => ({ descriptionKey: descriptionKeyOf('transcription', id) });

/** Cloud services that turn speech into text, in the order the pickers show them. */
const ROWS = [
  {
    id: 'openai',
    name: 'OpenAI',
    baseUrl: 'https://api.openai.com/v1',
    recordings: 'form',
    live: 'dictations and meetings',
    speakers: null,
    family: /^gpt-transcribe/,
    models: [
      openai('gpt-transcribe', 'GPT Transcribe', 'Most accurate, for finished recordings'),
      openai('gpt-live-transcribe', 'GPT Live Transcribe', 'Text while you speak', streaming),
    ],
  },
  {
    id: 'groq',
    name: 'Groq',
    baseUrl: 'https://api.groq.com/openai/v1',
    recordings: 'form',
    live: null,
    speakers: 'local model',
    family: /^whisper-large-v3/,
    defaultModel: 'whisper-large-v3-turbo',
    models: [
      groq('whisper-large-v3', 'Whisper Large v3', 'Best accuracy'),
      groq('whisper-large-v3-turbo', 'Whisper Large v3 Turbo', 'Fastest, nearly as accurate'),
    ],
  },
  {
    id: 'xai',
    name: 'xAI',
    baseUrl: 'https://api.x.ai/v1',
    recordings: 'own way',
    live: null,
    speakers: null,
    family: /^grok-stt$/,
    models: [model('xai')('grok-stt', 'Grok STT', 'Fast transcription in many languages')],
  },
  {
    id: 'mistral',
    name: 'Mistral',
    baseUrl: 'https://api.mistral.ai/v1',
    recordings: 'own way',
    live: null,
    speakers: 'provider',
    family: /^voxtral-/,
    models: [model('mistral')('voxtral-mini-latest', 'Voxtral Mini', 'Multilingual transcription')],
  },
  {
    id: 'gemini',
    name: 'Gemini',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta',
    recordings: 'own way',
    live: 'dictations',
    speakers: null,
    family: /^gemini-/,
    // The audio travels as base64 in a request of at most 20 MB.
    uploadLimit: 14 * 1024 * 1024,
    batchModel: 'gemini-3.5-transcribe',
    models: [
      model('gemini')('gemini-3.5-transcribe', 'Gemini 3.5 Transcribe', 'Accurate in many languages', {
        ...ownKey('gemini-3.5-transcribe'),
      }),
      model('gemini')('gemini-3.5-transcribe-live', 'Gemini 3.5 Transcribe Live', 'Text while you speak', {
        ...ownKey('gemini-3.5-transcribe-live'),
        ...streaming,
      }),
    ],
  },
  {
    id: 'corti',
    name: 'Corti',
    baseUrl: 'https://api.us.corti.app/v2',
    recordings: 'own way',
    live: 'dictations and meetings',
    speakers: null,
    family: /^corti-/,
    models: [
      model('corti')('corti-transcribe', 'Corti Transcribe', 'Made for medical speech', {
        ...ownKey('corti-transcribe'),
        ...streaming,
      }),
    ],
  },
  {
    id: 'tinfoil',
    name: 'Tinfoil',
    baseUrl: 'https://inference.tinfoil.sh/v1',
    recordings: 'own way',
    live: 'dictations and meetings',
    speakers: null,
    family: /^voxtral-/,
    // One choice for the user, two models behind it: the listed one streams, this one takes recordings.
    batchModel: 'voxtral-small-24b',
    models: [
      model('tinfoil')('voxtral-mini-4b-realtime', 'Voxtral', 'Verifiably private transcription', {
        ...ownKey('tinfoil_voxtral'),
        ...streaming,
      }),
    ],
  },
  {
    id: 'deepgram',
    name: 'Deepgram',
    baseUrl: 'https://api.deepgram.com/v1',
    recordings: null,
    live: 'dictations and meetings',
    speakers: null,
    family: /^(nova|flux)-/,
    models: [model('deepgram')('nova-3', 'Nova-3', 'Fast, text while you speak', streaming)],
  },
  {
    id: 'assemblyai',
    name: 'AssemblyAI',
    baseUrl: 'https://api.assemblyai.com/v2',
    recordings: null,
    live: 'dictations and meetings',
    speakers: null,
    family: /^(universal|slam)-/,
    models: [
      assemblyai('universal-3-5-pro', 'Universal-3.5 Pro', 'Highest accuracy', streaming),
      assemblyai(
        'universal-streaming-english',
        'Universal Streaming (English)',
        'Quickest, English only',
        streaming,
      ),
      assemblyai(
        'universal-streaming-multilingual',
        'Universal Streaming (Multilingual)',
        'Quick, in several languages',
        streaming,
      ),
    ],
  },
] as const satisfies readonly TranscriptionProviderData[];

/**
 * A union with one member for each row, literal values included; the id types below filter it by
 * those values.
 */
type Row = (typeof ROWS)[number];
export type SpeechProviderId = Row['id'];
/**
 * Any kind of live hearing counts, so Gemini is included although it hears only dictations live.
 * Groq, xAI and Mistral drop out.
 */
export type LiveSpeechProviderId = Exclude<Row, { live: null }>['id'];
export type FormSpeechProviderId = Extract<Row, { recordings: 'form' }>['id'];
/**
 * Deepgram and AssemblyAI are in neither this type nor `FormSpeechProviderId`, because their
 * `recordings` is null.
 */
export type ProxiedProvider = Extract<Row, { recordings: 'own way' }>['id'];

/** Told apart by how it is reached. */
type SpeechProvider = {
  /**
   * Builds one member for each id and then joins them into a union. Optional fields such as
   * `uploadLimit` can be read on every member, while `id`, `recordings` and `live` stay tied
   * together: after a check that `recordings` is `form`, the id can only be `openai` or `groq`.
   */
  [Id in SpeechProviderId]: TranscriptionProviderData &
    Pick<Extract<Row, { id: Id }>, 'id' | 'recordings' | 'live'>;
}[SpeechProviderId];

/** The first one stands in for a choice that nobody knows any more. */
export const transcriptionProviders: readonly [SpeechProvider, ...SpeechProvider[]] = ROWS;

/**
 * Takes any string, such as a stored choice, and gives undefined for an id that isn't listed. It
 * doesn't fall back to the first provider; that is left to the caller. `hearsMeetingsLive` relies
 * on this to answer false for unknown ids.
 */
export const getTranscriptionProvider = (provider: string): SpeechProvider | undefined =>
  transcriptionProviders.find(({ id }) => id === provider);

/** All others take recordings, and are handed the meeting in pieces. */
export const hearsMeetingsLive = (provider: string): provider is LiveSpeechProviderId =>
  getTranscriptionProvider(provider)?.live === 'dictations and meetings';

/** They hear speech while it is spoken and take no finished recordings. */
export const STREAMING_ONLY_PROVIDERS: ReadonlySet<string> = new Set(
  transcriptionProviders.flatMap(({ id, recordings }) => (recordings ? [] : [id])),
);
