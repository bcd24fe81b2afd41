import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './toggle.css';

export interface ToggleProps extends Omit<ComponentProps<'button'>, 'onChange'> {
  checked: boolean;
  onChange(checked: boolean): void;
  /** The settings have a quieter switch, in ink. */
  size?: 'default' | 'sm' | 'settings';
}

export function Toggle({ checked, onChange, size = 'default', className, onClick, ...props }: ToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      data-size={size}
      className={classNames('kit-toggle', className)}
      onClick={(event) => {
        onClick?.(event);
        onChange(!checked);
      }}
      {...props}
    />
  );
}
