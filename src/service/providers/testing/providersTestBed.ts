/*
 * Builds real providers for tests, with the network, the keychain and the hub replaced.
 * `withProviderServer` runs one local server for a whole test file and routes the process's
 * traffic to it, while `startProviders` makes a fresh service for each start inside a test.
 * Keychain items are shared by user data directory, so starting twice on one directory imitates a
 * restart. Cleanup is registered with the running test, which is why the start functions must be
 * called inside one.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, vi } from 'vitest';
import { CORTI_CLIENT_ID, KEYS } from '../../../../tests/servers/providers/accounts.ts';
import {
  type ProviderServer,
  startProviderServer,
} from '../../../../tests/servers/providers/providerServer.ts';
import type { Route } from '../../../../tests/servers/providers/routes.ts';
import { API_ENDPOINTS } from '../../../shared/config/apiEndpoints.ts';
import type { SecretSlot } from '../../../shared/config/secretSlots.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { openSocket } from '../../core/network/openSocket.ts';
import { trustSystemAuthorities } from '../../core/network/systemAuthorities.ts';
import { followSystemProxy } from '../../core/network/systemProxy.ts';
import { SecretCrypto } from '../../core/secrets/secretCrypto.ts';
import { createProviders, type ProvidersNeeds } from '../createProviders.ts';
import type { AttestedClient } from '../tinfoil.ts';

/** No enclave can be imitated, so this one verifies nothing. */
const plainClient: AttestedClient = {
  // The client is given a bare path, so the base address is added here before the global fetch
  // takes over.
  fetch: (path, request) => fetch(new URL(String(path), API_ENDPOINTS.TINFOIL_BASE), request),
  createWebSocket: (path, options) =>
    openSocket(
      new URL(path, API_ENDPOINTS.TINFOIL_BASE).href,
      options?.wsOptions?.headers as Record<string, string>,
    ),
};

/** The providers' stand-ins for a whole test file, reached as a company's proxy would be. */
export function withProviderServer(moreRoutes: readonly Route[] = []): () => ProviderServer {
  let server: ProviderServer;
  // The server has to run first, because its environment names the proxy settings and the
  // certificate that the later steps put to use.
  beforeAll(async () => {
    server = await startProviderServer(moreRoutes);
    for (const [name, value] of Object.entries(server.env)) vi.stubEnv(name, value);
    trustSystemAuthorities([server.env.NODE_EXTRA_CA_CERTS]);
    await followSystemProxy(logger);
  });
  afterEach(() => {
    // Copied before the reset, and checked after it, so that a failing check does not leave the
    // server's state to the next test.
    const complaints = [...server.world.complaints];
    server.reset();
    expect(complaints).toEqual([]);
  });
  afterAll(() => server.stop());
  return () => server;
}

/**
 * Enough for code that listens to a window's events; tests end a page by emitting them.
 */
export const fakeWindow = () => new EventEmitter() as unknown as ShellWindow;

export function temporaryUserData(): string {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-keys-'));
  // Registered with the current test, so the directory goes even when the test fails.
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  return userData;
}

/**
 * Lives outside `startProviders`, so a second start with the same `userData` finds the item that
 * the first one wrote.
 */
const keychainItems = new Map<string, string>();

/** A start of the service, as far as keys go. Its keys are still being opened when it answers. */
export function startProviders({ userData = temporaryUserData(), ...needs }: Partial<ProvidersNeeds> = {}) {
  const keychain = {
    read: async () => keychainItems.get(userData) ?? null,
    write: async (value: string) => void keychainItems.set(userData, value),
  };
  const crypto = new SecretCrypto({ userData, logger, keychain });
  // An empty environment keeps keys set on the developer's machine out of the tests.
  const environment = new EnvironmentManager({ userData, crypto, logger, env: {} });
  const windows = fakeHub();
  const loadAttestedClient = async () => plainClient;
  const providers = createProviders({
    userData,
    hub: windows.hub,
    environment,
    logger,
    loadAttestedClient,
    ...needs,
  });
  const idle = () => Promise.all([environment.idle(), providers.stop()]);
  // Vitest runs these callbacks in reverse order, so this wait is over before a directory created
  // above is removed.
  onTestFinished(async () => void (await idle()));
  return { ...windows, providers, environment, userData, idle };
}

/** With every key saved that the stand-ins accept. */
export async function startProvidersWithKeys(needs: Partial<ProvidersNeeds> = {}) {
  const bed = startProviders(needs);
  // Saved one after another, each write awaited before the next begins.
  for (const [slot, key] of Object.entries(KEYS)) await bed.providers.keys.save(slot as SecretSlot, key);
  await bed.call('saveCortiClientId', CORTI_CLIENT_ID);
  return bed;
}
