import { cosineSimilarity, voiceOf } from '../../../../shared/speakers/voiceVector.ts';
import type { speakersTestBed } from '../../../speakers/testing/speakersTestBed.ts';
import { type Dice, diceFor } from './diceFor.ts';
import { hearAgain, isNameOf, type MadePerson, makePeople } from './madePeople.ts';
import { type Fault, type MadeMeeting, NameCheck } from './nameCheck.ts';
import { NameGiver } from './nameGiver.ts';
import type { NotePage, NoteView } from './noteView.ts';
import { recordMeeting, workThrough } from './recordMeeting.ts';

type TestBed = ReturnType<typeof speakersTestBed>;

export interface VoiceWeekOutcome {
  faults: Fault[];
  /** In how many planned meetings of two somebody came who was not invited. */
  surprises: number;
  /** What was done, for whoever looks into a fault. */
  story: string[];
}

const MEETINGS = 8;
const MONDAY = Date.UTC(2026, 10, 2, 9);
const HOUR_MS = 3_600_000;
/** As alike as a voice of another meeting is on a good line. */
const WELL_HEARD = 0.8;

class VoiceWeek {
  surprises = 0;
  readonly check: NameCheck;
  readonly #bed: TestBed;
  readonly #dice: Dice;
  readonly #people: MadePerson[];
  readonly #user: NameGiver;

  constructor(bed: TestBed, openPage: (view: NoteView) => NotePage, dice: Dice) {
    this.#bed = bed;
    this.#dice = dice;
    this.#people = makePeople(dice, dice.between(5, 8));
    this.check = new NameCheck(bed.database, this.#people);
    this.#user = new NameGiver({ bed, openPage, dice, check: this.check });
  }

  async play(): Promise<void> {
    const { falls, pick } = this.#dice;
    for (let count = 0; count < MEETINGS; count++) {
      const meeting = await this.#record(count);
      if (falls(0.6)) await this.#user.visit(meeting);
      if (falls(0.8)) await this.#workThrough(meeting);
      const other = pick(this.check.meetings) ?? meeting;
      if (falls(0.5)) await this.#user.visit(other);
      if (falls(0.15)) await this.#workThrough(other);
      if (falls(0.2)) await this.#nameOnVoices();
      if (falls(0.2)) this.#bed.restart();
      if (falls(0.06)) await this.#delete(other);
    }
  }

  /** In a meeting of two somebody may come in the place of who was invited, or with them. */
  #invite(people: readonly MadePerson[]): MadePerson[] {
    const { falls, shuffled } = this.#dice;
    const absent = shuffled(this.#people.filter((one) => !people.includes(one))).slice(0, 1);
    if (people.length > 2 || !falls(0.1))
      return [...people, ...(people.length > 1 && falls(0.2) ? absent : [])];
    this.surprises++;
    return people.length === 1 ? absent : people.slice(0, 1);
  }

  #plan(count: number): MadeMeeting {
    const { between, falls, share, shuffled } = this.#dice;
    const people = shuffled(this.#people).slice(0, between(1, 4));
    const beganAt = MONDAY + count * 5 * HOUR_MS;
    const { notes } = this.#bed.database;
    const { id } = notes.saveNote(`Meeting ${count + 1}`, '', 'meeting').note;
    notes.setNoteCreatedAt(id, beganAt);
    const invited = falls(0.5) ? this.#invite(people) : [];
    const attendees = invited.map(({ email, full }) => ({ email, ...(falls(0.7) && { displayName: full }) }));
    const participants = JSON.stringify([{ email: 'me@firm.test', self: true }, ...attendees]);
    if (invited.length > 0) notes.updateNote(id, { participants });

    const turns: MadeMeeting['turns'] = [];
    let start = 2;
    for (const who of shuffled(people.flatMap((one) => Array<MadePerson>(between(2, 4)).fill(one)))) {
      const length = between(5, 16);
      const text = `${who.first} says ${'more '.repeat(length)}${turns.length}`;
      turns.push({ who, start, end: start + length, text });
      start += length + (falls(0.5) ? 10 : 1);
    }
    // One in ten has a bad line, by which nobody can tell them
    const likeness = () => (falls(0.1) ? 0.75 : 0.96 - share() * 0.1);
    const voices = new Map(people.map((who) => [who, hearAgain(who.voice, likeness(), this.#dice)]));
    const planned = invited.length > 0 ? `, invited ${invited.map(({ first }) => first)}` : '';
    this.check.tell(`MEETING ${id}: ${people.map(({ first }) => first)}${planned}`);
    return { id, beganAt, people, voices, turns };
  }

  async #record(count: number): Promise<MadeMeeting> {
    const { falls, pick } = this.#dice;
    const meeting = this.#plan(count);
    this.check.meetings.push(meeting);
    const stop = recordMeeting(this.#bed, meeting);
    const named = falls(0.3) ? pick(meeting.people) : undefined;
    const page = named && (await this.#user.name(meeting, named, named.called, true));
    const parted = this.#heardAsTwo(meeting);
    await stop(parted, this.#dice);
    await this.#settle('Stopped', meeting);
    if (page) this.#user.named.add(named);
    if (page && named !== parted) {
      if (!isNameOf(named, this.check.names(meeting, named)[0]))
        this.check.find('name from the meeting gone', `${meeting.id} ${named.first}`);
      this.check.keep(meeting, named);
    }
    for (const who of meeting.people) if (who !== parted) this.#expectKnown(meeting, who);
    return meeting;
  }

  #heardAsTwo({ people }: MadeMeeting): MadePerson | undefined {
    return this.#dice.falls(0.12) ? this.#dice.pick(people) : undefined;
  }

  /** Who has been named, and is well heard, has a name in the next meeting, or is asked about. */
  #expectKnown(meeting: MadeMeeting, who: MadePerson): void {
    if (!this.#user.named.has(who) || this.check.names(meeting, who)[0]) return;
    const voice = meeting.voices.get(who) ?? who.voice;
    const likeness = this.#bed.database.speakers
      .getSpeakerProfiles(true)
      .filter(({ display_name }) => isNameOf(who, display_name) || display_name === who.email)
      .map(({ embedding }) => cosineSimilarity(voice, voiceOf(embedding) ?? voice));
    if (likeness.length === 0 || Math.max(...likeness) > WELL_HEARD)
      this.check.find('not recognised', `${meeting.id} ${who.first}`);
  }

  async #workThrough(meeting: MadeMeeting): Promise<void> {
    workThrough(this.#bed, meeting, this.#heardAsTwo(meeting), this.#dice);
    await this.#settle('Worked through', meeting);
  }

  async #settle(done: string, meeting: MadeMeeting): Promise<void> {
    await this.#bed.settle();
    const names = meeting.people.map((who) => `${who.first}: ${this.check.names(meeting, who).join(' + ')}`);
    this.check.tell(`${done}, ${meeting.id}. ${names.join(', ')}`);
    this.check.look('itself');
  }

  /** Names the first voice there. */
  async #nameOnVoices(): Promise<void> {
    const built = await this.#bed.ask('voiceDirectoryBuild');
    const [card] = built.success ? built.directory.clusters : [];
    const whoseIs = ({ noteId, speakerId }: { noteId: number; speakerId: string }) => {
      const line = this.#bed.transcript(noteId).find(({ speaker }) => speaker === speakerId);
      return this.#people.find(({ first }) => line?.text.startsWith(first));
    };
    const who = card?.members[0] && whoseIs(card.members[0]);
    if (!card || !who) return;
    const excludeMembers = card.members.filter((member) => whoseIs(member) !== who);
    // There the user types what stands in the lists
    const known = this.#bed.database.speakers.getSpeakerProfiles().map(({ display_name }) => display_name);
    const name = known.find((one) => isNameOf(who, one)) ?? who.called;
    const given = isNameOf(who, card.prefill?.name) && card.prefill ? card.prefill : { name };
    this.check.tell(`${who.first} is named on Voices`);
    await this.#bed.ask('voiceDirectoryApply', { clusterId: card.id, ...given, excludeMembers });
    await this.#bed.settle();
    this.#user.named.add(who);
    this.check.look('Voices');
  }

  async #delete(meeting: MadeMeeting): Promise<void> {
    this.check.tell(`Deletes ${meeting.id}`);
    this.#bed.database.deletedNotes.deleteNotes([meeting.id]);
    this.check.meetings = this.check.meetings.filter((other) => other !== meeting);
    await this.#bed.settle();
  }
}

/** Eight meetings of somebody who names the voices in them, now and then wrongly. The seed decides everything. */
export async function playVoiceWeek(
  seed: number,
  bed: TestBed,
  openPage: (view: NoteView) => NotePage,
): Promise<VoiceWeekOutcome> {
  // Nothing of it must outlive the test
  bed.database.sql('PRAGMA synchronous = OFF').run();
  const week = new VoiceWeek(bed, openPage, diceFor(seed));
  await week.play();
  const { faults, story } = week.check;
  return { faults, surprises: week.surprises, story };
}
