/** SHA-256 of each published speech model file, by model. */
export const SPEECH_MODEL_DIGESTS = {
  'parakeet-tdt-0.6b-v3': '6fefaf2559ab8a61fadab051ead300786de5e7ec9067e2fc516adebce3276e27',
  'parakeet-unified-en-0.6b': 'ca2b9c76dbe9efb5d4e6da1f06a66a32bcdacb70abd4092128cab3b7586766fd',
  'nemotron-speech-streaming-en-0.6b': '05be33b2bf7226fc53b74427672113de999cbd0769cfaa340122469782318ae1',
  'nemotron-3.5-asr-streaming-0.6b': 'dd90735574cd80ffb097621827ee11c333d542ab6d5a9f1a8109eb57477b0d39',
  'cohere-transcribe-03-2026': 'ac57947cde699d868e241064ad4fc2d668785210984b3299df78f6e3c0da9b30',
  'selvara-v0.1.0': '73bcf13dd1a28467d4d57be36d222c7e0b85f8ef1d4c11cc79de5b86c3504693',
  'sherpa-onnx-pyannote-segmentation-3-0': 'ea4a4aae122d79f6357fec1182c8b8fe95e0a3f0917be33ca6315dc5f6260f24',
  '3dspeaker-campplus-en': 'e36a2f5905240f741eaf57b7974a83af4a1fd3aaa560eba9795d71464fb522a2',
  tiny: '8950abfda7b727630760dd35bcf5c3daa7631aff223a90f7728c0d2521dde10c',
  base: 'cae662172fd450bb0cd710a769079c05bfc5d8e35efa6576edc7d0377afdd4a2',
  small: '81db8ebbbbc69c6c6ad4a6aa92b76e0c08af547da236b9e2c9dbe1d8285a8130',
  medium: 'c082456a7766e23a18db084cd34b6ff510baef506548b897cc80e9b7d3e121c8',
  large: 'd35c416a85b807e9b5384915d6ebb4a9f7352713efd89857b45a242f473728a9',
  turbo: 'c3449cd99d19554da590a1d8a779f7c583577738f0bc8af1956d5f74bd51194a',
} as const;
