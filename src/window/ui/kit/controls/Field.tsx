import { type ReactNode, useId } from 'react';

interface FieldProps {
  label: string;
  /** At the end of the label's line. */
  aside?: ReactNode;
  /** Gives the control the id by which the label names it. What is no single control names itself. */
  children: ReactNode | ((id: string) => ReactNode);
}

/** A control under its label. */
export function Field({ label, aside, children }: FieldProps) {
  const id = useId();
  const isControl = typeof children === 'function';
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-baseline justify-between gap-3 text-xs">
        {isControl ? (
          <label htmlFor={id} className="font-medium">
            {label}
          </label>
        ) : (
          <span className="font-medium">{label}</span>
        )}
        {aside}
      </div>
      {isControl ? children(id) : children}
    </div>
  );
}
