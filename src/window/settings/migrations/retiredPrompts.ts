import type { SettingsKeeper } from '../settingsKeeper.ts';
import { PROMPT_KIND_LIST, type PromptKind } from '../settingsState.ts';

/** SHA-256 of each default prompt that the application once came with and no longer does. */
const RETIRED_DEFAULT_PROMPTS: ReadonlySet<string> = new Set();

async function digest(text: string): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)));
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
    if (!prompt || !retired.has(await digest(prompt))) continue;
    // The user may have saved another one meanwhile.
    if (storage.getItem(key) !== prompt) continue;
    storage.setItem(`${key}.retired`, prompt);
    storage.removeItem(key);
    settings.show({ customPrompts: { ...settings.state.customPrompts, [kind]: '' } });
    kinds.push(kind);
  }
  if (kinds.length > 0) log.info('Cleared retired default prompt overrides', { kinds }, 'settings');
}
