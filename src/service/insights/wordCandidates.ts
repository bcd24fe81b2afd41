import { type SpokenLanguage, STOP_WORDS } from '../transcripts/spokenLanguage.ts';

/** How the words of some text were written. */
export interface WordSightings {
  /** With a capital in the middle of a sentence; `word` is the first such form, and `key` its lower case. */
  capital: Array<{ key: string; word: string; count: number }>;
  /** As " and:12 oak:3". Few of these thousands are ever asked for, and bytes are far quicker to load than a map. */
  lower: Buffer;
}

/** Capitalised for other reasons than being a name. */
const NOT_NEW_WORDS = `i i'm i'll i've i'd ok okay yeah yes no mr mrs ms dr
  monday tuesday wednesday thursday friday saturday sunday january february march april may june july august september
  october november december english american god`;

/** Transcribed right anyway. */
const COMMON_TERMS = `api qa pr hr ai ui ux ceo cto cfo coo cmo vp svp us uk eu aws gcp sql pdf url id it eta eod kpi kpis
  okr okrs roi saas crm erp llm llms gpt ml ios mac pc tv faq asap fyi ok ac dm pm am pto prs google microsoft apple
  amazon slack zoom teams linkedin excel github jira claude chatgpt openai youtube facebook twitter gmail outlook windows
  iphone android salesforce hubspot notion figma confluence cursor`;

const PASSED_OVER: ReadonlySet<string> = new Set(`${NOT_NEW_WORDS} ${COMMON_TERMS}`.split(/\s+/));
const MIN_NAME_LENGTH = 3;

const WORD_IN_TOKEN = /^\P{L}*(\p{L}[\p{L}\p{M}'’-]*?[\p{L}\p{M}])(?:['’]s)?[^\p{L}\p{M}]*$/u;
const ENDS_SENTENCE = /[.!?]["')\]]*$/;
const PLAIN_LOWER_CASE = /^[a-z]{2,}$/;
const CAPITAL = /^\p{Lu}/u;

/**
 * The first word of a sentence says nothing about whether it is a name. In German no capital does, as every noun has
 * one.
 */
export function collectCandidates(
  lines: ReadonlyArray<{ text: string }>,
  language: SpokenLanguage,
): WordSightings {
  const mayBeName = (key: string) =>
    language !== 'de' &&
    key.length >= MIN_NAME_LENGTH &&
    !PASSED_OVER.has(key) &&
    !STOP_WORDS[language].has(key);
  const capital = new Map<string, WordSightings['capital'][number]>();
  const lower = new Map<string, number>();
  const see = (token: string, previous = '.') => {
    const word = PLAIN_LOWER_CASE.test(token) ? token : WORD_IN_TOKEN.exec(token)?.[1];
    if (!word) return;
    const key = word.toLowerCase().replaceAll('’', "'");
    if (word === key || !CAPITAL.test(word)) {
      lower.set(key, (lower.get(key) ?? 0) + 1);
    } else if (mayBeName(key) && !ENDS_SENTENCE.test(previous)) {
      const seen = capital.get(key) ?? { key, word, count: 0 };
      capital.set(key, { ...seen, count: seen.count + 1 });
    }
  };
  for (const { text } of lines) {
    let previous: string | undefined;
    for (const token of text.split(/\s+/)) {
      see(token, previous);
      previous = token;
    }
  }
  return {
    capital: [...capital.values()],
    lower: Buffer.from(Array.from(lower, ([key, count]) => ` ${key}:${count}`).join('')),
  };
}

export function lowerCaseCount({ lower }: WordSightings, key: string): number {
  const at = lower.indexOf(` ${key}:`);
  return at === -1 ? 0 : Number.parseInt(lower.toString('latin1', lower.indexOf(':', at) + 1), 10);
}
