/*
 * Shows a command with a button that copies it. `useCopyFeedback` gets the bare command, and its
 * `copied` flag switches the label, the colour and the icon of the button until the confirmation
 * runs out.
 */
import { useTranslation } from 'react-i18next';
import { classNames } from '../classNames.ts';
import { useCopyFeedback } from '../clipboard/useCopyFeedback.ts';
import { IconButton } from '../controls/index.ts';
import { CheckIcon, CopyIcon } from '../icons/index.ts';
import '../kit.css';
import './copyableCommand.css';

const CONFIRMATION_MS = 2000;

interface CopyableCommandProps {
  command: string;
  label?: string;
  className?: string;
  /** Shows the "$" of a shell, which is not part of the command. */
  prompt?: boolean;
}

/** A command for the user to run in a terminal. */
export function CopyableCommand({ command, label, className, prompt = true }: CopyableCommandProps) {
  const { t } = useTranslation();
  const { copied, copy } = useCopyFeedback(command, { resetMs: CONFIRMATION_MS });
  // The line runs from left to right on every page, as shell commands do. The "$" has a span of
  // its own, apart from the `code` element and hidden from screen readers.
  return (
    <div className={classNames('kit-command', className)}>
      {label && <p className="kit-eyebrow">{label}</p>}
      <div className="kit-command-line" dir="ltr">
        {prompt && <span aria-hidden="true">$</span>}
        <code>{command}</code>
        <IconButton
          label={copied ? t('common.copied') : t('common.copyCommand')}
          className={classNames('size-7 rounded-[7px]', copied && 'text-success')}
          onClick={copy}
        >
          {copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        </IconButton>
      </div>
    </div>
  );
}
