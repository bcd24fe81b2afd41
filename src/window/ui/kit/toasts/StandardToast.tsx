import { useTranslation } from 'react-i18next';
import { useCopyFeedback } from '../clipboard/useCopyFeedback.ts';
import { CheckIcon, CloseIcon, CopyIcon } from '../icons/index.ts';
import { countdownAnimation } from './countdown.ts';
import type { Toast } from './toast.ts';

const COPY_CONFIRMATION_MS = 2000;

export interface ToastViewProps {
  toast: Toast;
  dismiss(): void;
}

export function StandardToast({ toast, dismiss }: ToastViewProps) {
  const { t } = useTranslation();
  const { title, description, secondaryDescription, smallPrint, variant = 'default' } = toast;
  const details = title && description;
  return (
    <div role={variant === 'destructive' ? 'alert' : 'status'} className="toast" data-variant={variant}>
      <div className="toast-text">
        <p className="toast-heading">{title || description}</p>
        {secondaryDescription && <p>{secondaryDescription}</p>}
        {details && (variant === 'destructive' ? <ErrorDetails text={details} /> : <p>{details}</p>)}
        {smallPrint && <p className="toast-small-print">{smallPrint}</p>}
      </div>
      {toast.action}
      <button type="button" className="toast-close" onClick={dismiss}>
        <CloseIcon size={10} strokeWidth={2.5} />
        <span className="sr-only">{t('common.close')}</span>
      </button>
      {toast.duration > 0 && !toast.isExiting && (
        <div className="toast-progress" style={countdownAnimation(toast.duration)} />
      )}
    </div>
  );
}

/** The text of an error, to be passed on to somebody who can help. */
function ErrorDetails({ text }: { text: string }) {
  const { t } = useTranslation();
  const { copied, copy } = useCopyFeedback(text, { resetMs: COPY_CONFIRMATION_MS });
  return (
    <div className="toast-error">
      <pre>{text}</pre>
      <button type="button" aria-label={t('common.copyError')} onClick={copy}>
        {copied ? <CheckIcon size={12} /> : <CopyIcon size={12} />}
      </button>
    </div>
  );
}
