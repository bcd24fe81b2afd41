/** What telephones, recorders and programs for calls write into their files' names, in the languages of Orvane. */
const WORDS_OF_RECORDERS = new Set(
  [
    'audio call clip copy download file memo note new output phone rec recording screen sound standard track',
    'screencast untitled video videoplayback voice',
    'aud dji dsc gmt img mov mvi ptt vid waptt whatsapp zoom',
    // Between a kind and a date: "Screencast from 2024-03-11", "Audio de WhatsApp 2024-03-11 a las 14.22.01"
    'from las ore vom',
    'anruf aufnahme aufzeichnung bildschirmaufnahme bildschirmaufzeichnung datei neue sprachaufnahme sprachmemo',
    'sprachnotiz',
    'grabación llamada nota nueva voz',
    'appel enregistrement mémo nouveau nouvel vocal',
    'chiamata nuova registrazione vocale',
    'áudio chamada gravação nova',
    'аудио вызов голосовая голосовое запись новая',
    'ボイスメモ 新規 新規録音 録音',
    '录音 新录音 语音备忘录 音频 新錄音 錄音 語音備忘錄 音訊',
    'تسجيل جديد صوتي مكالمة',
  ].flatMap((line) => line.split(' ')),
);

const NO_NAME = /\p{N}|^[\p{Script=Latin}\p{Script=Cyrillic}]{1,2}$/u;

/** Whether somebody has given a recording this name, and no device: "Interview with Ana 2", not "New Recording 2". */
export const isNamedByHand = (name: string): boolean =>
  name
    .normalize('NFC')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u)
    .some((word) => word !== '' && !NO_NAME.test(word) && !WORDS_OF_RECORDERS.has(word));
