import type { SpokenLanguage } from '../transcripts/spokenLanguage.ts';

type Filler = [phrase: string, rule: RegExp];

const NOT_AS_A_NOUN = String.raw`(?<!\b(?:what|which|that|this|the|a|any|some|every|one|same|different|these|those|all|new|other|no)\s)`;

/** `\b` knows no letters but those of English. */
const word = (form: string): RegExp =>
  new RegExp(String.raw`(?<![\p{L}\p{M}])(?:${form})(?![\p{L}\p{M}])`, 'gu');
const afterAPause = (form: string): RegExp =>
  new RegExp(String.raw`(?:^|[,.!?…、。，]\s*)(?:${form})[,、，]`, 'gu');
const beforeAPause = (form: string): RegExp =>
  new RegExp(String.raw`(?<![\p{L}\p{M}])(?:${form})(?=[,.!?…]|$)`, 'gu');

/** Each counts only in the form in which it says nothing: "so, like, we" but not "I'd like it". */
const FILLERS: Readonly<Record<SpokenLanguage, readonly Filler[]>> = {
  en: [
    ['um', word('u+m+')],
    ['uh', word('u+h+')],
    ['like', afterAPause('like')],
    ['you know', /(?<!\b(?:do|did|don't|didn't|does|doesn't)\s)\byou know(?=[,.!?]|$)/g],
    ['I mean', afterAPause('i mean')],
    ['kind of', new RegExp(String.raw`${NOT_AS_A_NOUN}\bkind of\b`, 'g')],
    ['sort of', new RegExp(String.raw`${NOT_AS_A_NOUN}\bsort of\b`, 'g')],
    ['basically', word('basically')],
    ['literally', word('literally')],
  ],
  de: [
    ['äh', word('ä+h+')],
    ['ähm', word('ä+h*m+|ö+h*m+')],
    ['also', afterAPause('also')],
    ['weißt du', beforeAPause('weißt du|wissen sie')],
    ['ich meine', afterAPause("ich mein[e’']?")],
    ['sozusagen', word('sozusagen')],
    ['quasi', word('quasi')],
    ['irgendwie', word('irgendwie')],
  ],
  fr: [
    ['euh', word('e+u+h+|h?e+u+h*')],
    ['ben', afterAPause('ben|bah')],
    ['du coup', word('du coup')],
    ['en fait', word('en fait')],
    ['genre', afterAPause('genre')],
    ['tu vois', beforeAPause('tu vois|vous voyez')],
    ['quoi', /, quoi(?=[,.!…]|$)/g],
  ],
  es: [
    ['eh', word('e+h+')],
    ['em', word('e+m+|mmm+')],
    ['este', afterAPause('este+')],
    ['o sea', word('o sea')],
    ['pues', afterAPause('pues')],
    ['¿sabes?', /¿(?:sabes|sabe)\?/g],
    ['digamos', afterAPause('digamos')],
  ],
  pt: [
    ['hum', word('h+u+m+|ã+h*|é{2,}')],
    ['tipo', afterAPause('tipo')],
    ['né', beforeAPause('né')],
    ['sabe', /, sabe(?=[,.!?…]|$)/g],
    ['quer dizer', afterAPause('quer dizer')],
    ['então', afterAPause('então')],
  ],
  it: [
    ['ehm', word('e+h*m+')],
    ['cioè', word('cioè')],
    ['tipo', afterAPause('tipo')],
    ['diciamo', afterAPause('diciamo')],
    ['insomma', afterAPause('insomma')],
    ['praticamente', word('praticamente')],
    ['capito?', /, (?:capito|capisci)(?=\?)/g],
  ],
  ru: [
    ['э-э', word('э+(?:-э+)*м*|э-м+')],
    ['ну', afterAPause('ну')],
    ['как бы', word('как бы')],
    ['типа', word('типа')],
    ['короче', afterAPause('короче')],
    ['это самое', word('это самое')],
    ['в общем', afterAPause('в общем')],
  ],
  ar: [
    ['يعني', word('يعني')],
    ['آه', word('آ+ه*|ا{2,}ه*')],
    ['إمم', word('[إا]?م{2,}')],
  ],
  ja: [
    ['えーと', /え[えー〜]*っ?と[ーお]?/g],
    ['あの', /あのー+|(?:^|[、。！？\s])あの、/g],
    ['えー', /(?:^|[、。！？\s])え[ーえ〜]+、/g],
    ['まあ', /(?:^|[、。！？\s])ま[あぁー]+、/g],
    ['なんか', /(?:^|[、。！？\s])なんか、/g],
  ],
  zh: [
    ['嗯', /嗯+/g],
    ['呃', /呃+/g],
    ['那个', /那个，/g],
    ['那個', /那個，/g],
    ['就是说', /就是说，/g],
    ['就是說', /就是說，/g],
  ],
};

export function countFillers(
  text: string,
  language: SpokenLanguage,
  counts = new Map<string, number>(),
): Map<string, number> {
  const lowered = text.toLowerCase();
  for (const [phrase, rule] of FILLERS[language]) {
    const found = lowered.match(rule)?.length;
    if (found) counts.set(phrase, (counts.get(phrase) ?? 0) + found);
  }
  return counts;
}
