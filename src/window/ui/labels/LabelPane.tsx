import type { LabelPane as Pane } from '../../notes/store/index.ts';
import { LabelView } from './page/LabelView.tsx';
import { LabelReviewView } from './review/LabelReviewView.tsx';

/** Each label begins with a fresh page, and a fresh review. */
export const LabelPane = ({ pane }: { pane: Pane }) =>
  pane.kind === 'review' ? (
    <LabelReviewView key={pane.labelId} labelId={pane.labelId} />
  ) : (
    <LabelView key={pane.labelId} labelId={pane.labelId} />
  );
