/*
 * Lets the user place the floating pill and set how the app behaves around a dictation. The
 * position is picked on a small drawing of a screen, and the toggles below it follow the same
 * pattern: value from the store, setter as the handler. Nothing is kept locally, so a change shows
 * only once the store has it.
 */
import { useTranslation } from 'react-i18next';
import { type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { RadioButton, SettingsCardSection, SettingsToggleRow } from '../shared/index.ts';

/**
 * Taken from the settings field, so a spot that the store doesn't accept fails to compile.
 */
type PillPosition = SettingsFields['panelStartPosition'];

/**
 * The order is the order on the drawing, from left to right, so 'center' has to stay in the
 * middle.
 */
const SPOTS: ReadonlyArray<[PillPosition, string]> = [
  ['bottom-left', 'settingsPage.general.floatingIcon.bottomLeft'],
  ['center', 'settingsPage.general.floatingIcon.center'],
  ['bottom-right', 'settingsPage.general.floatingIcon.bottomRight'],
];

/** A small screen. Left stays left in every language. */
function PillPositionPicker({
  value,
  onChange,
}: {
  value: PillPosition;
  onChange(position: PillPosition): void;
}) {
  const { t } = useTranslation();
  // The fixed direction stops a right-to-left language from mirroring the spots. The buttons hold
  // no text, so each carries its label as `aria-label` and as a tooltip; the dot marks the chosen
  // one.
  return (
    <div
      role="radiogroup"
      dir="ltr"
      aria-label={t('settingsView.dictation.pill.where')}
      className="flex h-20 w-36 items-end justify-between rounded-lg border border-border-hover/70 border-t-[7px] bg-surface-2 px-0.5"
    >
      {SPOTS.map(([position, key]) => (
        <RadioButton
          key={position}
          checked={position === value}
          aria-label={t(key)}
          title={t(key)}
          className="group rounded-lg px-1.5 py-2"
          onClick={() => onChange(position)}
        >
          <span className="grid h-3.5 w-8 place-items-center rounded-full border border-faint border-dashed group-hover:border-foreground group-aria-checked:border-0 group-aria-checked:bg-foreground">
            {position === value && <span className="size-1 rounded-full bg-accent" />}
          </span>
        </RadioButton>
      ))}
    </div>
  );
}

/**
 * Takes no props; position and toggles come from the store.
 */
export function PillSection() {
  const { t } = useTranslation();
  const state = useSettingsStore();
  return (
    <SettingsCardSection id="pill" label={t('settingsView.dictation.pill.title')}>
      <CardRow
        id="pill-position"
        title={t('settingsView.dictation.pill.where')}
        description={t('settingsView.dictation.pill.whereDescription')}
      >
        <PillPositionPicker value={state.panelStartPosition} onChange={state.setPanelStartPosition} />
      </CardRow>
      <SettingsToggleRow
        id="pill-hide"
        title={t('settingsView.dictation.pill.hide')}
        checked={state.floatingIconAutoHide}
        onChange={state.setFloatingIconAutoHide}
      />
      <SettingsToggleRow
        id="sounds"
        title={t('settingsView.dictation.pill.sounds')}
        description={t('settingsView.dictation.pill.soundsDescription')}
        checked={state.audioCuesEnabled}
        onChange={state.setAudioCuesEnabled}
      />
      <SettingsToggleRow
        id="pause-media"
        title={t('settingsView.dictation.pill.pauseMedia')}
        checked={state.pauseMediaOnDictation}
        onChange={state.setPauseMediaOnDictation}
      />
    </SettingsCardSection>
  );
}
