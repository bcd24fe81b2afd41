/*
 * A native checkbox in the kit's style; its state and events are the caller's props.
 */
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './checkbox.css';

export const Checkbox = ({ className, ...props }: ComponentProps<'input'>) => (
  <input type="checkbox" className={classNames('kit-checkbox', className)} {...props} />
);
