/** How the words of some text were written. Both are keyed by the word in lower case. */
export interface WordSightings {
  /** With a capital in the middle of a sentence; `word` is the first such form. */
  capital: Map<string, { word: string; count: number }>;
  lower: Map<string, number>;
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

export const noSightings = (): WordSightings => ({ capital: new Map(), lower: new Map() });

/** The first word of a sentence says nothing about whether it is a name. */
export function collectCandidates(text: string, sightings = noSightings()): WordSightings {
  const { capital, lower } = sightings;
  const tokens = text.trim().split(/\s+/);
  tokens.forEach((token, index) => {
    const word = PLAIN_LOWER_CASE.test(token) ? token : WORD_IN_TOKEN.exec(token)?.[1];
    const key = word?.toLowerCase().replaceAll('’', "'");
    if (!word || !key || PASSED_OVER.has(key)) return;
    if (word === key || !CAPITAL.test(word)) {
      lower.set(key, (lower.get(key) ?? 0) + 1);
    } else if (word.length >= MIN_NAME_LENGTH && !ENDS_SENTENCE.test(tokens[index - 1] ?? '.')) {
      const seen = capital.get(key);
      capital.set(key, { word: seen?.word ?? word, count: (seen?.count ?? 0) + 1 });
    }
  });
  return sightings;
}
