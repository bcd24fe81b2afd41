import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { START_SETTINGS } from '../../../shared/config/startSettings.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import { SecretCrypto } from '../secrets/secretCrypto.ts';
import { fillEnvironment } from './environmentFile.ts';
import { EnvironmentManager } from './environmentManager.ts';

let userData: string;
let keychain: { read(): Promise<string | null>; write(value: string): Promise<void> };

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-env-'));
  let item: string | null = null;
  keychain = {
    read: vi.fn(async () => item),
    write: async (value) => {
      item = value;
    },
  };
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

const noKeychain = {
  read: async () => Promise.reject(new Error('no secret service')),
  write: async () => Promise.reject(new Error('no secret service')),
};

const settingsFile = () => join(userData, '.env');
const settings = () => readFileSync(settingsFile(), 'utf8');
const sealed = () => readdirSync(join(userData, 'secure-keys')).sort();

/** A start of the service: what it inherits, and the settings that lie on disk. */
function start(env: Record<string, string> = {}, logger: Logger = silentLogger, handedKeys = {}) {
  const crypto = new SecretCrypto({ userData, logger: silentLogger, keychain });
  return new EnvironmentManager({ userData, crypto, logger, env, handedKeys });
}

async function restarted(env?: Record<string, string>) {
  const environment = start(env);
  await environment.init();
  return environment;
}

describe('settings', () => {
  it('prefers the saved value, then the inherited one, then one that comes with the application', () => {
    const packaged = join(userData, 'packaged.env');
    writeFileSync(packaged, 'DICTATION_KEY=F1\nMEETING_KEY=F2\nTRANSLATION_KEY=F3\n');
    writeFileSync(settingsFile(), 'DICTATION_KEY=F9#"\nexport WHISPER_THREADS = 4\n');
    const env = { DICTATION_KEY: 'F8', MEETING_KEY: 'F7', TRANSLATION_KEY: '' };
    fillEnvironment([join(userData, 'missing.env'), packaged], env);
    start(env);
    expect(env).toEqual({
      DICTATION_KEY: 'F9#"',
      MEETING_KEY: 'F7',
      TRANSLATION_KEY: 'F3',
      WHISPER_THREADS: '4',
    });
  });

  it('goes by the threads that a start was given, and keeps those that the file names', async () => {
    await start({ WHISPER_THREADS: '2' }).saveAllKeysToEnvFile();
    expect(settings()).not.toContain('WHISPER_THREADS');
    writeFileSync(settingsFile(), 'WHISPER_THREADS=6\n');
    const [given, next]: Array<Record<string, string>> = [{ WHISPER_THREADS: '2' }, {}];
    await start(given).saveAllKeysToEnvFile();
    start(next);
    expect([given?.WHISPER_THREADS, next?.WHISPER_THREADS]).toEqual(['2', '6']);
  });

  it('writes what a burst of changes ended with', async () => {
    const environment = start();
    environment.saveDictationKey('F8');
    environment.saveStartMinimized(false);
    environment.saveActivationMode('PUSH');
    environment.saveUiLanguage('pt_BR');
    environment.saveDictationKey('');
    await environment.idle();
    expect(settings()).toBe(
      '# Orvane Environment Variables\nACTIVATION_MODE=tap\nSTART_MINIMIZED=false\nUI_LANGUAGE=pt\n',
    );
  });

  it.each([
    ['starts a line of its own', 'center\nLD_PRELOAD=/tmp/evil.so'],
    ['would keep every child process from starting', 'F'.repeat(200_000)],
    ['is no text', { toString: 1 } as unknown as string],
  ])('keeps what it has when a value %s', async (_reason, value) => {
    const env = { DICTATION_KEY: 'F8' };
    const environment = start(env);
    expect(() => environment.saveDictationKey(value)).toThrow('must be one short line of text');
    expect(() => environment.syncStartupEnv({ PARAKEET_MODEL: value })).toThrow('PARAKEET_MODEL');
    await environment.saveAllKeysToEnvFile();
    expect(env).toEqual({ DICTATION_KEY: 'F8' });
    expect(settings()).toBe('# Orvane Environment Variables\nDICTATION_KEY=F8\n');
  });

  it('goes by what the windows begin with until something is chosen', () => {
    const environment = start();
    expect({
      activationMode: environment.getActivationMode(),
      floatingIconAutoHide: environment.getFloatingIconAutoHide(),
      startMinimized: environment.getStartMinimized(),
      panelStartPosition: environment.getPanelStartPosition(),
    }).toEqual(START_SETTINGS);
  });

  it('reads each setting in its own form', () => {
    const environment = start({
      ACTIVATION_MODE: 'Push',
      PANEL_START_POSITION: 'top',
      START_MINIMIZED: 'yes',
    });
    expect([
      environment.getActivationMode(),
      environment.getPanelStartPosition(),
      environment.getStartMinimized(),
      environment.getUiLanguage(),
      environment.getUiLanguage('de-AT'),
    ]).toEqual(['tap', 'bottom-right', false, '', 'de']);
  });

  it('takes over the hotkey of the older voice-agent window', async () => {
    writeFileSync(settingsFile(), 'CHAT_AGENT_KEY=F9\n');
    const environment = start();
    expect(environment.getVoiceAgentKey()).toBe('F9');
    await environment.idle();
    expect(settings()).toBe('# Orvane Environment Variables\nVOICE_AGENT_KEY=F9\n');
  });

  it('leaves the debug log on when another setting changes, but writes down none that the shell turned on', async () => {
    const environment = start({ ORVANE_LOG_LEVEL: 'debug' });
    environment.saveDictationKey('F8');
    await environment.idle();
    expect(settings()).not.toContain('LOG_LEVEL');
    writeFileSync(settingsFile(), `${settings()}ORVANE_LOG_LEVEL=debug\n`);
    environment.saveDictationKey('F9');
    await environment.idle();
    expect(settings()).toContain('ORVANE_LOG_LEVEL=debug');
  });

  it('takes one key out and leaves every other line', async () => {
    const kept = '# Debug logging setting\nORVANE_LOG_LEVEL=debug\nWHISPER_GPU_FAILED_X=1';
    writeFileSync(settingsFile(), `export WHISPER_GPU_FAILED=vulkan\r\n${kept}\n  WHISPER_GPU_FAILED = cuda`);
    await start().removeKeyFromEnvFile('WHISPER_GPU_FAILED');
    expect(settings()).toBe(kept);
  });

  it('says when the settings file cannot be written, and goes on', async () => {
    const logger = { ...silentLogger, error: vi.fn() };
    mkdirSync(`${settingsFile()}.tmp`);
    const environment = start({}, logger);
    environment.saveDictationKey('F8');
    await vi.waitFor(() => expect(logger.error).toHaveBeenCalledOnce());
    expect([environment.getDictationKey(), existsSync(settingsFile())]).toEqual(['F8', false]);
  });
});

describe('provider keys', () => {
  it('asks for no keychain while there is nothing to seal or open', async () => {
    await restarted();
    expect(keychain.read).not.toHaveBeenCalled();
    expect(sealed()).toEqual(['.migrated']);
  });

  it('moves the keys of an older settings file behind the seal, out of the environment too', async () => {
    writeFileSync(
      settingsFile(),
      'OPENAI_API_KEY=sk-1\nCUSTOM_REASONING_API_KEY=sk-2\nDICTATION_KEY=F8\nBEDROCK_REGION=eu\n',
    );
    const env = {};
    await restarted(env);
    expect(sealed()).toEqual(['.migrated', 'CUSTOM_CLEANUP_API_KEY.enc', 'OPENAI_API_KEY.enc']);
    expect(settings()).toBe('# Orvane Environment Variables\nDICTATION_KEY=F8\n');
    expect(env).toEqual({ DICTATION_KEY: 'F8' });

    const next = await restarted();
    expect([next.getOpenAIKey(), next.getCleanupCustomKey()]).toEqual(['sk-1', 'sk-2']);
  });

  it('forgets a removed key, and keeps one when it gets its own placeholder back', async () => {
    const environment = await restarted();
    environment.saveGroqKey('gsk');
    environment.saveXaiKey('xai');
    environment.saveGroqKey('orvane-saved-key:groq');
    environment.saveXaiKey('');
    await environment.idle();
    const next = await restarted();
    expect([next.getGroqKey(), next.getXaiKey()]).toEqual(['gsk', '']);
  });

  it('loses only the key whose file is damaged', async () => {
    const environment = await restarted();
    environment.saveGroqKey('gsk');
    environment.saveXaiKey('xai');
    await environment.idle();
    writeFileSync(join(userData, 'secure-keys', 'GROQ_API_KEY.enc'), 'damaged');
    const next = await restarted();
    expect([next.getGroqKey(), next.getXaiKey()]).toEqual(['', 'xai']);
  });

  it('writes no key in the clear where there is no keychain, except one that stood there and is unchanged', async () => {
    keychain = noKeychain;
    writeFileSync(settingsFile(), 'OPENAI_API_KEY=old\nGROQ_API_KEY=old\nCUSTOM_REASONING_API_KEY=old\n');
    const environment = await restarted({ XAI_API_KEY: 'from the shell' });
    environment.saveGroqKey('new');
    environment.saveDeepgramKey('new');
    await environment.saveAllKeysToEnvFile();
    expect(settings()).toBe(
      '# Orvane Environment Variables\nOPENAI_API_KEY=old\nCUSTOM_CLEANUP_API_KEY=old\n',
    );
    expect([environment.getXaiKey(), environment.getGroqKey()]).toEqual(['from the shell', 'new']);
  });

  it('deletes a sealed key without a keychain', async () => {
    const environment = await restarted();
    environment.saveGroqKey('gsk');
    await environment.idle();
    keychain = noKeychain;
    const locked = await restarted();
    locked.saveGroqKey('');
    await locked.idle();
    expect(sealed()).toEqual(['.migrated']);
  });

  it('asks a keychain that refused again, a minute later, and then opens and seals what waited for it', async () => {
    vi.useFakeTimers({ toFake: ['performance'] });
    onTestFinished(() => void vi.useRealTimers());
    const environment = await restarted();
    environment.saveGroqKey('gsk');
    environment.saveXaiKey('replaced');
    await environment.idle();
    const { read } = keychain;
    keychain = { ...noKeychain };
    const locked = await restarted();
    locked.saveXaiKey('new');
    await expect.poll(sealed).toEqual(['.migrated', 'GROQ_API_KEY.enc']);

    keychain.read = read;
    await locked.init();
    expect(locked.getGroqKey()).toBe('');
    vi.advanceTimersByTime(60_000);
    await locked.init();
    expect(locked.getGroqKey()).toBe('gsk');
    await locked.idle();
    expect((await restarted()).getXaiKey()).toBe('new');
  });

  it('hands what no keychain has sealed on to the process in its place, which seals it once it can', async () => {
    const { read, write } = keychain;
    await restarted();
    keychain = noKeychain;
    const locked = await restarted();
    locked.saveGroqKey('gsk');
    await expect.poll(() => locked.unsealedKeys).toEqual({ GROQ_API_KEY: 'gsk' });
    const next = start({}, silentLogger, locked.unsealedKeys);
    await next.init();
    expect([next.getGroqKey(), next.unsealedKeys]).toEqual(['gsk', locked.unsealedKeys]);

    keychain = { read, write };
    const last = start({}, silentLogger, next.unsealedKeys);
    await last.init();
    await last.idle();
    expect([last.unsealedKeys, (await restarted()).getGroqKey()]).toEqual([{}, 'gsk']);
  });

  it('writes a key that the disk has refused as soon as it can be', async () => {
    const environment = await restarted();
    await environment.idle();
    const folder = join(userData, 'secure-keys');
    rmSync(folder, { recursive: true });
    writeFileSync(folder, '');
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const refused = deferred<unknown>();
    environment.onUnwritten = refused.resolve;
    environment.saveGroqKey('gsk');
    await refused.promise;
    rmSync(folder);
    vi.advanceTimersByTime(5000);
    await environment.idle();
    expect((await restarted()).getGroqKey()).toBe('gsk');
  });

  it('leaves nothing behind when all data is cleared', async () => {
    const environment = await restarted();
    environment.saveOpenAIKey('sk');
    environment.saveDictationKey('F8');
    await environment.clearAllPersistedData();
    expect([readdirSync(userData), environment.getOpenAIKey(), environment.getDictationKey()]).toEqual([
      [],
      '',
      '',
    ]);
  });
});
