import { classNames } from '../classNames.ts';
import { AppLogoGlyph } from './AppLogoGlyph.tsx';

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
