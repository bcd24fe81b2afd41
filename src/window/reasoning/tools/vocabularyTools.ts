/*
 * Builds the agent's tools that change the custom dictionary, fetch a snippet and change snippets.
 * Each call reads the vocabulary afresh, cleans the loosely typed input, and sorts it into what
 * would change and what would not. The two tools that change something fail if no change is left,
 * ask the user unless areSaid accepts the texts, and only then write through the settings'
 * setters. A snippet change that displaces saved text also returns an undo record.
 */
import type { Snippet } from '../../../shared/bridge/dictionary.ts';
import { listOf, recordsOf, textOf } from '../../../shared/looseJson.ts';
import type { SettingsState } from '../../settings/index.ts';
import {
  type AgentTool,
  declined,
  described,
  failed,
  failedWith,
  parameters,
  type Reading,
  type ResultText,
  type Say,
  shown,
  succeeded,
} from './agentTool.ts';
import { areSaid } from './ownOrders.ts';

/** Asked at every call: an earlier call of the same reply may have changed it. */
export type GetVocabulary = () => Pick<
  SettingsState,
  'customDictionary' | 'snippets' | 'updateCustomDictionary' | 'setSnippets'
>;

/**
 * Measured after trimming, in UTF-16 units. An entry with a longer trigger is dropped, and the
 * limit is told to the model only when the call has nothing else to do or to report.
 */
const LONGEST_TRIGGER = 100;

const quoted = (items: readonly string[]) => items.map((item) => `"${item}"`).join(', ');

/** "Added "a", "b"; Removed "c"": each list that has entries, in the text that it is named after. */
const report = (say: Say, separator: string, lists: Partial<Record<ResultText, readonly string[]>>) =>
  (Object.keys(lists) as ResultText[])
    .flatMap((name) => (lists[name]?.length ? say(name, { items: quoted(lists[name]) }) : []))
    .join(separator);

/**
 * Trims before removing duplicates, so "a" and " a" count once. Case still tells entries apart
 * here; callers fold it themselves.
 */
const givenWords = (given: unknown) =>
  [...new Set(listOf(given).map((word) => textOf(word).trim()))].filter(Boolean);
const listOfWords = (description: string) => ({
  ...described('array', description),
  items: { type: 'string' },
});

export const updateDictionaryTool = (getVocabulary: GetVocabulary, reading: Reading): AgentTool => ({
  name: 'update_dictionary',
  bringsOthersWords: 'never',
  acts: true,
  description:
    "Add words to or remove words from the user's custom dictionary: the names, jargon, and terms transcription must spell exactly. To fix a spelling, remove the old word and add the corrected one in the same call. When asked to clean it up, first list the exact removals you propose (duplicates, misspellings, variants in case, ordinary words), and wait for confirmation before you remove anything that the user did not name.",
  plainly: 'Add names and terms to the dictionary, or remove some.',
  parameters: parameters({
    add: listOfWords('Words or short phrases to add'),
    remove: listOfWords('Existing dictionary words to remove'),
  }),
  async execute(input, askUser) {
    const { customDictionary, updateCustomDictionary } = getVocabulary();
    const present = new Set(customDictionary.map((word) => word.toLowerCase()));
    const isPresent = (word: string) => present.has(word.toLowerCase());
    // Both removal lists must be settled before the set shrinks below, and the additions after it.
    // With "kubernetes" stored, removing "kubernetes" and adding "Kubernetes" gives one removal
    // and one addition; against the full set the new spelling would count as already present.
    const removed = givenWords(input.remove).filter(isPresent);
    const notFound = givenWords(input.remove).filter((word) => !isPresent(word));
    // Or correcting the case of a word would only remove it.
    for (const word of removed) present.delete(word.toLowerCase());
    const added = givenWords(input.add).filter((word) => !isPresent(word));
    const alreadyPresent = givenWords(input.add).filter(isPresent);
    if (added.length + removed.length === 0) {
      const reasons = { notInDictionary: notFound, alreadyInDictionary: alreadyPresent };
      // The report is an empty string when both lists are empty, which lets the general message
      // take over.
      return failedWith((say) => report(say, '. ', reasons) || say('nothingToChange'));
    }
    const details = [...added.map((word) => `+ ${word}`), ...removed.map((word) => `− ${word}`)].join('\n');
    // One text that areSaid does not accept brings up the question for the whole change, and a
    // refusal leaves the dictionary untouched.
    const isWanted = areSaid([...added, ...removed], reading);
    if (!isWanted && !(await askUser({ question: shown('askDictionary'), details }))) return declined();
    updateCustomDictionary({ add: added, remove: removed });
    return succeeded({ added, removed, alreadyPresent, notFound }, report(shown, '; ', { added, removed }));
  },
});

/**
 * Makes triggers comparable: outer spaces, case, and composed or decomposed accents make no
 * difference. Lookup, replacement and removal all have to use it, or they would disagree on which
 * snippet is meant.
 */
const keyOf = (trigger: string) => trigger.trim().normalize('NFC').toLowerCase();
const triggersOf = (snippets: readonly Snippet[]) => snippets.map(({ trigger }) => trigger);
const isAmong = (triggers: readonly string[]) => (trigger: string) =>
  triggers.map(keyOf).includes(keyOf(trigger));

export const getSnippetTool = (getVocabulary: GetVocabulary): AgentTool => ({
  name: 'get_snippet',
  bringsOthersWords: 'never',
  description: `Fetch the saved text of a snippet, whenever the user names one or asks to insert, use, send or read back saved text. Match the trigger even where speech recognition wrote it a little differently, and reproduce the text word for word. Saved triggers: ${quoted(triggersOf(getVocabulary().snippets))}.`,
  parameters: parameters(
    { trigger: described('string', "The snippet's trigger phrase, exactly as listed in the saved triggers") },
    'trigger',
  ),
  // The triggers in the description date from when the tool was built; this reads the present
  // ones, so a snippet saved in between is found too.
  async execute(input) {
    const { snippets } = getVocabulary();
    const wanted = textOf(input.trigger);
    const found = snippets.find(({ trigger }) => keyOf(trigger) === keyOf(wanted));
    return found
      ? succeeded(
          { trigger: found.trigger, text: found.replacement },
          shown('snippet', { trigger: found.trigger }),
        )
      : failed('unknownSnippet', { trigger: wanted, items: quoted(triggersOf(snippets)) });
  },
});

/** Of those with the same trigger the last holds, in the place of the first. */
function snippetsOf(given: unknown): Snippet[] {
  // Entries whose trigger or text is empty after trimming are left out, so a snippet without text
  // cannot replace a saved one.
  const usable = recordsOf(given)
    .map(({ trigger, replacement }) => ({
      trigger: textOf(trigger).trim(),
      replacement: textOf(replacement).trim(),
    }))
    .filter(({ trigger, replacement }) => trigger && trigger.length <= LONGEST_TRIGGER && replacement);
  return [...new Map(usable.map((snippet) => [keyOf(snippet.trigger), snippet])).values()];
}

export const updateSnippetsTool = (getVocabulary: GetVocabulary, reading: Reading): AgentTool => ({
  name: 'update_snippets',
  bringsOthersWords: 'never',
  acts: true,
  description:
    "Create, replace, or delete the user's snippets. A snippet is a short spoken trigger phrase that expands into saved text during dictation. Adding a trigger that already exists replaces its saved text. The user states both the trigger and the full text.",
  parameters: parameters({
    add: {
      ...described('array', 'Snippets to create or replace'),
      items: parameters(
        {
          trigger: described('string', 'Short spoken trigger phrase'),
          replacement: described('string', 'Full text the trigger expands into'),
        },
        'trigger',
        'replacement',
      ),
    },
    remove: listOfWords('Trigger phrases of snippets to delete'),
  }),
  async execute(input, askUser) {
    const { snippets, setSnippets } = getVocabulary();
    const stored = triggersOf(snippets);
    const additions = snippetsOf(input.add);
    // Taken from the stored triggers, not from the input, so that the question and the report show
    // them as the user saved them.
    const removed = stored.filter(isAmong(givenWords(input.remove)));
    const replaced = stored.filter(isAmong(triggersOf(additions)));
    const notFound = givenWords(input.remove).filter((trigger) => !isAmong(stored)(trigger));
    if (additions.length + removed.length === 0) {
      return failedWith(
        (say) =>
          report(say, '', { unknownTriggers: notFound }) ||
          say('unusableSnippets', { limit: LONGEST_TRIGGER }),
      );
    }
    const details = [
      ...additions.map(({ trigger, replacement }) => `+ ${trigger} → ${replacement}`),
      ...removed.map((trigger) => `− ${trigger}`),
    ].join('\n');
    // The saved text must pass areSaid as well as the trigger, since it is what later gets
    // inserted.
    const texts = additions.flatMap(({ trigger, replacement }) => [trigger, replacement]);
    const isWanted = areSaid([...texts, ...removed], reading);
    if (!isWanted && !(await askUser({ question: shown('askSnippets'), details }))) return declined();
    // Replaced snippets leave along with the removed ones, or the old and new text would share a
    // trigger. New versions go to the end: with a, b stored, replacing a gives b, a.
    const isGone = isAmong([...removed, ...replaced]);
    setSnippets([...snippets.filter(({ trigger }) => !isGone(trigger)), ...additions]);
    const added = triggersOf(additions).filter((trigger) => !isAmong(stored)(trigger));
    const text = report(shown, '; ', { added, replaced, removed });
    const answer = succeeded({ added, replaced, removed, notFound }, text);
    const lost = snippets.filter(({ trigger }) => isGone(trigger));
    // The undo record pairs the old snippets in full with those written, because undoing compares
    // trigger and text. A call that only adds new triggers displaces nothing and returns the plain
    // answer.
    return lost.length > 0 ? { ...answer, undo: { lost, written: additions } } : answer;
  },
});
