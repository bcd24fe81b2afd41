import type { KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { LABEL_COLORS, type LabelColor } from '../../../shared/bridge/labelRecords.ts';
import { colorAfter, LABEL_COLOR_KEYS } from '../../labels/labelChips.ts';
import { arrowStep } from '../kit/keys/arrowStep.ts';
import { LabelDot, labelColorStyle } from './LabelChip.tsx';

export function LabelColorPicker({
  value,
  onChange,
}: {
  value: LabelColor;
  onChange(color: LabelColor): void;
}) {
  const { t } = useTranslation();

  function move(event: KeyboardEvent<HTMLElement>): void {
    const step = arrowStep(event.key);
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    const color = colorAfter(value, step.rows + step.controls);
    onChange(color);
    event.currentTarget.querySelectorAll('button')[LABEL_COLORS.indexOf(color)]?.focus();
  }

  return (
    <div role="radiogroup" aria-label={t('labels.color')} className="flex gap-0.5" onKeyDown={move}>
      {LABEL_COLORS.map((color) => (
        // biome-ignore lint/a11y/useSemanticElements: a native radio would submit the form around it on Enter
        <button
          key={color}
          type="button"
          role="radio"
          aria-checked={color === value}
          aria-label={t(LABEL_COLOR_KEYS[color])}
          title={t(LABEL_COLOR_KEYS[color])}
          tabIndex={color === value ? 0 : -1}
          className="label-swatch kit-focusable"
          style={labelColorStyle(color)}
          onClick={() => onChange(color)}
        >
          <LabelDot color={color} size={12} />
        </button>
      ))}
    </div>
  );
}
