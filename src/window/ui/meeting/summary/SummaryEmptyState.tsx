/*
 * Fills the place of a summary that doesn't exist yet, with a hint or the reason why the last
 * attempt failed, and a button to generate one.
 */
import { useTranslation } from 'react-i18next';
import { noteActions } from '../../../reasoning/noteActions/index.ts';
import { sayFailure } from '../../../sayFailure.ts';
import { Button } from '../../kit/controls/index.ts';
import { AlignLeftIcon, SparklesIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';

interface SummaryEmptyStateProps {
  noteId: number;
  canGenerate: boolean;
  onGenerate(): void;
}

export function SummaryEmptyState({ noteId, canGenerate, onGenerate }: SummaryEmptyStateProps) {
  const { t } = useTranslation();
  // Only this note's failure is selected, so a failed run on another note doesn't show here.
  const failure = noteActions.store(({ failures }) => failures[noteId]);
  // Used only when there is no failure. The button below depends on canGenerate alone, so it stays
  // for another try after a failed run.
  const hint = t(canGenerate ? 'notes.editor.summaryEmptyDescription' : 'notes.editor.summaryEmptyNothing');
  return (
    <EmptyStateCard
      icon={AlignLeftIcon}
      title={t(failure ? 'notes.enhance.title' : 'notes.editor.summaryEmptyTitle')}
      description={failure ? sayFailure(failure, t) : hint}
      className="border-0"
    >
      {canGenerate && (
        <Button onClick={onGenerate}>
          <SparklesIcon size={14} />
          {t('notes.editor.generateSummary')}
        </Button>
      )}
    </EmptyStateCard>
  );
}
