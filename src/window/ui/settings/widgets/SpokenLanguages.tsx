import { useSettingsStore } from '../../../settings/index.ts';
import { LanguageChips } from './LanguageChips.tsx';

/** Those that the detection of a language expects. */
export function SpokenLanguages() {
  const { spokenLanguages, setSpokenLanguages } = useSettingsStore();
  return (
    <LanguageChips
      codes={spokenLanguages}
      onAdd={(code) => setSpokenLanguages([...spokenLanguages, code])}
      onRemove={(code) => setSpokenLanguages(spokenLanguages.filter((other) => other !== code))}
    />
  );
}
