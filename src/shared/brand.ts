export const PRODUCT_NAME = 'Orvane';
/** In folder and file names. */
export const PRODUCT_SLUG = 'orvane';
export const ENV_PREFIX = 'ORVANE_';

/** The value of a product variable such as `ORVANE_CACHE_ROOT`, asked for as `CACHE_ROOT`. An empty one counts as unset. */
export const readBrandEnv = (
  suffix: string,
  environment: Readonly<Record<string, string | undefined>>,
): string | undefined => environment[ENV_PREFIX + suffix] || undefined;
