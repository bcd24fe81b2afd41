/*
 * Moves stored choices of withdrawn models to their successors, directly in the storage it is
 * given. Language models are swept provider by provider and OpenAI's speech models as one group,
 * and a flag in the same storage keeps a finished group from being swept again. Each sweep hands
 * back records of the keys it changed. The log then names those keys, and the records whose job
 * really runs with the provider become withdrawals, in which ids are turned into display names.
 */
import { cloudProviders } from '../../../shared/config/modelRegistry/cloudProviders.ts';
import { transcriptionProviders } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import type { Logger } from '../../../shared/logger.ts';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { readCachedTinfoilModels } from '../../speech/tinfoilModelCache.ts';
import { SPEECH_JOBS, type SpeechJob } from '../offeredModels.ts';
import { recordWithdrawal } from '../withdrawals.ts';

/** The name of a withdrawn model, and the model that takes its place. */
type Withdrawn = readonly [name: string, successor: string];

/**
 * One group of withdrawn models, applied as a whole under one flag.
 */
interface RetiredModels {
  /** Set once its rows have been applied. Another row reaches only those without it, so it needs a new flag. */
  readonly flag: string;
  /**
   * The keys are model ids as they are stored. The successor is an id as well, while the name is
   * only for display.
   */
  readonly models: Readonly<Record<string, Withdrawn>>;
}

/**
 * Keyed by provider id, because a row touches only the scopes set to that provider. The successor
 * is not looked up again, so it must not be a key in its own group: a choice would stop halfway,
 * at a model that is withdrawn too.
 */
const RETIRED_LANGUAGE_MODELS: Readonly<Record<string, RetiredModels>> = {
  openai: {
    flag: '_retiredOpenAiModelsMigrated',
    models: {
      'gpt-5-mini': ['GPT-5 Mini', 'gpt-5.6-luna'],
      'gpt-5-nano': ['GPT-5 Nano', 'gpt-5.6-luna'],
      'gpt-4.1': ['GPT-4.1', 'gpt-5.6-terra'],
      'gpt-4.1-mini': ['GPT-4.1 Mini', 'gpt-5.6-luna'],
      'gpt-4.1-nano': ['GPT-4.1 Nano', 'gpt-5.6-luna'],
    },
  },
  anthropic: {
    flag: '_retiredAnthropicModelsMigrated',
    models: {
      'claude-sonnet-4-5': ['Claude Sonnet 4.5', 'claude-sonnet-5'],
      'claude-opus-4-5': ['Claude Opus 4.5', 'claude-opus-5-5'],
    },
  },
  groq: {
    flag: '_retiredGroqModelsMigrated2',
    models: {
      'groq/compound': ['Compound', 'openai/gpt-oss-120b'],
      'groq/compound-mini': ['Compound Mini', 'openai/gpt-oss-20b'],
      'qwen/qwen3-32b': ['Qwen3 32B', 'openai/gpt-oss-120b'],
      'llama-3.3-70b-versatile': ['Llama 3.3 70B', 'openai/gpt-oss-120b'],
      'llama-3.1-8b-instant': ['Llama 3.1 8B', 'openai/gpt-oss-20b'],
    },
  },
  tinfoil: {
    flag: '_retiredTinfoilModelsMigrated2',
    models: {
      'glm-5-2': ['GLM-5.2', 'glm-5-3'],
      'deepseek-v4-pro': ['DeepSeek V4 Pro', 'deepseek-v4-1-flash'],
      'deepseek-v4-flash': ['DeepSeek V4 Flash', 'deepseek-v4-1-flash'],
      'kimi-k2-6': ['Kimi K2.6', 'kimi-k3'],
    },
  },
};

/**
 * Prefixes of storage keys: 'chatAgent' leads to chatAgentProvider, chatAgentModel and
 * chatAgentMode.
 */
const SCOPES = [
  'cleanup',
  'dictationAgent',
  'dictationAgentVision',
  'noteFormatting',
  'chatAgent',
  'translation',
];

/** OpenAI's speech models. Of a file, which is no live sound, another one makes the text. */
const RETIRED_SPEECH_MODELS: RetiredModels = {
  flag: '_retiredOpenAiSpeechModelsMigrated',
  models: {
    'gpt-4o-mini-transcribe': ['GPT-4o Mini Transcribe', 'gpt-live-transcribe'],
    'gpt-4o-transcribe': ['GPT-4o Transcribe', 'gpt-live-transcribe'],
    'whisper-1': ['Whisper', 'gpt-transcribe'],
  },
};
const FILE_MODEL = 'gpt-transcribe';

/**
 * One changed storage key with the model ids before and after, kept so that logging and telling
 * can wait until all groups are swept.
 */
interface Replacement {
  key: string;
  provider: string;
  from: string;
  to: string;
  /** The job runs with this provider, and does not just remember the choice. */
  isInUse: boolean;
}

/**
 * Only own keys count. A stored 'constructor' would otherwise find the function that objects
 * inherit, and taking that apart as a pair would throw.
 */
const withdrawn = ({ models }: RetiredModels, model: string): Withdrawn | undefined =>
  Object.hasOwn(models, model) ? models[model] : undefined;

const providerName = (provider: string): string =>
  cloudProviders.find(({ id }) => id === provider)?.name ?? provider;

/**
 * The provider's language rows come first, then the speech rows. A provider without language rows
 * gives undefined there, which is skipped, and an id in neither table is shown as it is.
 */
const retiredName = (provider: string, model: string): string =>
  [RETIRED_LANGUAGE_MODELS[provider], RETIRED_SPEECH_MODELS]
    .map((retired) => retired && withdrawn(retired, model)?.[0])
    .find(Boolean) ?? model;

/** The live catalogue knows more names than the list that came with the application. */
function nameOf(entries: Storage, provider: string, model: string): string {
  const live = provider === 'tinfoil' ? readCachedTinfoilModels(entries).models : [];
  const listed = [...cloudProviders, ...transcriptionProviders].filter(({ id }) => id === provider);
  // The first match wins, so a cached live name goes before a listed one. Without any match the id
  // itself is the name.
  return [...live, ...listed.flatMap(({ models }) => models)].find(({ id }) => id === model)?.name ?? model;
}

/** The clean-up starts with a provider that nobody has to choose. */
const languageProviderOf = (entries: Storage, scope: string): string =>
  entries.getItem(`${scope}Provider`) || (scope === 'cleanup' ? 'openai' : '');

/**
 * With 'openai', an unset cleanupProvider and a cleanupModel of 'gpt-4.1', the key cleanupModel
 * becomes 'gpt-5.6-terra'.
 */
function replaceLanguageModels(entries: Storage, provider: string, retired: RetiredModels): Replacement[] {
  return SCOPES.filter((scope) => languageProviderOf(entries, scope) === provider).flatMap((scope) => {
    const key = `${scope}Model`;
    // A missing model reads as '', which is no row, so both names stay undefined and nothing is
    // written.
    const [from, to] = withdrawn(retired, entries.getItem(key) ?? '') ?? [];
    if (from === undefined || to === undefined) return [];
    entries.setItem(key, to);
    // A scope in another mode is moved as well, but it does not count as in use, so the user is
    // not told of it.
    return [{ key, provider, from, to, isInUse: entries.getItem(`${scope}Mode`) === 'providers' }];
  });
}

/**
 * `satisfies` makes a new SpeechJob without a mode key here fail to compile.
 */
const MODE_KEYS = {
  dictation: 'transcriptionMode',
  meeting: 'meetingTranscriptionMode',
  upload: 'uploadTranscriptionMode',
} satisfies Record<SpeechJob, string>;

/** A job without a provider of its own follows dictation. */
const speechProviderOf = (entries: Storage, job: SpeechJob): string =>
  entries.getItem(SPEECH_JOBS[job].provider) || entries.getItem(SPEECH_JOBS.dictation.provider) || 'openai';

/**
 * Reads the job's own mode only. Unlike the provider, it does not fall back to that of dictation.
 */
const usesProvider = (entries: Storage, job: SpeechJob): boolean =>
  entries.getItem(MODE_KEYS[job]) === 'providers';

/**
 * Undefined for a model that is not withdrawn. For uploads the row's own successor gives way to
 * FILE_MODEL: 'gpt-4o-transcribe' becomes 'gpt-live-transcribe' for dictation, but
 * 'gpt-transcribe' for an upload.
 */
const speechSuccessor = (job: string, model: string): string | undefined => {
  const [, successor] = withdrawn(RETIRED_SPEECH_MODELS, model) ?? [];
  return successor && (job === 'upload' ? FILE_MODEL : successor);
};

function replaceSpeechModels(entries: Storage): Replacement[] {
  return (Object.keys(SPEECH_JOBS) as SpeechJob[]).flatMap((job) => {
    const key = SPEECH_JOBS[job].model;
    const from = entries.getItem(key) ?? '';
    const to = speechSuccessor(job, from);
    // The rows are OpenAI's, so the same id stored under another provider is left alone.
    if (!to || speechProviderOf(entries, job) !== 'openai') return [];
    entries.setItem(key, to);
    return [{ key, provider: 'openai', from, to, isInUse: usesProvider(entries, job) }];
  });
}

/** What each job would go back to when the user returns to a provider. */
function replaceRememberedSpeechModels(entries: Storage): void {
  // The places in this object read job:provider. With 'upload:openai' set to 'whisper-1', the
  // entry becomes 'gpt-transcribe'.
  const key = 'transcriptionModelByProvider';
  const remembered = Object.entries(fieldsOf(parseJson(entries.getItem(key) ?? '')));
  if (remembered.length === 0) return;
  const upToDate = remembered.map(([place, model]) => {
    const [job = '', provider] = place.split(':');
    // Other providers and models that are still offered keep their value. String() serves only the
    // lookup, so a value that is not replaced is written back unchanged.
    return [place, (provider === 'openai' && speechSuccessor(job, String(model))) || model];
  });
  entries.setItem(key, JSON.stringify(Object.fromEntries(upToDate)));
}

/** OpenAI's only model that tells speakers apart has no successor. */
function tellOfLostSpeakers(entries: Storage): void {
  const wantsSpeakers = entries.getItem('uploadDiarizationEnabled') === 'true';
  // Nothing stored changes here, so this loss is recorded at once and does not appear among the
  // replacements.
  if (wantsSpeakers && usesProvider(entries, 'upload') && speechProviderOf(entries, 'upload') === 'openai')
    recordWithdrawal({ provider: 'OpenAI', lost: 'speakers' });
}

/** Runs once for each flag. */
function sweep(entries: Storage, { flag }: RetiredModels, replace: () => Replacement[]): Replacement[] {
  if (entries.getItem(flag) === '1') return [];
  const replaced = replace();
  // Set last: if `replace` throws, the group is tried again at the next call. Models already moved
  // are passed over then, since no successor is itself a row.
  entries.setItem(flag, '1');
  return replaced;
}

/** A request to a withdrawn model fails, so each choice of one moves to its successor before the first request. */
export function sweepRetiredCloudModelSelections(entries: Storage, log: Pick<Logger, 'info'>): void {
  const replaced = [
    ...Object.entries(RETIRED_LANGUAGE_MODELS).flatMap(([provider, retired]) =>
      sweep(entries, retired, () => replaceLanguageModels(entries, provider, retired)),
    ),
    ...sweep(entries, RETIRED_SPEECH_MODELS, () => {
      // Gives back no replacements, so a choice that is only remembered is neither logged nor told
      // to the user.
      replaceRememberedSpeechModels(entries);
      tellOfLostSpeakers(entries);
      return replaceSpeechModels(entries);
    }),
  ];
  if (replaced.length === 0) return;
  log.info(
    'Repointed retired cloud model selections',
    { scopes: replaced.map(({ key }) => key) },
    'settings',
  );
  const inUse = replaced.filter((replacement) => replacement.isInUse);
  // Each pair of old and new model is told once. Two scopes that left 'gpt-5-mini' for
  // 'gpt-5.6-luna' share one entry, while 'gpt-5-nano' with the same successor makes a second one.
  for (const { provider, from, to } of new Map(inUse.map((one) => [`${one.from} ${one.to}`, one])).values()) {
    recordWithdrawal({
      provider: providerName(provider),
      from: retiredName(provider, from),
      to: nameOf(entries, provider, to),
    });
  }
}
