import { Service } from '@angular/core';
import type { CutOutFrame, MattingReply, MattingRequest } from './matting';

const MODEL_URL = './assets/vimbly/video-matting/model/model.json';
/** Loading the model takes long, so the worker needs much time for its first reply. */
const REPLY_TIMEOUT_MS = 30_000;

const isCutOutFrame = (reply?: MattingReply): reply is CutOutFrame =>
  typeof reply === 'object' && 'imgDataOut' in reply;

/**
 * Removes the background from the camera's picture or from a video. The worker that does this is loaded when it is
 * first needed.
 */
@Service()
export class CameraOverlayService {
  private worker?: Worker;
  private availability?: Promise<boolean>;
  private lastReply: Promise<unknown> = Promise.resolve();

  /** True if this installation has the model that finds people in a picture. Not every installation includes it. */
  isAvailable(): Promise<boolean> {
    this.availability ??= this.checkModel();
    return this.availability;
  }

  private async checkModel(): Promise<boolean> {
    try {
      const response = await fetch(MODEL_URL);
      return response.ok && !!response.headers.get('content-type')?.includes('json');
    } catch {
      return false;
    }
  }

  async serviceStart(): Promise<void> {
    const isAvailable = await this.isAvailable();
    if (isAvailable) {
      this.startWorkerOnce();
    }
  }

  async clearWorker(): Promise<void> {
    if (this.worker) {
      await this.sendRequest({ clear: true });
    }
  }

  async newWorker(): Promise<void> {
    await this.sendRequest({ new: true });
  }

  /** Draws the current frame of a video at the given size. Returns undefined if the video has no picture yet. */
  capture(
    video: HTMLVideoElement,
    canvas: HTMLCanvasElement,
    width: number,
    height: number,
  ): HTMLCanvasElement | undefined {
    const context = canvas.getContext('2d', { willReadFrequently: true });
    if (!context || !video.videoWidth) return undefined;
    Object.assign(canvas, { width, height });
    context.drawImage(video, 0, 0, width, height);
    return canvas;
  }

  /** Draws the person from one canvas on the other, without the background. Returns false if this failed. */
  async vitMattWorkerVideo(
    sourceCanvas: HTMLCanvasElement,
    personCanvas: HTMLCanvasElement,
    currentTime: number,
  ): Promise<boolean> {
    const { width, height } = sourceCanvas;
    const frame = sourceCanvas.getContext('2d')?.getImageData(0, 0, width, height);
    if (!frame) return false;

    const reply = await this.sendRequest({ img: { data: frame.data, width, height }, currentTime });
    if (!isCutOutFrame(reply)) return false;

    const person = reply.imgDataOut;
    Object.assign(personCanvas, { width: person.width, height: person.height });
    const personImage = new ImageData(person.data, person.width, person.height);
    personCanvas.getContext('2d')?.putImageData(personImage, 0, 0);
    return true;
  }

  /** Returns the worker, and creates it before its first use. */
  private startWorkerOnce(): Worker {
    this.worker ??= new Worker(new URL('./video-matting.worker', import.meta.url), { type: 'module' });
    return this.worker;
  }

  /** Sends requests to the worker one after another. Returns undefined if there is no reply in time. */
  private sendRequest(request: MattingRequest): Promise<MattingReply | undefined> {
    const previousReply = this.lastReply;
    const reply = previousReply.then(() => this.waitForReply(request));
    this.lastReply = reply;
    return reply;
  }

  private waitForReply(request: MattingRequest): Promise<MattingReply | undefined> {
    return new Promise((resolve) => {
      const worker = this.startWorkerOnce();
      const timeout = setTimeout(() => resolve(undefined), REPLY_TIMEOUT_MS);
      worker.onmessage = ({ data }: MessageEvent<MattingReply>) => {
        clearTimeout(timeout);
        resolve(data);
      };
      worker.postMessage(request);
    });
  }
}
