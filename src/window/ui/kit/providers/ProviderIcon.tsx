import { GlobeIcon, LaptopIcon, ServerIcon } from '../icons/index.ts';
import { getProviderIcon, isMonochromeProvider } from './providerIcons.ts';
import './providerIcon.css';

interface ProviderIconProps {
  provider: string;
  /** Its size and more. */
  className?: string;
  /** Black on light and white on dark, whatever colour the mark has. */
  monochrome?: boolean;
}

/** The mark of a provider or model family, beside its name. */
export function ProviderIcon({ provider, className = 'size-5', monochrome = false }: ProviderIconProps) {
  if (provider === 'custom') return <ServerIcon className={className} />;
  if (provider === 'local') return <LaptopIcon className={className} />;
  const image = getProviderIcon(provider);
  if (!image) return <GlobeIcon className={className} />;
  const classes = [
    className,
    isMonochromeProvider(provider) && 'icon-monochrome',
    monochrome && 'onboarding-provider-icon-monochrome',
  ];
  return <img src={image} alt={`${provider} icon`} className={classes.filter(Boolean).join(' ')} />;
}
