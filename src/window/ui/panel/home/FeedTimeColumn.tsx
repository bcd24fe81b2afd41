import type { Icon } from '../../kit/icons/index.ts';

export const FEED_ROW =
  'relative flex gap-4 border-border-subtle border-t px-4 py-3.5 transition-colors duration-700';

export const FeedTimeColumn = ({
  time,
  kind,
  icon: Sign,
  isNew,
}: {
  time: string;
  kind: string;
  icon: Icon;
  isNew?: boolean;
}) => (
  <div className="w-[76px] flex-none kit-note">
    <p className={`flex items-center gap-1.5 tabular-nums ${isNew ? 'font-semibold text-foreground' : ''}`}>
      {isNew && <span className="size-1.5 flex-none rounded-full bg-accent" />}
      {time}
    </p>
    <p className="mt-0.5 flex items-center gap-1 text-[11px]">
      <Sign size={11} className="flex-none" />
      {kind}
    </p>
  </div>
);
