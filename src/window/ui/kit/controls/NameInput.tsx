import { type ComponentProps, useEffect, useRef } from 'react';
import { Input } from './Input.tsx';

interface NameInputProps extends ComponentProps<'input'> {
  /** Called once. The name is trimmed; null stands for a blank one and for Escape. */
  onDone(name: string | null, by: 'key' | 'blur'): void;
}

/** Names something in place: Enter and leaving it count, Escape does not. */
export function NameInput({ onDone, ...props }: NameInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  useEffect(() => {
    input.current?.focus();
    input.current?.select();
  }, []);
  const end = (text: string, by: 'key' | 'blur') => {
    // The field loses the focus as it goes
    if (!isDone.current) onDone(text.trim() || null, by);
    isDone.current = true;
  };
  return (
    <Input
      ref={input}
      dir="auto"
      onBlur={({ currentTarget }) => end(currentTarget.value, 'blur')}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
        event.preventDefault();
        end(event.key === 'Enter' ? event.currentTarget.value : '', 'key');
      }}
      {...props}
    />
  );
}
