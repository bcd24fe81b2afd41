import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import '../kit/menus/surface.css';

/** Stays in sight while notes of a list are picked. It stands behind them, so that none moves under the pointer. */
export function SelectionBar({ count, children }: { count: number; children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <div
      role="toolbar"
      aria-label={t('labels.view.bulkToolbar')}
      className="kit-surface sticky bottom-4 z-10 mt-3 flex flex-wrap items-center gap-1 p-1.5 ps-3"
    >
      <span aria-live="polite" className="me-auto pe-2 font-medium">
        {t('labels.view.selected', { count })}
      </span>
      {children}
    </div>
  );
}
