// Converts the microphone's samples to the format that the core expects.
import { DICTATION_SAMPLE_RATE } from "@velmora/shared/utils/dictation.ts";

/** 200 ms of 16-bit samples. */
export const DICTATION_CHUNK_BYTES = 6400;

/** Each output sample is the average of the input samples for its time. An incomplete one at the end is dropped. */
export function toPcm(samples: Float32Array, sampleRate: number): Uint8Array {
  const ratio = sampleRate / DICTATION_SAMPLE_RATE;
  const count = Math.floor(samples.length / ratio);
  const pcm = new DataView(new ArrayBuffer(count * 2));
  for (let index = 0; index < count; index++) {
    const range = samples.subarray(Math.floor(index * ratio), Math.floor((index + 1) * ratio));
    // A headset may record with less than the target rate. Each sample is repeated then, because silence in between
    // would sound like a buzz.
    const mean = range.length > 0 ? sum(range) / range.length : samples[Math.floor(index * ratio)]!;
    const value = Math.max(-1, Math.min(1, mean));
    pcm.setInt16(index * 2, Math.trunc(value * (value < 0 ? 32768 : 32767)), true);
  }
  return new Uint8Array(pcm.buffer);
}

const sum = (samples: Float32Array) => samples.reduce((total, sample) => total + sample, 0);

export function peakOf(samples: Float32Array): number {
  return samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
}

export function concatBuffers(buffers: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(buffers.reduce((length, buffer) => length + buffer.length, 0));
  let at = 0;
  for (const buffer of buffers) {
    joined.set(buffer, at);
    at += buffer.length;
  }
  return joined;
}

export function takeBufferChunk(buffer: Uint8Array, size: number): { chunk: Uint8Array | null; rest: Uint8Array } {
  if (buffer.length < size) return { chunk: null, rest: buffer };
  return { chunk: buffer.slice(0, size), rest: buffer.slice(size) };
}
