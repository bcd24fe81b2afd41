import { useEffect, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { normalizeHotkey } from '../../../../shared/hotkeys/normalizeHotkey.ts';
import { bridge } from '../../../bridge/index.ts';
import { formatHotkeyLabel, formatHotkeyListLabel } from '../../../hotkeys/index.ts';
import { CardRow, type CardRowProps } from '../../kit/cards/index.ts';
import { PlusIcon } from '../../kit/icons/index.ts';
import { HotkeyCaps } from '../../kit/texts/HotkeyCaps.tsx';
import { TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { SettingsButton, SettingsWarningStrip } from '../shared/index.ts';
import { ShortcutCapturePanel } from './ShortcutCapturePanel.tsx';
import type { ShortcutSlot } from './useShortcutSlots.ts';

const ADDING = -1;

function TakenKeys({ slot }: { slot: ShortcutSlot }) {
  const { keys, held, busy } = slot;
  const normalized = (hotkey: string) => normalizeHotkey(hotkey, bridge.getPlatform());
  const taken = keys.filter((hotkey) => !held.map(normalized).includes(normalized(hotkey)));
  // The service tells of a new hotkey before it is stored
  if (busy || taken.length === 0) return null;
  const label = (hotkeys: readonly string[]) => <bdi dir="ltr">{formatHotkeyListLabel(hotkeys.join())}</bdi>;
  return (
    <SettingsWarningStrip>
      <RichTranslation
        // Only dictation gets another key in place of its own
        text={slot.required ? 'settingsView.shortcuts.standIn' : 'settingsView.shortcuts.taken'}
        nodes={{ taken: label(taken), held: label(held) }}
      />
    </SettingsWarningStrip>
  );
}

interface ShortcutSlotRowProps extends Pick<CardRowProps, 'id' | 'title' | 'description' | 'lead'> {
  slot: ShortcutSlot;
  addAs?: 'square' | 'link';
}

/** The hotkeys of one slot. Pressing one opens the panel that records another, under the row. */
export function ShortcutSlotRow({ slot, addAs = 'square', title, ...row }: ShortcutSlotRowProps) {
  const { t } = useTranslation();
  const controls = useRef<HTMLFieldSetElement>(null);
  const titleId = useId();
  const [index, setIndex] = useState<number | null>(null);
  const add = { disabled: slot.busy, onClick: () => setIndex(ADDING) };
  const canAddAnother = slot.keys.length > 0 && slot.keys.length < slot.max;

  const isReturning = useRef(false);
  // The button that opened the panel may be gone, and the others take no focus before the service has answered
  useEffect(() => {
    if (!isReturning.current || index !== null || slot.busy) return;
    isReturning.current = false;
    controls.current?.querySelector('button')?.focus({ preventScroll: true });
  });

  function close(): void {
    isReturning.current = true;
    setIndex(null);
  }

  return (
    <>
      <CardRow {...row} title={<span id={titleId}>{title}</span>}>
        {/* Its buttons have the same names in every row */}
        <fieldset
          ref={controls}
          aria-labelledby={titleId}
          className="flex flex-wrap items-center justify-end gap-2"
        >
          {slot.keys.length === 0 && (
            <SettingsButton {...add}>{t('settingsView.shortcuts.set')}</SettingsButton>
          )}
          {slot.keys.map((hotkey, place) => (
            <button
              key={hotkey}
              type="button"
              disabled={slot.busy}
              aria-label={t('settingsView.shortcuts.changeKey', { key: formatHotkeyLabel(hotkey) })}
              className="settings-focus flex rounded-md hover:*:border-foreground/60"
              onClick={() => setIndex(place)}
            >
              <HotkeyCaps hotkey={hotkey} />
            </button>
          ))}
          {canAddAnother && addAs === 'link' && (
            <TextLink className="ms-1" {...add}>
              {t('settingsView.shortcuts.addAnother')}
            </TextLink>
          )}
          {canAddAnother && addAs === 'square' && (
            <SettingsButton
              square
              variant="ghost"
              aria-label={t('settingsView.shortcuts.addAnother')}
              title={t('settingsView.shortcuts.addAnother')}
              {...add}
            >
              <PlusIcon size={14} />
            </SettingsButton>
          )}
        </fieldset>
      </CardRow>
      <TakenKeys slot={slot} />
      {index !== null && <ShortcutCapturePanel key={index} slot={slot} index={index} onClose={close} />}
    </>
  );
}
