import { useTranslation } from 'react-i18next';
import { useWindowControls } from '../../panel/useWindowControls.ts';
import { IconButton } from '../kit/controls/index.ts';
import { CloseIcon, CopyIcon, MinusIcon, SquareIcon } from '../kit/icons/index.ts';

/** For Windows and Linux, where the window has no frame of its own. */
export function WindowControls() {
  const { t } = useTranslation();
  const { isMaximized, minimize, toggleMaximize, close } = useWindowControls();
  return (
    <div className="window-controls flex" data-no-window-drag>
      <IconButton label={t('windowControls.minimize')} onClick={minimize}>
        <MinusIcon size={15} />
      </IconButton>
      <IconButton
        label={isMaximized ? t('windowControls.restore') : t('windowControls.maximize')}
        onClick={toggleMaximize}
      >
        {isMaximized ? <CopyIcon size={14} /> : <SquareIcon size={14} />}
      </IconButton>
      <IconButton label={t('windowControls.close')} className="hover:text-destructive" onClick={close}>
        <CloseIcon size={15} />
      </IconButton>
    </div>
  );
}
