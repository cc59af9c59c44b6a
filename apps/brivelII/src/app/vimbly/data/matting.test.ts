/*
 * Checks the order of requests, the pixels, the release of tensors and the retry after a failed
 * load, by running `Matting` with a tiny model on the real WebAssembly backend.
 */
import { memory } from '@tensorflow/tfjs-core';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { expect, it } from 'vitest';
import { tinyModel } from '../testing';
import { Matting, type CutOutFrame } from './matting';

const wasm = `${dirname(createRequire(import.meta.url).resolve('@tensorflow/tfjs-backend-wasm'))}/`;
const frame = (currentTime: number) => ({
  // One white and one black pixel.
  img: { data: new Uint8ClampedArray([255, 255, 255, 9, 0, 0, 0, 9]), width: 2, height: 1 },
  currentTime,
});

it('processes frames one after another, and keeps no data of them', async () => {
  const matting = new Matting(wasm, { load: async () => tinyModel() });
  expect(await matting.handleRequest({ clear: true })).toBe('did clear');
  // Clearing leaves no model states behind, so a frame is refused until "new" creates them.
  await expect(matting.handleRequest(frame(0))).rejects.toThrow('No film');
  expect(await matting.handleRequest({ new: true })).toBe('did new');
  const first = (await matting.handleRequest(frame(0.5))) as CutOutFrame;
  expect(first).toMatchObject({ currentTime: 0.5, imgDataOut: { width: 2, height: 1 } });
  expect([...first.imgDataOut.data]).toEqual([255, 255, 255, 255, 0, 0, 0, 0]);

  // Counted after the first frame, when four states are already held. Each further frame replaces
  // these four, so a higher number would mean that a tensor wasn't disposed of.
  const { numTensors } = memory();
  for (let time = 1; time < 5; time++) {
    await matting.handleRequest(frame(time));
  }
  expect(memory().numTensors).toBe(numTensors);
});

it('loads the model again after it failed', async () => {
  let tries = 0;
  const load = async () => {
    // The first call sees 0 and throws, the second sees 1 and succeeds. It only happens because a
    // failed load clears the remembered promise.
    if (!tries++) throw new Error('Not there');
    return tinyModel();
  };
  const matting = new Matting(wasm, { load });
  await expect(matting.handleRequest({ new: true })).rejects.toThrow('Not there');
  expect(await matting.handleRequest({ new: true })).toBe('did new');
});
