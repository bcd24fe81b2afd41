import { readFileSync } from 'node:fs';
import tls from 'node:tls';
import { attempt } from '../../../shared/attempt.ts';

const BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];
const CERTIFICATE = /-----BEGIN CERTIFICATE-----[\s\S]+?-----END CERTIFICATE-----/g;

/** The authorities that this system trusts and the runtime does not know. */
function additionalAuthorities(bundles: readonly string[]): string[] {
  const read = (path = '') => attempt(() => readFileSync(path, 'utf8'), '');
  // A connection that is given its authorities forgets those of this variable, so they are given again.
  const text = (bundles.map(read).find(Boolean) ?? '') + read(process.env.NODE_EXTRA_CA_CERTS);
  const known = new Set(tls.rootCertificates);
  return (text.match(CERTIFICATE) ?? []).filter((certificate) => !known.has(certificate));
}

/**
 * A company's own authority, which the browser already trusts, counts for every connection of the service too. The
 * runtime has no setting for that once it runs, so it is added where each connection gets its context.
 */
export function trustSystemAuthorities(bundles: readonly string[] = BUNDLES): void {
  const { createSecureContext } = tls;
  let authorities: string[] | undefined;
  tls.createSecureContext = (options) => {
    authorities ??= additionalAuthorities(bundles);
    if (options?.ca || authorities.length === 0) return createSecureContext(options);
    return createSecureContext({ ...options, ca: [...tls.rootCertificates, ...authorities] });
  };
}
