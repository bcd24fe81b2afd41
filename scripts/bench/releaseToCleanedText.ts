import { prepareHome } from '../../tests/desktop/orvane.ts';
import { startProviderServer } from '../../tests/servers/providers/providerServer.ts';
import type { Figure } from './figure.ts';
import { releaseToText } from './releaseToText.ts';
import { ANSWER, type Stage } from './stage.ts';

/** The words that were spoken, as any other answer would be refused. */
const CLEANED = ANSWER.replace('.', '!');

/** With a language model that answers at once. The stage is left without a clean-up again. */
export async function releaseToCleanedText(stage: Stage): Promise<Figure> {
  const server = await startProviderServer();
  server.world.reply = () => ({ text: CLEANED });
  await prepareHome(stage.desktop, {
    settings: { cleanupMode: 'self-hosted', cleanupRemoteUrl: server.localUrl, cleanupModel: 'any' },
  });
  const application = await stage.startReady();
  try {
    const figure = await releaseToText(stage, CLEANED);
    return { ...figure, name: 'Dictation key up to the cleaned text', aim: 120 };
  } finally {
    await Promise.all([application.quit(), server.stop()]);
    await prepareHome(stage.desktop, { settings: { cleanupModel: '' } });
  }
}
