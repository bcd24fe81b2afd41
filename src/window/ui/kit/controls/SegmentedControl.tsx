/*
 * Renders a radio group that looks like tabs. It keeps no choice of its own: a press is reported
 * through `onChange`, and the mark moves once the caller passes the new `value`. The group can be
 * disabled as a whole or one segment at a time.
 */
import { RadioGroup } from 'radix-ui';
import { classNames } from '../classNames.ts';
import type { Icon } from '../icons/index.ts';
import { pageDirection } from '../pageDirection.ts';
import { Badge } from '../texts/notes.tsx';
import '../kit.css';
import './tabs.css';

export interface Segment<Value> {
  value: Value;
  label: string;
  icon?: Icon;
  badge?: string;
  /** Shown by the pointer. */
  hint?: string;
  disabled?: boolean;
}

export interface SegmentedControlProps<Value> {
  label: string;
  value: Value;
  options: ReadonlyArray<Segment<Value>>;
  /**
   * `NoInfer` makes `value` and `options` alone decide the type, so a handler cannot widen it.
   */
  onChange(value: NoInfer<Value>): void;
  /** `sm` is as high as a small button. */
  size?: 'sm';
  disabled?: boolean;
  className?: string;
}

/** One choice among a few, all of them in sight. */
export const SegmentedControl = <Value extends string>({
  label,
  value,
  options,
  onChange,
  size,
  disabled,
  className,
}: SegmentedControlProps<Value>) => (
  <RadioGroup.Root
    dir={pageDirection()}
    aria-label={label}
    value={value}
    disabled={disabled}
    data-size={size}
    className={classNames('kit-tabs', className)}
    onValueChange={(chosen) => {
      // Radix reports a plain string. Looking it up gives back the typed value without a cast, and
      // a string that matches no option is dropped.
      const option = options.find((one) => one.value === chosen);
      if (option) onChange(option.value);
    }}
  >
    {options.map(({ icon: Glyph, badge, hint, ...option }) => (
      <RadioGroup.Item
        key={option.value}
        value={option.value}
        disabled={option.disabled}
        title={hint}
        className="kit-tab"
      >
        {Glyph && <Glyph size={14} />}
        {option.label}
        {badge && <Badge>{badge}</Badge>}
      </RadioGroup.Item>
    ))}
  </RadioGroup.Root>
);
