/*
 * Lists and changes the dictionary and the snippets for the CLI bridge. An update checks both of
 * its lists before it writes, reads back what was stored, and builds the answer and the pushes to
 * the windows from that. Snippet texts that an update drops are kept through `notes`.
 */
import type { Snippet } from '../../../shared/bridge/dictionary.ts';
import { type Fields, fieldsOf, isText } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { boundDictionaryAdditions } from '../../../shared/storage/dictionaryImport.ts';
import type { Push } from '../../core/hub/hub.ts';
import { afterAnswer } from '../../storage/afterAnswer.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { entryKey } from '../../storage/dictionary/rowsByKey.ts';
import { trimmed } from '../../storage/values.ts';
import { invalid, item, list, type RouteHandlers } from './routeRequest.ts';

export interface DictionaryRouteNeeds {
  database: Pick<DatabaseManager, 'dictionary' | 'snippets' | 'notes'>;
  hub: { push: Push };
}

const isSnippet = (value: unknown): value is Snippet =>
  trimmed(fieldsOf(value).trigger) !== '' && trimmed(fieldsOf(value).replacement) !== '';
/**
 * Makes " Old" and "old" the same trigger; adding, removing and counting must all go by this key.
 */
const keyOf = (trigger: string): string => entryKey(trigger.trim());

function listIn<Entry>(
  body: Fields,
  name: string,
  isEntry: (value: unknown) => value is Entry,
  entries = 'strings',
): Entry[] {
  // A field that is missing or null counts as an empty list. One wrong entry refuses the whole
  // request.
  const sent = body[name] ?? [];
  if (!Array.isArray(sent) || !sent.every(isEntry)) throw invalid(`'${name}' must be an array of ${entries}`);
  return sent;
}

/**
 * Turns the error for too many words into a bad request with the same message.
 */
function bounded(words: string[]): string[] {
  try {
    return boundDictionaryAdditions(words);
  } catch (failure) {
    throw invalid(messageOf(failure));
  }
}

/** They take what to add and what to remove, so a caller cannot delete an entry that it did not name. */
export const dictionaryRoutes = ({
  database: { dictionary, snippets, notes },
  hub: { push },
}: DictionaryRouteNeeds) =>
  ({
    'dictionary list': () => list(dictionary.getDictionary()),
    'dictionary update'({ body }) {
      const [add, remove] = [listIn(body, 'add', isText), listIn(body, 'remove', isText)];
      if (add.length + remove.length === 0) throw invalid("Provide at least one word in 'add' or 'remove'");
      const { added, removed } = dictionary.applyDictionaryChanges({ add: bounded(add), remove });
      const words = dictionary.getDictionary();
      afterAnswer(() => push.broadcastToWindows('onDictionaryUpdated', words));
      return item({ words, added, removed });
    },
    'snippets list': () => list(snippets.getSnippets()),
    'snippets update'({ body }) {
      const add = listIn(body, 'add', isSnippet, '{ trigger, replacement } strings');
      const remove = new Set(listIn(body, 'remove', isText).map(keyOf));
      if (add.length + remove.size === 0)
        throw invalid("Provide at least one snippet in 'add' or trigger in 'remove'");
      const keysOf = (some: Snippet[]) => some.map(({ trigger }) => keyOf(trigger));
      // The old entry goes for added triggers too, so that none is there twice. A trigger in both
      // lists ends up with its new text.
      const [before, replaced] = [snippets.getSnippets(), new Set([...remove, ...keysOf(add)])];
      snippets.setSnippets([...before.filter(({ trigger }) => !replaced.has(keyOf(trigger))), ...add]);
      // Read back, as the storage can leave entries out, such as one with an overlong trigger.
      const after = snippets.getSnippets();
      const texts = new Set(after.map(({ replacement }) => replacement));
      // Goes by text, not trigger: a snippet that only gets a new trigger has lost nothing.
      const lost = before.filter(({ replacement }) => !texts.has(replacement));
      for (const { trigger: title, replacement: content } of lost) notes.keepTexts(0, { title, content });
      const [stored, lostKeys] = [new Set(keysOf(after)), new Set(keysOf(lost))];
      // What now stands under the lost triggers. It is empty if they were just removed.
      const written = after.filter(({ trigger }) => lostKeys.has(keyOf(trigger)));
      afterAnswer(() => {
        push.broadcastToWindows('onSnippetsUpdated', after);
        if (lost.length > 0) push.broadcastToWindows('onSnippetsLostToProgram', { lost, written });
      });
      // `added` includes replaced snippets, but not those that were not stored. `removed` counts
      // only triggers that existed and were named in 'remove'.
      return item({
        snippets: after,
        added: keysOf(add).filter((key) => stored.has(key)).length,
        removed: keysOf(before).filter((key) => remove.has(key)).length,
      });
    },
  }) satisfies Partial<RouteHandlers>;
