import type { BrowserContext } from 'playwright-core';

/** A page opens the microphone and plays without a click, and reaches itself on a machine without a network. */
export const CALLS_ALLOWED = [
  '--use-fake-ui-for-media-stream',
  '--autoplay-policy=no-user-gesture-required',
  '--allow-loopback-in-peer-connection',
];

/** Runs in the page, which plays both ends. As in every such call, its sound is open from the join to the leaving. */
async function openCall() {
  const [own, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
  own.onicecandidate = ({ candidate }) => void other.addIceCandidate(candidate ?? undefined);
  other.onicecandidate = ({ candidate }) => void own.addIceCandidate(candidate ?? undefined);
  const { sender } = own.addTransceiver('audio');
  // The others' computer has no loudspeaker here: its sound would be one more on this desktop
  const there = new AudioContext({ sinkId: { type: 'none' } } as AudioContextOptions);
  const others = there.createMediaStreamDestination();
  const loudspeaker = new Audio();
  own.ontrack = ({ track }) => {
    loudspeaker.srcObject = new MediaStream([track]);
    void loudspeaker.play();
  };
  let microphone: MediaStreamTrack | undefined;

  const mute = async () => {
    microphone?.stop();
    await sender.replaceTrack(null);
  };
  return {
    async unmute() {
      [microphone] = (await navigator.mediaDevices.getUserMedia({ audio: true })).getAudioTracks();
      await sender.replaceTrack(microphone ?? null);
    },
    /** Lets go of the microphone, as some pages do. */
    mute,
    async join() {
      await own.setLocalDescription();
      await other.setRemoteDescription(own.localDescription as RTCSessionDescription);
      for (const track of others.stream.getTracks()) other.addTrack(track, others.stream);
      await other.setLocalDescription();
      await own.setRemoteDescription(other.localDescription as RTCSessionDescription);
    },
    /** Settles when the others have said it. */
    async hear(speech: string) {
      const voice = there.createBufferSource();
      voice.buffer = await there.decodeAudioData(await (await fetch(speech)).arrayBuffer());
      voice.connect(others);
      voice.start();
      await new Promise((settle) => {
        voice.onended = settle;
      });
    },
    async leave() {
      await mute();
      own.close();
      other.close();
      loudspeaker.srcObject = null;
      await there.close();
    },
  };
}

export type WebCall = Awaited<ReturnType<typeof openWebCall>>;

/** A tab with a call that its user has yet to join. */
export async function openWebCall(calls: BrowserContext, link: string) {
  const page = await calls.newPage();
  await page.goto(link);
  const call = await page.evaluateHandle(openCall);
  return {
    unmute: () => call.evaluate((one) => one.unmute()),
    join: () => call.evaluate((one) => one.join()),
    mute: () => call.evaluate((one) => one.mute()),
    hear: (speech: string) => call.evaluate((one, sound) => one.hear(sound), speech),
    async leave() {
      await call.evaluate((one) => one.leave());
      await page.close();
    },
  };
}
