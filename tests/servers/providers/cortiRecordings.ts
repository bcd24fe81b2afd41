// Corti's way with a finished recording: it is kept in an interaction until that is deleted.
import { randomUUID } from 'node:crypto';
import { CORTI_CLIENT_ID, CORTI_TOKEN, KEYS } from './accounts.ts';
import { type Route, refusal, type SeenRequest, type World } from './routes.ts';

/** Of about two minutes. A longer recording goes on being heard after the answer. */
const HEARD_AT_ONCE_BYTES = 1_000_000;

interface Interaction {
  /**
   * Only the size is kept, as it alone decides how long the transcript takes.
   */
  recordingBytes: number;
  /** How often its transcript will still be found unfinished. */
  looksLeft: number;
}

/**
 * Belongs to the module, not to one server: a server's `reset` leaves it alone, and an entry goes
 * only when it is deleted.
 */
const interactions = new Map<string, Interaction>();

/**
 * Reads a form, not JSON. Its route is open, since a client has no token to show before this
 * answer.
 */
function token({ body }: SeenRequest): Response {
  const form = new URLSearchParams(body.toString());
  const known =
    form.get('client_id') === CORTI_CLIENT_ID && form.get('client_secret') === KEYS['corti-client-secret'];
  return known && form.get('grant_type') === 'client_credentials'
    ? Response.json({ access_token: CORTI_TOKEN, expires_in: 300, token_type: 'Bearer' })
    : refusal(401, `Unknown client secret ${form.get('client_secret')}`);
}

type Answer = (interaction: Interaction, request: SeenRequest, world: World) => object;

/**
 * Runs before the interaction is looked up, so a missing header gives 400 even for an unknown id.
 */
const inTenant =
  (answer: Route['answer']): Route['answer'] =>
  (request, world) =>
    request.headers.has('tenant-name') ? answer(request, world) : refusal(400, 'Tenant-Name is required');

/**
 * `rest` becomes part of a regular expression anchored at its end. The pattern for a transcript
 * therefore does not catch its `/status` address, as a slash is outside `[\w-]`.
 */
const within = (method: Route['method'], rest: string, answer: Answer): Route => ({
  host: /^api\.(eu|us)\.corti\.app$/,
  method,
  path: new RegExp(`^/v2/interactions/[\\w-]+${rest}$`),
  answer: inTenant((request, world) => {
    // Splitting `/v2/interactions/abc/recordings/` on slashes starts with an empty string, so the
    // id is at index 3.
    const interaction = interactions.get(request.url.pathname.split('/')[3] ?? '');
    return interaction
      ? Response.json(answer(interaction, request, world))
      : refusal(404, 'No such interaction');
  }),
});

const statusOf = ({ looksLeft }: Interaction) => (looksLeft > 0 ? 'processing' : 'completed');

function transcript(interaction: Interaction, { heard }: World): object {
  // Until it is finished, only the first word is given: `Hello` of `Hello from the cloud.`
  const text = interaction.looksLeft > 0 ? (heard.split(' ')[0] ?? '') : heard;
  return { id: 'transcript-1', status: statusOf(interaction), transcripts: [{ text }] };
}

export const cortiRoutes: Route[] = [
  {
    host: /^auth\.(eu|us)\.corti\.app$/,
    method: 'POST',
    path: /^\/realms\/[\w-]+\/protocol\/openid-connect\/token$/,
    open: true,
    answer: token,
  },
  {
    host: /^api\.(eu|us)\.corti\.app$/,
    method: 'POST',
    path: '/v2/interactions/',
    answer: inTenant(() => {
      const interactionId = randomUUID();
      // With these zeros, a transcript asked for before any recording is complete at once.
      interactions.set(interactionId, { recordingBytes: 0, looksLeft: 0 });
      return Response.json({ interactionId });
    }),
  },
  within('POST', '/recordings/', (interaction, { body }) => {
    // A second recording replaces the size of the first.
    interaction.recordingBytes = body.length;
    return { recordingId: randomUUID() };
  }),
  within('POST', '/transcripts/', (interaction, _request, world) => {
    // One byte over the limit sets 2: this answer and the first status say `processing`, the
    // second status `completed`. Exactly 1,000,000 bytes are finished at once.
    interaction.looksLeft = interaction.recordingBytes > HEARD_AT_ONCE_BYTES ? 2 : 0;
    return transcript(interaction, world);
  }),
  within('GET', '/transcripts/[\\w-]+/status', (interaction) => {
    // Counts down before answering. Only these looks move the transcript on; fetching it does not.
    interaction.looksLeft = Math.max(0, interaction.looksLeft - 1);
    return { status: statusOf(interaction) };
  }),
  within('GET', '/transcripts/[\\w-]+', (interaction, _request, world) => transcript(interaction, world)),
  within('DELETE', '', (_interaction, { url }) => {
    // Any later request for this interaction gets 404.
    interactions.delete(url.pathname.split('/')[3] ?? '');
    return {};
  }),
];
