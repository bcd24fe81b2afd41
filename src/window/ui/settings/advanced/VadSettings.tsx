import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { VAD_LIMITS } from '../../../../shared/config/whisperVad.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { settings } from '../../../settings/settings.ts';
import { CardBlock } from '../../kit/cards/index.ts';
import { InfoIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';
import { SettingsCodeInput, SettingsToggleRow } from '../shared/index.ts';

const VAD_FIELDS = [
  { field: 'threshold', setting: 'whisperVadThreshold', step: 0.01 },
  { field: 'minSpeechDurationMs', setting: 'whisperVadMinSpeechDurationMs', step: 10 },
  { field: 'minSilenceDurationMs', setting: 'whisperVadMinSilenceDurationMs', step: 10 },
  { field: 'maxSpeechDurationS', setting: 'whisperVadMaxSpeechDurationS', step: 1 },
  { field: 'speechPadMs', setting: 'whisperVadSpeechPadMs', step: 10 },
  { field: 'samplesOverlap', setting: 'whisperVadSamplesOverlap', step: 0.01 },
] as const;

export const VAD_CONTEXTS = ['dictation', 'noteRecording', 'meeting'] as const;

/** What is typed is stored only when it is finished: clamped at every key, "300" would pass through 50 and 500 to 2000. */
function VadNumber({ field, setting, step }: (typeof VAD_FIELDS)[number]) {
  const { t } = useTranslation();
  const stored = useSettingsStore((state) => state[setting]);
  const [typed, setTyped] = useState<string | null>(null);
  const label = t(`settingsPage.transcription.vad.fields.${field}.label`);
  const { min, max } = VAD_LIMITS[field];

  function store(text: string | null): void {
    if (text?.trim()) settings.change(setting, Number(text));
    setTyped(null);
  }

  return (
    <div className="flex items-center gap-1">
      <span className="text-xs">{label}</span>
      <Popover>
        <PopoverTrigger
          aria-label={label}
          className="settings-focus me-auto flex-none rounded-full p-1 text-muted-foreground hover:text-foreground"
        >
          <InfoIcon size={13} />
        </PopoverTrigger>
        <PopoverContent side="top" aria-label={label} className="max-w-72 text-xs">
          {t(`settingsPage.transcription.vad.fields.${field}.info`)}
        </PopoverContent>
      </Popover>
      <SettingsCodeInput
        type="number"
        aria-label={label}
        step={step}
        min={min}
        max={max}
        className="w-[78px] flex-none pe-1 text-right tabular-nums"
        value={typed ?? stored}
        // A step of the arrows is no typing: its event names no kind of input.
        onChange={({ target, nativeEvent }) =>
          'inputType' in nativeEvent && nativeEvent.inputType ? setTyped(target.value) : store(target.value)
        }
        onKeyDown={(event) => event.key === 'Enter' && store(typed)}
        onBlur={() => store(typed)}
      />
    </div>
  );
}

export function VadSettings() {
  const { t } = useTranslation();
  const state = useSettingsStore();
  return (
    <>
      {VAD_CONTEXTS.map((context) => (
        <SettingsToggleRow
          nested
          key={context}
          title={t(`settingsPage.transcription.vad.toggles.${context}.title`)}
          description={t(`settingsPage.transcription.vad.toggles.${context}.description`)}
          checked={state[`${context}SileroEnabled`]}
          onChange={(isOn) => settings.change(`${context}SileroEnabled`, isOn)}
        />
      ))}
      <CardBlock className="grid grid-cols-2 gap-x-6 gap-y-2.5 bg-foreground/2">
        {VAD_FIELDS.map((row) => (
          <VadNumber key={row.field} {...row} />
        ))}
      </CardBlock>
    </>
  );
}
