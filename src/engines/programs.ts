const MACHINE = `${process.platform}-${process.arch}`;

/** Each program's name in `resources/bin`, and the file in this folder that it starts with. */
export const ENGINE_PROGRAMS: Readonly<Record<string, string>> = {
  [`qdrant-${MACHINE}`]: 'vectors/vectorServer.ts',
  onnxWorker: 'onnx/onnxWorker.ts',
  groupVoices: 'voices/groupVoices.ts',
  [`sherpa-onnx-ws-${MACHINE}`]: 'sherpa/offlineServer.ts',
  [`sherpa-onnx-online-ws-${MACHINE}`]: 'sherpa/onlineServer.ts',
  [`sherpa-onnx-diarize-${MACHINE}`]: 'diarize/diarizeProgram.ts',
};
