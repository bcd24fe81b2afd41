import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { classNames } from '../../kit/classNames.ts';
import { Button, Input, Textarea, Toggle } from '../../kit/controls/index.ts';
import { DownloadTrayIcon, type Icon } from '../../kit/icons/index.ts';
import { Select, SelectContent, SelectItem, SelectTrigger } from '../../kit/menus/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { SettingsPageRow, type SettingsPageRowProps } from './layout.tsx';
import { SettingsBadge } from './notes.tsx';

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

interface SettingsToggleProps {
  checked: boolean;
  onChange(checked: boolean): void;
  label: string;
  disabled?: boolean;
}

export const SettingsToggle = ({ label, ...props }: SettingsToggleProps) => (
  <Toggle aria-label={label} {...props} />
);

interface SettingsToggleRowProps
  extends SettingsPageRowProps,
    Pick<SettingsToggleProps, 'checked' | 'onChange'> {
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
  <SettingsPageRow {...row}>
    {children}
    <SettingsToggle
      label={row.title}
      checked={checked}
      onChange={onChange}
      disabled={row.disabled || locked}
    />
  </SettingsPageRow>
);

export const SettingsInput = ({ className, ...props }: ComponentProps<'input'>) => (
  <Input className={classNames('h-[30px] rounded-lg', className)} {...props} />
);

/** For addresses, keys and model names, which read from the left in every language. */
export const SettingsCodeInput = (props: ComponentProps<'input'>) => (
  <SettingsInput dir="ltr" spellCheck={false} autoComplete="off" {...props} />
);

export const SettingsTextarea = (props: ComponentProps<'textarea'>) => <Textarea dir="auto" {...props} />;

interface SettingsFieldProps {
  label: string;
  /** At the end of the label's line. */
  aside?: ReactNode;
  children: ReactNode;
}

/** A control under its label, in a sheet. The control carries the label as its own name too. */
export const SettingsField = ({ label, aside, children }: SettingsFieldProps) => (
  <div className="flex flex-col gap-1.5">
    <div className="flex items-center justify-between gap-3">
      <span className="font-medium text-xs">{label}</span>
      {aside}
    </div>
    {children}
  </div>
);

export interface SettingsOption<Value> {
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

export function SettingsSelect<Value extends string | number>({
  value,
  options,
  onValueChange,
  label,
  icon: SelectIcon,
  disabled,
}: SettingsSelectProps<Value>) {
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
type ControlRowProps<Props> = Omit<SettingsPageRowProps, 'children'> &
  Omit<Props, 'label' | 'icon'> & { title: string };

export const SettingsSelectRow = <Value extends string | number>({
  options,
  value,
  onValueChange,
  ...row
}: ControlRowProps<SettingsSelectProps<Value>>) => (
  <SettingsPageRow {...row}>
    <SettingsSelect
      label={row.title}
      disabled={row.disabled}
      options={options}
      value={value}
      onValueChange={onValueChange}
    />
  </SettingsPageRow>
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

interface SettingsSegmentedProps<Value> {
  value: Value;
  options: ReadonlyArray<SettingsOption<Value> & { icon?: Icon; badge?: string }>;
  onChange(value: NoInfer<Value>): void;
  label: string;
  disabled?: boolean;
  className?: string;
}

export const SettingsSegmented = <Value extends string>({
  value,
  options,
  onChange,
  label,
  disabled,
  className,
}: SettingsSegmentedProps<Value>) => (
  <div
    role="radiogroup"
    aria-label={label}
    className={classNames(
      'flex max-w-full gap-0.5 overflow-x-auto rounded-[9px] bg-surface-3 p-0.5 [scrollbar-width:none] dark:bg-black/25',
      className,
    )}
  >
    {options.map(({ icon: OptionIcon, badge, ...option }) => (
      <RadioButton
        key={option.value}
        checked={option.value === value}
        disabled={disabled || option.disabled}
        onClick={() => onChange(option.value)}
        className="settings-choice flex h-[26px] grow items-center justify-center gap-1.5 whitespace-nowrap rounded-[7px] px-3 font-medium text-xs -outline-offset-2!"
      >
        {OptionIcon && <OptionIcon size={14} />}
        {option.label}
        {badge && <SettingsBadge>{badge}</SettingsBadge>}
      </RadioButton>
    ))}
  </div>
);

export const SettingsSegmentedRow = <Value extends string>({
  options,
  value,
  onChange,
  ...row
}: ControlRowProps<SettingsSegmentedProps<Value>>) => (
  <SettingsPageRow {...row}>
    <SettingsSegmented
      label={row.title}
      disabled={row.disabled}
      options={options}
      value={value}
      onChange={onChange}
    />
  </SettingsPageRow>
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
