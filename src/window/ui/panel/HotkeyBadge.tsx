import { Fragment } from 'react';
import { isGlobeLikeHotkey } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { parseHotkeyList } from '../../../shared/hotkeys/hotkeyList.ts';
import { formatHotkeyLabel } from '../../hotkeys/index.ts';
import { GlobeIcon } from '../kit/icons/index.ts';
import { KbdChip, type KbdChipProps } from '../kit/page/index.ts';

interface HotkeyBadgeProps extends Pick<KbdChipProps, 'size' | 'variant'> {
  /** One hotkey, or a list of them. */
  hotkey: string;
  firstOnly?: boolean;
}

export function HotkeyBadge({ hotkey, firstOnly, ...look }: HotkeyBadgeProps) {
  const listed = parseHotkeyList(hotkey);
  const hotkeys = listed.length > 0 ? listed.slice(0, firstOnly ? 1 : undefined) : [hotkey];
  return (
    <span dir="ltr" className="inline-flex items-center gap-1">
      {hotkeys.map((keys, index) => (
        <Fragment key={keys}>
          {index > 0 && <span className="text-faint">/</span>}
          <KbdChip {...look}>
            {isGlobeLikeHotkey(keys) && <GlobeIcon />}
            {isGlobeLikeHotkey(keys) ? 'fn' : formatHotkeyLabel(keys)}
          </KbdChip>
        </Fragment>
      ))}
    </span>
  );
}
