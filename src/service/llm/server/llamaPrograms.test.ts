import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { llmTestBed } from '../testing/llmTestBed.ts';
import { findLlamaPrograms, isServerBeingBuilt } from './llamaPrograms.ts';

test('macOS has one program, the other systems the pack and the one for the processor', () => {
  const bundled = join(llmTestBed().home, 'bin/llama-server');
  const pack = { getBinaryPath: () => '/pack/server' };
  expect(findLlamaPrograms(pack, 'darwin')).toEqual({ metal: bundled });
  expect(findLlamaPrograms(pack, 'linux')).toEqual({ vulkan: '/pack/server', cpu: bundled });
});

test('the server counts as being prepared only while its build lives', () => {
  const { write } = llmTestBed();
  const isBuiltBy = (pid: number) => {
    write('bin/llama-server.preparing', `${pid}\n`);
    return isServerBeingBuilt();
  };
  expect([isBuiltBy(process.pid), isBuiltBy(spawnSync('true').pid)]).toEqual([true, false]);
});

test('the installer tells of a server in its folder, installs none, and removes only that one', async () => {
  const { call, write } = llmTestBed();
  write('llama-cpp/llama-server', '#!/bin/sh\necho "version: 9763 (abc)" >&2\n');
  expect(await call('llamaCppCheck')).toEqual({ isInstalled: true, version: '9763 (abc)' });
  expect(await call('llamaCppInstall')).toEqual({
    success: false,
    message: expect.stringContaining('by hand'),
  });
  expect([(await call('llamaCppUninstall')).success, (await call('llamaCppUninstall')).success]).toEqual([
    true,
    false,
  ]);
});
