import { startKde } from './kde.ts';
import { typeWhileTextsArrive } from './typeWhileTextsArrive.ts';

typeWhileTextsArrive(startKde);
