/*
 * Compares the names shown in the notes and the stored speaker profiles with the people who really
 * spoke, and collects the differences as faults. A test adds its meetings, tells the story as it
 * goes, records with keep what the user has accepted, and calls look after a change. Accepted
 * names are then held to a stricter rule than the others.
 */
import type { DatabaseManager } from '../../../storage/databaseManager.ts';
import { isNameOf, type MadePerson } from './madePeople.ts';
import { shownNames } from './noteView.ts';

export interface MadeMeeting {
  id: number;
  beganAt: number;
  /** Who speak on the call. */
  people: MadePerson[];
  voices: Map<MadePerson, Float32Array>;
  turns: Array<{ who: MadePerson; start: number; end: number; text: string }>;
}

export type Fault =
  | 'called by another name'
  | 'called by an address'
  | 'given name gone'
  | 'given name on some lines'
  | 'name from the meeting gone'
  | 'known twice by itself'
  | 'known twice by naming'
  | 'known twice by Voices'
  | 'slip still known'
  | 'undone in part'
  | 'not recognised';

/** Who has changed something. */
export type Actor = 'itself' | 'naming' | 'Voices';

/**
 * Relies on made lines that begin with the speaker's first name; that is how a line is traced to
 * its person whatever name the note shows.
 */
export const isSaidBy =
  ({ first }: MadePerson) =>
  (text: string): boolean =>
    text.startsWith(first);

/** Looks what all notes say of each person. A fault counts once, where it first shows. */
export class NameCheck {
  readonly faults: Fault[] = [];
  readonly story: string[] = [];
  /** Those that have not been deleted. */
  meetings: MadeMeeting[] = [];
  readonly #database: DatabaseManager;
  readonly #people: readonly MadePerson[];
  readonly #seen = new Set<string>();
  /** What the user has called whom, by meeting. */
  readonly #given = new Map<string, string>();

  constructor(database: DatabaseManager, people: readonly MadePerson[]) {
    this.#database = database;
    this.#people = people;
  }

  tell(what: string): void {
    this.story.push(what);
  }

  find(fault: Fault, where: string): void {
    // The three 'known twice' faults share one key, so a person known twice after naming is not
    // counted again when Voices acts next.
    const sort = fault.startsWith('known twice') ? 'known twice' : fault;
    if (this.#seen.has(`${sort} ${where}`)) return;
    this.#seen.add(`${sort} ${where}`);
    this.faults.push(fault);
    this.story.push(`  !! ${fault}: ${where}`);
  }

  names({ id }: MadeMeeting, who: MadePerson): string[] {
    return shownNames(this.#database, id, isSaidBy(who));
  }

  isRight(meeting: MadeMeeting, who: MadePerson): boolean {
    // Judges the first shown name alone; with no name at all the answer is false.
    return isNameOf(who, this.names(meeting, who)[0]);
  }

  /** The user is content with what he sees. */
  keep(meeting: MadeMeeting, who: MadePerson): void {
    const [name = ''] = this.names(meeting, who);
    // A wrong name is not recorded, so it cannot become the standard for later looks.
    if (isNameOf(who, name)) this.#given.set(`${meeting.id} ${who.first}`, name);
  }

  /** All that there is to see of names. */
  snapshot(): string[] {
    const { speakers } = this.#database;
    return [
      ...speakers.getSpeakerProfiles().map(({ display_name, email }) => `${display_name} ${email}`),
      ...this.meetings.flatMap((meeting) =>
        meeting.people.map((who) => `${meeting.id} ${this.names(meeting, who)}`),
      ),
    ];
  }

  look(actor: Actor): void {
    for (const meeting of this.meetings) for (const who of meeting.people) this.#lookAt(meeting, who);
    const known = this.#database.speakers.getSpeakerProfiles().map(({ display_name }) => display_name);
    // Counts profiles under the first name, the full name or the exact address, so 'Ann' beside
    // 'Ann Lee' is already a fault.
    for (const who of this.#people)
      if (known.filter((name) => isNameOf(who, name) || name === who.email).length > 1)
        this.find(`known twice by ${actor}`, who.first);
    for (const name of known)
      if (!name.includes('@') && !this.#people.some((who) => isNameOf(who, name)))
        this.find('slip still known', name);
  }

  #lookAt(meeting: MadeMeeting, who: MadePerson): void {
    const [name = '', ...others] = this.names(meeting, who);
    const where = `${meeting.id} ${who.first}`;
    // An empty name or one that ends in a question mark claims nothing firm and is not wrong.
    const isWrong = (shown: string) => shown !== '' && !shown.endsWith('?') && !isNameOf(who, shown);
    if (this.#given.has(where)) {
      // Here an empty or doubtful name is a fault too, because the user had already accepted a
      // right one.
      if (!isNameOf(who, name)) this.find('given name gone', where);
      else if (others.some(isWrong)) this.find('given name on some lines', where);
    } else if (isWrong(name))
      this.find(name.includes('@') ? 'called by an address' : 'called by another name', where);
  }
}
