import { startGnome } from './gnome.ts';
import { typeWhileTextsArrive } from './typeWhileTextsArrive.ts';

typeWhileTextsArrive(startGnome);
