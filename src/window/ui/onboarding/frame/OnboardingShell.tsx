/*
 * Frames each onboarding step with a scrolling body, a footer and the window's drag zone. The
 * footer belongs to the shell and stays while steps change, so steps send their buttons into it
 * through a portal: the shell keeps the footer's element in state and hands it down by context.
 * The buttons that end a step live here too and share one guard against double clicks.
 */
import { createContext, type ReactNode, use, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import type { OnboardingChapterPosition } from '../../../onboarding/steps.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, type ButtonProps } from '../../kit/controls/index.ts';
import { ArrowLeftIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { WindowControls } from '../../panel/WindowControls.tsx';
import { ErrorNotice } from './pieces.tsx';

interface OnboardingShellProps {
  /** The small frame has no footer: its step draws its own buttons. */
  compact: boolean;
  /** The body enters anew when it changes, from its top. */
  stepKey: string;
  /**
   * Left undefined, the back button is not drawn.
   */
  onBack?: (() => void) | undefined;
  chapter: OnboardingChapterPosition | null;
  /** Shown where there is no chapter. */
  footnote: string;
  /**
   * Drawn in the footer, so the compact frame does not show it.
   */
  notice: string | null;
  children: ReactNode;
}

/**
 * Null until the footer's element has mounted, and in the compact frame, which has no footer.
 */
const FooterSlot = createContext<HTMLElement | null>(null);

/** Puts a step's own buttons into the footer. */
export function FooterSlotPortal({ children }: { children: ReactNode }) {
  // Without a slot nothing is rendered, so buttons sent this way do not appear in the compact
  // frame.
  const slot = use(FooterSlot);
  return slot && createPortal(children, slot);
}

export function OnboardingBackButton(props: ButtonProps) {
  const { t } = useTranslation();
  return (
    <Button variant="ghost" className="h-10" {...props}>
      <ArrowLeftIcon size={15} className="rtl:-scale-x-100" />
      {t('common.back')}
    </Button>
  );
}

/** A double click must not also press the button that the next step has in the same place. */
interface StepEndButtonProps extends ButtonProps {
  /**
   * Narrowed to a call without the click event and made required, since both buttons wrap it in
   * onFirstClick.
   */
  onClick(): void;
}

/**
 * Props are spread last, so a className passed in replaces the default height instead of adding to
 * it.
 */
export const SkipButton = ({ onClick, ...props }: StepEndButtonProps) => (
  <Button variant="ghost" className="h-10" onClick={onFirstClick(onClick)} {...props} />
);

/**
 * Unlike the skip button, it merges className with its own. Loading disables the button and shows
 * the loading text even when children are given.
 */
export function ContinueButton({
  loading,
  disabled,
  className,
  children,
  onClick,
  ...props
}: StepEndButtonProps & { loading?: boolean }) {
  const { t } = useTranslation();
  return (
    <Button
      className={classNames('h-10 min-w-32 px-5', className)}
      disabled={disabled || loading}
      onClick={onFirstClick(onClick)}
      {...props}
    >
      {loading ? t('common.loading') : (children ?? t('common.continue'))}
    </Button>
  );
}

/**
 * The index counts from 0 and the spoken line from 1. With index 1 of 4, bar 0 is marked as
 * passed, bar 1 is wide and accented, bars 2 and 3 are still to come, and the text says 2 of 4.
 * The bars are hidden from screen readers because the text tells the same.
 */
function ChapterLine({ name, index, total }: OnboardingChapterPosition) {
  const { t } = useTranslation();
  const chapters = Array.from({ length: total }, (_, number) => number);
  return (
    <>
      <span aria-hidden="true" className="flex gap-1">
        {chapters.map((number) => (
          <span
            key={number}
            className={classNames(
              'h-1 rounded-full transition-all duration-300',
              number === index ? 'w-5 bg-accent' : 'w-2',
              number < index && 'bg-faint',
              number > index && 'bg-border',
            )}
          />
        ))}
      </span>
      {t('onboarding.chapter.line', { name: t(`onboarding.chapter.${name}`), index: index + 1, total })}
    </>
  );
}

/** The window has no frame of its own, so the first run brings one. */
export function OnboardingShell({
  compact,
  stepKey,
  onBack,
  chapter,
  footnote,
  notice,
  children,
}: OnboardingShellProps) {
  // State rather than a ref, because the steps must render again once the element exists; on the
  // first pass their portals have no target. It sits outside the keyed main element, so a change
  // of step keeps the slot.
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  return (
    <div className="onboarding-canvas relative flex h-screen select-none flex-col text-[13px]">
      {compact && <div data-window-drag-zone className="pointer-events-none absolute inset-x-0 top-0 h-30" />}
      <main key={stepKey} className="kit-scroll mt-12 min-h-0 flex-1">
        {/* A step that rises into place must not bring up the scroll bar meanwhile. */}
        <div className="flex min-h-full overflow-clip">
          <div
            className={classNames(
              'onboarding-entering mx-auto flex w-full flex-col',
              compact ? 'max-w-120 px-7 pb-7' : 'items-center px-10 pt-3 pb-4',
            )}
          >
            <FooterSlot value={slot}>{children}</FooterSlot>
          </div>
        </div>
      </main>
      {!compact && (
        <footer className="mx-auto flex w-full max-w-170 flex-col gap-3 px-10 pt-2 pb-5">
          {notice && <ErrorNotice>{notice}</ErrorNotice>}
          <div className="flex h-10">
            {onBack && <OnboardingBackButton onClick={onBack} />}
            <div ref={setSlot} className="ms-auto flex gap-2" />
          </div>
          <p className="flex items-center justify-center gap-2.5 text-muted-foreground text-xs tabular-nums">
            {chapter ? <ChapterLine {...chapter} /> : footnote}
          </p>
        </footer>
      )}
      <div data-window-drag-zone className="absolute inset-x-0 top-0 flex h-12 justify-end pe-3 pt-3">
        {bridge.getPlatform() !== 'darwin' && <WindowControls />}
      </div>
    </div>
  );
}
