import { renderToStaticMarkup } from 'react-dom/server';
import type { PillStartPosition } from '../../../shared/windows/pillPosition.ts';
import { VoicePillControl } from './drawing/VoicePillControl.tsx';
import { PillLayer } from './parts/PillLayer.tsx';

const draw = (position: PillStartPosition): string =>
  renderToStaticMarkup(
    <div className="dictation-window">
      <PillLayer dock={position} travelMs={0} suppressed={false}>
        <div className="pill-presence">
          <VoicePillControl variant="floating" state="idle" getAudioLevel={() => null} />
        </div>
      </PillLayer>
    </div>,
  );

/** The pill as its own component draws it before anything has happened. The build puts these texts in place of this module. */
export const pillAtRest: Readonly<Record<PillStartPosition, string>> = {
  'bottom-right': draw('bottom-right'),
  'bottom-left': draw('bottom-left'),
  center: draw('center'),
};
