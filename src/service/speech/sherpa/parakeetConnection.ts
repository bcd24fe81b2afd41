import { WebSocket } from 'ws';

/** Of all audio that the servers take: one channel of 32-bit values from -1 to 1. */
export const SAMPLE_RATE = 16_000;

/** The samples are never squeezed: that would take longer than sending them. */
export const connectTo = (port: number): WebSocket =>
  new WebSocket(`ws://127.0.0.1:${port}`, { perMessageDeflate: false });
