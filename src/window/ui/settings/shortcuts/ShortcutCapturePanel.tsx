import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { hotkeyKeyParts } from '../../../hotkeys/hotkeyParts.ts';
import { formatHotkeyLabel } from '../../../hotkeys/index.ts';
import { forMachine } from '../../../machine.ts';
import { KEY_CAP } from '../../kit/texts/HotkeyCaps.tsx';
import { TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { SettingsWarningStrip } from '../shared/index.ts';
import { HotkeyInput } from '../widgets/HotkeyInput.tsx';
import type { ShortcutSlot } from './useShortcutSlots.ts';

function HeldKeys({ held }: { held: string }) {
  const { t } = useTranslation();
  return (
    <div dir="ltr" className="flex items-center gap-1.5 text-muted-foreground">
      {(held ? hotkeyKeyParts(held) : []).map(({ id, symbol, label = symbol }) => (
        <Fragment key={id}>
          <kbd className={`${KEY_CAP} h-7`}>{forMachine(symbol, label)}</kbd>+
        </Fragment>
      ))}
      <span className="grid h-7 place-items-center rounded-md border border-border-hover border-dashed px-3 text-xs">
        {t('settingsView.shortcuts.keyPlaceholder')}
      </span>
    </div>
  );
}

/** It opens below its row, which may be the last that a low window shows. */
const showWhole = (panel: HTMLElement | null): void => panel?.scrollIntoView({ block: 'nearest' });

interface ShortcutCapturePanelProps {
  slot: ShortcutSlot;
  /** Of the hotkey that is replaced; -1 adds one. */
  index: number;
  onClose(): void;
}

export function ShortcutCapturePanel({ slot, index, onClose }: ShortcutCapturePanelProps) {
  const { t } = useTranslation();
  const [held, setHeld] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [refusals, setRefusals] = useState(0);
  const replaced = slot.keys[index];
  const { resetTo } = slot;
  const canRemove = !slot.required || slot.keys.length > 1;

  async function commit(keys: readonly string[]): Promise<void> {
    if (await slot.commit(keys)) onClose();
    else setRefusals((count) => count + 1);
  }

  return (
    <div
      ref={showWhole}
      data-keeps-escape
      className="kit-card-block bg-foreground/2"
      onKeyDownCapture={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        onClose();
      }}
    >
      <div className="relative flex flex-col items-center gap-3 px-4 py-4 text-center">
        <p className="flex items-center gap-2 font-medium text-xs">
          <span className="size-1.5 animate-pulse rounded-full bg-accent" />
          <span>
            {replaced ? (
              <RichTranslation
                text="settingsView.shortcuts.listeningFor"
                nodes={{ key: <bdi dir="ltr">{formatHotkeyLabel(replaced)}</bdi> }}
              />
            ) : (
              t('settingsView.shortcuts.listening')
            )}
          </span>
        </p>
        <HeldKeys held={held} />
        <p className="kit-note">
          {t(forMachine('settingsView.shortcuts.hintMac', 'settingsView.shortcuts.hint'))}
          {t('common.sentenceGap')}
          {t('settingsView.shortcuts.escToCancel')}
        </p>
        <HotkeyInput
          key={refusals}
          disabled={slot.busy}
          validate={(hotkey) => slot.validate(hotkey, index)}
          onValidationError={setError}
          onHeldModifiersChange={setHeld}
          onChange={(hotkey) => commit(replaced ? slot.keys.with(index, hotkey) : [...slot.keys, hotkey])}
        />
      </div>
      {replaced && (canRemove || resetTo) && (
        <div className="flex justify-center gap-5 pb-4">
          {canRemove && (
            <TextLink disabled={slot.busy} onClick={() => commit(slot.keys.toSpliced(index, 1))}>
              {t('settingsView.shortcuts.remove')}
            </TextLink>
          )}
          {resetTo && (
            <TextLink disabled={slot.busy} onClick={() => slot.commit([resetTo]).then(onClose)}>
              <RichTranslation
                text="settingsView.shortcuts.resetTo"
                nodes={{ key: <bdi dir="ltr">{formatHotkeyLabel(resetTo)}</bdi> }}
              />
            </TextLink>
          )}
        </div>
      )}
      {error && <SettingsWarningStrip>{error}</SettingsWarningStrip>}
    </div>
  );
}
