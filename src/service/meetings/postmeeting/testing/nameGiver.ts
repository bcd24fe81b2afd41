import { resolveSegmentSpeakerName } from '../../../../shared/meetings/transcript/transcriptSegments.ts';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import type { speakersTestBed } from '../../../speakers/testing/speakersTestBed.ts';
import type { Dice } from './diceFor.ts';
import { isNameOf, type MadePerson } from './madePeople.ts';
import { isSaidBy, type MadeMeeting, type NameCheck } from './nameCheck.ts';
import { type NotePage, type NoteView, viewNote } from './noteView.ts';

interface NameGiverNeeds {
  bed: ReturnType<typeof speakersTestBed>;
  openPage(view: NoteView): NotePage;
  dice: Dice;
  check: NameCheck;
}

const SLIPS = ['Quentin', 'Ursula', 'Wendeline', 'Xaver'];
const MOST_CLICKS = 4;

/** By a slip somebody's words may stand in one turn with another's. While a meeting runs, everybody's do. */
const MOSTLY_THEIRS = 0.7;

/** The turn that has most of somebody's words without their name, or with it. */
function turnOf({ turns, lines, names, isLive }: NoteView, who: MadePerson): TranscriptTurn | undefined {
  const lengthOf = (some: typeof lines) => some.reduce((sum, { text }) => sum + text.length, 0);
  const rated = turns.map((turn) => {
    const said = lines.filter(({ id }) => turn.segmentIds.includes(id));
    const own = said.filter(({ text }) => isSaidBy(who)(text));
    const open = own.filter((line) => !isNameOf(who, resolveSegmentSpeakerName(line, names)));
    const isTheirs = lengthOf(own) > lengthOf(said) * MOSTLY_THEIRS;
    return { turn, isTheirs, open: lengthOf(open), length: lengthOf(own) };
  });
  const [first] = rated
    .filter(({ isTheirs, open }) => isTheirs || (open > 0 && !isLive))
    .sort(
      (one, other) =>
        Number(other.isTheirs) - Number(one.isTheirs) || other.open - one.open || other.length - one.length,
    );
  return first?.turn;
}

/** Says on the notes' pages who is who. */
export class NameGiver {
  /** Whom the user has named somewhere. */
  readonly named = new Set<MadePerson>();
  readonly #needs: NameGiverNeeds;

  constructor(needs: NameGiverNeeds) {
    this.#needs = needs;
  }

  async visit(meeting: MadeMeeting): Promise<void> {
    const { dice, check } = this.#needs;
    for (const who of dice.shuffled(meeting.people)) {
      const [name = ''] = check.names(meeting, who);
      if (dice.falls(0.15)) await this.#slip(meeting, who);
      else if (isNameOf(who, name)) await this.#spellAnew(meeting, who);
      else if (name.endsWith('?') && dice.falls(0.6)) await this.#answer(meeting, who, name);
      else if (dice.falls(0.6)) await this.#nameRightly(meeting, who);
    }
    check.look('naming');
  }

  /** Clicks on a turn of theirs, or on their entry in the list, and types. */
  async name(meeting: MadeMeeting, who: MadePerson, typed: string, isLive = false): Promise<NotePage | null> {
    const { bed, openPage, dice, check } = this.#needs;
    const view = viewNote(bed.database, meeting.id, isLive);
    const turn = turnOf(view, who);
    const entry = turn && view.roster.get(turn.speakerKey);
    const page = openPage(view);
    const choice = entry && page.choose(typed, entry.resolvedName);
    if (!choice) return null;
    // The list has one entry for all that share a name
    const isAlone = view.lines.every(
      ({ speaker = '', text }) => isSaidBy(who)(text) || !entry.speakerIds.includes(speaker),
    );
    const isByTurn = isLive || !isAlone || dice.falls(0.6);
    check.tell(
      `${isByTurn ? 'A turn' : 'All'} of ${who.first} in ${meeting.id}: "${typed}" (${choice.name})`,
    );
    await page.onMap(entry, choice, isByTurn ? turn : undefined);
    await bed.settle();
    return page;
  }

  async #nameRightly(meeting: MadeMeeting, who: MadePerson): Promise<void> {
    const { check } = this.#needs;
    const isDone = () => check.names(meeting, who).every((name) => isNameOf(who, name));
    for (let clicks = 0; clicks < MOST_CLICKS && !isDone(); clicks++)
      await this.name(meeting, who, who.called);
    if (isDone()) this.named.add(who);
    check.keep(meeting, who);
  }

  async #spellAnew(meeting: MadeMeeting, who: MadePerson): Promise<void> {
    if (who.called === who.full || !this.#needs.dice.falls(0.06)) return;
    await this.name(meeting, who, who.full);
    who.called = who.full;
    this.#needs.check.keep(meeting, who);
  }

  async #answer(meeting: MadeMeeting, who: MadePerson, question: string): Promise<void> {
    const { bed, openPage, check } = this.#needs;
    const view = viewNote(bed.database, meeting.id);
    const entry = view.roster.get(turnOf(view, who)?.speakerKey ?? '');
    if (!entry?.suggestedName) return;
    const isTheirs = isNameOf(who, question.slice(0, -1));
    check.tell(`Is ${who.first} in ${meeting.id} "${question}" ${isTheirs ? 'Yes' : 'No'}`);
    if (isTheirs) await openPage(view).onConfirm(entry);
    else await openPage(view).onDismiss(entry);
    await bed.settle();
    if (isTheirs) this.named.add(who);
    check.keep(meeting, who);
  }

  /** Gives a wrong name, and takes it back or puts it right. */
  async #slip(meeting: MadeMeeting, who: MadePerson): Promise<void> {
    const { bed, dice, check } = this.#needs;
    const others = [...this.named].filter((other) => other !== who).map(({ called }) => called);
    const before = check.snapshot();
    const page = await this.name(
      meeting,
      who,
      dice.pick(dice.falls(0.5) ? SLIPS : others) ?? `${who.called}x`,
    );
    if (!page) return;
    if (dice.falls(0.5) && (await page.undo())) {
      await bed.settle();
      check.tell('Undone');
      const now = check.snapshot();
      const changed = [
        ...before.filter((one) => !now.includes(one)),
        ...now.filter((one) => !before.includes(one)),
      ];
      if (changed.length > 0) check.find('undone in part', changed.join(' | '));
      return;
    }
    if (dice.falls(0.2)) bed.restart();
    await this.#nameRightly(meeting, who);
  }
}
