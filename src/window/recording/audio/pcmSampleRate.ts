export const PCM_SAMPLE_RATE = 16_000;
