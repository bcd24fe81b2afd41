import { classNames } from '../../kit/classNames.ts';

const Text = ({ className }: { className: string }) => (
  <span className={classNames('block h-1.5 rounded-full', className)} />
);
const Title = () => <Text className="w-14 bg-muted-foreground/60" />;
const Button = ({ isYes }: { isYes?: boolean }) => (
  <span className={classNames('block h-4 w-9 rounded-sm', isYes ? 'bg-accent' : 'bg-surface-3')} />
);

const GnomeQuestion = () => (
  <>
    <span className="flex items-center justify-between">
      <Button />
      <Title />
      <Button isYes />
    </span>
    <span className="flex items-center justify-between rounded-md border border-border px-2.5 py-2">
      <Text className="w-20 bg-surface-3" />
      <span className="flex h-3.5 w-6 justify-end rounded-full bg-accent p-0.5">
        <span className="size-2.5 rounded-full bg-white" />
      </span>
    </span>
  </>
);

const KdeQuestion = () => (
  <>
    <Title />
    <Text className="w-28 bg-surface-3" />
    <span className="flex justify-end gap-1.5">
      <Button isYes />
      <Button />
    </span>
  </>
);

/** The window in which a desktop asks its user about the keyboard, in small, with the parts to press in colour. */
export const DesktopQuestion = ({ askedBy }: { askedBy: 'gnome' | 'kde' }) => (
  <div
    aria-hidden="true"
    className="flex w-48 flex-none flex-col gap-3 rounded-[10px] border border-border bg-background p-3 shadow-sm"
  >
    {askedBy === 'gnome' ? <GnomeQuestion /> : <KdeQuestion />}
  </div>
);
