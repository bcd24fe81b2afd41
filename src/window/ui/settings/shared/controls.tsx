/*
 * Gives the settings their small controls, and rows that pair a card row with one control. A row
 * component takes out the props its control needs and spreads the rest onto `CardRow`; `title` and
 * `disabled` stay in that rest and are also handed to the control, so the row names its control
 * and disables it too. The controls hold no state of their own: the current value comes in as a
 * prop and a change goes out through a callback.
 */
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { CardRow, type CardRowProps } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import {
  Button,
  CodeInput,
  Input,
  SegmentedControl,
  type SegmentedControlProps,
  Textarea,
  Toggle,
  type ToggleProps,
} from '../../kit/controls/index.ts';
import { DownloadTrayIcon, type Icon } from '../../kit/icons/index.ts';
import { Select, SelectContent, SelectItem, SelectTrigger } from '../../kit/menus/index.ts';
import { Spinner } from '../../kit/page/index.ts';

/**
 * Translates the names used in settings into those of the kit's `Button`. `danger` has no
 * counterpart there: it is an outline button that `DANGER` recolours.
 */
const BUTTON_VARIANTS = {
  outline: 'outline',
  primary: 'default',
  ghost: 'ghost',
  destructive: 'destructive',
  danger: 'outline',
} as const;

const DANGER =
  'border-destructive/40 bg-transparent text-destructive shadow-none hover:bg-destructive/6 dark:border-destructive/45';

interface SettingsButtonProps extends ComponentProps<'button'> {
  /** `danger` starts what `destructive` confirms. */
  variant?: keyof typeof BUTTON_VARIANTS;
  /** For an icon alone. */
  square?: boolean;
  /** Its action runs: it shows that, and cannot be pressed. */
  busy?: boolean;
}

/**
 * `disabled` and `busy` are taken out before the spread, so the remaining props cannot undo the
 * disabling while an action runs. `type` comes before the spread: the default keeps a press from
 * submitting a form, and a caller can still pass another type.
 */
export const SettingsButton = ({
  variant = 'outline',
  square,
  busy,
  disabled,
  className,
  children,
  ...props
}: SettingsButtonProps) => (
  <Button
    type="button"
    size="sm"
    variant={BUTTON_VARIANTS[variant]}
    className={classNames(square && 'w-[30px] px-0', variant === 'danger' && DANGER, className)}
    disabled={disabled || busy}
    {...props}
  >
    {busy && <Spinner />}
    {children}
  </Button>
);

/**
 * `title` is narrowed to a string because it becomes the switch's `aria-label`. `locked` never
 * reaches `CardRow`, which is why it stops the switch without dimming the row, while `disabled`
 * goes to both.
 */
interface SettingsToggleRowProps extends CardRowProps, Pick<ToggleProps, 'checked' | 'onChange'> {
  title: string;
  /** The switch rests, though the row is not dimmed. */
  locked?: boolean;
}

/** A row with a switch that is named by the row's title. Its children stand before the switch. */
export const SettingsToggleRow = ({
  checked,
  onChange,
  locked,
  children,
  ...row
}: SettingsToggleRowProps) => (
  <CardRow {...row}>
    {children}
    <Toggle aria-label={row.title} checked={checked} onChange={onChange} disabled={row.disabled || locked} />
  </CardRow>
);

/** As high as the small buttons beside it. */
const SMALL_FIELD = 'h-[30px] rounded-lg';

export const SettingsInput = ({ className, ...props }: ComponentProps<'input'>) => (
  <Input className={classNames(SMALL_FIELD, className)} {...props} />
);

export const SettingsCodeInput = ({ className, ...props }: ComponentProps<'input'>) => (
  <CodeInput className={classNames(SMALL_FIELD, className)} {...props} />
);

/**
 * With `dir="auto"` the browser takes the direction from the text itself, so right-to-left writing
 * aligns properly in a left-to-right interface. A caller's own `dir` wins, as the props are spread
 * later.
 */
export const SettingsTextarea = (props: ComponentProps<'textarea'>) => <Textarea dir="auto" {...props} />;

interface SettingsOption<Value> {
  value: Value;
  label: string;
  disabled?: boolean;
}

interface SettingsSelectProps<Value> {
  value: Value;
  options: ReadonlyArray<SettingsOption<Value>>;
  onValueChange(value: Value): void;
  label: string;
  icon?: Icon;
  disabled?: boolean;
}

/** The look of every control that opens a list. */
export const SELECT_TRIGGER = 'h-[30px] w-auto max-w-[260px] gap-2 rounded-lg px-2.5 text-xs font-medium';

/**
 * The trigger shows the label of the option that equals `value`; if none does, it stays without
 * text. It is named by `label` for screen readers, since the shown text is only the current
 * choice.
 */
export function SettingsSelect<Value extends string | number>({
  value,
  options,
  onValueChange,
  label,
  icon: SelectIcon,
  disabled,
}: SettingsSelectProps<Value>) {
  // The menu deals in strings, so the choice is looked up to hand back the value in its own type:
  // the number 30 goes in as '30', comes back as '30', and the caller receives 30. Text that
  // matches no option is ignored. Option values must differ as strings, for 1 and '1' would both
  // find whichever comes first.
  const choose = (text: string) => {
    const chosen = options.find((option) => String(option.value) === text);
    if (chosen) onValueChange(chosen.value);
  };
  return (
    <Select value={String(value)} onValueChange={choose} disabled={disabled}>
      <SelectTrigger aria-label={label} className={SELECT_TRIGGER}>
        {SelectIcon && <SelectIcon size={14} />}
        <span className="me-auto">{options.find((option) => option.value === value)?.label}</span>
      </SelectTrigger>
      <SelectContent align="end" className="max-h-[min(320px,var(--radix-select-content-available-height))]">
        {options.map((option) => (
          <SelectItem key={option.value} value={String(option.value)} disabled={option.disabled}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}

/** Of a row with one control, which is named by the row's title. */
type ControlRowProps<Props> = Omit<CardRowProps, 'children'> &
  Omit<Props, 'label' | 'icon'> & { title: string };

/**
 * Written out as a generic so that `onValueChange` receives the union of the caller's option
 * values rather than any string or number.
 */
export const SettingsSelectRow = <Value extends string | number>({
  options,
  value,
  onValueChange,
  ...row
}: ControlRowProps<SettingsSelectProps<Value>>) => (
  <CardRow {...row}>
    <SettingsSelect
      label={row.title}
      disabled={row.disabled}
      options={options}
      value={value}
      onValueChange={onValueChange}
    />
  </CardRow>
);

/** One choice of a `radiogroup`, drawn by its children. */
export const RadioButton = ({
  checked,
  className,
  ...props
}: ComponentProps<'button'> & { checked: boolean }) => (
  // biome-ignore lint/a11y/useSemanticElements: an input cannot hold what the choice shows
  <button
    type="button"
    role="radio"
    aria-checked={checked}
    className={classNames('settings-focus', className)}
    {...props}
  />
);

/**
 * The counterpart of `SettingsSelectRow` with all choices in view. Its values are strings only, so
 * no conversion is needed.
 */
export const SettingsSegmentedRow = <Value extends string>({
  options,
  value,
  onChange,
  ...row
}: ControlRowProps<SegmentedControlProps<Value>>) => (
  <CardRow {...row}>
    <SegmentedControl
      size="sm"
      label={row.title}
      disabled={row.disabled}
      options={options}
      value={value}
      onChange={onChange}
    />
  </CardRow>
);

export function DownloadButton({ onClick }: { onClick(): void }) {
  const { t } = useTranslation();
  return (
    <SettingsButton onClick={onClick}>
      <DownloadTrayIcon size={14} />
      {t('settingsView.models.download')}
    </SettingsButton>
  );
}
