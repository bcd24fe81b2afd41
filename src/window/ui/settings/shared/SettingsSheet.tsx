import { createContext, type ReactNode, use, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { classNames } from '../../kit/classNames.ts';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../kit/dialogs/index.ts';
import { useClosingMessage } from '../../kit/dialogs/MessageDialog.tsx';
import { CloseIcon } from '../../kit/icons/index.ts';
import { focusHeading } from '../../kit/keys/focusHeading.ts';
import { SettingsButton } from './controls.tsx';
import { SettingsEyebrow } from './layout.tsx';

/**
 * A dialog hears of Escape before anything in it does. It leaves the key to a field that records a hotkey, and to
 * whatever marks itself with `data-keeps-escape` because it has something of its own to close.
 */
export const isEscapeTaken = ({ target }: KeyboardEvent): boolean =>
  document.querySelector('[data-capturing]') !== null ||
  (target instanceof Element && target.closest('[data-keeps-escape]') !== null);

/** Typing must not land in whichever control happens to come first. */
export function focusTitle(event: Event): void {
  event.preventDefault();
  if (event.target instanceof Element) focusHeading(event.target.querySelector('h2'));
}

export interface SettingsSheetProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  eyebrow?: string;
  title: string;
  description?: string;
  children?: ReactNode;
  /** Its first and last item stand at the two ends. */
  footer?: ReactNode;
  /** Pixels. */
  width?: number;
  className?: string;
  /** Selects what the user has opened it for. It is pressed for him, where it is there. */
  firstPress?: string;
}

const FooterPlace = createContext<HTMLElement | null>(null);

/** Stands under the sheet's body, from wherever in it it is drawn. */
export function SettingsSheetFooter({ children }: { children: ReactNode }) {
  const place = use(FooterPlace);
  return place && createPortal(<div className="settings-sheet-footer">{children}</div>, place);
}

/** A dialog above the settings. Only its body scrolls. */
export function SettingsSheet(props: SettingsSheetProps) {
  const { t } = useTranslation();
  const { eyebrow, title, description, children, footer, width = 560, className } = useClosingMessage(props);
  const focusFirst = (event: Event) => {
    const wanted = props.firstPress && (event.target as Element).querySelector<HTMLElement>(props.firstPress);
    if (!wanted) return focusTitle(event);
    event.preventDefault();
    wanted.click();
  };
  const [footerPlace, setFooterPlace] = useState<HTMLElement | null>(null);
  return (
    <Dialog open={props.open} onOpenChange={props.onOpenChange}>
      <DialogContent
        hideClose
        isLong
        style={{ maxWidth: width }}
        className={classNames(
          'settings-surface flex max-h-[86vh] flex-col gap-0 overflow-clip p-0',
          className,
        )}
        onOpenAutoFocus={focusFirst}
        onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
      >
        <div className="flex flex-none items-start gap-4 px-6 pt-5 pb-4">
          <div className="min-w-0 flex-1">
            {eyebrow && <SettingsEyebrow className="mb-1">{eyebrow}</SettingsEyebrow>}
            <DialogTitle className="px-0">{title}</DialogTitle>
            <DialogDescription className={description ? 'mt-1' : 'sr-only'}>
              {description || title}
            </DialogDescription>
          </div>
          <SettingsButton
            square
            variant="ghost"
            className="-me-2"
            aria-label={t('common.close')}
            onClick={() => props.onOpenChange(false)}
          >
            <CloseIcon size={16} />
          </SettingsButton>
        </div>
        <FooterPlace value={footerPlace}>
          {children && (
            <div className="flex min-h-0 flex-auto flex-col gap-4 overflow-y-auto ps-6 pe-3.5 pt-1 pb-5 [scrollbar-gutter:stable] *:shrink-0">
              {children}
            </div>
          )}
          {footer && <SettingsSheetFooter>{footer}</SettingsSheetFooter>}
        </FooterPlace>
        <div ref={setFooterPlace} className="flex-none" />
      </DialogContent>
    </Dialog>
  );
}

/** The buttons at the end of a sheet's footer. */
export const SheetActions = ({ children }: { children: ReactNode }) => (
  <div className="ms-auto flex min-w-0 gap-2">{children}</div>
);

/** Says which page and step a sheet belongs to. */
export const sheetCaption = (page: string, step: string): string => `${page} · ${step}`;
