import { startKde } from './kde.ts';
import { takeMainRoads } from './mainRoads.ts';

takeMainRoads(startKde);
