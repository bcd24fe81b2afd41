/*
 * Loads the proposed labels once, turns them into editable rows and creates a label from a row on
 * request. The rows live in local state, and each step of a creation is written back to its row
 * through `change`, which finds it by `domain`. A failure is kept on the row as text and not shown
 * as a toast, so one proposal can fail while the others go on.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelColor, LabelProposal } from '../../shared/bridge/labelRecords.ts';
import { pickLeastUsedColor } from '../../shared/labels/labelColors.ts';
import { bridge } from '../bridge/index.ts';
import { getLabelsSnapshot, refreshLabels } from './labelStore.ts';
import { labelErrorText, settled } from './useLabelWrites.ts';

export interface LabelProposalRow extends LabelProposal {
  color: LabelColor;
  /**
   * `create` takes a row from "creating" to "created" or "failed"; it does not set "skipped".
   */
  status: 'open' | 'creating' | 'created' | 'failed' | 'skipped';
  /** On how many meetings the new label is suggested. */
  suggested?: number | undefined;
  /**
   * A retry does not erase the earlier text, so it has meaning only while the status is "failed".
   */
  error?: string;
}

/** Each gets another of the colours that are used least. */
export function seedProposalRows(
  proposals: readonly LabelProposal[],
  labels: ReadonlyArray<{ color: string }>,
): LabelProposalRow[] {
  const rows: LabelProposalRow[] = [];
  for (const proposal of proposals) {
    // Counts the rows seeded so far along with the existing labels. Without them each proposal
    // would be given its colour from the same counts, and all would look alike.
    rows.push({ ...proposal, color: pickLeastUsedColor([...labels, ...rows]), status: 'open' });
  }
  return rows;
}

/** Its rows are null until the service has answered. */
export function useLabelProposals() {
  const { t } = useTranslation();
  const [rows, setRows] = useState<LabelProposalRow[] | null>(null);
  useEffect(() => {
    // A failed request gives an empty list, so null keeps its one meaning of still waiting.
    bridge
      .getLabelProposals()
      .then((proposals) => setRows(seedProposalRows(proposals, getLabelsSnapshot())))
      .catch(() => setRows([]));
  }, []);

  // Merges the patch into the newest rows, not those of the render that called it, so edits made
  // during a creation survive.
  const change = ({ domain }: LabelProposal, patch: Partial<LabelProposalRow>) =>
    setRows((all) => all?.map((row) => (row.domain === domain ? { ...row, ...patch } : row)) ?? null);

  async function create(row: LabelProposalRow): Promise<void> {
    change(row, { status: 'creating' });
    const result = await settled(
      bridge.acceptLabelProposal({ domain: row.domain, name: row.name.trim(), color: row.color }),
    );
    if (!result.success) return change(row, { status: 'failed', error: labelErrorText(result, t) });
    change(row, { status: 'created', suggested: result.suggested });
    // Not awaited: the row already says "created", whatever becomes of the refresh.
    void refreshLabels();
  }

  return { rows, change, create };
}
