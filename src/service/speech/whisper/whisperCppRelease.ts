import { getBinaryRelease } from '../../core/network/downloads/binaryReleases.ts';

/** All builds of the whisper server come from one release. */
export const WHISPER_CPP_COMPONENT = 'whisper-cpp';
export const WHISPER_CPP_TAG = getBinaryRelease(WHISPER_CPP_COMPONENT).tag;

/** Of Microsoft's compiler. A server on Windows does not start without them. */
export const WINDOWS_MSVC_RUNTIME_LIBRARIES = [
  'msvcp140.dll',
  'vcruntime140.dll',
  'vcruntime140_1.dll',
  'vcomp140.dll',
] as const;
