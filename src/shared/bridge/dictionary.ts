import type { IpcResult } from '../ipcResult.ts';
import { push, request, send } from './member.ts';

export interface Snippet {
  trigger: string;
  replacement: string;
}

/** Words to hear right, texts to expand, and what was learned from the user's edits. */
export const dictionaryMembers = {
  getDictionary: request<() => string[]>({ prefix: 'db' }),
  /** Replaces the whole dictionary. */
  setDictionary: request<(words: string[]) => IpcResult>({ prefix: 'db' }),
  applyDictionaryChanges: request<
    (changes: { add?: string[]; remove?: string[] }) => { success: boolean; added: number; removed: number }
  >({ prefix: 'db' }),
  onDictionaryUpdated: push<string[]>(),
  getSnippets: request<() => Snippet[]>({ prefix: 'db' }),
  setSnippets: request<(snippets: Snippet[]) => IpcResult>({ prefix: 'db' }),
  onSnippetsUpdated: push<Snippet[]>(),
  /** By one that can't tell the user itself. `written` stands in the place of some that are lost. */
  onSnippetsLostToProgram: push<{ lost: Snippet[]; written: Snippet[] }>(),
  setAutoLearnEnabled: send<[enabled: boolean]>({ channel: 'auto-learn-changed' }),
  onCorrectionsLearned: push<string[]>(),
  undoLearnedCorrections: request<(words: string[]) => IpcResult>(),
};
