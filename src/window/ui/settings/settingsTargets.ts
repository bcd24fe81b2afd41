import type { SettingsPageId, SettingsTarget } from './settingsNavigation.ts';

/** In the order of the sidebar, each under its group. */
export const SETTINGS_GROUPS = {
  app: ['general', 'shortcuts'],
  orvane: ['dictation', 'meetings', 'assistant', 'notes'],
  models: ['models'],
  you: ['account', 'privacy', 'advanced'],
} as const satisfies Record<string, readonly SettingsPageId[]>;

export const SETTINGS_PAGE_IDS: readonly SettingsPageId[] = Object.values(SETTINGS_GROUPS).flat();

/** What callers outside the dialog call a place in it, beside the ids of its pages. */
const SETTINGS_SECTION_ALIASES: ReadonlyArray<[target: SettingsTarget, ...sections: string[]]> = [
  [{ page: 'shortcuts' }, 'hotkeys'],
  [{ page: 'dictation', anchor: 'runs' }, 'speechToText', 'transcription'],
  [{ page: 'dictation', anchor: 'after' }, 'llms', 'aiModels', 'intelligence', 'prompts'],
  [{ page: 'assistant' }, 'dictationAgent'],
  [{ page: 'assistant', anchor: 'chat' }, 'agentConfig', 'agentMode'],
  [{ page: 'notes', anchor: 'labels' }, 'labels'],
  [{ page: 'notes', anchor: 'upload-model' }, 'uploadTranscription'],
  [{ page: 'privacy' }, 'privacyData'],
  [{ page: 'privacy', anchor: 'permissions' }, 'permissions'],
  [{ page: 'advanced' }, 'system', 'softwareUpdates'],
  [{ page: 'advanced', anchor: 'cli' }, 'cli'],
  [{ page: 'advanced', anchor: 'troubleshooting' }, 'developer'],
  [{ page: 'advanced', anchor: 'performance' }, 'gpu'],
];

/** A section that nobody knows opens the first page. */
export function resolveSettingsTarget(section?: string | null): SettingsTarget {
  const page = SETTINGS_PAGE_IDS.find((id) => id === section);
  if (page) return { page };
  return (
    SETTINGS_SECTION_ALIASES.find(([, ...sections]) => sections.includes(section ?? ''))?.[0] ?? {
      page: 'general',
    }
  );
}
