import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';
import { version } from '../../package.json';
import { PRODUCT_SLUG } from '../shared/brand.ts';
import { type CliRoute, cliRoutes, type FieldType } from '../shared/cli/cliRoutes.ts';
import { callBridge } from './callBridge.ts';
import { listForTools } from './listForTools.ts';

const SCHEMAS = {
  text: z.string(),
  path: z.string(),
  count: z.number().int().positive(),
  number: z.number(),
  flag: z.boolean(),
  texts: z.array(z.string()),
  snippets: z.array(z.object({ trigger: z.string(), replacement: z.string() })),
} satisfies Record<FieldType, z.ZodType>;

const inputOf = ({ fields = {} }: CliRoute): Record<string, z.ZodType> =>
  Object.fromEntries(
    Object.entries(fields).map(([name, { type, about, operand }]) => [
      name,
      (operand ? SCHEMAS[type] : SCHEMAS[type].optional()).describe(about),
    ]),
  );

/** Serves until its input ends. It starts without the application too: each call then says that it is not running. */
export async function serveMcp(): Promise<void> {
  const server = new McpServer({ name: PRODUCT_SLUG, version });
  for (const [command, route] of cliRoutes) {
    const { method, about, readOnly = method === 'GET', destructive = false } = route;
    const annotations = { readOnlyHint: readOnly, destructiveHint: destructive, openWorldHint: false };
    server.registerTool(
      command.replace(/\W/g, '_'),
      { description: about, inputSchema: inputOf(route), annotations },
      async (values) => {
        const answer = listForTools(command, await callBridge(route, values), values);
        return { content: [{ type: 'text', text: JSON.stringify(answer) }] };
      },
    );
  }
  await server.connect(new StdioServerTransport());
}
