/*
 * Holds the fixed list of usage events and checks what a caller wants to send against it. Each
 * event names its source and its properties, and each property has a kind whose accept answers the
 * value to send, or undefined to refuse it. validateTelemetryEvent looks up the event, compares
 * the property names, runs the values through their kinds and builds a new object from the
 * answers. renderEventTable reads the same list, so the documentation and the check can't drift
 * apart.
 */
import { SPOKEN_LANGUAGES } from '../../../shared/config/languageRegistry.ts';
import { modelRegistryData } from '../../../shared/config/modelRegistry/modelRegistryData.ts';
import {
  COUNT_BUCKETS,
  DURATION_BUCKETS,
  TELEMETRY_SETTING_KEYS,
} from '../../../shared/telemetry/telemetryShared.ts';

/** Windows may send only what is theirs; the service may send anything. */
export type EventSource = 'main' | 'renderer';
export type EventProperties = Readonly<Record<string, string | boolean>>;

/** There is no kind for free text, so that nothing typed or spoken can pass. */
interface PropertyKind {
  /** Undefined for a value that may not be sent. */
  accept(value: unknown): string | boolean | undefined;
  /** What the documentation says of its values. */
  readonly values: string;
}

interface TelemetryEvent {
  readonly source: EventSource;
  readonly sentWhen: string;
  readonly properties: Readonly<Record<string, PropertyKind>>;
}

const code = (text: string) => `\`${text}\``;

/** With a fallback, this stands for every value that is not listed; without one, such a value rejects the event. */
function oneOf(values: readonly string[], fallback?: string, description?: string): PropertyKind {
  // Typed as unknown so that has can be asked about a value of any type before it is known to be
  // text.
  const known = new Set<unknown>(values);
  // A list may name a value twice, as when two model groups share an id, so the Set keeps the
  // documentation from repeating it.
  const names = description ?? [...new Set(values)].map(code).join(', ');
  return {
    // With the fallback 'other', both 'freebsd' and 42 come out as 'other'. Without one they come
    // out as undefined, which refuses the whole event.
    accept: (value) => (known.has(value) ? (value as string) : fallback),
    values: fallback === undefined ? names : `${names}, else ${code(fallback)}`,
  };
}

const BOOLEAN: PropertyKind = {
  accept: (value) => (typeof value === 'boolean' ? value : undefined),
  values: 'true or false',
};

/**
 * Anchored at both ends, so nothing can trail the version: '1.4.0' and '1.4.0-beta.2' pass, while
 * 'v1.4.0', '1.4' and '1.4.0 x' don't.
 */
const APP_VERSION = /^\d{1,4}\.\d{1,4}\.\d{1,6}(?:-[A-Za-z0-9.]{1,32})?$/;
const VERSION: PropertyKind = {
  accept: (value) => (typeof value === 'string' && APP_VERSION.test(value) ? value : undefined),
  values: 'app version',
};

/** The speech models that only work on finished meetings. */
const QWEN_MODEL_IDS = ['qwen3-asr-1.7b', 'qwen3-asr-0.6b'] as const;

const { whisperModels, parakeetModels, diarizationModels, localProviders, transcriptionProviders } =
  modelRegistryData;
/**
 * The first three groups are keyed by id, while the local providers hold lists of models with an
 * id inside, hence the two ways of gathering. A model whose id is missing here is reported as
 * 'other'.
 */
const MODEL_IDS = [
  ...[whisperModels, parakeetModels, diarizationModels].flatMap((models) => Object.keys(models)),
  ...localProviders.flatMap(({ models }) => models.map(({ id }) => id)),
  ...QWEN_MODEL_IDS,
];
const DICTATION_ENGINES = [
  'whisper',
  'parakeet',
  'cohere',
  ...transcriptionProviders.map(({ id }) => id),
  'self_hosted',
  'local_fallback',
];
const DURATION = oneOf(DURATION_BUCKETS);

/** Everything that usage statistics can ever say. */
const TELEMETRY_EVENTS: Readonly<Record<string, TelemetryEvent>> = {
  app_opened: {
    source: 'main',
    sentWhen: 'Orvane started.',
    properties: {
      version: VERSION,
      os: oneOf(['darwin', 'win32', 'linux'], 'other'),
      arch: oneOf(['arm64', 'x64', 'ia32', 'arm'], 'other'),
    },
  },
  dictation_completed: {
    source: 'renderer',
    sentWhen: 'A dictation produced text.',
    properties: {
      engine: oneOf(DICTATION_ENGINES, 'other'),
      duration_bucket: DURATION,
      language_code: oneOf(
        SPOKEN_LANGUAGES.map((language) => language.code),
        'other',
        'the code of a language that Orvane offers for dictation',
      ),
    },
  },
  meeting_recording_stopped: {
    source: 'main',
    sentWhen: 'A note or meeting recording stopped.',
    properties: { duration_bucket: DURATION, system_audio: BOOLEAN },
  },
  post_meeting_pass_completed: {
    source: 'main',
    sentWhen: 'The post-meeting transcription pass finished, was skipped or failed.',
    properties: {
      engine: oneOf(['fluid', 'whisper', 'nvidia', 'cohere', 'qwen'], 'other'),
      diarizer: oneOf(['fluid'], 'other'),
      speakers_bucket: oneOf(COUNT_BUCKETS),
      outcome: oneOf(['success', 'skipped', 'failed']),
    },
  },
  model_downloaded: {
    source: 'main',
    sentWhen: 'A local model finished downloading.',
    properties: { model_id: oneOf(MODEL_IDS, 'other', 'the id of a model that Orvane offers for download') },
  },
  setting_changed: {
    source: 'renderer',
    sentWhen: "One of a few feature toggles changed. The new value isn't sent.",
    properties: { key: oneOf(TELEMETRY_SETTING_KEYS) },
  },
  onboarding_completed: {
    source: 'renderer',
    sentWhen: 'Onboarding finished.',
    properties: { setup_mode: oneOf(['local', 'byok', 'self_hosted'], 'none') },
  },
};

type Validation = { ok: true; event: string; properties: EventProperties } | { ok: false; reason: string };

const refuse = (reason: string): Validation => ({ ok: false, reason });

/** Lets through only listed events, each with exactly the properties that it declares. */
export function validateTelemetryEvent(
  event: unknown,
  properties: unknown,
  source: EventSource = 'main',
): Validation {
  // Object.hasOwn keeps inherited names out: a plain lookup of 'constructor' would find something
  // on the prototype and take it for a listed event.
  const declared =
    typeof event === 'string' && Object.hasOwn(TELEMETRY_EVENTS, event) ? TELEMETRY_EVENTS[event] : undefined;
  if (!declared) return refuse('unknown-event');
  // The rule works in one direction, since 'main' may also send the events of the windows. As
  // source defaults to 'main', a caller that passes on a window's event has to say 'renderer'.
  if (source === 'renderer' && declared.source !== 'renderer') return refuse('not-a-renderer-event');
  // Null and undefined count as an empty object. As each listed event declares a property, such a
  // call ends below, for example with 'missing-property:version' for app_opened.
  const given = properties ?? {};
  // Arrays need their own test because typeof calls them objects too.
  if (typeof given !== 'object' || Array.isArray(given)) return refuse('invalid-properties');
  const unknown = Object.keys(given).find((name) => !Object.hasOwn(declared.properties, name));
  if (unknown !== undefined) return refuse(`unknown-property:${unknown}`);

  const accepted: Record<string, string | boolean> = {};
  // Walks the declared names rather than the given ones, so a forgotten property is noticed and
  // the result has the order of the list.
  for (const [name, kind] of Object.entries(declared.properties)) {
    if (!Object.hasOwn(given, name)) return refuse(`missing-property:${name}`);
    const value = kind.accept((given as Record<string, unknown>)[name]);
    // Compared with undefined and not by truthiness, because false is a proper value of
    // system_audio.
    if (value === undefined) return refuse(`invalid-value:${name}`);
    accepted[name] = value;
  }
  return { ok: true, event: event as string, properties: accepted };
}

/** The list as the documentation shows it. */
export function renderEventTable(): string {
  // A bare pipe in a text would end the table cell early.
  const cell = (text: string) => text.replaceAll('|', '\\|');
  // One row for each property; the event and its description stand in the first row and stay blank
  // in the rest. An event without properties would yield no row at all.
  const rows = Object.entries(TELEMETRY_EVENTS).flatMap(([event, { sentWhen, properties }]) =>
    Object.entries(properties).map(([name, { values }], index) =>
      [index === 0 ? code(event) : '', index === 0 ? cell(sentWhen) : '', code(name), cell(values)].join(
        ' | ',
      ),
    ),
  );
  return ['Event | Sent when | Property | Values', '--- | --- | --- | ---', ...rows]
    .map((row) => `| ${row} |`)
    .join('\n');
}
