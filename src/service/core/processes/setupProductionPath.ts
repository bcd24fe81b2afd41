const FOLDERS = ['/usr/local/bin', '/opt/homebrew/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin'];

/** A Mac starts an application from its desktop with a short search path, on which not even `ps` need lie. */
export function setupProductionPath(
  env: Record<string, string | undefined> = process.env,
  platform: NodeJS.Platform = process.platform,
): void {
  if (platform !== 'darwin' || env.NODE_ENV === 'development') return;
  const given = (env.PATH ?? '').split(':').filter(Boolean);
  env.PATH = [...new Set([...given, ...FOLDERS])].join(':');
}
