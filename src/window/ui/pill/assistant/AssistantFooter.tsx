import { useTranslation } from 'react-i18next';
import type { HorizontalDirection } from '../../../../shared/windows/pillPosition.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { CheckIcon, CopyIcon } from '../../kit/icons/index.ts';
import { pageDirection } from '../../kit/pageDirection.ts';
import {
  type AssistantFooterPhase,
  footerMotionOf,
  resolveAssistantFooterPresentation,
} from '../presentation/assistantFooter.ts';

interface AssistantFooterProps {
  phase: AssistantFooterPhase;
  /** The side of the screen, on which the pill stands whatever the language. */
  direction: HorizontalDirection;
  copied: boolean;
  /** Not where no answer stands. */
  onCopy: (() => void) | undefined;
  /** Else the program in front has the keys. */
  takesKeys: boolean;
  onClose(): void;
}

/** Room for the pill, whose place the answer's buttons take. */
export function AssistantFooter(props: AssistantFooterProps) {
  const { phase, direction, copied, onCopy, takesKeys, onClose } = props;
  const { t } = useTranslation();
  const button = { dir: pageDirection(), className: 'rounded-full px-4' };
  return (
    <footer
      dir={direction === 'left' ? 'rtl' : 'ltr'}
      className="flex h-16 shrink-0 items-center justify-end px-4"
    >
      {resolveAssistantFooterPresentation(phase).actionsMounted && (
        <div
          inert={phase !== 'actions'}
          className="flex gap-2"
          style={footerMotionOf('actions', phase, direction)}
        >
          <Button {...button} variant="secondary" onClick={onClose}>
            {t('common.close')}
          </Button>
          {onCopy && (
            <Button {...button} onClick={onCopy}>
              {copied ? <CheckIcon size={15} /> : <CopyIcon size={15} />}
              {t(copied ? 'common.copied' : 'assistant.panel.copyToClipboard')}
              {!copied && takesKeys && (
                <kbd className="rounded bg-current/15 px-1.5 font-sans text-[11px]">C</kbd>
              )}
            </Button>
          )}
        </div>
      )}
    </footer>
  );
}
