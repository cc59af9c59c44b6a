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

  /** `runtimeFolder` contains the WebAssembly files of the library that runs the model. */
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
    const bytesPerPixel = 4;
    const hasRightSize = img.data.length === bytesPerPixel * img.width * img.height;
    if (!hasRightSize) throw new Error('The picture has another size');
    if (!this.modelStates.length) throw new Error('No film has begun');

    const picture = toModelInput(img);
    try {
      const person = await this.cutOutPerson(model, downsampleRatio, picture);
      const [height = 0, width = 0] = person.shape;
      const pixels = await person.data();
      person.dispose();
      return { imgDataOut: { data: new Uint8ClampedArray(pixels), width, height }, currentTime };
    } finally {
      picture.dispose();
    }
  }

  /** Runs the model, and keeps its new states for the next frame. The result has transparent pixels. */
  private async cutOutPerson(model: GraphModel, downsampleRatio: Tensor, picture: Tensor): Promise<Tensor> {
    const [r1i, r2i, r3i, r4i] = this.modelStates as [Tensor, Tensor, Tensor, Tensor];
    const inputs = { src: picture, r1i, r2i, r3i, r4i, downsample_ratio: downsampleRatio };
    const results = await model.executeAsync(inputs, modelOutputs);
    const [colours, opacity, ...newStates] = results as [Tensor, Tensor, ...Tensor[]];
    const person = joinChannels(colours, opacity);
    for (const tensor of [colours, opacity, ...this.modelStates]) {
      tensor.dispose();
    }
    this.modelStates = newStates;
    return person;
  }
}

/** The remainder of a division (modulo). The model needs this operation, but the library doesn't include it. */
const modKernel: KernelConfig = {
  kernelName: 'Mod',
  backendName: 'wasm',
  kernelFunc: ({ inputs }) => {
    const { a, b } = inputs as unknown as { a: Tensor; b: Tensor };
    return tidy(() => {
      const dividedPart = mul(div(a, b), b);
      return sub(a, dividedPart);
    });
  },
};

/** Converts a picture into the model's format: red, green and blue as numbers from 0 to 1. */
function toModelInput({ data, width, height }: VideoFrame['img']): Tensor {
  return tidy(() => {
    const bytes = new Uint8Array(data.buffer, data.byteOffset, data.length);
    const pixels = tensor3d(bytes, [height, width, 4], 'int32');
    const colours = slice(pixels, [0, 0, 0], [height, width, 3]);
    const listOfOneFrame = expandDims(colours, 0);
    return div<Tensor>(cast(listOfOneFrame, 'float32'), 255);
  });
}

/** The axis of a picture's data with the colours of a pixel. The others are its height and width. */
const CHANNEL_AXIS = 2;

/** Joins the colours and the opacity of each pixel, as numbers from 0 to 255. */
function joinChannels(colours: Tensor, opacity: Tensor): Tensor {
  const toBytes = (channel: Tensor) => {
    const channelOfFrame = squeeze(channel, [0]);
    return cast(mul(channelOfFrame, 255), 'int32');
  };
  return tidy(() => concat([toBytes(colours), toBytes(opacity)], CHANNEL_AXIS));
}
