import { useLayoutEffect, useRef, useState } from 'react';
import type { PillSizeKey } from '../../../../shared/windows/windowSizes.ts';
import { bridge } from '../../../bridge/index.ts';
import { getSettings } from '../../../settings/index.ts';
import { PillSizeOwner, type SizeOwnerFacts } from './pillSizeOwner.ts';

interface SizeOwnerOptions extends SizeOwnerFacts {
  /** Keeps its identity for the page's life. */
  requestMainWindowSize(sizeKey: PillSizeKey): Promise<unknown>;
}

/** Sizes the pill's window to what it shows, and says while the pill must be out of sight for that. */
export function useMainWindowSizeOwner({ requestMainWindowSize, ...facts }: SizeOwnerOptions) {
  const [dictationErrorPillHandoffActive, setDictationErrorPillHandoffActive] = useState(false);
  const [panelReturnResizeActive, setPanelReturnResizeActive] = useState(false);
  const owner = useRef<PillSizeOwner>(null);

  useLayoutEffect(() => {
    const created = new PillSizeOwner({
      requestMainWindowSize,
      hideWindow: bridge.hideWindow,
      autoHides: () => getSettings().floatingIconAutoHide,
      onDictationErrorHandoff: setDictationErrorPillHandoffActive,
      onPanelReturn: setPanelReturnResizeActive,
    });
    owner.current = created;
    return () => created.dispose();
  }, [requestMainWindowSize]);
  useLayoutEffect(() => owner.current?.follow(facts));

  return { dictationErrorPillHandoffActive, panelReturnResizeActive };
}
