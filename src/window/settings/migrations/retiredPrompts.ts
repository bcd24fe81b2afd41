/*
 * Compares each stored prompt override with the digests of retired defaults and clears those that
 * match, in storage and in the shown state. It needs no flag: a cleared override is not found
 * again at the next run.
 */
import type { SettingsKeeper } from '../settingsKeeper.ts';
import { PROMPT_KIND_LIST, type PromptKind } from '../settingsState.ts';

/** SHA-256 of each default prompt that the application once came with and no longer does. */
const RETIRED_DEFAULT_PROMPTS: ReadonlySet<string> = new Set([
  '0b6a75e27e24f0268798b3e064b31ece253b9efe7056874c8ebaf3e566d03fed',
  '32b4f2999959757447190ac1559c163f4268a0639f7bb53a00c7f37a6dd8597b',
  '4c39774949b1be18f1ce1800b713a1d37a896e17b641c6bf14d313f1c0a9e74b',
  '6e6a2463b073dbe0d785c7653a48dc914fda8b920f9a24b867c0755bbf9ea20f',
  '79081f135558058cc14b8a0db5d69aaff47810358f01954dc8cab36702f73610',
  '7f62be6a77f2fdfe01c9c01708951f6b9c6cd5b06f3d89690330c9b0616d292a',
  '8309944a680ab71da55a6abf7fe01494afd5fe4c64c4919189ab77ac8213cf66',
  '8f9a6c085795b13db93e9ee097166ded3a76d5b334fd1334fb9ce362d4105e4d',
  '9188ff47bc7217d05d5377ae6008e5372226e3a466f3e896b32db64ade4c1583',
  'ce9cf7dd15ad27b5b2236e7a6599113b122bbc77762bcf0b7d3531bca97b6c1b',
  'd2dd0c1312f06cc4516d67d1b61173c6c548a65dc05661d3d3fe2698b2b3d8d9',
  'd7cb1d3fea7149c113326769534b5e6433a591aaef5b125a1fc2cca833a76f85',
  'ec27517f9d419db2eca658ed83f3bc90b3d0f3839b3d9dabd5ce4ba6e06ea710',
  'fa724ffd7066cb11fe6354039709e0ae1c0419b7c23bdb80c400acf0647873c8',
]);

async function digest(text: string): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)));
  // Each byte must give two digits, 10 as '0a' and not 'a', or the text would not match the 64
  // digits in the set.
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** An old default that was stored as if the user had written it would hide every newer one for ever. */
export async function sweepRetiredPromptOverrides(
  settings: SettingsKeeper,
  retired: ReadonlySet<string> = RETIRED_DEFAULT_PROMPTS,
): Promise<void> {
  const { storage, log } = settings;
  const kinds: PromptKind[] = [];
  for (const kind of PROMPT_KIND_LIST) {
    const key = `customPrompt.${kind}`;
    const prompt = storage.getItem(key);
    // The match is exact, so a default in which the user changed a single character counts as the
    // user's own.
    if (!prompt || !retired.has(await digest(prompt))) continue;
    // The user may have saved another one meanwhile.
    if (storage.getItem(key) !== prompt) continue;
    // The copy is written before the original goes. If storage refuses it, the override is still
    // in place.
    storage.setItem(`${key}.retired`, prompt);
    storage.removeItem(key);
    // Spreads the state as it is now, after the wait for the digest, so that changes to other
    // kinds in between are kept. The empty text stands for no override.
    settings.show({ customPrompts: { ...settings.state.customPrompts, [kind]: '' } });
    kinds.push(kind);
  }
  // Names the kinds only, not the text of the prompts.
  if (kinds.length > 0) log.info('Cleared retired default prompt overrides', { kinds }, 'settings');
}
