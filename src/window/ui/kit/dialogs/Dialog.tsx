import { Dialog as Kit } from 'radix-ui';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { classNames } from '../classNames.ts';
import { CloseIcon } from '../icons/index.ts';
import { useFocusReturn } from './useFocusReturn.ts';
import { useNestedDialogGuard } from './useNestedDialogGuard.ts';
import '../kit.css';
import './dialog.css';

export const Dialog = Kit.Root;

export const DialogOverlay = ({ className, ...props }: ComponentProps<typeof Kit.Overlay>) => (
  <Kit.Overlay className={classNames('kit-dialog-overlay', className)} {...props} />
);

export interface DialogContentProps extends ComponentProps<typeof Kit.Content> {
  hideClose?: boolean;
  /** Holds more than is good to hear at once: of a dialog, a screen reader reads out everything as it opens. */
  isLong?: boolean;
}

export function DialogContent({
  className,
  hideClose = false,
  isLong = false,
  children,
  ref,
  onOpenAutoFocus,
  onCloseAutoFocus,
  onBlur,
  onInteractOutside,
  ...props
}: DialogContentProps) {
  const { t } = useTranslation();
  const { registerContent, shouldBlockDismiss } = useNestedDialogGuard(ref);
  const focusReturn = useFocusReturn({ onOpenAutoFocus, onCloseAutoFocus, onBlur });
  return (
    <Kit.Portal>
      <DialogOverlay />
      <Kit.Content
        ref={registerContent}
        role={isLong ? 'region' : 'dialog'}
        className={classNames('kit-dialog', className)}
        onInteractOutside={(event) => {
          onInteractOutside?.(event);
          if (!event.defaultPrevented && shouldBlockDismiss(event)) event.preventDefault();
        }}
        {...focusReturn}
        {...props}
      >
        {children}
        {!hideClose && (
          <Kit.Close className="kit-dialog-close">
            <CloseIcon size={16} />
            <span className="sr-only">{t('common.close')}</span>
          </Kit.Close>
        )}
      </Kit.Content>
    </Kit.Portal>
  );
}

export const DialogHeader = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={classNames('kit-dialog-header', className)} {...props} />
);

export const DialogFooter = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={classNames('kit-dialog-footer', className)} {...props} />
);

export const DialogTitle = ({ className, ...props }: ComponentProps<typeof Kit.Title>) => (
  <Kit.Title className={classNames('kit-dialog-title', className)} {...props} />
);

export const DialogDescription = ({ className, ...props }: ComponentProps<typeof Kit.Description>) => (
  <Kit.Description className={classNames('kit-dialog-description', className)} {...props} />
);
