import { type ComponentProps, type ReactNode, useId } from 'react';
import { isSavedKeyPlaceholder } from '../../../../shared/config/secretSlots.ts';
import { maskKeyForDisplay } from '../../../onboarding/maskKeyForDisplay.ts';
import { Input } from '../../kit/controls/index.ts';

interface FieldProps {
  label: string;
  /** At the end of the label's line. */
  aside?: ReactNode;
  children(id: string): ReactNode;
}

export function Field({ label, aside, children }: FieldProps) {
  const id = useId();
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-baseline justify-between gap-3 text-xs">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {aside}
      </div>
      {children(id)}
    </div>
  );
}

interface TextProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string;
  onChange(text: string): void;
}

/** For addresses, keys and model names, which read from the left in every language. */
export const CodeInput = ({ onChange, ...props }: TextProps) => (
  <Input
    dir="ltr"
    spellCheck={false}
    autoComplete="off"
    onChange={({ target }) => onChange(target.value)}
    {...props}
  />
);

/** A stored key shows as bullets over an empty field, so that the first edit replaces it whole. */
export function MaskedKeyInput({ value, placeholder, onChange, ...props }: TextProps) {
  const mask = maskKeyForDisplay(value);
  const isStored = isSavedKeyPlaceholder(value);
  return (
    <div dir="ltr" className="group relative">
      <CodeInput
        {...props}
        type="password"
        value={isStored ? '' : value}
        placeholder={isStored ? mask : placeholder}
        onChange={onChange}
        onKeyDown={({ key }) => {
          if (isStored && (key === 'Backspace' || key === 'Delete')) onChange('');
        }}
        className={mask && 'not-focus:text-transparent not-focus:placeholder:text-transparent'}
      />
      <span
        aria-hidden="true"
        className="pointer-events-none absolute inset-0 flex items-center overflow-hidden px-3 group-focus-within:hidden"
      >
        {mask}
      </span>
    </div>
  );
}
