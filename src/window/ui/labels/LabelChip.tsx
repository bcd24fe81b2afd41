import type { ComponentProps, CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import { type LabelChipItem, type LabelChipKind, labelColorVar } from '../../labels/labelChips.ts';
import { classNames } from '../kit/classNames.ts';
import './labels.css';

/** Hands a label's colour to an element and all within it, as `--label-c`. */
export const labelColorStyle = (color: string) => ({ '--label-c': labelColorVar(color) }) as CSSProperties;

interface LabelDotProps {
  color: string;
  size?: number;
  hollow?: boolean;
  className?: string;
}

export const LabelDot = ({ color, size = 8, hollow = false, className }: LabelDotProps) => (
  <span
    aria-hidden="true"
    data-hollow={hollow || undefined}
    className={classNames('label-dot', className)}
    style={{ ...labelColorStyle(color), width: size, height: size }}
  />
);

interface LabelChipProps extends ComponentProps<'button'> {
  name: string;
  color: string;
  kind?: LabelChipKind;
  size?: 'sm' | 'md';
  /** Only shows the label; otherwise it is a button. */
  staticChip?: boolean;
}

export function LabelChip({
  name,
  color,
  kind = 'applied',
  size = 'md',
  staticChip,
  className,
  style,
  ...button
}: LabelChipProps) {
  const { t } = useTranslation();
  const look = {
    'data-kind': kind,
    'data-size': size,
    className: classNames('label-chip kit-focusable', className),
    style: { ...labelColorStyle(color), ...style },
  };
  const content = (
    <>
      <LabelDot color={color} size={size === 'sm' ? 6 : 7} hollow={kind === 'suggested'} />
      <span dir="auto" className="truncate">
        {kind === 'suggested' ? t('labels.chip.suggestedName', { name }) : name}
      </span>
      {kind === 'suggested' && <span className="sr-only">{t('labels.chip.suggestedSr')}</span>}
      {kind === 'auto' && (
        <span title={t('labels.chip.autoTitle')} className="relative flex opacity-60">
          <LabelDot color={color} size={5} hollow />
          <span className="sr-only">{t('labels.chip.autoSr')}</span>
        </span>
      )}
    </>
  );
  return staticChip ? (
    <span title={name} {...look}>
      {content}
    </span>
  ) : (
    <button type="button" {...look} {...button}>
      {content}
    </button>
  );
}

interface LabelChipRowProps {
  chips: readonly LabelChipItem[];
  /** How many more labels the note has. */
  hidden: number;
  className?: string;
}

export function LabelChipRow({ chips, hidden, className }: LabelChipRowProps) {
  const { t } = useTranslation();
  if (chips.length === 0) return null;
  return (
    <span className={classNames('flex min-w-0 items-center gap-1', className)}>
      {chips.map(({ id, ...chip }) => (
        <LabelChip key={id} {...chip} size="sm" staticChip className="max-w-28" />
      ))}
      {hidden > 0 && (
        <span
          dir="ltr"
          title={t('labels.chip.moreTitle', { count: hidden })}
          className="text-[11px] text-muted-foreground"
        >
          +{hidden}
        </span>
      )}
    </span>
  );
}
