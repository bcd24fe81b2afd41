import { takeMainRoads } from './mainRoads.ts';
import { startSway } from './sway.ts';

takeMainRoads(startSway);
