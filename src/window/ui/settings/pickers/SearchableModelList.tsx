import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { classNames } from '../../kit/classNames.ts';
import { useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import { SettingsCodeInput } from '../shared/index.ts';
import { MODEL_CARD, ModelCard, type ModelListProps } from './modelCards.tsx';
import { buildModelRows, type ModelRow, matchesModel, nextOptionRow } from './modelRows.ts';

const ROW_HEIGHTS = { header: 30, option: 40 };

function GroupHeader({ group, count }: Extract<ModelRow, { kind: 'header' }>) {
  const { t } = useTranslation();
  const names = { selected: t('reasoning.custom.selectedGroup'), other: t('reasoning.custom.otherGroup') };
  return (
    <div
      role="presentation"
      className="kit-eyebrow flex h-full items-center justify-between bg-surface-2 px-3.5"
    >
      <bdi>{typeof group === 'string' ? names[group] : group.name}</bdi>
      {count}
    </div>
  );
}

/** For a server with hundreds of models. Only the rows in view are drawn. */
export function SearchableModelList({ models, selectedModel, onModelSelect }: ModelListProps) {
  const { t } = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  const [search, setSearch] = useState('');
  const rows = useMemo(() => buildModelRows(models, selectedModel, search), [models, selectedModel, search]);
  const [marked, setMarked] = useState({ rows, index: -1 });
  const active = marked.rows === rows ? marked.index : -1;

  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: (index) => ROW_HEIGHTS[rows[index]?.kind ?? 'option'],
    getItemKey: useCallback((index: number) => `${index}-${rows[index]?.kind}`, [rows]),
    overscan: 8,
  });

  const { listId, optionId, field } = useOptionKeys({
    count: rows.length,
    active,
    next(key) {
      if (key !== 'ArrowDown' && key !== 'ArrowUp') return undefined;
      return nextOptionRow(rows, active, key === 'ArrowDown' ? 'down' : 'up');
    },
    onMove(index) {
      setMarked({ rows, index });
      if (index >= 0) virtualizer.scrollToIndex(index);
    },
    onChoose(index) {
      const row = rows[index];
      if (row?.kind === 'option') onModelSelect(row.model.value);
    },
  });

  function drawRow(index: number): ReactNode {
    const row = rows[index];
    if (row?.kind !== 'option') return row && <GroupHeader {...row} />;
    const isSelected = row.model.value === selectedModel;
    return (
      <button
        id={optionId(index)}
        type="button"
        role="option"
        tabIndex={-1}
        aria-selected={isSelected}
        className={classNames(
          MODEL_CARD,
          index === active && 'outline-(--kit-focus) outline-2 -outline-offset-2',
        )}
        onClick={() => onModelSelect(row.model.value)}
      >
        <ModelCard truncateDescription model={row.model} isSelected={isSelected} />
      </button>
    );
  }

  return (
    <div className="flex flex-col gap-2">
      <SettingsCodeInput
        {...field}
        aria-label={t('reasoning.custom.searchPlaceholder')}
        placeholder={t('reasoning.custom.searchPlaceholder')}
        value={search}
        onChange={(event) => {
          setSearch(event.target.value);
          virtualizer.scrollToOffset(0);
        }}
      />
      <div
        ref={list}
        id={listId}
        role="listbox"
        aria-label={t('reasoning.availableModels')}
        className={classNames('kit-card max-h-80 overflow-y-auto', rows.length === 0 && 'border-0')}
      >
        <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ index, key, start, size }) => (
            <div key={key} className="absolute inset-x-0" style={{ top: start, height: size }}>
              {drawRow(index)}
            </div>
          ))}
        </div>
      </div>
      {!models.some((model) => matchesModel(model, search)) && (
        <p className="kit-note">{t('reasoning.custom.noSearchResults', { query: search.trim() })}</p>
      )}
    </div>
  );
}
