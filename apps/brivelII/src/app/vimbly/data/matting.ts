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
  /** The frame's time in the video, in seconds. The reply has the same time. */
  currentTime: number;
}
export type MattingRequest = { clear: true } | { new: true } | VideoFrame;

export interface CutOutFrame {
  imgDataOut: { data: Uint8ClampedArray<ArrayBuffer>; width: number; height: number };
  currentTime: number;
}
/** The reply of the worker. It is an empty object if there is no model. */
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

  /** `runtimeFolder` contains the binaries of the library. */
  constructor(
    private readonly runtimeFolder: string,
    private readonly modelSource: Parameters<typeof loadGraphModel>[0],
  ) {}

  async handleRequest(request: MattingRequest): Promise<MattingReply> {
    await this.loadModelOnce();
    if ('clear' in request) return this.endVideo();
    if ('new' in request) return this.startVideo();
    return this.removeBackground(request);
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
    this.releaseStates();
    this.modelStates = [];
    disposeVariables();
    return 'did clear';
  }

  private releaseStates(): void {
    for (const state of this.modelStates) {
      state.dispose();
    }
  }

  private startVideo(): 'did new' {
    this.releaseStates();
    this.modelStates = [1, 2, 3, 4].map(() => scalar(0));
    return 'did new';
  }

  private async removeBackground({ img, currentTime }: VideoFrame): Promise<CutOutFrame | object> {
    const { model, downsampleRatio } = this;
    if (!model || !downsampleRatio) return {};
    if (img.data.length !== 4 * img.width * img.height) throw new Error('The picture has another size');
    if (!this.modelStates.length) throw new Error('No film has begun');

    const src = toModelInput(img);
    const [r1i, r2i, r3i, r4i] = this.modelStates as [Tensor, Tensor, Tensor, Tensor];
    try {
      const inputs = { src, r1i, r2i, r3i, r4i, downsample_ratio: downsampleRatio };
      const results = await model.executeAsync(inputs, modelOutputs);
      const [colours, opacity, ...newStates] = results as [Tensor, Tensor, ...Tensor[]];
      const pixels = joinChannels(colours, opacity);
      const [height = 0, width = 0] = pixels.shape;
      const values = await pixels.data();
      for (const tensor of [pixels, colours, opacity, ...this.modelStates]) {
        tensor.dispose();
      }
      this.modelStates = newStates;
      return { imgDataOut: { data: new Uint8ClampedArray(values), width, height }, currentTime };
    } finally {
      src.dispose();
    }
  }
}

/** Calculates the remainder of a division. The model needs this operation, but the library doesn't include it. */
const modKernel: KernelConfig = {
  kernelName: 'Mod',
  backendName: 'wasm',
  kernelFunc: ({ inputs }) => {
    const { a, b } = inputs as unknown as { a: Tensor; b: Tensor };
    return tidy(() => sub(a, mul(div(a, b), b)));
  },
};

/** Converts a picture into the model's format: red, green and blue as numbers from 0 to 1. */
function toModelInput({ data, width, height }: VideoFrame['img']): Tensor {
  return tidy(() => {
    const bytes = new Uint8Array(data.buffer, data.byteOffset, data.length);
    const pixels = tensor3d(bytes, [height, width, 4], 'int32');
    const colours = slice(pixels, [0, 0, 0], [height, width, 3]);
    return div<Tensor>(cast(expandDims(colours, 0), 'float32'), 255);
  });
}

/** Joins the colours and the opacity of each pixel, as numbers from 0 to 255. */
function joinChannels(colours: Tensor, opacity: Tensor): Tensor {
  const pixelAxis = 2;
  return tidy(() => {
    const channels = [colours, opacity].map((channel) => cast(mul(squeeze(channel, [0]), 255), 'int32'));
    return concat(channels, pixelAxis);
  });
}
