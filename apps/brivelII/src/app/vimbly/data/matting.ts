import { setWasmPaths } from '@tensorflow/tfjs-backend-wasm';
import { type GraphModel, loadGraphModel } from '@tensorflow/tfjs-converter';
import {
  cast,
  concat,
  disposeVariables,
  div,
  expandDims,
  getKernel,
  type KernelConfig,
  mul,
  ready,
  registerKernel,
  scalar,
  setBackend,
  slice,
  squeeze,
  sub,
  type Tensor,
  tensor3d,
  tidy,
} from '@tensorflow/tfjs-core';

export interface Frame {
  img: { data: Uint8ClampedArray; width: number; height: number };
  /** The frame's time in the video, in seconds. It identifies the reply. */
  currentTime: number;
}
export type MattingRequest = { clear: true } | { new: true } | Frame;

export interface Matted {
  imgDataOut: { data: Uint8ClampedArray<ArrayBuffer>; width: number; height: number };
  currentTime: number;
}
/** An empty object if there is no model. */
export type MattingReply = 'did clear' | 'did new' | Matted | object;

const outputs = ['fgr', 'pha', 'r1o', 'r2o', 'r3o', 'r4o'];

/**
 * Removes the background from the frames of a video. The model uses data from the previous frame, so frames have to be
 * processed in order. "new" starts a video, and "clear" ends it.
 */
export class Matting {
  private started?: Promise<void>;
  private model?: GraphModel;
  private ratio?: Tensor;
  private states: Tensor[] = [];

  /** `description` is the address of the model, and `folder` contains the runtime's binaries. */
  constructor(
    private readonly folder: string,
    private readonly description: Parameters<typeof loadGraphModel>[0],
  ) {}

  async answer(request: MattingRequest): Promise<MattingReply> {
    await this.start();
    if ('clear' in request) return this.clear();
    return 'new' in request ? this.begin() : this.matte(request);
  }

  /** Loads the model once. If that fails, the next request tries again. */
  private start(): Promise<void> {
    this.started ??= this.load().catch((error: unknown) => {
      this.started = undefined;
      throw error;
    });
    return this.started;
  }

  private async load(): Promise<void> {
    setWasmPaths(this.folder);
    await setBackend('wasm');
    if (!getKernel('Mod', 'wasm')) {
      registerKernel(mod);
    }
    await ready();
    this.model = await loadGraphModel(this.description);
    this.ratio = scalar(0.5);
  }

  private clear(): 'did clear' {
    for (const state of this.states) {
      state.dispose();
    }
    this.states = [];
    disposeVariables();
    return 'did clear';
  }

  private begin(): 'did new' {
    for (const state of this.states) {
      state.dispose();
    }
    this.states = [1, 2, 3, 4].map(() => scalar(0));
    return 'did new';
  }

  private async matte({ img: { data, width, height }, currentTime }: Frame): Promise<Matted | object> {
    const { model, ratio } = this;
    if (!model || !ratio) return {};
    if (data.length !== 4 * width * height) throw new Error('The picture has another size');
    if (!this.states.length) throw new Error('No film has begun');

    const src = tidy(() => {
      const pixels = tensor3d(
        new Uint8Array(data.buffer, data.byteOffset, data.length),
        [height, width, 4],
        'int32',
      );
      const colours = slice(pixels, [0, 0, 0], [height, width, 3]);
      return div<Tensor>(cast(expandDims(colours, 0), 'float32'), 255);
    });
    const [r1i, r2i, r3i, r4i] = this.states as [Tensor, Tensor, Tensor, Tensor];
    try {
      const answer = await model.executeAsync({ src, r1i, r2i, r3i, r4i, downsample_ratio: ratio }, outputs);
      const [fgr, pha, ...states] = answer as [Tensor, Tensor, ...Tensor[]];
      const joined = tidy(() =>
        concat(
          [fgr, pha].map((part) => cast(mul(squeeze(part, [0]), 255), 'int32')),
          2,
        ),
      );
      const [rows = 0, columns = 0] = joined.shape;
      const values = await joined.data();
      for (const tensor of [joined, fgr, pha, ...this.states]) {
        tensor.dispose();
      }
      this.states = states;
      return {
        imgDataOut: { data: new Uint8ClampedArray(values), width: columns, height: rows },
        currentTime,
      };
    } finally {
      src.dispose();
    }
  }
}

/** The runtime doesn't include this operation, but the model needs it. */
const mod: KernelConfig = {
  kernelName: 'Mod',
  backendName: 'wasm',
  kernelFunc: ({ inputs }) => {
    const { a, b } = inputs as unknown as { a: Tensor; b: Tensor };
    return tidy(() => sub(a, mul(div(a, b), b)));
  },
};
