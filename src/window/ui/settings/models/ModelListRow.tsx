import { type ComponentProps, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Card, CardBlock } from '../../kit/cards/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { ModelSummary } from '../pickers/localModelRows.tsx';

const MODEL_LIST_PREVIEW_COUNT = 4;

export const ModelListRow = ({
  trailing,
  ...model
}: ComponentProps<typeof ModelSummary> & { trailing?: ReactNode }) => (
  <div className="kit-card-row gap-3">
    <ModelSummary {...model} />
    {trailing}
  </div>
);

/** A card with the first few of its rows, until the user asks for all. */
export function ShortenedCard({ rows, emptyText }: { rows: readonly ReactNode[]; emptyText?: string }) {
  const { t } = useTranslation();
  const [isExpanded, setExpanded] = useState(false);
  return (
    <Card>
      {isExpanded ? rows : rows.slice(0, MODEL_LIST_PREVIEW_COUNT)}
      {rows.length === 0 && <CardBlock className="kit-note">{emptyText}</CardBlock>}
      {!isExpanded && rows.length > MODEL_LIST_PREVIEW_COUNT && (
        <CardBlock className="py-2.5! text-center">
          <TextLink onClick={() => setExpanded(true)}>
            {t('settingsView.models.showAll', { count: rows.length })}
          </TextLink>
        </CardBlock>
      )}
    </Card>
  );
}
