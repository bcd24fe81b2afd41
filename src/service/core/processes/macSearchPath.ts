const FOLDERS = ['/usr/local/bin', '/opt/homebrew/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin'];

/** A Mac starts an application from its desktop with a short search path, on which not even `ps` need lie. */
export const macSearchPath = (path = ''): string =>
  [...new Set([...path.split(':').filter(Boolean), ...FOLDERS])].join(':');
