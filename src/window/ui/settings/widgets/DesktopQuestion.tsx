import { classNames } from '../../kit/classNames.ts';

const Line = ({ className }: { className: string }) => (
  <span className={classNames('h-1.5 rounded-full bg-surface-3', className)} />
);

/** The window in which a desktop asks its user about the keyboard, in small, with the parts to press in colour. */
export const DesktopQuestion = ({ askedBy }: { askedBy: 'gnome' | 'kde' }) => (
  <div
    aria-hidden="true"
    className="flex w-40 flex-none flex-col gap-2.5 rounded-[10px] border border-border bg-background p-3 shadow-sm"
  >
    <Line className="w-16 self-center bg-muted-foreground/50" />
    <Line className="w-full" />
    {askedBy === 'gnome' && (
      <span className="flex items-center justify-between rounded-md border border-border px-2 py-1.5">
        <Line className="w-16" />
        <span className="flex h-3.5 w-6 justify-end rounded-full bg-accent p-0.5">
          <span className="size-2.5 rounded-full bg-white" />
        </span>
      </span>
    )}
    <span className="flex justify-end gap-1.5">
      <span className="h-4 w-10 rounded-sm bg-surface-3" />
      <span className="h-4 w-10 rounded-sm bg-accent" />
    </span>
  </div>
);
