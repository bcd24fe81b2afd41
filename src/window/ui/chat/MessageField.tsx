import type { ComponentProps } from 'react';
import './composer.css';

interface MessageFieldProps extends ComponentProps<'input'> {
  onSend(): void;
}

/** The line in which a question is typed. The Enter that ends a composed character sends nothing. */
export const MessageField = ({ onSend, placeholder, ...props }: MessageFieldProps) => (
  <input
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
