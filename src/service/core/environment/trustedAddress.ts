const LOOPBACK_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]']);

/** The address without closing slashes; null when others could read or change what comes from there. */
export function trustedAddress(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const { protocol, hostname, username, password, search, hash, origin, pathname } = new URL(address);
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.has(hostname));
  return isSafe && !username && !password && !search && !hash ? origin + pathname.replace(/\/+$/, '') : null;
}
