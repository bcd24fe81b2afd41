import { startGnome } from './gnome.ts';
import { takeMainRoads } from './mainRoads.ts';

takeMainRoads(startGnome);
