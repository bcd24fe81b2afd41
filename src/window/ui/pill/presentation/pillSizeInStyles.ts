import type { PluginAPI } from 'tailwindcss/plugin';
import { VOICE_PILL_FOOTPRINT } from '../../../../shared/windows/pillFootprint.ts';

/** Gives every style sheet the diameter of the pill at rest. */
export default ({ addBase }: PluginAPI): void =>
  addBase({ ':root': { '--pill-size': `${VOICE_PILL_FOOTPRINT.idle.height}px` } });
