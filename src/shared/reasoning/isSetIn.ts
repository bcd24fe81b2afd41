// "Orvane, at least on my machine, starts in a second" tells of a program, "Orvane, in the second line, swap the names" speaks
// to it. Both have an aside behind the name, and the verb behind that tells them apart.
import {
  ARTICLES,
  beginsAsOrder,
  HELPING_VERBS,
  JAPANESE_TOLD,
  LISTED,
  OBJECT,
  PAST,
  POLITE,
  plainOf,
  TELLING,
} from './orderWords.ts';

/** They set a statement beside another one, and no order: "according to", "despite", "unlike". */
const BESIDE = [
  `according|despite|unlike|compared|contrary|at least|laut|trotz|zumindest|jedenfalls|anders als|im gegensatz|selon|malgré`,
  `d’après|du moins|contrairement|comparé|según|al menos|a pesar|a diferencia|en cambio|secondo|nonostante|almeno|a differenza`,
  `rispetto|invece|segundo|pelo menos|apesar|ao contrário|comparado|несмотря|по крайней мере|в отличие|по сравнению|igual que|tout comme|proprio come|assim como`,
  `حسب|رغم|بعكس|مقارنة|على الأقل|至少|尽管|按|据|跟`,
];

/** In Romance languages this is an order, too, where a thing follows: "cambia los nombres", but "arranca en un segundo". */
const VERB = `(?!na[dt]a|niente|un[ae]|uma|due|tre|che|que)\\p{Ll}{2,}[ae](?!\\s(?!a\\s)(?:${ARTICLES.join('|')}|l[ae]s?|i|tutt[oie]|tod[oa]s?)(?!\\p{L}|\\sp(?:o|ou)co))`;
/** What somebody does, in a form that no order has: "starts", "startet", "запускается". */
const PREDICATES: Readonly<Record<string, string>> = {
  en: `(?!this|its|thanks|yes)(?:${PAST}|does|\\p{Ll}+ed|\\p{Ll}*[^\\P{Ll}su]s(?!\\s(?:and|or)\\s))`,
  de: '(?!nicht|jetzt|erst|fast|sonst|dort|selbst|vielleicht|zuletzt|direkt|mit|seit|gut|leicht|bitte)(?:\\p{Ll}+(?:[^\\P{Ll}s]t|te|ß)|kann|muss|mag|darf|kam|lief|ging)',
  fr: `(?:ne|se|me|nous|va|[nsm]’(?!il)\\S+|l’a|\\p{Ll}+(?:[^\\P{Ll}s]t|nd)|${VERB})`,
  es: `(?:(?:se|me|nos|no|lo)\\s\\p{Ll}+(?:[aeó]|ía)|\\p{Ll}+(?:ó|aba|ía)|va|${VERB})`,
  pt: `(?:(?:se|me|nos|não)\\s\\p{Ll}+(?:[aeáê]|[eio]u)|\\p{Ll}+(?:[eio]u|ava|inha)|vai|vem|${VERB})`,
  it: `(?:(?:si|mi|ci|non|lo)\\s\\p{Ll}+(?:[aeò]|[ao]no)|\\p{Ll}+(?:[òì]|[ae]va)|va|${VERB})`,
  ru: '(?:(?:не|всё|меня|нас|мне)\\s)*\\p{Ll}+(?:[еёиая]т|тся|л[ао]?|л[ао]сь|лся)',
  ar: '(?:(?:لا|لم|قد|ما|كان|كانت)\\s)?[يت]\\p{L}{2,}',
};
const ADVERB =
  '\\p{L}+ly|still|never|always|also|even|already|now|ya|ahora|agora|maintenant|adesso|también|já|também|già|anche|уже|теперь|сам|также';
const CHINESE_PREDICATE = /^[^,]{0,4}(?:也|就(?!好|行|可以)|都|能|会|會|很|非常|是|让我|讓我|已)/u;
/** An engine that doesn't tell the language leaves all of them possible. */
const predicateIn = (language: string | null) =>
  new RegExp(
    `^(?!${POLITE})(?:(?:${ADVERB})\\s)*(?:(?:${HELPING_VERBS})(?:n’t)?|${PREDICATES[language ?? ''] ?? Object.values(PREDICATES).join('|')})(?=[\\s.])`,
    'u',
  );
const IS_BESIDE = new RegExp(`^(?:${BESIDE.join('|')})`, 'iu');
/** What is no aside, but has said all by itself. */
const CLAUSE = new RegExp(
  [
    '^(?:yes|no|ja|nein|oui|non|sí|sì|sim|não|да|нет|نعم|لا|对)$',
    // "Quita eso", "streich das", "подчеркни дату"
    `^(?!(?:${TELLING.join('|')})(?!\\p{L}))\\S+\\s(?:${ARTICLES.join('|')}|${OBJECT}|das|eso|esto|ça|quest[oa]|quello|iss?to|isso|это)(?!\\p{L})`,
    '^(?!если|котор)[а-яё]{3,}[ийь]\\s',
    // "That was too long", but not "who was there", "as it is now" or "I have to say"
    `^c’est|^(?!wh|qu|che|котор|as|once|if|wie|wenn|sobald|so|como|comme|com|как|насколько|если)(?!.*\\s(?:say|sagen|dire|decir|dizer|сказать|أقول)$).*\\s(?:${HELPING_VERBS}|está)\\s`,
  ].join('|'),
  'iu',
);

/**
 * Whether this, behind a pause, is set in and the sentence then says what somebody does: "Velmor, the program that I use, is
 * quick." Who says the name of a program alone and then anything else speaks to it.
 */
export function isSetIn(text: string, language: string | null): boolean {
  const plain = plainOf(text);
  if (LISTED.test(plain) || JAPANESE_TOLD.test(plain)) return true;
  const [, inserted = '', next = ''] = /^([^.!?]+?)[,،]\s*(.+)/u.exec(plain) ?? [];
  const isPredicate = predicateIn(language).test(next) || CHINESE_PREDICATE.test(next);
  return (IS_BESIDE.test(inserted) || (isPredicate && !CLAUSE.test(inserted))) && !beginsAsOrder(next);
}
