// Answers the few requests that the vector index makes of a Qdrant server, from SQLite.
import { mkdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { messageOf } from '../../shared/messageOf.ts';
import { type Collection, type Filter, type Point, VectorStore } from './vectorStore.ts';

const HOST = '127.0.0.1';
const DONE = { operation_id: 0, status: 'completed' };

/** Every field that any of the requests has. One that is of another shape fails its request. */
interface Body {
  vectors: { size: number };
  points?: Point[] & number[];
  ids: number[];
  vector: number[];
  limit: number;
  filter?: Filter | null;
}

const OPERATIONS: Readonly<Record<string, (collection: Collection, body: Body) => unknown>> = {
  'GET ': ({ size }) => ({ status: 'green', config: { params: { vectors: { size, distance: 'Cosine' } } } }),
  'PUT /points': (collection, { points = [] }) => {
    collection.upsert(points);
    return DONE;
  },
  'POST /points/delete': (collection, { points, filter }) => {
    collection.delete(points ?? (filter ? collection.idsWhere(filter) : []));
    return DONE;
  },
  'POST /points': (collection, { ids }) => collection.retrieve(ids),
  'POST /points/scroll': (collection, { filter }) => ({
    points: collection.retrieve(collection.idsWhere(filter ?? {})),
    next_page_offset: null,
  }),
  'POST /points/search': (collection, { vector, limit, filter }) => collection.search(vector, limit, filter),
};

const { values } = parseArgs({ options: { 'config-path': { type: 'string', default: 'config.yaml' } } });
const configuration = readFileSync(values['config-path'], 'utf8');
const setting = (name: string) => new RegExp(`^\\s*${name}: (.*)$`, 'm').exec(configuration)?.[1] ?? '';
const port = Number(setting('http_port'));
/** Everybody on this machine can reach the port. */
const secret = process.env.QDRANT__SERVICE__API_KEY;
mkdirSync(setting('storage_path'), { recursive: true });
const store = new VectorStore(join(setting('storage_path'), 'vectors.db'));

const refusal = (status: number, error: string) => ({ status, body: { status: { error } } });
const success = (result: unknown) => ({ status: 200, body: { result, status: 'ok' } });

async function answer(request: IncomingMessage): Promise<{ status: number; body: object }> {
  const { method, headers, url = '' } = request;
  // What the user wrote is nothing for a web page, also not for one whose name leads to this machine.
  if (headers.origin !== undefined || headers.host !== `${HOST}:${port}`) return refusal(403, 'Forbidden');
  if (url === '/healthz') return success(true);
  if (secret && headers['api-key'] !== secret) return refusal(401, 'Must provide an API key');
  const [, name, rest] = /^\/collections\/([^/?]+)([^?]*)/.exec(url) ?? [];
  if (!name) return refusal(404, 'Not found');
  const body: Body = JSON.parse((await text(request)) || '{}');
  const route = `${method} ${rest}`;
  if (route === 'PUT ') {
    store.create(name, body.vectors.size);
    return success(true);
  }
  const collection = store.collection(name);
  if (!collection) return refusal(404, `Not found: Collection \`${name}\` doesn't exist!`);
  const operation = OPERATIONS[route];
  return operation ? success(operation(collection, body)) : refusal(404, 'Not found');
}

createServer(async (request, response) => {
  const { status, body } = await answer(request).catch((failure) => refusal(400, messageOf(failure)));
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
}).listen(port, HOST);

process.on('SIGTERM', () => {
  store.close();
  process.exit(0);
});
