import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './label.css';

/** Names the field whose `id` it is `htmlFor`. */
export function Label({ className, ...props }: ComponentProps<'label'>) {
  // biome-ignore lint/a11y/noLabelWithoutControl: the caller names the control
  return <label className={classNames('kit-label', className)} {...props} />;
}
