/** SHA-256 of each published speech model file, by model. */
export const SPEECH_MODEL_DIGESTS = {
  'parakeet-tdt-0.6b-v3': '20b4a35a7b9e62cd5b3985393bb1c3a620228404c7cc377acacb035cd23f0527',
  'parakeet-unified-en-0.6b': '9180bad3f46712d7ec1555d77951646c3275efe259c9db128eb00d9303e26f84',
  'nemotron-speech-streaming-en-0.6b': '9ec5f23946de7de39ddc8a0be256156097d72772cf5be8fc2d8fb854bd259e69',
  'nemotron-3.5-asr-streaming-0.6b': '7fcbbe99e8959bbb6f4d139203dd80b67ced023e099c81ebef71cd03142c4961',
  'cohere-transcribe-03-2026': 'ad836f15b561d9d1a6329f6a147ef7feeabdc65dfded656a04f070f9d80bdb1e',
  'selvara-v0.1.0': '7a13ecbf0e75d85ebe269089bb35c2fc88a25464d17339c64ddb013f586578af',

  // Not published yet, so a download of one is refused.
  'sherpa-onnx-pyannote-segmentation-3-0': 'ea4a4aae122d79f6357fec1182c8b8fe95e0a3f0917be33ca6315dc5f6260f24',
  '3dspeaker-campplus-en': 'e36a2f5905240f741eaf57b7974a83af4a1fd3aaa560eba9795d71464fb522a2',

  tiny: 'f054d6a8de7417c2deab366f27f5ad8fbd71456eeabda86f283679eb154159b2',
  base: '51c10c296693adb435755a5ccb7a87fd6d7e9f1f44a138371c295c83c9859bfd',
  small: 'd539468436a226afe22c904818a11cf3b227eb8b05669a4affbfc3963d3123a9',
  medium: '5e58e9d673268bae1e8b9336e98aa0c9d5f56c43e0b1689a309e1152e3c0ae4c',
  large: '12901af75e12ff6e8a0161264c9c4ad68d21e28779bda3c37a33c5efc7ec2f15',
  turbo: '53c8ad46d2270e1e975aa0b1c2d727ddb91ad48fcf7c2eaaeccd5ca377abde76',
} as const;
