import { homedir } from 'node:os';
import { join } from 'node:path';
import { PRODUCT_SLUG } from '../../../shared/brand.ts';

/** The index of the search by meaning lies here on every platform, wherever the user has moved the models. */
export const inHomeCache = (...names: string[]): string => join(homedir(), '.cache', PRODUCT_SLUG, ...names);
