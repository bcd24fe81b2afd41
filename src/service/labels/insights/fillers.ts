/**
 * Counts filler phrases by matching each rule against a lowercased copy of the text. The counts
 * are added to the map passed in, so one map can gather many lines.
 */
const AFTER_A_PAUSE = String.raw`(?:^|[,.!?]\s*)`;
/**
 * "It's kind of late" counts, "what kind of plan" does not.
 */
const NOT_AS_A_NOUN = String.raw`(?<!\b(?:what|which|that|this|the|a|any|some|every|one|same|different|these|those|all|new|other|no)\s)`;

/** Each counts only in the form in which it says nothing: "so, like, we" but not "I'd like it". */
const FILLERS: ReadonlyArray<[phrase: string, rule: RegExp]> = [
  ['um', /\bu+m+\b/g],
  ['uh', /\bu+h+\b/g],
  ['like', new RegExp(`${AFTER_A_PAUSE}like,`, 'g')],
  ['you know', /(?<!\b(?:do|did|don't|didn't|does|doesn't)\s)\byou know(?=[,.!?]|$)/g],
  ['I mean', new RegExp(`${AFTER_A_PAUSE}i mean,`, 'g')],
  ['kind of', new RegExp(String.raw`${NOT_AS_A_NOUN}\bkind of\b`, 'g')],
  ['sort of', new RegExp(String.raw`${NOT_AS_A_NOUN}\bsort of\b`, 'g')],
  ['basically', /\bbasically\b/g],
  ['literally', /\bliterally\b/g],
];

export function countFillers(text: string, counts = new Map<string, number>()): Map<string, number> {
  const lowered = text.toLowerCase();
  for (const [phrase, rule] of FILLERS) {
    // A phrase that is not found adds no zero entry.
    const found = lowered.match(rule)?.length;
    if (found) counts.set(phrase, (counts.get(phrase) ?? 0) + found);
  }
  return counts;
}
