import type { ComponentProps } from 'react';
import './composer.css';

interface MessageFieldProps extends ComponentProps<'textarea'> {
  onSend(): void;
}

/** Where a question is typed. Shift+Enter begins a new line; the Enter that ends a composed character sends nothing. */
export const MessageField = ({ onSend, placeholder, ...props }: MessageFieldProps) => (
  <textarea
    rows={1}
    data-question=""
    dir={props.value ? 'auto' : undefined}
    aria-label={placeholder}
    placeholder={placeholder}
    className="composer-field"
    onKeyDown={(event) => {
      if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
      event.preventDefault();
      onSend();
    }}
    {...props}
  />
);
