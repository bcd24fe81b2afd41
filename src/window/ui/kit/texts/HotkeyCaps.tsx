import { formatHotkeyParts } from '../../../hotkeys/hotkeyParts.ts';
import { classNames } from '../classNames.ts';
import { GlobeIcon } from '../icons/index.ts';

export const KEY_CAP =
  'inline-flex items-center gap-1.5 whitespace-nowrap rounded-md border border-border-hover border-b-2 bg-surface-1 px-2 font-medium font-sans text-foreground text-xs';

/** A whole hotkey on one key cap. */
export function HotkeyCaps({ hotkey, compact = false }: { hotkey: string; compact?: boolean }) {
  const { symbols, label, globe } = formatHotkeyParts(hotkey);
  return (
    <kbd dir="ltr" className={classNames(KEY_CAP, compact ? 'h-6' : 'h-7')}>
      {globe && <GlobeIcon size={13} />}
      {[symbols, label].filter(Boolean).join(' ')}
    </kbd>
  );
}
