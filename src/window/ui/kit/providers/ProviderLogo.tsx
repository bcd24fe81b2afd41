/*
 * Picks the mark for a provider id and draws it at a small fixed size.
 */
import { ProductMark } from '../brand/ProductMark.tsx';
import { classNames } from '../classNames.ts';
import { ServerIcon } from '../icons/index.ts';
import { getProviderIcon, isMonochromeProvider } from './providerIcons.ts';
import './providerIcon.css';

export const LogoImage = ({ icon, invertInDark }: { icon: string; invertInDark?: boolean }) => (
  <img
    src={icon}
    alt=""
    draggable={false}
    className={classNames('size-4 flex-none', invertInDark && 'icon-monochrome')}
  />
);

/** A provider's mark where its name stands beside it. */
export function ProviderLogo({ id }: { id: string }) {
  // An image goes before everything else. Without one, `custom` gets the server icon, and an id
  // that is not known gets the product's own mark.
  const icon = getProviderIcon(id);
  if (icon) return <LogoImage icon={icon} invertInDark={isMonochromeProvider(id)} />;
  return id === 'custom' ? <ServerIcon size={16} className="flex-none" /> : <ProductMark />;
}
