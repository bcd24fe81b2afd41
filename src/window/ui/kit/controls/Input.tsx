import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './textField.css';

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input data-slot="input" className={classNames('kit-field', className)} {...props} />;
}

/** For addresses, keys and model names, which read from the left in every language. */
export const CodeInput = (props: ComponentProps<'input'>) => (
  <Input dir="ltr" spellCheck={false} autoComplete="off" {...props} />
);

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea data-slot="textarea" className={classNames('kit-field kit-textarea', className)} {...props} />
  );
}
