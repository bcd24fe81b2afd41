import { formatHotkeyParts } from '../../../hotkeys/hotkeyParts.ts';
import { AppLogoGlyph } from '../../kit/brand/AppLogoGlyph.tsx';
import { classNames } from '../../kit/classNames.ts';
import { GlobeIcon, ServerIcon } from '../../kit/icons/index.ts';
import { getProviderIcon, isMonochromeProvider } from '../../kit/providers/providerIcons.ts';

/** Stands for the maker's cloud, and for a provider without a mark of its own. */
export const ProductMark = ({ large = false }: { large?: boolean }) => (
  <span
    className={classNames(
      'grid flex-none place-content-center',
      large ? 'size-10 rounded-[10px] border border-border bg-surface-2' : 'size-4',
    )}
  >
    <AppLogoGlyph className={large ? 'h-5.5' : 'h-3.5'} />
  </span>
);

export const LogoImage = ({ icon, invertInDark }: { icon: string; invertInDark?: boolean }) => (
  <img
    src={icon}
    alt=""
    draggable={false}
    className={classNames('size-4 flex-none', invertInDark && 'settings-ink-logo')}
  />
);

export function ProviderLogo({ id }: { id: string }) {
  const icon = getProviderIcon(id);
  if (icon) return <LogoImage icon={icon} invertInDark={isMonochromeProvider(id)} />;
  return id === 'custom' ? <ServerIcon size={16} className="flex-none" /> : <ProductMark />;
}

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
