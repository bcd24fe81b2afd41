import type { ComponentProps } from 'react';
import { isSavedKeyPlaceholder } from '../../../../shared/config/secretSlots.ts';
import { maskKeyForDisplay } from '../../../onboarding/maskKeyForDisplay.ts';
import { CodeInput } from '../../kit/controls/index.ts';

interface MaskedKeyInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string;
  onChange(text: string): void;
}

/** A stored key shows as bullets over an empty field, so that the first edit replaces it whole. */
export function MaskedKeyInput({ value, placeholder, onChange, ...props }: MaskedKeyInputProps) {
  const mask = maskKeyForDisplay(value);
  const isStored = isSavedKeyPlaceholder(value);
  return (
    <div dir="ltr" className="group relative">
      <CodeInput
        {...props}
        type="password"
        value={isStored ? '' : value}
        placeholder={isStored ? mask : placeholder}
        onChange={({ target }) => onChange(target.value)}
        // Nobody sees where a key that is pasted beside the old one begins
        onMouseDown={(event) => {
          if (document.activeElement === event.currentTarget) return;
          event.preventDefault();
          event.currentTarget.focus();
          event.currentTarget.select();
        }}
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
