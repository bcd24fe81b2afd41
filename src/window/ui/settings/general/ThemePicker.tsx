import { useTranslation } from 'react-i18next';
import { forMachine } from '../../../machine.ts';
import type { SettingsFields } from '../../../settings/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { RadioButton } from '../shared/index.ts';

type Theme = SettingsFields['theme'];

const LIGHT = { page: '#f7f4ee', side: '#ece7dd', bar: '#d4d1cb', ink: '#1a1916' };
const DARK = { page: '#1a1917', side: '#121110', bar: '#353330', ink: '#f4f0e8' };

/** A small window in one theme's colours, whichever theme the real one has. */
const Miniature = ({ colours, className }: { colours: typeof LIGHT; className?: string }) => (
  <span className={classNames('absolute inset-0 flex', className)} style={{ background: colours.page }}>
    <span className="w-1/4" style={{ background: colours.side }} />
    <span className="flex flex-1 flex-col gap-1.5 p-3">
      <span className="mb-1 h-1.5 w-1/2 rounded-full" style={{ background: colours.ink }} />
      <span className="h-1.5 rounded-full" style={{ background: colours.bar }} />
      <span className="h-1.5 w-4/5 rounded-full" style={{ background: colours.bar }} />
    </span>
  </span>
);

export function ThemePicker({ value, onChange }: { value: Theme; onChange(theme: Theme): void }) {
  const { t } = useTranslation();
  const choices: Array<[Theme, string]> = [
    ['light', t('settingsView.general.theme.light')],
    ['dark', t('settingsView.general.theme.dark')],
    ['auto', t(forMachine('settingsView.general.theme.autoMac', 'settingsView.general.theme.autoComputer'))],
  ];
  return (
    <div
      role="radiogroup"
      aria-label={t('settingsView.general.appearance')}
      className="grid grid-cols-3 gap-4 p-4"
    >
      {choices.map(([theme, label]) => (
        <RadioButton
          key={theme}
          checked={theme === value}
          onClick={() => onChange(theme)}
          className="group flex flex-col gap-2 rounded-lg not-focus-visible:outline-none! text-muted-foreground text-xs hover:text-foreground aria-checked:font-semibold aria-checked:text-foreground"
        >
          <span className="relative h-[76px] overflow-clip rounded-lg outline outline-border-hover/70 group-aria-checked:outline-2 group-aria-checked:outline-foreground group-aria-checked:outline-offset-2">
            <Miniature colours={theme === 'dark' ? DARK : LIGHT} />
            {theme === 'auto' && <Miniature colours={DARK} className="[clip-path:inset(0_0_0_50%)]" />}
          </span>
          {label}
        </RadioButton>
      ))}
    </div>
  );
}
