// "Orvane, at least on my machine, starts in a second" tells of a program, "Orvane, in the second line, swap the names" speaks
// to it. Both have an aside behind the name, and the verb behind that tells them apart.
import {
  ARTICLES,
  beginsAsOrder,
  HELPING_VERBS_OF,
  JAPANESE_TOLD,
  LISTED,
  PAST,
  POLITE,
  plainOf,
} from './orderWords.ts';

/** In Romance languages this is an order, too, where a thing follows: "cambia los nombres", but "arranca en un segundo". */
const VERB = `(?!na[dt]a|niente|un[ae]|uma|due|tre|che|que)\\p{Ll}{2,}[ae](?!\\s(?:${ARTICLES.join('|')})(?!\\p{L}))`;
/** What somebody does, in a form that no order has: "starts", "startet", "запускается". */
const PREDICATES: Readonly<Record<string, string>> = {
  en: `${PAST}|does|\\p{Ll}+ed|\\p{Ll}*[^\\P{Ll}su]s(?!\\s(?:and|or)\\s)`,
  de: '\\p{Ll}+(?:[^\\P{Ll}s]t|te|ß)',
  fr: `(?:ne|se|me|nous|va|[nsm]’\\S+|l’a|\\p{Ll}+(?:[^\\P{Ll}s]t|nd)|${VERB})`,
  es: `(?:(?:se|me|nos|no|lo)\\s\\p{Ll}+(?:[aeó]|ía)|\\p{Ll}+(?:ó|aba|ía)|va|${VERB})`,
  pt: `(?:(?:se|me|nos|não)\\s\\p{Ll}+(?:[aeáê]|[eio]u)|\\p{Ll}+(?:[eio]u|ava|inha)|vai|vem|${VERB})`,
  it: `(?:(?:si|mi|ci|non|lo)\\s\\p{Ll}+(?:[aeò]|[ao]no)|\\p{Ll}+(?:[òì]|[ae]va)|va|${VERB})`,
  ru: '(?:(?:не|всё|меня|нас|мне)\\s)*\\p{Ll}+(?:[еёиая]т|тся|л[ао]?|л[ао]сь|лся)',
  ar: '(?:(?:لا|لم|قد|ما|كان|كانت)\\s)?[يت]\\p{L}{2,}',
};
const ADVERB =
  '\\p{L}+ly|still|never|always|also|even|already|now|ya|ahora|agora|maintenant|adesso|también|já|também|già|anche|уже|теперь|сам|также';
const CHINESE_PREDICATE = /^[^,]{0,4}(?:也|就|都|能|会|會|很|非常|是|让我|讓我|已)/u;
const predicateOf = (language: string) =>
  [HELPING_VERBS_OF[language], PREDICATES[language]].filter(Boolean).join('|');
/** An engine that doesn't tell the language leaves all of them possible. */
const predicateIn = (language: string | null) => {
  const verbs = predicateOf(language ?? '') || Object.keys(PREDICATES).map(predicateOf).join('|');
  return new RegExp(`^(?!${POLITE})(?:(?:${ADVERB})\\s)*(?:${verbs})(?=[\\s.])`, 'u');
};

/**
 * Whether this, behind a pause, is set in and the sentence then says what somebody does: "Velmor, the program that I use, is
 * quick." Who says the name of a program alone and then anything else speaks to it.
 */
export function isSetIn(text: string, language: string | null): boolean {
  const plain = plainOf(text);
  if (LISTED.test(plain) || JAPANESE_TOLD.test(plain)) return true;
  const next = /^[^.!?]+?[,،]\s*(.+)/u.exec(plain)?.[1] ?? '';
  return (predicateIn(language).test(next) || CHINESE_PREDICATE.test(next)) && !beginsAsOrder(next);
}
