import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { classNames } from '../kit/classNames.ts';
import '../kit/menus/surface.css';

/** Stays in sight while notes of a list are picked, at the edge that its class names. */
export function SelectionBar({
  count,
  className,
  children,
}: {
  count: number;
  className: string;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  return (
    <div
      role="toolbar"
      aria-label={t('labels.view.bulkToolbar')}
      className={classNames(
        'kit-surface sticky z-10 flex flex-wrap items-center gap-1 p-1.5 ps-3',
        className,
      )}
    >
      <span aria-live="polite" className="me-auto pe-2 font-medium">
        {t('labels.view.selected', { count })}
      </span>
      {children}
    </div>
  );
}
