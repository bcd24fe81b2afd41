/*
 * A switch without state of its own: a click runs the caller's `onClick`, then asks for the
 * opposite of `checked`.
 */
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './toggle.css';

/**
 * The button's `onChange` takes an event, so it makes way for one that takes the new state.
 */
export interface ToggleProps extends Omit<ComponentProps<'button'>, 'onChange'> {
  checked: boolean;
  onChange(checked: boolean): void;
}

export function Toggle({ checked, onChange, className, onClick, ...props }: ToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      className={classNames('kit-toggle', className)}
      onClick={(event) => {
        onClick?.(event);
        onChange(!checked);
      }}
      {...props}
    />
  );
}
