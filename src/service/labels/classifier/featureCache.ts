import { groupBy } from '../../../shared/groupBy.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import type { LabelClassifierInput } from '../../storage/labels/labelPasses.ts';
import { type DescribedNote, extractNoteFeatures } from './noteFeatures.ts';

/** Keeps each live note's features for as long as the facts behind them stay the same. */
export class FeatureCache {
  #described = new Map<number, DescribedNote & { facts: string }>();

  async describe(
    { notes, speakers }: LabelClassifierInput,
    selfEmails: ReadonlySet<string>,
  ): Promise<DescribedNote[]> {
    const self = [...selfEmails].sort().join();
    const voicesByNote = groupBy(speakers, ({ note_id }) => note_id);
    const described = await mapInTurns(notes, (note) => {
      const { id, title, participants, event_title: eventTitle, app } = note;
      const speakers =
        voicesByNote.get(id)?.map(({ profile_id, name }) => ({ profileId: profile_id, name })) ?? [];
      const facts = [title, participants, eventTitle, app, JSON.stringify(speakers), self].join('\0');
      const kept = this.#described.get(id);
      if (kept?.facts === facts) return kept;
      return { id, facts, features: extractNoteFeatures(note, { selfEmails, speakers, eventTitle, app }) };
    });
    this.#described = new Map(described.map((note) => [note.id, note]));
    return described;
  }
}
