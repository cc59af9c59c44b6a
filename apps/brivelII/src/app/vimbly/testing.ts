/*
 * Builds a tiny TensorFlow.js graph model in memory, so no model file has to be loaded. The graph
 * passes the picture through as `fgr`, averages its colour channels into `pha`, and adds the ratio
 * to each of the four states.
 */
import type { io } from '@tensorflow/tfjs-core';

/**
 * Sizes are strings, as protobuf's JSON form writes 64-bit integers. A size of -1 stays open, and
 * an empty shape declares a scalar.
 */
const placeholder = (name: string, shape: number[]) => ({
  name,
  op: 'Placeholder',
  attr: {
    dtype: { type: 'DT_FLOAT' },
    shape: { shape: { dim: shape.map((size) => ({ size: String(size) })) } },
  },
});
const float = { T: { type: 'DT_FLOAT' } };

/**
 * A small model for tests, with the same inputs and outputs as a real one. The brighter a pixel is, the more of it is
 * kept.
 */
export function tinyModel(): io.ModelArtifacts {
  const states = [1, 2, 3, 4];
  // A state changes visibly with each run: 0 with a ratio of 0.5 comes out as 0.5, and as 1 when
  // it is fed back in.
  const node = [
    placeholder('src', [1, -1, -1, 3]),
    placeholder('downsample_ratio', []),
    ...states.map((number) => placeholder(`r${number}i`, [])),
    {
      name: 'axis',
      op: 'Const',
      attr: {
        dtype: { type: 'DT_INT32' },
        value: { tensor: { dtype: 'DT_INT32', tensorShape: { dim: [{ size: '1' }] } } },
      },
    },
    { name: 'fgr', op: 'Identity', input: ['src'], attr: float },
    {
      name: 'pha',
      op: 'Mean',
      input: ['src', 'axis'],
      attr: { ...float, Tidx: { type: 'DT_INT32' }, keep_dims: { b: true } },
    },
    ...states.map((number) => ({
      name: `r${number}o`,
      op: 'AddV2',
      input: [`r${number}i`, 'downsample_ratio'],
      attr: float,
    })),
  ];
  // The bytes belong to the `axis` node through the shared name. Axis 3 holds the channels, so a
  // pixel of 0.2, 0.4, 0.6 gives 0.4.
  return {
    format: 'graph-model',
    modelTopology: { node, library: {}, versions: { producer: 1 } },
    weightSpecs: [{ name: 'axis', shape: [1], dtype: 'int32' }],
    weightData: new Int32Array([3]).buffer,
  };
}
