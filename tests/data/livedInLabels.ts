/*
 * Puts three labels on the sample notes and records label decisions next to them, finding the
 * notes by their exact titles. addLabels creates each label with its hand-picked notes first,
 * because the decisions need the id that comes back. It relies on the notes and their backdated
 * times being stored already.
 */
import type { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import type { LabelDecision } from '../../src/service/storage/labels/labelPasses.ts';
import type { LabelSignal } from '../../src/shared/bridge/labelRecords.ts';

const TEAM_SIGNALS: LabelSignal[] = [
  { kind: 'email', feature: 'email:ana@harbour.example', label: 'Ana Ruiz', pos: 2, n: 2 },
  { kind: 'speaker', feature: 'speaker:1', label: 'Ana Ruiz', pos: 2, n: 2 },
];

/**
 * The domain of the one participant in the note whose list the UPDATE below copies to two others.
 */
const NORTHLIGHT_SIGNALS: LabelSignal[] = [
  { kind: 'domain', feature: 'domain:northlight.example', label: 'northlight.example', count: 1 },
];

/** Three labels, with a link of each kind: the user's, the classifier's own, and suggestions of both origins. */
export function addLabels({ database }: { database: DatabaseManager }): void {
  const { labels, labelLinks, labelPasses } = database;
  /** The newest first. */
  const notes = (title: string) =>
    database
      .sql<{ id: number }>('SELECT id FROM notes WHERE title = ? ORDER BY created_at DESC')
      .all(title)
      .map(({ id }) => id);
  // Returns the new label's id for later decisions, or 0 if none was created.
  const add = (fields: Parameters<typeof labels.createLabel>[0], noteIds: number[]) => {
    const id = labels.createLabel(fields).label?.id ?? 0;
    labelLinks.applyLabelToNotes(noteIds, id);
    return id;
  };
  // Writes the same decision for each note given; an unknown title yields an empty list and so no
  // decision.
  const found = (noteIds: number[], labelId: number, decision: Omit<LabelDecision, 'noteId' | 'labelId'>) =>
    labelPasses.writeLabelDecisions(noteIds.map((noteId) => ({ noteId, labelId, ...decision })));

  // Three notes with one firm, and no label on most of them: the calendar has something to propose
  database
    .sql(`UPDATE notes SET participants = (SELECT participants FROM notes WHERE title = 'Northlight: oak samples')
      WHERE title IN ('Supplier shortlist', 'Opening day')`)
    .run();

  // Two meetings share this title. The first entry, from 3 hours ago, gets only a suggestion
  // below, while slice(1) leaves the one from 171 hours ago for the label itself.
  const weekly = notes('Weekly planning');
  const team = add(
    { name: 'Harbour team', color: 'teal', description: 'All that Ana, Jonas and I plan together.' },
    [...weekly.slice(1), ...notes('Kitchen for the Lindqvists'), ...notes('Moving the workshop')],
  );
  const suppliers = add(
    { name: 'Suppliers', color: 'ochre', kbSpace: 'purchasing' },
    notes('Supplier shortlist'),
  );
  add({ name: 'New premises', color: 'plum', autoApply: false }, notes('Moving the workshop'));

  found(weekly.slice(0, 1), team, {
    action: 'suggest',
    score: 0.8889,
    reason: { origin: 'classifier', signals: TEAM_SIGNALS },
  });
  found(notes('Opening day'), team, {
    action: 'auto',
    score: 0.92,
    reason: { origin: 'classifier', signals: [] },
  });
  // A calendar suggestion carries no score here, unlike the classifier's two decisions above.
  found(notes('Northlight: oak samples'), suppliers, {
    action: 'suggest',
    score: null,
    reason: { origin: 'calendar', signals: NORTHLIGHT_SIGNALS },
  });
}
