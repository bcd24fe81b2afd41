/*
 * Inserts generated meeting notes straight into the notes table, inside one store operation and
 * with one prepared statement. The random numbers are seeded by count, so the same count and
 * minutes give the same people and texts again, while the dates spread between since and now.
 */
import type { Store } from '../../src/service/storage/store.ts';
import { madeText, numbers } from './madeText.ts';

const SECONDS_A_LINE = 6;
const LINE_LENGTH = 100;
const PEOPLE = [
  'Ana Ruiz',
  'Jonas Berg',
  'Mei Tanaka',
  'Omar Haddad',
  'Priya Nair',
  'Lena Vogt',
  'Tom Okafor',
];
const ASIDES = ['Um, so', 'You know,', 'Basically', 'Ask Tessaly,', 'For Quillon', 'Like,', 'At Brightmoor'];

/** Fills the time since then, by default this year so far, with meetings of the user and up to three others. */
export function makeMeetings(
  store: Store,
  count = 1000,
  minutes = 30,
  since = new Date(new Date().getFullYear(), 0),
): void {
  const random = numbers(count);
  // Squaring the random number favours the front of the list: the first of seven people comes up
  // when it is below about 0.378, in roughly 38 of 100 picks.
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(items.length * random() ** 2)];
  const [start, now] = [since.getTime(), Date.now()];
  const lineOf = (index: number, voice: number) => ({
    text: `${(random() < 0.2 && pick(ASIDES)) || 'And'} ${madeText(random, LINE_LENGTH)}.`,
    source: voice === 0 ? 'mic' : 'system',
    speaker: voice === 0 ? 'you' : `speaker_${voice - 1}`,
    timestamp: index * SECONDS_A_LINE,
    endTimestamp: (index + 1) * SECONDS_A_LINE - 0.5,
  });
  const insert = store.sql(`
    INSERT INTO notes (title, note_type, created_at, updated_at, participants, transcript, client_note_id, space_id)
    VALUES (@title, 'meeting', datetime(@at, 'unixepoch'), datetime(@at, 'unixepoch'), @invited, @lines, @title,
      (SELECT MIN(id) FROM spaces))`);
  store.operation('Error making meetings', () => {
    for (let number = 0; number < count; number++) {
      // Repeated picks collapse in the Set, so three draws may leave one or two people.
      const others = [...new Set(Array.from({ length: 1 + (number % 3) }, () => pick(PEOPLE) ?? ''))];
      const invited = others.map((name) => ({
        displayName: name,
        email: `${name.replace(' ', '.').toLowerCase()}@harbour.example`,
      }));
      // 30 minutes make 300 lines, each by voice 0, the user, or one of the others.
      const lines = Array.from({ length: (minutes * 60) / SECONDS_A_LINE }, (_, index) =>
        lineOf(index, Math.floor(random() * (others.length + 1))),
      );
      insert.run({
        title: `Meeting ${number + 1}`,
        at: (start + random() * (now - start)) / 1000,
        invited: JSON.stringify(invited),
        lines: JSON.stringify(lines),
      });
    }
  });
}
