export const PRODUCT_NAME = 'Orvane';
/** In names of files and folders. */
export const PRODUCT_SLUG = 'orvane';
/** Starts the name of every environment variable of this product. */
export const ENV_PREFIX = 'ORVANE_';

export type Environment = Record<string, string | undefined>;

/** A variable of this product; an empty one counts as unset. */
export function readBrandEnv(suffix: string, env: Environment = process.env): string | undefined {
  return env[`${ENV_PREFIX}${suffix}`] || undefined;
}
