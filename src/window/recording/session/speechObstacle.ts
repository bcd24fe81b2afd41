import type { Bridge } from '../../../shared/bridge/index.ts';
import { type Failure, failureOf } from '../../../shared/codedError.ts';
import { isSherpaLocalProvider } from '../../../shared/speech/parakeetModelInfo.ts';
import { jobRoute, type SettingsFields } from '../../settings/index.ts';
import { getAPIKey } from '../transcription/transcriptionKey.ts';

export type ObstacleBridge = Pick<
  Bridge,
  'checkModelStatus' | 'checkParakeetModelStatus' | 'getSecretKeyStatus'
>;

async function modelObstacle(family: string, model: string, bridge: ObstacleBridge): Promise<Failure | null> {
  const [name, { downloaded }] = isSherpaLocalProvider(family)
    ? ['Parakeet', await bridge.checkParakeetModelStatus(model)]
    : ['Whisper', await bridge.checkModelStatus(model)];
  return downloaded === false
    ? {
        message: `${name} model "${model}" not downloaded`,
        messageKey: 'hooks.audioRecording.reasons.modelMissing',
        messageParams: { name, model },
      }
    : null;
}

/** Why nobody would hear a dictation, whatever is said. All else shows when it is transcribed. */
export async function speechObstacle(
  settings: SettingsFields,
  bridge: ObstacleBridge,
): Promise<Failure | null> {
  const route = jobRoute(settings, 'dictation');
  if (route.mode === 'local') return modelObstacle(route.provider, route.model, bridge);
  if (route.lacks === 'address') return { message: 'No server address', code: 'CUSTOM_ENDPOINT_INVALID' };
  return getAPIKey(route, settings, bridge).then(() => null, failureOf);
}
