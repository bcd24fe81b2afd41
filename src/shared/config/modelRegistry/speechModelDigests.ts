/** SHA-256 of each published speech model file, by model. */
export const SPEECH_MODEL_DIGESTS = {
  // No archive of these is published yet, so a download of one is refused.
  'parakeet-tdt-0.6b-v3': '6fefaf2559ab8a61fadab051ead300786de5e7ec9067e2fc516adebce3276e27',
  'parakeet-unified-en-0.6b': 'ca2b9c76dbe9efb5d4e6da1f06a66a32bcdacb70abd4092128cab3b7586766fd',
  'nemotron-speech-streaming-en-0.6b': '05be33b2bf7226fc53b74427672113de999cbd0769cfaa340122469782318ae1',
  'nemotron-3.5-asr-streaming-0.6b': 'dd90735574cd80ffb097621827ee11c333d542ab6d5a9f1a8109eb57477b0d39',
  'cohere-transcribe-03-2026': 'ac57947cde699d868e241064ad4fc2d668785210984b3299df78f6e3c0da9b30',
  'selvara-v0.1.0': '73bcf13dd1a28467d4d57be36d222c7e0b85f8ef1d4c11cc79de5b86c3504693',
  'sherpa-onnx-pyannote-segmentation-3-0': 'ea4a4aae122d79f6357fec1182c8b8fe95e0a3f0917be33ca6315dc5f6260f24',
  '3dspeaker-campplus-en': 'e36a2f5905240f741eaf57b7974a83af4a1fd3aaa560eba9795d71464fb522a2',

  tiny: 'f054d6a8de7417c2deab366f27f5ad8fbd71456eeabda86f283679eb154159b2',
  base: '51c10c296693adb435755a5ccb7a87fd6d7e9f1f44a138371c295c83c9859bfd',
  small: 'd539468436a226afe22c904818a11cf3b227eb8b05669a4affbfc3963d3123a9',
  medium: '5e58e9d673268bae1e8b9336e98aa0c9d5f56c43e0b1689a309e1152e3c0ae4c',
  large: '12901af75e12ff6e8a0161264c9c4ad68d21e28779bda3c37a33c5efc7ec2f15',
  turbo: '53c8ad46d2270e1e975aa0b1c2d727ddb91ad48fcf7c2eaaeccd5ca377abde76',
} as const;
