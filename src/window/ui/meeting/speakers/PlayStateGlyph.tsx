import { Spinner } from '../../kit/page/index.ts';
import { PauseGlyph, PlayGlyph } from './speakerControlGlyphs.tsx';

/** The face of a button that plays. */
export function PlayStateGlyph({ loading, playing }: { loading: boolean; playing: boolean }) {
  if (loading) return <Spinner size={14} />;
  return playing ? <PauseGlyph /> : <PlayGlyph />;
}
