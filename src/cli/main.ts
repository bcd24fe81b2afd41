import { fstatSync, realpathSync, writeFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { attempt } from '../shared/attempt.ts';
import { cliRoutes } from '../shared/cli/cliRoutes.ts';
import { detailsOf } from '../shared/codedError.ts';
import type { Fields } from '../shared/looseJson.ts';
import { messageOf } from '../shared/messageOf.ts';
import { callBridge } from './callBridge.ts';
import { readFields } from './commandLine.ts';
import { commandHelp, generalHelp } from './help.ts';
import { EXIT, ToolError, wrongUsage } from './toolError.ts';

const isHelp = (arg: string): boolean => arg === '--help' || arg === '-h';

/** What the command prints. */
async function outputOf(args: string[]): Promise<string> {
  const found = cliRoutes.find(([name]) => name.split(' ').every((word, index) => args[index] === word));
  if (!found) {
    if (args.some(isHelp)) return generalHelp();
    throw wrongUsage(
      args.length > 0 ? `Unknown command '${args.slice(0, 2).join(' ')}'.` : 'A command is missing.',
    );
  }
  const [command, route] = found;
  if (args.some(isHelp)) return commandHelp(command, route);
  const fields = await withInput(readFields(route, args.slice(command.split(' ').length)));
  return JSON.stringify(await callBridge(route, fields), null, 2);
}

/** No shell hands over a text of more than 128 KB as an argument. */
async function withInput(fields: Fields): Promise<Fields> {
  const name = Object.keys(fields).find((field) => fields[field] === '-');
  return name ? { ...fields, [name]: await text(process.stdin) } : fields;
}

/** Fails where a full disk takes only a part. A reader that wants no more is no failure. */
async function print(output: string): Promise<void> {
  if (fstatSync(process.stdout.fd).isFile()) return writeFileSync(process.stdout.fd, `${output}\n`);
  process.stdout.on('error', () => undefined);
  await new Promise<void>((done, fail) => {
    process.stdout.write(`${output}\n`, (error) =>
      error && detailsOf(error).code !== 'EPIPE' ? fail(error) : done(),
    );
  });
}

/** Answers the exit code. */
export async function main(args: string[]): Promise<number> {
  try {
    if (args.length === 1 && args[0] === 'mcp') await (await import('./mcp.ts')).serveMcp();
    else await print(await outputOf(args));
    return 0;
  } catch (failure) {
    const exitCode = failure instanceof ToolError ? failure.exitCode : EXIT.refused;
    console.error(messageOf(failure));
    if (exitCode === EXIT.wrongUsage) console.error('"orvane --help" lists the commands.');
    return exitCode;
  }
}

// An AppImage loads this file and calls `main` itself.
if (attempt(() => realpathSync(process.argv[1] ?? ''), '') === import.meta.filename) {
  void main(process.argv.slice(2)).then((exitCode) => {
    process.exitCode = exitCode;
  });
}
