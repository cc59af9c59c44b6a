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

export interface VideoFrame {
  img: { data: Uint8ClampedArray; width: number; height: number };
  /** The frame's time in the video, in seconds. It identifies the reply. */
  currentTime: number;
}
export type MattingRequest = { clear: true } | { new: true } | VideoFrame;

export interface CutOutFrame {
  imgDataOut: { data: Uint8ClampedArray<ArrayBuffer>; width: number; height: number };
  currentTime: number;
}
/** An empty object if there is no model. */
export type MattingReply = 'did clear' | 'did new' | CutOutFrame | object;

const modelOutputs = ['fgr', 'pha', 'r1o', 'r2o', 'r3o', 'r4o'];

/**
 * Removes the background from the frames of a video. The model uses data from the previous frame, so frames have to be
 * processed in order. "new" starts a video, and "clear" ends it.
 */
export class Matting {
  private loading?: Promise<void>;
  private model?: GraphModel;
  private downsampleRatio?: Tensor;
  private modelStates: Tensor[] = [];

  /** `description` is the address of the model, and `folder` contains the runtime's binaries. */
  constructor(
    private readonly runtimeFolder: string,
    private readonly modelSource: Parameters<typeof loadGraphModel>[0],
  ) {}

  async handleRequest(request: MattingRequest): Promise<MattingReply> {
    await this.loadModelOnce();
    if ('clear' in request) return this.endVideo();
    return 'new' in request ? this.startVideo() : this.removeBackground(request);
  }

  /** Loads the model once. If that fails, the next request tries again. */
  private loadModelOnce(): Promise<void> {
    this.loading ??= this.loadModel().catch((error: unknown) => {
      this.loading = undefined;
      throw error;
    });
    return this.loading;
  }

  private async loadModel(): Promise<void> {
    setWasmPaths(this.runtimeFolder);
    await setBackend('wasm');
    if (!getKernel('Mod', 'wasm')) {
      registerKernel(modKernel);
    }
    await ready();
    this.model = await loadGraphModel(this.modelSource);
    this.downsampleRatio = scalar(0.5);
  }

  private endVideo(): 'did clear' {
    for (const state of this.modelStates) {
      state.dispose();
    }
    this.modelStates = [];
    disposeVariables();
    return 'did clear';
  }

  private startVideo(): 'did new' {
    for (const state of this.modelStates) {
      state.dispose();
    }
    this.modelStates = [1, 2, 3, 4].map(() => scalar(0));
    return 'did new';
  }

  private async removeBackground({
    img: { data, width, height },
    currentTime,
  }: VideoFrame): Promise<CutOutFrame | object> {
    const { model, downsampleRatio } = this;
    if (!model || !downsampleRatio) return {};
    if (data.length !== 4 * width * height) throw new Error('The picture has another size');
    if (!this.modelStates.length) throw new Error('No film has begun');

    const src = tidy(() => {
      const pixels = tensor3d(
        new Uint8Array(data.buffer, data.byteOffset, data.length),
        [height, width, 4],
        'int32',
      );
      const colours = slice(pixels, [0, 0, 0], [height, width, 3]);
      return div<Tensor>(cast(expandDims(colours, 0), 'float32'), 255);
    });
    const [r1i, r2i, r3i, r4i] = this.modelStates as [Tensor, Tensor, Tensor, Tensor];
    try {
      const answer = await model.executeAsync(
        { src, r1i, r2i, r3i, r4i, downsample_ratio: downsampleRatio },
        modelOutputs,
      );
      const [fgr, pha, ...states] = answer as [Tensor, Tensor, ...Tensor[]];
      const joined = tidy(() =>
        concat(
          [fgr, pha].map((part) => cast(mul(squeeze(part, [0]), 255), 'int32')),
          2,
        ),
      );
      const [rows = 0, columns = 0] = joined.shape;
      const values = await joined.data();
      for (const tensor of [joined, fgr, pha, ...this.modelStates]) {
        tensor.dispose();
      }
      this.modelStates = states;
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
const modKernel: KernelConfig = {
  kernelName: 'Mod',
  backendName: 'wasm',
  kernelFunc: ({ inputs }) => {
    const { a, b } = inputs as unknown as { a: Tensor; b: Tensor };
    return tidy(() => sub(a, mul(div(a, b), b)));
  },
};
