import { fstatSync, realpathSync, writeFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { attempt } from '../shared/attempt.ts';
import { type CliRoute, cliRoutes } from '../shared/cli/cliRoutes.ts';
import { detailsOf } from '../shared/codedError.ts';
import type { Fields } from '../shared/looseJson.ts';
import { messageOf } from '../shared/messageOf.ts';
import { callBridge } from './callBridge.ts';
import { readFields } from './commandLine.ts';
import { commandHelp, generalHelp } from './help.ts';
import { EXIT, ToolError, wrongUsage } from './toolError.ts';

const isHelp = (arg: string): boolean => arg === '--help' || arg === '-h';

const commandIn = (args: readonly string[]) =>
  cliRoutes.find(([name]) => name.split(' ').every((word, index) => args[index] === word));

/** Somebody may know only what it is about, or only what it does. */
function unknownCommand([about = '', ...rest]: readonly string[]): ToolError {
  if (!about) return wrongUsage('A command is missing.');
  const near = cliRoutes.map(([name]) => name).filter((name) => name.split(' ').includes(about));
  const commands = near.length > 0 ? ` There are: ${near.join(', ')}.` : '';
  return wrongUsage(`Unknown command '${[about, ...rest.slice(0, 1)].join(' ')}'.${commands}`);
}

/** What the command prints; nothing where the application has nothing to say. */
async function outputOf(args: string[]): Promise<string> {
  const found = commandIn(args);
  if (!found) {
    if (args.some(isHelp) || args[0] === 'help') return generalHelp();
    throw unknownCommand(args);
  }
  const [command, route] = found;
  if (args.some(isHelp)) return commandHelp(command, route);
  const fields = await withInput(route, readFields(route, args.slice(command.split(' ').length)));
  const answer = await callBridge(route, fields);
  return answer === null ? '' : JSON.stringify(answer, null, 2);
}

/** No shell hands over a text of more than 128 KB as an argument. */
async function withInput(route: CliRoute, fields: Fields): Promise<Fields> {
  const isText = (field: string) => route.fields?.[field]?.type === 'text';
  const [name, other] = Object.keys(fields).filter((field) => isText(field) && fields[field] === '-');
  if (other) throw wrongUsage('Only one text can be read from the standard input.');
  return name ? { ...fields, [name]: await text(process.stdin) } : fields;
}

/** Fails where a full disk takes only a part. A reader that wants no more is no failure. */
async function print(output: string): Promise<void> {
  if (!output) return;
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
    const [command] = commandIn(args) ?? [];
    const help = command
      ? `"orvane ${command} --help" shows what it takes.`
      : '"orvane --help" lists the commands.';
    if (exitCode === EXIT.wrongUsage) console.error(help);
    return exitCode;
  }
}

// An AppImage loads this file and calls `main` itself.
if (attempt(() => realpathSync(process.argv[1] ?? ''), '') === import.meta.filename) {
  void main(process.argv.slice(2)).then((exitCode) => {
    process.exitCode = exitCode;
  });
}
