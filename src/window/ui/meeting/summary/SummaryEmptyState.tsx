import { useTranslation } from 'react-i18next';
import { Button } from '../../kit/controls/index.ts';
import { AlignLeftIcon, SparklesIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';

export function SummaryEmptyState({ canGenerate, onGenerate }: { canGenerate: boolean; onGenerate(): void }) {
  const { t } = useTranslation();
  return (
    <EmptyStateCard
      icon={AlignLeftIcon}
      title={t('notes.editor.summaryEmptyTitle')}
      description={t(
        canGenerate ? 'notes.editor.summaryEmptyDescription' : 'notes.editor.summaryEmptyNothing',
      )}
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
