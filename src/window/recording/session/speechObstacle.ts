import type { Bridge } from '../../../shared/bridge/index.ts';
import { type Failure, failureOf } from '../../../shared/codedError.ts';
import { jobRoute, type SettingsFields } from '../../settings/index.ts';
import { getAPIKey } from '../transcription/transcriptionKey.ts';

export type ObstacleBridge = Pick<Bridge, 'getSecretKeyStatus'>;

/** Why no provider or server would hear a dictation, whatever is said. All else shows when it is transcribed. */
export async function speechObstacle(
  settings: SettingsFields,
  bridge: ObstacleBridge,
): Promise<Failure | null> {
  const route = jobRoute(settings, 'dictation');
  if (route.mode === 'local') return null;
  if (route.lacks === 'address') return { message: 'No server address', code: 'CUSTOM_ENDPOINT_INVALID' };
  return getAPIKey(route, settings, bridge).then(() => null, failureOf);
}
