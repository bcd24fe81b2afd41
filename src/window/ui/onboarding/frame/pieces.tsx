import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { Button, type ButtonProps } from '../../kit/controls/index.ts';
import { type Icon, StatusFailedIcon } from '../../kit/icons/index.ts';
import '../../kit/kit.css';
import './onboarding.css';

const CLOSED_SENTENCE = /[.?!。？！…:]\s*$/;

/** Ends a text with the product's full stop, unless it has an end of its own. */
export const DottedText = ({ text }: { text: string }) => (
  <>
    {text}
    {!CLOSED_SENTENCE.test(text) && (
      <span aria-hidden="true" className="text-accent">
        .
      </span>
    )}
  </>
);

export const OnboardingCard = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={classNames('onboarding-card', className)} {...props} />
);

export const MarkTile = ({ large, children }: { large?: boolean; children: ReactNode }) => (
  <span
    aria-hidden="true"
    className={classNames(
      'grid flex-none place-content-center rounded-[10px] bg-surface-3',
      large ? 'size-10' : 'size-9',
    )}
  >
    {children}
  </span>
);

export const IconBadge = ({ icon: Glyph, large }: { icon: Icon; large?: boolean }) => (
  <MarkTile large={large}>
    <Glyph size={large ? 20 : 18} />
  </MarkTile>
);

interface OnboardingRowProps {
  icon?: Icon;
  /** In the icon's place. */
  leading?: ReactNode;
  title: ReactNode;
  badge?: ReactNode;
  body?: ReactNode;
  /** Stand at the end. */
  children?: ReactNode;
}

export const OnboardingRow = ({ icon, leading, title, badge, body, children }: OnboardingRowProps) => (
  <div className="onboarding-row">
    {leading ?? (icon && <IconBadge icon={icon} />)}
    <div className="min-w-0 flex-1 basis-20">
      <div className="wrap-anywhere flex flex-wrap items-center gap-x-2 font-medium text-sm">
        {title}
        {badge}
      </div>
      {body && <div className="mt-0.5 text-muted-foreground leading-4.5">{body}</div>}
    </div>
    {children}
  </div>
);

export const ChoiceChip = ({ selected, ...props }: ButtonProps & { selected?: boolean }) => (
  <Button
    type="button"
    size="sm"
    variant={selected ? 'default' : 'outline'}
    aria-pressed={selected}
    className="rounded-full px-3"
    {...props}
  />
);

export const ErrorMark = () => <StatusFailedIcon size={15} className="flex-none" />;

export const ErrorNotice = ({ children }: { children: ReactNode }) => (
  <p
    role="alert"
    className="wrap-anywhere flex select-text items-center gap-2 whitespace-pre-line rounded-[10px] border border-destructive/35 px-3.5 py-2.5 text-destructive"
  >
    <ErrorMark />
    {children}
  </p>
);
