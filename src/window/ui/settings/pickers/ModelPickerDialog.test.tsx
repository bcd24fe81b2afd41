/*
 * Drives the settings sheets as a user would: showSettings opens a section with faked service
 * answers, press clicks controls by their visible name, and the result is read back from the
 * settings store, from jobRoute or from the recorded service calls. Several fakes hold their
 * promise open or change their answer halfway, so that a test decides in which order a download, a
 * list or a key check comes back. Key writes are deferred, which is why tests that count them
 * first call flushPendingSecretWrites. The last test needs no window and checks the row building
 * for long model lists directly.
 */
import { screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { LocalLLMModelStatus } from '../../../../shared/bridge/reasoningRecords.ts';
import { flushPendingSecretWrites, getSettings, jobRoute } from '../../../settings/index.ts';
import { setJobSpeechMode } from '../../../settings/jobs/speechRoutes.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from '../../../settings/models/modelDownloads.ts';
import type { Answers } from '../testing/showSettings.tsx';
import { showSettings } from '../testing/showSettings.tsx';
import { buildModelRows, nextOptionRow } from './modelRows.ts';

/**
 * Builds a successful list answer, used for Parakeet and Whisper alike. Each row counts as
 * downloaded unless it says otherwise, since its own fields are spread last; without arguments the
 * list is empty but still a success.
 */
const listOf = (...models: Array<{ model: string; standIn?: boolean }>) => ({
  success: true,
  cache_dir: '',
  models: models.map((row) => ({ success: true, downloaded: true, size_bytes: 1e8, ...row })),
});

// The first download fails and must leave the job on whisper; the second succeeds and must switch
// provider, model and useLocalWhisper together.
it('switches a job to a model once it has arrived, and offers the download again after a failure', async () => {
  const outcomes = [false, true];
  // Reassigned by the fake download, and read again at each listParakeetModels call, so a list
  // asked for after the success holds the model.
  let onDisk = listOf();
  const answers: Answers = {
    listParakeetModels: () => onDisk,
    downloadParakeetModel(model) {
      // One outcome is used up per download: false, then true. A third call would find the array
      // empty and count as a failure.
      const success = outcomes.shift() ?? false;
      if (success) onDisk = listOf({ model });
      return { success, model, downloaded: success, error: 'The line went dead' };
    },
  };
  const { press } = showSettings('dictation', { answers });
  await press('Change Transcribe');
  await press(/Parakeet TDT/, 'radio');
  await press('Download and use');
  await press('OK');
  // Checked between the two tries, because a switch made too early would be hidden by the later
  // success.
  expect(getSettings().localTranscriptionProvider).toBe('whisper');
  await press('Download and use');
  await screen.findByRole('button', { name: 'Done' });
  expect(getSettings()).toMatchObject({
    localTranscriptionProvider: 'nvidia',
    parakeetModel: 'parakeet-tdt-0.6b-v3',
    useLocalWhisper: true,
  });
});

it('switches a job to a model that has arrived, also where the list that shows it is late', async () => {
  const arrived = 'qwen3.5-4b-q4_k_m';
  // Holds the resolvers of the delayed list reads in the order in which they were asked for, so
  // that the test can answer them one by one.
  const reads: Array<() => void> = [];
  let isThere = false;
  // The job starts on a model called "own", so a switch to the downloaded one shows as a changed
  // cleanupModel.
  const { press } = showSettings('dictation', {
    settings: { cleanupProvider: 'qwen', cleanupModel: 'own' },
    answers: {
      modelDownload() {
        isThere = true;
        return { success: true };
      },
      async modelGetAll() {
        // Reads made before the download answer at once with the model missing. Those made after
        // it wait for their resolver.
        if (isThere) await new Promise<void>((resolve) => reads.push(resolve));
        return [{ id: arrived, isDownloaded: isThere } as LocalLLMModelStatus];
      },
    },
  });
  await press('Change Tidy up');
  await press(/Qwen3.5 4B/, 'radio');
  await press('Download and use');
  // Both reads must be waiting before the event is sent, or the index of the third one would not
  // be certain.
  await waitFor(() => expect(reads).toHaveLength(2));
  // Only the newest list counts, and the download ends with the one before it
  window.dispatchEvent(new Event(LOCAL_MODELS_CHANGED_EVENT));
  await waitFor(() => expect(reads).toHaveLength(3));
  reads[0]?.();
  reads[1]?.();
  // The two older answers already say that the model is there, yet the button still offers the
  // download: an outdated read must not change what is shown.
  await screen.findByRole('button', { name: 'Download and use' });
  reads[2]?.();
  // Polls, because the setting changes some time after the last read resolves and no element is
  // waited for here.
  await expect.poll(() => getSettings().cleanupModel).toBe(arrived);
});

// The only engine listed is not downloaded, so dictation starts without a model that could work.
// The download must give it one even though the picker is gone by then.
it('gives a job that has no model the one that arrives after the sheet was closed', async () => {
  // Does nothing until the download has been asked for; then it is replaced by the resolver that
  // lets the download finish.
  let arrive = (): void => undefined;
  const { press } = showSettings('dictation', {
    answers: {
      listReprocessEngines: () => [
        {
          id: 'whisper:base',
          provider: 'whisper',
          model: 'base',
          label: 'Base',
          downloaded: false,
          wordTimings: true,
        },
      ],
      // Stays empty even after the model has arrived, so the expected route cannot come from this
      // list.
      listParakeetModels: () => listOf(),
      async downloadParakeetModel(model) {
        await new Promise<void>((resolve) => {
          arrive = resolve;
        });
        return { success: true, model, downloaded: true };
      },
    },
  });
  await press('Change Transcribe');
  await press(/Parakeet TDT/, 'radio');
  await press('Download and use');
  // The order matters: the sheet is closed while the download is still held open, and only then
  // does the model arrive.
  await press('Cancel');
  arrive();
  await expect.poll(() => jobRoute(getSettings(), 'dictation').model).toBe('parakeet-tdt-0.6b-v3');
});

it('offers no download that must fail, and never calls the small recogniser Whisper', async () => {
  // The const assertion keeps provider as the literal "qwen" instead of a plain string, which the
  // typed answer below needs.
  const qwen = {
    id: 'qwen:qwen3-asr-0.6b',
    provider: 'qwen',
    model: 'qwen3-asr-0.6b',
    label: 'Q',
    downloaded: false,
    wordTimings: true,
  } as const;
  const { press } = showSettings('notes', {
    answers: {
      listWhisperModels: () => listOf({ model: 'base', standIn: true }),
      // Not downloaded and without its helper: a download could not make this engine work, so it
      // must not be listed at all.
      listReprocessEngines: () => [{ ...qwen, downloadBytes: 2e9, unavailableReason: 'helper-missing' }],
    },
  });
  await screen.findByText('Uploaded audio is transcribed with Small English recognizer');
  await press('Change Uploads');
  await press('All models');
  // queryByText gives null for an absent text, where getByText would throw. The patterns match
  // part of a text, the plain string only a whole one.
  const missing = [/Selvara/, /Qwen3-ASR/, 'Whisper Base'].map((name) => screen.queryByText(name));
  expect(missing).toEqual([null, null, null]);
});

// Follows the three steps apart: looking at a provider stores nothing, picking a model stores
// provider and model, and only the main button moves the job to the cloud.
it('stores a cloud speech model when it is picked, and the mode only with the button', async () => {
  const { press } = showSettings('dictation', { settings: { groqApiKey: 'k', mistralApiKey: 'k' } });
  await press('Change Transcribe');
  await press('Your API key', 'radio');
  await press('Groq', 'radio');
  // Groq is shown by now, but the stored provider is still the one from before.
  expect(getSettings().cloudTranscriptionProvider).toBe('openai');
  await press(/Turbo/, 'radio');
  // The model click has stored Groq, while the job itself still runs locally.
  expect(getSettings()).toMatchObject({ cloudTranscriptionProvider: 'groq', transcriptionMode: 'local' });
  await press('Use Groq');
  expect(getSettings()).toMatchObject({ transcriptionMode: 'providers', useLocalWhisper: false });

  // The button speaks of the provider that is shown, and takes its recommended model
  await press('Change Transcribe');
  // There is no Deepgram key in the settings above, so the button asks for one and cannot be
  // pressed.
  await press('Deepgram', 'radio');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Add your API key first' }).disabled).toBe(
    true,
  );
  // No model is clicked here, so the voxtral model that is expected below can only come from the
  // button.
  await press('Mistral', 'radio');
  await press('Use Mistral');
  expect(getSettings()).toMatchObject({
    cloudTranscriptionProvider: 'mistral',
    cloudTranscriptionModel: expect.stringContaining('voxtral'),
  });
});

// Dictation starts on a working cloud route. Three detours follow, to a provider without a key, to
// an unasked server and to a key that gets refused; each ends with Cancel and must leave the route
// equal to the first one. Only Groq with an accepted key may move it.
it('leaves dictation where it works until another provider can do it, too', async () => {
  // Replaced once the Mistral check begins. Calling it then ends that check with a refusal.
  let refuse = (): void => undefined;
  const { press, user } = showSettings('dictation', {
    settings: { transcriptionMode: 'providers', useLocalWhisper: false, openaiApiKey: 'k' },
    answers: {
      saveGroqKey: () => ({ success: true }),
      saveMistralKey: () => ({ success: true }),
      // The Mistral check stays open until refuse is called, which leaves time to pick a model
      // while the key is still unjudged. Other providers are accepted at once.
      testProviderConnection: ({ provider }) =>
        provider === 'mistral'
          ? new Promise((resolve) => {
              refuse = () => resolve({ success: false, errorCode: 'credentialsRejected' });
            })
          : { success: true },
    },
  });
  // A function, so that each comparison works out the route from the settings of that moment.
  const route = () => jobRoute(getSettings(), 'dictation');
  const before = route();
  const pickTurbo = async () => {
    await press('Change Transcribe');
    await press('Groq', 'radio');
    await press(/Turbo/, 'radio');
  };
  // Groq has no key yet, so a stored Groq model would leave dictation unable to work.
  await pickTurbo();
  await press('Cancel');
  expect(route()).toEqual(before);

  // The model of a server that nobody has asked yet
  await press('Change Transcribe');
  await press('Custom', 'radio');
  await user.type(screen.getByLabelText('Model'), 'ears');
  expect(screen.getByLabelText<HTMLInputElement>('Model').value).toBe('ears');
  await press('Cancel');
  expect(route()).toEqual(before);

  // A key that its provider has not looked at yet
  await press('Change Transcribe');
  await press('Mistral', 'radio');
  await press(/Add API key/);
  await user.keyboard('wrong{Enter}');
  // The model is picked between entering the key and its refusal; neither step may move the job.
  await press(/Voxtral/, 'radio');
  refuse();
  await screen.findByText('The provider rejected these credentials.');
  await press('Cancel');
  expect(route()).toEqual(before);

  // The same pick as in the first detour, now followed by a key that the fake accepts. A null
  // lacks says that the route misses nothing.
  await pickTurbo();
  await press(/Add API key/);
  await user.keyboard('secret{Enter}');
  await press('Use Groq');
  expect(route()).toMatchObject({ provider: 'groq', model: 'whisper-large-v3-turbo', lacks: null });
});

// The fake answers for one address only, and reports it back with /v1 added. That reported form is
// what must be stored, not the typed one.
it('moves a job to a server under the address that answers, and to a silent one only when told twice', async () => {
  const { press, user } = showSettings('dictation', {
    answers: {
      testProviderConnection: ({ baseUrl }) =>
        baseUrl === 'http://nas:81'
          ? { success: true, baseUrl: 'http://nas:81/v1' }
          : { success: false, errorCode: 'network' },
    },
  });
  // Clears the field before typing, as user.type would otherwise add to the address that is
  // already there.
  const choose = async (address: string) => {
    await press('Change Transcribe');
    await press('Your server', 'radio');
    await user.clear(screen.getByLabelText('Server URL'));
    await user.type(screen.getByLabelText('Server URL'), address);
    await press('Use your server');
  };
  await choose('http://nas:81');
  await waitFor(() => expect(jobRoute(getSettings(), 'dictation').address).toBe('http://nas:81/v1'));
  // Back to local, so that the check after the failed try can tell whether the job was moved.
  setJobSpeechMode('dictation', 'local');
  await choose('192.168.1.20:81');
  await screen.findByText('The provider could not be reached.');
  expect(getSettings().transcriptionMode).toBe('local');
  await press('Use your server');
  expect(jobRoute(getSettings(), 'dictation').address).toBe('http://192.168.1.20:81');
});

// Deepgram is stored for uploads although it takes no files. Opening the cloud pane must be enough
// to replace it with openai, with no button pressed.
it('repairs a provider that takes no files as soon as uploads show it', async () => {
  const { press } = showSettings('notes', {
    settings: { uploadTranscriptionMode: 'providers', uploadCloudTranscriptionProvider: 'deepgram' },
  });
  await press('Change Uploads');
  await press('Your API key', 'radio');
  expect(getSettings().uploadCloudTranscriptionProvider).toBe('openai');
});

// Unlike the speech pane, the pane for language models keeps its choice as a draft: Cancel drops
// it, and only "Use Claude" writes mode, provider and model.
it("leaves a language model's choice alone until it is confirmed", async () => {
  const { press, user } = showSettings('dictation', { settings: { anthropicApiKey: 'k' } });
  const pickClaude = async () => {
    await press('Choose a model: Tidy up');
    await press('Your API key', 'radio');
    await press('Anthropic', 'radio');
    // Several Claude models match, so the first is taken; getAllByRole throws if there is none.
    await user.click(screen.getAllByRole('radio', { name: /Claude/ })[0] as HTMLElement);
  };
  await pickClaude();
  await press('Cancel');
  expect(getSettings()).toMatchObject({ cleanupMode: 'local', cleanupModel: '' });
  await pickClaude();
  await press(/^Use Claude/);
  expect(getSettings()).toMatchObject({
    cleanupMode: 'providers',
    cleanupProvider: 'anthropic',
    cleanupModel: expect.stringContaining('claude'),
  });

  // Another provider alone is no choice, which "Done" would seem to confirm
  await press('Change Tidy up');
  // The draft still holds a Claude model, which does not count under the OpenAI tab, so there is
  // nothing to confirm.
  await press('OpenAI', 'radio');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Pick a model' }).disabled).toBe(true);
  // The look at OpenAI has not touched the draft. Back on Anthropic the stored model is selected
  // again, and the button reads "Done".
  await press('Anthropic', 'radio');
  await press('Done');
});

// No OpenRouter key is set, yet its list is fetched and shown next to the note that a key is
// required.
it("lists a provider's models before there is a key for it, and says that one is needed", async () => {
  const { press, service } = showSettings('dictation', {
    answers: {
      providerProxyRequest({ requestId }) {
        // The body travels as events that carry the requestId, apart from the returned head. Both
        // are pushed before the head is returned, so the receiver has to cope with that order.
        const chunk = new TextEncoder().encode('{"data":[{"id":"meta/x"}]}');
        service.push('onProviderProxyEvent', { type: 'chunk', requestId, chunk });
        service.push('onProviderProxyEvent', { type: 'end', requestId });
        return { ok: true, head: { status: 200, statusText: 'OK', headers: [] } };
      },
    },
  });
  await press('Choose a model: Tidy up');
  await press('Your API key', 'radio');
  await press('OpenRouter', 'radio');
  await screen.findByRole('radio', { name: /meta\/x/ });
  // Serves as the assertion, since getByText throws when the note is missing.
  screen.getByText(/An API key is required/);
});

// A key typed while the address fails belongs to whatever address mends it. Once one.local has
// answered with its models, the key is tied to it and must not be sent to two.local.
it('takes a typed key along to a mended address, and not to the next server', async () => {
  // A set drops repeated requests and keeps the order of first appearance, so the final comparison
  // does not depend on how often a server was asked.
  const asked = new Set<string>();
  const { press, user, service } = showSettings('dictation', {
    answers: {
      providerProxyRequest({ requestId, url, headers }) {
        const { hostname } = new URL(url);
        // Joins the host and all header values, such as "one.local Bearer secret"; a request
        // without headers leaves the bare host.
        asked.add([hostname, ...headers.map(([, value]) => value)].join(' '));
        if (hostname === 'slip.local')
          return { ok: false, error: { name: 'Error', message: 'Nobody there' } };
        const chunk = new TextEncoder().encode('{"data":[{"id":"brain"}]}');
        service.push('onProviderProxyEvent', { type: 'chunk', requestId, chunk });
        service.push('onProviderProxyEvent', { type: 'end', requestId });
        return { ok: true, head: { status: 200, statusText: 'OK', headers: [] } };
      },
    },
  });
  const goTo = async (host: string) => {
    await user.clear(screen.getByLabelText('Endpoint URL'));
    // Enter commits the address. Without it the field would only hold text.
    await user.type(screen.getByLabelText('Endpoint URL'), `http://${host}/v1{Enter}`);
  };
  await press('Choose a model: Tidy up');
  await press('Your server', 'radio');
  await goTo('slip.local');
  await press(/Add API key/);
  await user.keyboard('secret{Enter}');
  await goTo('one.local');
  await screen.findByRole('radio', { name: /brain/ });
  await goTo('two.local');
  // Waits until the newest distinct request is for the last server; comparing earlier could miss
  // it.
  await waitFor(() => expect([...asked].at(-1)).toContain('two'));
  expect([...asked]).toEqual([
    'slip.local',
    'slip.local Bearer secret',
    'one.local Bearer secret',
    'two.local',
  ]);
});

// The key is entered while the address field is empty. Each address committed afterwards must be
// saved together with that key, the mistyped one and its correction alike.
it('ties a speech key that is typed first to the address that follows, also once that is mended', async () => {
  const { press, user, callsOf } = showSettings('dictation', {
    answers: { saveCustomTranscriptionKey: () => ({ success: true }) },
  });
  await press('Change Transcribe');
  await press('Your API key', 'radio');
  await press('Custom', 'radio');
  const address = screen.getByLabelText('Endpoint URL');
  await user.clear(address);
  await press(/Add API key/);
  await user.keyboard('secret{Enter}');
  for (const typed of ['http://slip.local/v1', 'http://one.local/v1']) {
    await user.clear(address);
    await user.type(address, `${typed}{Tab}`);
    // Flushed inside the loop, so that the pair for the first address is written out before the
    // second is typed.
    await flushPendingSecretWrites();
  }
  const tied = ['http://slip.local/v1', 'http://one.local/v1'].map((typed) => ['secret', typed]);
  // Only the last two calls count, as entering the key without an address may have caused earlier
  // ones.
  expect(callsOf('saveCustomTranscriptionKey').slice(-2)).toEqual(tied);
});

// The fake keyring cannot keep secrets, which must bring up the warning. The key is typed with a
// space at both ends, and must be saved without them.
it('hands a key to the service, never shows it again, and says when it will not last', async () => {
  const { press, user, callsOf } = showSettings('models', {
    answers: { canKeepSecretKeys: () => false, saveOpenAIKey: () => ({ success: true }) },
  });
  await user.click((await screen.findAllByRole('button', { name: /^Add key/ }))[0] as HTMLElement);
  await user.keyboard(' sk-a-very-secret-key {Enter}');
  await screen.findByText(/No keyring is open on this computer, so a key is kept only until Orvane closes/);
  expect(document.body.innerHTML).not.toContain('secret-key');

  // Neither an untouched box nor an edit that is called off touches the saved key, and Escape leaves the sheet open.
  for (const keys of ['{Enter}', 'other{Escape}']) {
    await press(/Edit API key/);
    await user.keyboard(keys);
  }
  await flushPendingSecretWrites();
  // Past its two buttons and out of the field
  await press(/Edit API key/);
  await user.keyboard('sk-left-by-tab{Tab}{Tab}{Tab}');
  await flushPendingSecretWrites();
  await press('Remove key');
  await flushPendingSecretWrites();
  // The exact list proves that the untouched box and the cancelled edit caused no call: only the
  // first key, the one left by Tab and the removal did.
  expect(callsOf('saveOpenAIKey')).toEqual([['sk-a-very-secret-key'], ['sk-left-by-tab'], ['']]);
});

// The check must start from entering the key alone; no model is picked and no test button pressed.
it('has the provider look at a key as soon as it is entered', async () => {
  const { press, user } = showSettings('models', {
    answers: {
      saveGroqKey: () => ({ success: true }),
      testProviderConnection: ({ provider }) =>
        provider === 'groq' ? { success: false, errorCode: 'credentialsRejected' } : { success: true },
    },
  });
  await press('Add key: Groq');
  await user.keyboard('wrong{Enter}');
  // The message may stand in more than one place, so all matches are accepted.
  await screen.findAllByText('The provider rejected these credentials.');
  expect(screen.queryByText('Connected')).toBeNull();
});

// Uploads and chat are both set to Groq, so the question must name both. Calling it off must not
// cause a single write of the key.
it('names the jobs that a key keeps going before it removes it', async () => {
  const { press, callsOf } = showSettings('models', {
    settings: {
      groqApiKey: 'saved',
      uploadTranscriptionMode: 'providers',
      uploadCloudTranscriptionProvider: 'groq',
      chatAgentMode: 'providers',
      chatAgentProvider: 'groq',
    },
    answers: { saveGroqKey: () => ({ success: true }) },
  });
  await press('Edit: Groq');
  await press('Remove key');
  await screen.findByText('In use for: Chat, Uploads. That stops working until you pick another model.');
  await press('Cancel');
  expect(callsOf('saveGroqKey')).toEqual([]);
});

// Three models are on disk. "small" is the stored Whisper model although dictation itself runs in
// the cloud, and "turbo" is named by the post-meeting engine, so only "tiny" may go.
it('clears only the models that no job uses, also by way of another job', async () => {
  const { press, callsOf } = showSettings('models', {
    settings: { whisperModel: 'small', transcriptionMode: 'providers', postMeetingEngineId: 'whisper:turbo' },
    answers: {
      listWhisperModels: () => listOf({ model: 'small' }, { model: 'turbo' }, { model: 'tiny' }),
      deleteWhisperModel: (model) => ({ success: true, model, deleted: true }),
    },
  });
  await press('Clear unused');
  await press('Delete models');
  await waitFor(() => expect(callsOf('deleteWhisperModel')).toEqual([['tiny']]));
});

// The order is the selected model, then the publishers by name, then models without a publisher.
// "~Qwen/a" falls under "qwen" beside "qwen/b" and sorts before it.
it('groups many models by publisher under the selected one, and steps over the headers', () => {
  const models = ['plain', 'qwen/b', '~Qwen/a', 'meta/x', 'meta/chosen'].map((value) => ({
    value,
    label: value,
  }));
  // Row indexes: 0 is the "selected" header, 1 the chosen model, 2 "meta", 3 x, 4 "qwen", 5 a, 6
  // b, 7 "other", 8 plain. Hence down from 1 skips the header at 2 and lands on 3, down from 8
  // stays there, and up from -1, where no row is active, starts at the end.
  const rows = buildModelRows(models, 'meta/chosen', '');
  expect(rows.map((row) => (row.kind === 'option' ? row.model.label : row.group))).toEqual([
    'selected',
    'meta/chosen',
    { name: 'meta' },
    'x',
    { name: 'qwen' },
    'a',
    'b',
    'other',
    'plain',
  ]);
  expect([
    nextOptionRow(rows, 1, 'down'),
    nextOptionRow(rows, 8, 'down'),
    nextOptionRow(rows, -1, 'up'),
  ]).toEqual([3, 8, 8]);
  // A search without a match still leaves two rows rather than an empty list.
  expect(buildModelRows(models, 'meta/chosen', 'nothing')).toHaveLength(2);
});
