/*
 * Puts what is known about a voice into short display texts: why its name was filled in or who
 * else it may be, and the span between two dates. Both functions only read their arguments and
 * word the result through the caller's translator, so neither keeps any state.
 */
import { attempt } from '../../shared/attempt.ts';
import type { VoiceCluster } from '../../shared/bridge/speakerRecords.ts';
import type { Translate } from '../../shared/translate.ts';

const LISTED_INVITEES = 3;

/** The one line under a card's name field that says why it holds that name, or who else it may be. */
export function evidenceLine(
  { prefill, candidates }: VoiceCluster,
  t: Translate,
  formatList: (entries: string[]) => string = (entries) => entries.join(', '),
  formatNumber: (value: number) => string = String,
): string {
  const { profile, invitees, macWhisper } = candidates;
  // An empty list leaves its first entry undefined, and the checks below rely on that.
  const [[invitee], [imported]] = [invitees, macWhisper];
  // A similarity of 0.876 is shown as 88 percent.
  const match = profile && { name: profile.name, percent: Math.round(profile.similarity * 100) };
  const outOf = (total: number) => ({ count: total, formatted: formatNumber(total) });
  const called =
    imported &&
    t('voices.evidence.macWhisper', {
      name: imported.name,
      named: formatNumber(imported.count),
      ...outOf(imported.total),
    });

  // The source of the filled-in name goes first. If its candidate is missing, control falls
  // through to the weaker wordings below.
  if (prefill?.source === 'profile' && match) return t('voices.evidence.profile', match);
  if (prefill?.source === 'invitee' && invitee) {
    return t('voices.evidence.invited', { invited: formatNumber(invitee.count), ...outOf(invitee.total) });
  }
  if (prefill?.source === 'macwhisper' && called) return called;
  if (match) return t('voices.evidence.maybeProfile', match);
  if (!invitee) return called ?? t('voices.evidence.none');
  const entries = invitees
    .slice(0, LISTED_INVITEES)
    .map(({ name, count, total }) =>
      t('voices.evidence.inviteeEntry', { name, invited: formatNumber(count), total: formatNumber(total) }),
    );
  return t('voices.evidence.inviteeList', { list: formatList(entries) });
}

export function meetingDateRange(
  first: string | null,
  last: string | null,
  locale: string,
  t: Translate,
): string {
  if (!first) return '';
  // An unreadable date makes Intl throw a RangeError; the first ten characters, as in 2024-05-01,
  // are the fallback.
  const format = (date: string) =>
    attempt(
      () => new Intl.DateTimeFormat(locale, { dateStyle: 'medium' }).format(new Date(date)),
      date.slice(0, 10),
    );
  const [from, to] = [format(first), format(last ?? first)];
  // Compares the formatted texts, so two times on one day collapse into a single date.
  return from === to ? from : t('voices.meta.range', { from, to });
}
