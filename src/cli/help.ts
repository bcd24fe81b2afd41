import { type CliCommand, type CliRoute, cliRoutes, type FieldType } from '../shared/cli/cliRoutes.ts';
import { isRepeated, optionNameOf } from './commandLine.ts';

type Row = [term: string, about: string];

const PLACEHOLDERS = {
  text: ' <text>',
  name: ' <name>',
  path: ' <file>',
  count: ' <number>',
  number: ' <number>',
  flag: '',
  texts: ' <text>',
  snippets: ' <trigger=replacement>',
} satisfies Record<FieldType, string>;

function table(rows: readonly Row[]): string {
  const width = Math.max(...rows.map(([term]) => term.length));
  return rows.map(([term, about]) => `  ${term.padEnd(width)}  ${about}`).join('\n');
}

const withOperand = (command: string, { fields = {} }: CliRoute): string =>
  [command, ...Object.values(fields).flatMap(({ operand }) => (operand ? `<${operand}>` : []))].join(' ');

export function generalHelp(): string {
  const groups = [...new Set(cliRoutes.map(([command]) => command.split(' ')[0]))];
  const commands = groups
    .flatMap((group) => cliRoutes.filter(([command]) => command.split(' ')[0] === group))
    .map(([command, route]): Row => [withOperand(command, route), route.about]);
  return `Usage: orvane <command> [options]

Reads and writes the notes of the running Orvane. Answers are JSON.

${table([...commands, ['mcp', 'Offer these commands to an AI tool, over the Model Context Protocol']])}

"orvane <command> --help" shows a command's options.
Exit codes: 0 done, 1 refused, 2 wrong usage, 3 Orvane is not running.`;
}

export function commandHelp(command: CliCommand, route: CliRoute): string {
  const rows = Object.entries(route.fields ?? {}).map(
    ([name, { type, about, operand }]): Row => [
      operand ? `<${operand}>` : `--${optionNameOf(name)}${PLACEHOLDERS[type]}`,
      isRepeated(type) ? `${about}; once for each` : about,
    ],
  );
  const takesInput = Object.values(route.fields ?? {}).some(
    ({ type, operand }) => type === 'text' && !operand,
  );
  const usage = `Usage: orvane ${withOperand(command, route)}${rows.some(([term]) => term.startsWith('--')) ? ' [options]' : ''}`;
  const input = takesInput && 'A text of "-" is read from the standard input.';
  return [usage, `${route.about}.`, table(rows), input].filter(Boolean).join('\n\n');
}
