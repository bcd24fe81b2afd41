import { cloudProviders } from '../../../shared/config/modelRegistry/cloudProviders.ts';
import type { Logger } from '../../../shared/logger.ts';
import { readCachedTinfoilModels } from '../../speech/tinfoilModelCache.ts';
import { recordTinfoilModelSwitch } from '../tinfoilModelSwitches.ts';

/**
 * Withdrawn models and what takes their place, once for each flag: another row reaches only those who have not run this
 * yet, so it needs a new flag.
 */
const RETIRED_CLOUD_MODELS = {
  groq: {
    flag: '_retiredGroqModelsMigrated',
    models: {
      'qwen/qwen3-32b': 'openai/gpt-oss-120b',
      'llama-3.3-70b-versatile': 'openai/gpt-oss-120b',
      'llama-3.1-8b-instant': 'openai/gpt-oss-20b',
    },
  },
  tinfoil: {
    flag: '_retiredTinfoilModelsMigrated2',
    models: {
      'glm-5-2': 'glm-5-3',
      'deepseek-v4-pro': 'deepseek-v4-1-flash',
      'deepseek-v4-flash': 'deepseek-v4-1-flash',
      'kimi-k2-6': 'kimi-k3',
    },
  },
} satisfies Record<string, { flag: string; models: Record<string, string> }>;

const SCOPES = [
  'cleanup',
  'dictationAgent',
  'dictationAgentVision',
  'noteFormatting',
  'chatAgent',
  'translation',
];

interface Replacement {
  key: string;
  provider: string;
  from: string;
  to: string;
}

function replaceModels(
  entries: Storage,
  provider: string,
  models: Readonly<Record<string, string>>,
): Replacement[] {
  return SCOPES.filter((scope) => entries.getItem(`${scope}Provider`) === provider).flatMap((scope) => {
    const key = `${scope}Model`;
    const from = entries.getItem(key) ?? '';
    const to = Object.hasOwn(models, from) ? models[from] : undefined;
    if (to === undefined) return [];
    entries.setItem(key, to);
    return [{ key, provider, from, to }];
  });
}

/** The live catalogue knows more names than the list that came with the application. */
function tinfoilNames(entries: Storage): (model: string) => string {
  const builtIn = cloudProviders.find(({ id }) => id === 'tinfoil')?.models ?? [];
  const known = [...readCachedTinfoilModels(entries).models, ...builtIn];
  return (model) => known.find(({ id }) => id === model)?.name ?? model;
}

/** A request to a withdrawn model fails, so each choice of one moves to its successor before the first request. */
export function sweepRetiredCloudModelSelections(entries: Storage, log: Pick<Logger, 'info'>): void {
  const replaced = Object.entries(RETIRED_CLOUD_MODELS).flatMap(([provider, { flag, models }]) => {
    if (entries.getItem(flag) === '1') return [];
    const replacements = replaceModels(entries, provider, models);
    entries.setItem(flag, '1');
    return replacements;
  });
  if (replaced.length === 0) return;
  log.info(
    'Repointed retired cloud model selections',
    { scopes: replaced.map(({ key }) => key) },
    'settings',
  );
  const nameOf = tinfoilNames(entries);
  const announced = new Map(
    replaced.filter(({ provider }) => provider === 'tinfoil').map(({ from, to }) => [from, to]),
  );
  for (const [from, to] of announced) recordTinfoilModelSwitch({ from: nameOf(from), to: nameOf(to) });
}
