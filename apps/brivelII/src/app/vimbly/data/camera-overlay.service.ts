import { Injectable } from '@angular/core';
import type { CutOutFrame, MattingReply, MattingRequest } from './matting';

const MODEL_URL = './assets/vimbly/video-matting/model/model.json';
/** In milliseconds. The first reply takes longer, because the worker has to load the model. */
const REPLY_TIMEOUT_MS = 30_000;

/**
 * Removes the background from the camera's picture or from a video. The worker that does this is loaded when it is
 * first needed.
 */
@Injectable({ providedIn: 'root' })
export class CameraOverlayService {
  private worker?: Worker;
  private availability?: Promise<boolean>;
  private lastReply: Promise<unknown> = Promise.resolve();

  /** Whether this installation has a model. It isn't part of the app. */
  isAvailable(): Promise<boolean> {
    this.availability ??= fetch(MODEL_URL).then(
      (answer) => answer.ok && !!answer.headers.get('content-type')?.includes('json'),
      () => false,
    );
    return this.availability;
  }

  async serviceStart(): Promise<void> {
    if (await this.isAvailable()) {
      this.start();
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
    source: HTMLCanvasElement,
    person: HTMLCanvasElement,
    currentTime: number,
  ): Promise<boolean> {
    const { width, height } = source;
    const img = source.getContext('2d')?.getImageData(0, 0, width, height);
    const reply = img && (await this.sendRequest({ img: { data: img.data, width, height }, currentTime }));
    if (!reply || typeof reply === 'string' || !('imgDataOut' in reply)) return false;

    const { data, width: columns, height: rows } = (reply as CutOutFrame).imgDataOut;
    Object.assign(person, { width: columns, height: rows });
    person.getContext('2d')?.putImageData(new ImageData(data, columns, rows), 0, 0);
    return true;
  }

  private start(): Worker {
    this.worker ??= new Worker(new URL('./video-matting.worker', import.meta.url), { type: 'module' });
    return this.worker;
  }

  /** Sends requests to the worker one after another. Returns undefined if there is no reply in time. */
  private sendRequest(request: MattingRequest): Promise<MattingReply | undefined> {
    const answer = this.lastReply.then(
      () =>
        new Promise<MattingReply | undefined>((resolve) => {
          const worker = this.start();
          const timer = setTimeout(() => resolve(undefined), REPLY_TIMEOUT_MS);
          worker.onmessage = ({ data }: MessageEvent<MattingReply>) => {
            clearTimeout(timer);
            resolve(data);
          };
          worker.postMessage(request);
        }),
    );
    this.lastReply = answer;
    return answer;
  }
}
