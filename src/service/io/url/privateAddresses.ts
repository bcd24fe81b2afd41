import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { detailsOf } from '../../../shared/codedError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { downloadError, downloadFailed } from './downloads.ts';

const ranges = (...blocks: string[]) => blocks.map((block) => ipaddr.parseCIDR(block));

/** This machine, its networks, links, a carrier's shared space, multicast and what is reserved. */
const PRIVATE = ranges(
  ...['0.0.0.0/8', '127.0.0.0/8', '10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '169.254.0.0/16'],
  ...['100.64.0.0/10', '224.0.0.0/3', 'fc00::/7', 'fe80::/10', 'ff00::/8'],
);
/** Their last four bytes are the address that is reached. */
const CARRYING_IPV4 = ranges('::/96', '::ffff:0:0/96', '64:ff9b::/32');

type Address = ReturnType<typeof ipaddr.parse>;

const isIn = (address: Address, blocks: typeof PRIVATE): boolean =>
  blocks.some(([first, bits]) => first.kind() === address.kind() && address.match(first, bits));

/** Goes by the address's bytes, however it is written. A name is no address. */
export function isPrivateIp(text: string): boolean {
  if (!isIP(text)) return false;
  const address = ipaddr.parse(text);
  return isIn(
    isIn(address, CARRYING_IPV4) ? ipaddr.fromByteArray(address.toByteArray().slice(-4)) : address,
    PRIVATE,
  );
}

/** Without the brackets of an IPv6 address. */
export const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[|\]$/g, '');

export interface Resolver {
  resolve(hostname: string): Promise<LookupAddress[]>;
  isPrivate(address: string): boolean;
}

const SYSTEM_RESOLVER: Resolver = {
  resolve: (hostname) => lookup(hostname, { all: true }),
  isPrivate: isPrivateIp,
};

const blocked = () =>
  downloadError('SSRF_BLOCKED', 'Direct downloads from private/internal addresses are not allowed');

/** Keeps a pasted address from being turned against the user's own machine or network. */
export class AddressGuard {
  readonly #resolver: Resolver;

  constructor(resolver = SYSTEM_RESOLVER) {
    this.#resolver = resolver;
  }

  /** A connection to a bare address asks no resolver. Answers whether the host is one. */
  checkLiteral(url: URL): boolean {
    const host = hostOf(url);
    if (isIP(host) && this.#resolver.isPrivate(host)) throw blocked();
    return isIP(host) !== 0;
  }

  /** Tests the very addresses that a connection uses, so a name that answers differently each time gets nowhere. */
  readonly lookup: LookupFunction = (hostname, { all }, answer) => {
    this.#publicAddresses(hostname).then(
      (found) => answer(null, all ? found : (found[0]?.address ?? ''), found[0]?.family),
      (failure) => answer(failure, ''),
    );
  };

  /** For a host that a proxy connects to. */
  async assertPublicHost(url: URL): Promise<void> {
    if (this.checkLiteral(url)) return;
    await this.#publicAddresses(url.hostname).catch((failure) => {
      throw detailsOf(failure).code === 'SSRF_BLOCKED'
        ? failure
        : downloadFailed(`DNS lookup failed: ${messageOf(failure)}`);
    });
  }

  async #publicAddresses(hostname: string): Promise<LookupAddress[]> {
    const found = await this.#resolver.resolve(hostname);
    if (found.some(({ address }) => this.#resolver.isPrivate(address))) throw blocked();
    return found;
  }
}
