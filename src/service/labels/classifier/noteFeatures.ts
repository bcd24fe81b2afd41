import type { LabelSignal } from '../../../shared/bridge/labelRecords.ts';
import { isPersonalEmailDomain } from '../../../shared/emailAddress.ts';
import { parseJson, recordsOf, textOf } from '../../../shared/looseJson.ts';
import { STOP_WORDS } from '../../transcripts/spokenLanguage.ts';

export type FeatureInfo = Pick<LabelSignal, 'kind' | 'label' | 'count'>;

/** The clues of a note. Their keys are stored where the user switches one off, so their form is fixed. */
export type NoteFeatures = ReadonlyMap<string, FeatureInfo>;

export interface DescribedNote {
  id: number;
  features: NoteFeatures;
}

interface NoteContext {
  /** In lower case. */
  selfEmails?: ReadonlySet<string>;
  speakers?: ReadonlyArray<{ profileId: number; name: string | null }>;
  eventTitle?: string | null;
  app?: unknown;
}

/** What titles call any meeting, in each language that Orvane speaks. */
const WORDS_FOR_MEETINGS = `
  into you meeting meet call sync weekly daily monthly biweekly quarterly check checkin catch catchup chat intro
  introduction discussion session standup stand one zoom teams google invitation updated accepted fwd via
  besprechung termin telefonat gespräch austausch anruf runde treffen wöchentlich täglich monatlich einladung
  réunion appel point entretien échange rendez rdv hebdo hebdomadaire quotidien mensuel invitation
  reunión llamada cita charla entrevista semanal diario diaria mensual invitación
  reunião ligação chamada conversa encontro diária mensal convite
  riunione chiamata incontro colloquio appuntamento settimanale quotidiana mensile invito
  встреча созвон звонок совещание разговор обсуждение еженедельная ежедневная приглашение
  اجتماع مكالمة لقاء اتصال نقاش أسبوعي يومي شهري دعوة
  会議 会议 會議 打ち合わせ 打合せ 電話 电话 電話 通话 通話 定例 面談 面谈 面談 周会 週會 例会 例會`;

/** A title is too short to tell its language, so the little words of all of them are passed over. */
const TITLE_STOPWORDS: ReadonlySet<string> = new Set([
  ...Object.values(STOP_WORDS).flatMap((words) => [...words]),
  ...WORDS_FOR_MEETINGS.trim().split(/\s+/),
]);

/** Rooms and group calendars are invited under addresses of this domain and those below it. */
const RESOURCE_DOMAIN = /(^|\.)calendar\.google\.com$/;

export const featureKey = (kind: FeatureInfo['kind'], value: string | number): string => `${kind}:${value}`;

/** Such a domain says nothing about whom a meeting was with. */
export const isIgnoredDomain = (domain: string): boolean =>
  domain === '' || isPersonalEmailDomain(domain) || RESOURCE_DOMAIN.test(domain);

/** Without dates and numbers, so that all meetings of a series have one title. */
export const normalizeTitle = (title: unknown): string =>
  textOf(title)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}]+/gu, ' ')
    .trim();

const isTelling = (word: string): boolean =>
  !TITLE_STOPWORDS.has(word) && word.length >= (/^\p{Script=Latin}+$/u.test(word) ? 3 : 2);

export const titleWords = (title: unknown): string[] => [
  ...new Set(normalizeTitle(title).split(' ').filter(isTelling)),
];

export function extractNoteFeatures(
  note: { title?: string | null; participants?: string | null },
  { selfEmails, speakers = [], eventTitle, app }: NoteContext = {},
): NoteFeatures {
  const features = new Map<string, FeatureInfo>();
  const add = (kind: FeatureInfo['kind'], value: string | number, label: string): FeatureInfo => {
    const feature = features.get(featureKey(kind, value)) ?? { kind, label };
    features.set(featureKey(kind, value), feature);
    return feature;
  };

  for (const invitee of recordsOf(note.participants && parseJson(note.participants))) {
    const address = textOf(invitee.email).trim().toLowerCase();
    const at = address.lastIndexOf('@');
    if (invitee.self === true || at === -1 || selfEmails?.has(address)) continue;
    add('email', address, textOf(invitee.displayName).trim() || address);
    const domain = at > 0 ? address.slice(at + 1) : '';
    if (isIgnoredDomain(domain)) continue;
    const feature = add('domain', domain, domain);
    feature.count = (feature.count ?? 0) + 1;
  }
  for (const { profileId, name } of speakers) add('speaker', profileId, name || String(profileId));

  const title = (eventTitle || textOf(note.title)).trim();
  const series = normalizeTitle(title);
  if (series) add('title', series, title);
  for (const word of titleWords(title)) add('word', word, word);

  const appName = textOf(app).trim();
  if (appName) add('app', appName.toLowerCase(), appName);
  return features;
}
