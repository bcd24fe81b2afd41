import { PRODUCT_NAME } from '../../../../shared/brand.ts';
import { classNames } from '../classNames.ts';
import { AppLogoGlyph } from './AppLogoGlyph.tsx';

/** The glyph beside the product's name, as large as its text. */
export const AppWordmark = ({ className }: { className?: string }) => (
  <span
    dir="ltr"
    className={classNames(
      'inline-flex items-center gap-[.38em] font-display font-medium tracking-tight',
      className,
    )}
  >
    <AppLogoGlyph className="h-[1em]" />
    {PRODUCT_NAME}
  </span>
);
