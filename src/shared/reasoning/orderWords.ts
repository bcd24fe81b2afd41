// How an order or a question to an assistant begins. Who speaks of somebody goes on with another word. The languages
// stand together, as a dictation need not be in the one that the settings name.

export const POLITE = `please|bitte|s’il te plaît|s’il vous plaît|por favor|per favore|пожалуйста|alsjeblieft|proszę`;
/** They may stand before any of the others. */
const PLEASE = `${POLITE}|just|now|mal`;

/** What they ask for is a text. */
const TEXT_ORDERS = [
  `write|rewrite|translate|summari[sz]e|shorten|simplify|compose|create|convert|improve|proofread|continue|replace|delete`,
  `remove|add|make|schreibe?|übersetze?|formuliere?|fasse?|kürze?|mache?|erstelle?|korrigiere?|verbess(?:e?re)|lösche?`,
  `ersetze?|écris|traduis|fais|haz|hazme|faz|scrivi|traduci|correggi|riassumi|fai|fammi`,
  `напиши|переведи|сделай|сократи|исправь|составь|перепиши|schrijf|vertaal|napisz|przetłumacz|zrób|streść|popraw`,
];
/** Nobody else's doings are told with these: "Velmor schreibt", but "Velmor, schreibe". */
const CLEAR_ORDERS = [
  ...TEXT_ORDERS,
  `(?:can|could|would|will) you|explain|describe|tell|give|suggest|recommend|calculate|erkläre?|antworte|suche?|finde|zeige?`,
  `sage?|gib|nenne?|hilf|lies|réponds|dame|dime|rispondi|dammi|dimmi|объясни|ответь|найди|покажи|скажи|дай|помоги`,
  `geef|zoek|odpowiedz|znajdź|pokaż|powiedz`,
];
/** "Right" is what is often heard of "write", "short in" of "shorten", and "translated" of "translate it". */
const ENGLISH_ORDERS = [
  `translated|right|ride|short in|lengthen|expand|extend|condense|define|compare|draft|turn|change|format|fix|correct|polish`,
  `review|rephrase|reword|edit|answer|reply|find|search|look|check|show|get|list|count|insert|put|take|move|send|open|read`,
  `save|note|remember|remind|schedule|set|plan|help|finish|outline|mark|sort|split|cut|clean|tidy|use|keep|let|start|stop`,
  `repeat|undo|say|spell|call|email|text|message|copy|ask|think|pick|number|forget`,
];
/** What an order is about. Without it "Velmor test" may be a thing. */
const OBJECT =
  'this|that|it|these|those|the|an?|my|us|his|her|its|our|your|their|him|them|all|both|every\\p{L}*';

export const HELPING_VERBS_OF: Readonly<Record<string, string>> = {
  en: '(?:is|are|was|were|has|have|had|can|could|will|would|should|may|might|must)(?:n’t)?',
  de: 'ist|sind|war|hat|haben|wird',
  fr: 'est|sont|était|ont',
  es: 'es|son|era|ha',
  it: 'è|sono|era|ha',
  pt: 'é|são|era|tem',
};
const HELPING_VERBS = Object.values(HELPING_VERBS_OF).join('|');
/** Who somebody is begins with one of these: "Velmor, our new colleague". */
export const ARTICLES = [
  `the|an?|my|your|his|her|its|our|their|de[rsmn]|die|das|eine?[rmns]?|meine?|unsere?|les?|la|l’\\p{L}+|une?|des|mon|notre`,
  `el|los|las|unos?|una|su|nuestr[oa]|il|gli|lo|mio|nostro|os?|uma?|meu|nosso|наш|мой`,
];
/** What tells of somebody goes on with one of these, after a comma too. */
const TELLING = [
  ...ARTICLES,
  `ال\\p{L}+|this|that|these|those|which|who|whose|whom|where|when|while|as|like|in|on|at|by|for|from|with|without|unlike|except|besides`,
  `of|to|about|after|before|during|since|until|because|although|though|but|and|or|so|if|not|no|yes|i|i’m|you|he|she|it|it’s|we`,
  `they|there|here|also|always|never|only|then|even|both|all|some|however|thanks|thank you|sorry|made|built|known`,
  `diese[rmns]?|und|oder|aber|als|wie|i[nm]|a[nm]|auf|aus|bei|mit|nach|vo[nm]|zu[rm]?|für|ohne|über|seit|weil|nicht|ich|du|er`,
  `sie|es|wir|auch|danke|leider|cette|ces?|qui|et|ou|mais|comme|dans|en|à|aux?|du|par|pour|avec|sans|sur|je|elle|nous|vous|merci`,
  `est[ea]|y|pero|con|sin|por|para|desde|gracias|questo|questa|ma|di|da|senza|per|grazie|mas|em|na|do|com|sem|vielen|obrigad[oa]`,
  `и|или|но|как|в|на|с|из|от|для|без|котор\\p{L}+|это|я|ты|он|она|мы|вы|не|спасибо`,
  `su(?:l\\p{L}*|l’\\p{L}+|i|gli)?|tra|sogar|selbst|même|incluso|persino|até|despite|according|compared|trotz|laut|selon|malgré`,
  `según|secondo|nonostante|segundo|apesar|invece|rispetto|несмотря|حسب|رغم|مقارنة`,
  `و?ه[وي]|هذ[اه]|على|في|إلى|مع|عن|كما|مثل|بعد|قبل|أنا|نحن|ليس|لا|لم|شكرا`,
];

/** Asked of people. */
const OF_PEOPLE =
  /^(?:(?:please )?(?:find (?:attached|enclosed)|let (?:me|us) know|get back to|call (?:me|us) back|contact (?:me|us))|how (?:are|have) you|how’s it going|what’s up|wie geh|comment (?:ça )?(?:va|allez)|cómo est|como (?:está|vai)|come (?:sta|va)|как (?:дела|ты|вы))/iu;

const beginsWith = (words: readonly string[], rest = '') =>
  new RegExp(`^(?:(?:${PLEASE})[\\s,]+)*(?:${words.join('|')})(?=$|[\\s\\p{P}])${rest}`, 'iu');
/** In Spanish, Portuguese and Arabic an order is told by its pause alone. "Orvane, schreibe ich, …" tells what its speaker does. */
const ORDER = beginsWith(
  [
    ...CLEAR_ORDERS,
    ...ENGLISH_ORDERS,
    'escrib\\p{L}*|traduc\\p{L}*|resum\\p{L}*|corrig\\p{L}*|escrev\\p{L}*|traduz\\p{L}*|اكتب\\p{L}*|ترجم\\p{L}*|لخص\\p{L}*|صحح\\p{L}*',
  ],
  '(?!\\s(?:ich|man)(?!\\p{L}))',
);
const PLAIN_ORDER = new RegExp(
  `${beginsWith(ENGLISH_ORDERS).source}\\s(?:me|${OBJECT})\\b|${beginsWith(CLEAR_ORDERS).source}`,
  'iu',
);
/** "Velmor writes stories" and "Velmor, write stories" sound the same, but "summarizes" has a syllable more. */
const UNHEARD_S = beginsWith([...CLEAR_ORDERS, ...ENGLISH_ORDERS], '(?<![csz]e)\\s[sz]');
/** The engine hears a question by its voice. */
const QUESTION = /^[^.!]*[?؟]/u;
/** Often heard without its mark. Behind a comma or a second verb, "who" tells more of somebody: "who was there, …". */
const UNMARKED_QUESTION =
  /^(?:(?:what|when|where|why|how)(?:’s| (?:is|are|was|were|do|does|did|many|much|long|far))\b[^,]*|who \S+(?: (?!(?:is|are|was|were|has|have|had|will|can|does|did)\b)[^\s,]+)+)$/iu;
const TEXT_ORDER = beginsWith([`(?:(?:can|could|would|will) you (?:please )?)?(?:${TEXT_ORDERS.join('|')})`]);
/** Chinese has its verb before, Japanese behind what it is about. */
const CHINESE = /^(?:请|請|帮|幫|给我|給我|写|寫|翻|总结|總結|改|解释|解釋|告诉|告訴)/u;
const JAPANESE = /(?:て|で|ください|下さい)[。.？?！!]?$/u;

/** What is to be noted, looked up or told follows an order: "Notiere, dass …". */
const WHETHER = 'que|dass|ob|was|wie|wo|wer|wann|что|нет ли|всё ли|сколько|как|где|кто|когда|чтобы|że|czy';

const AND = 'and|or|und|oder|et|ou|y|o|e|и|или|و|和|と';
const opens = (words: readonly string[]) => new RegExp(`^(?:${words.join('|')})(?=$|[\\s\\p{P}])`, 'iu');
const TELLS = opens([...TELLING, HELPING_VERBS]);
export const LISTED = new RegExp(`^who\\s|^\\p{Lu}\\S*(?:\\s\\S+){0,2},?\\s(?:${AND})\\s`, 'u');
/** "Based in Ashford, …", "Northlight and two others", and what stands between two commas: "unfortunately, …". */
const GOES_ON = new RegExp(
  `^\\p{L}{3,}(?:ed|ing)\\s|${LISTED.source}|^[^.!?]+?[,،]\\s(?!(?:${POLITE}|${WHETHER})(?!\\p{L})|\\S+\\s(?:${AND})\\s)`,
  'u',
);

/** English verbs that tell of the past without an ending. */
export const PAST =
  'wrote|made|sent|took|won|got|ran|gave|lost|held|led|kept|told|said|found|built|bought|brought|knew|saw|spoke|drew|broke|chose|threw|grew|began|became|left|met|paid|sold|taught|thought|felt|beat|cost|hit|went|came|heard|fell|stood|forgot|meant|caught|spent|stuck|drove|wore|ate|woke|did|hid|quit|understood';
/** "Pull up my notes", whatever the verb: who tells of somebody gives it an ending, but for these few. */
const BARE_VERB = new RegExp(
  `^(?!(?:${PAST})\\s)\\p{Ll}{2,}(?<!s|ed|ing)(?:\\s(?:up|down|off|in|out|on|over|together|away|back))?\\s(?:${OBJECT})(?!\\p{L})`,
  'u',
);

export const plainOf = (text: string) =>
  text.trim().normalize('NFKC').replaceAll("'", '’').replaceAll('、', ',').replaceAll('。', '.');

const EAST_ASIAN = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u;
/** No order ends so. */
export const JAPANESE_TOLD = /(?:,.*る|です|(?<!願いし)ます|ません|ました|だ|った|した)[.]?$/u;

/** The same as `beginsAsOrder` where no comma parts it from a name. There "translated" tells what somebody did. */
export function isPlainOrder(text: string): boolean {
  const plain = plainOf(text);
  return (
    CHINESE.test(plain) ||
    (PLAIN_ORDER.test(plain) && !UNHEARD_S.test(plain) && !/^translated\b/i.test(plain))
  );
}

/** "Make this shorter", but not "Explain this". */
export const asksForText = (text: string): boolean => TEXT_ORDER.test(plainOf(text));

/** Whether this tells more of somebody who was named before it. A verb that was misheard does not. */
export function goesOnTelling(text: string): boolean {
  const plain = plainOf(text);
  return EAST_ASIAN.test(plain)
    ? JAPANESE_TOLD.test(plain) || /^[^.!?]+,/.test(plain)
    : [TELLS, GOES_ON, OF_PEOPLE].some((beginning) => beginning.test(plain));
}

/** Behind the name of a program, which itself gives no such words a subject: "Orvane pull up my notes". */
export const hasBareVerb = (text: string, language: string | null): boolean =>
  (language ?? 'en') === 'en' &&
  BARE_VERB.test(plainOf(text).replace(/^\p{L}/u, (letter) => letter.toLowerCase())) &&
  !TELLS.test(plainOf(text));

/** It has a subject of its own, so the name before it is none: "Orvane the last line can go". */
export const hasSubject = (text: string): boolean =>
  /^(?:the|my|our|your|i|we|ich|wir|der|die|das|mein\p{L}*|unser\p{L}*)(?!\p{L})/iu.test(plainOf(text));

/** Behind a name that nobody bears, and a pause: whatever goes on telling nothing. */
export const mayBeOrder = (text: string): boolean =>
  text !== '' && (beginsAsOrder(text) || !goesOnTelling(text));

/** Whether somebody is asked or told here to do something. */
export function beginsAsOrder(text: string): boolean {
  const plain = plainOf(text);
  return (
    !OF_PEOPLE.test(plain) &&
    [ORDER, QUESTION, UNMARKED_QUESTION, CHINESE, JAPANESE].some((beginning) => beginning.test(plain))
  );
}
