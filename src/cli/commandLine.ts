import { type ParseArgsConfig, parseArgs } from 'node:util';
import type { CliField, CliRoute, FieldType } from '../shared/cli/cliRoutes.ts';
import type { Fields } from '../shared/looseJson.ts';
import { messageOf } from '../shared/messageOf.ts';
import { wrongUsage } from './toolError.ts';

export const optionNameOf = (field: string): string => field.replaceAll('_', '-');
export const isRepeated = (type: FieldType): boolean => type === 'texts' || type === 'snippets';

function fieldValue({ type, oneOf }: CliField, text: string, name: string): unknown {
  if (oneOf && !oneOf.includes(text)) throw wrongUsage(`${name} must be one of ${oneOf.join(', ')}.`);
  if (type === 'count' && !/^[1-9]\d*$/.test(text)) throw wrongUsage(`${name} must be a positive integer.`);
  if (type === 'number' && !Number.isFinite(Number(text))) throw wrongUsage(`${name} must be a number.`);
  if (type === 'count' || type === 'number') return Number(text);
  if (type !== 'snippets') return text;
  const [, trigger, replacement] = /^([^=]+)=(.+)$/s.exec(text) ?? [];
  if (!trigger) throw wrongUsage(`${name} takes trigger=replacement.`);
  return { trigger, replacement };
}

type Options = NonNullable<ParseArgsConfig['options']>;

/** A text may begin with a dash, as a list does. Only another option's name is none. */
function withJoinedValues(args: readonly string[], options: Options): string[] {
  const optionIn = (arg = '') => options[/^--([^=]+)/.exec(arg)?.[1] ?? ''];
  const joined: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const [arg = '', value] = args.slice(at, at + 2);
    if (arg === '--') return [...joined, ...args.slice(at)];
    const takesNext = optionIn(arg)?.type === 'string' && !arg.includes('=');
    const isValue = takesNext && value !== undefined && !optionIn(value);
    joined.push(isValue ? `${arg}=${value}` : arg);
    if (isValue) at++;
  }
  return joined;
}

function split({ fields = {} }: CliRoute, args: string[]) {
  const options: Options = {};
  for (const [name, { type, operand }] of Object.entries(fields)) {
    if (!operand)
      options[optionNameOf(name)] = {
        type: type === 'flag' ? 'boolean' : 'string',
        multiple: isRepeated(type),
      };
  }
  try {
    return parseArgs({ args: withJoinedValues(args, options), options, allowPositionals: true });
  } catch (failure) {
    throw wrongUsage(messageOf(failure).split('. ')[0] ?? '');
  }
}

/** The fields of a route, from what follows its command. A text needs no quotes around its words. */
export function readFields(route: CliRoute, args: string[]): Fields {
  const { values, positionals } = split(route, args);
  const fields = Object.entries(route.fields ?? {}).map(([name, field]) => {
    const { type, operand } = field;
    if (operand) {
      if (positionals.length === 0) throw wrongUsage(`<${operand}> is missing.`);
      return [
        name,
        fieldValue(field, positionals.splice(0, type === 'text' ? Infinity : 1).join(' '), `<${operand}>`),
      ];
    }
    const read = (given: unknown) =>
      typeof given === 'string' ? fieldValue(field, given, `--${optionNameOf(name)}`) : given;
    const given = values[optionNameOf(name)];
    return [name, Array.isArray(given) ? given.map(read) : read(given)];
  });
  if (positionals.length > 0) throw wrongUsage(`Unexpected argument '${positionals[0]}'.`);
  return Object.fromEntries(fields);
}
