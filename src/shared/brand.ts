export const PRODUCT_NAME = 'Orvane';
/** In folder and file names. */
export const PRODUCT_SLUG = 'orvane';
/** By which a desktop knows the application: its entry among the applications has this name. */
export const APPLICATION_ID = 'ai.marrowfin.Orvane';
export const ENV_PREFIX = 'ORVANE_';

export type Environment = Readonly<Record<string, string | undefined>>;

/** The value of a product variable such as `ORVANE_CACHE_ROOT`, asked for as `CACHE_ROOT`. An empty one counts as unset. */
export const readBrandEnv = (suffix: string, environment: Environment): string | undefined =>
  environment[ENV_PREFIX + suffix] || undefined;
