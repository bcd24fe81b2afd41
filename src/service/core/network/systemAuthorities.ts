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
/** A connection with one of these gets a context of its own. */
const OWN_SETTINGS = [
  'cert',
  'key',
  'pfx',
  'minVersion',
  'maxVersion',
  'secureOptions',
  'secureProtocol',
] as const;

/** The runtime and the system break the lines of the same certificate at different places. */
const contentOf = (certificate: string): string => certificate.replace(/\s/g, '');

/** The authorities that this system trusts and the runtime does not know. */
function additionalAuthorities(bundles: readonly string[]): string[] {
  const read = (path = '') => attempt(() => readFileSync(path, 'utf8'), '');
  // A connection that is given its authorities forgets those of this variable, so they are given again.
  const text = (bundles.map(read).find(Boolean) ?? '') + read(process.env.NODE_EXTRA_CA_CERTS);
  const known = new Set(tls.rootCertificates.map(contentOf));
  return (text.match(CERTIFICATE) ?? []).filter((certificate) => !known.has(contentOf(certificate)));
}

/** Since version 22.19 of the runtime. */
type Settable = typeof tls & { setDefaultCACertificates?(certificates: readonly string[]): void };

/**
 * A company's own authority, which the browser already trusts, counts for every connection of the service too. Reading all
 * authorities takes long enough to disturb a start, so that waits for the first connection.
 */
export function trustSystemAuthorities(bundles: readonly string[] = BUNDLES): void {
  const { createSecureContext, setDefaultCACertificates } = tls as Settable;
  if (!setDefaultCACertificates) return void trustInEachContext(bundles);
  tls.createSecureContext = (options) => {
    tls.createSecureContext = createSecureContext;
    setDefaultCACertificates([...tls.rootCertificates, ...additionalAuthorities(bundles)]);
    return createSecureContext(options);
  };
}

/** For a runtime without a setting for that. Connections share one context, as making one disturbs a dictation. */
function trustInEachContext(bundles: readonly string[]): void {
  const { createSecureContext } = tls;
  let authorities: string[] | undefined;
  let shared: tls.SecureContext | undefined;
  tls.createSecureContext = (options = {}) => {
    authorities ??= additionalAuthorities(bundles);
    if (options.ca || authorities.length === 0) return createSecureContext(options);
    const complete = { ...options, ca: [...tls.rootCertificates, ...authorities] };
    const { ciphers = tls.DEFAULT_CIPHERS } = options;
    const isUsual = ciphers === tls.DEFAULT_CIPHERS && !OWN_SETTINGS.some((name) => options[name]);
    if (!isUsual) return createSecureContext(complete);
    shared ??= createSecureContext(complete);
    return shared;
  };
}
