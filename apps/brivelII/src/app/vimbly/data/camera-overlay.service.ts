import { Injectable } from '@angular/core';
import type { Matted, MattingReply, MattingRequest } from './matting';

const model = './assets/vimbly/video-matting/model/model.json';
/** The first answer waits for the runtime and the model. */
const patience = 30_000;

/** Cuts people out of the camera's picture or a film, in a worker that is loaded when it is first needed. */
@Injectable({ providedIn: 'root' })
export class CameraOverlayService {
  private worker?: Worker;
  private available?: Promise<boolean>;
  private last: Promise<unknown> = Promise.resolve();

  /** Whether whoever runs the app has put a model in place. */
  isAvailable(): Promise<boolean> {
    this.available ??= fetch(model).then(
      (answer) => answer.ok && !!answer.headers.get('content-type')?.includes('json'),
      () => false,
    );
    return this.available;
  }

  async serviceStart(): Promise<void> {
    if (await this.isAvailable()) {
      this.start();
    }
  }

  async clearWorker(): Promise<void> {
    if (this.worker) {
      await this.ask({ clear: true });
    }
  }

  async newWorker(): Promise<void> {
    await this.ask({ new: true });
  }

  /** The picture that a film shows now, drawn so large; nothing while it shows none. */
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

  /** Draws the person of one canvas on the other. False when the picture could not be cut out. */
  async vitMattWorkerVideo(
    source: HTMLCanvasElement,
    person: HTMLCanvasElement,
    currentTime: number,
  ): Promise<boolean> {
    const { width, height } = source;
    const img = source.getContext('2d')?.getImageData(0, 0, width, height);
    const reply = img && (await this.ask({ img: { data: img.data, width, height }, currentTime }));
    if (!reply || typeof reply === 'string' || !('imgDataOut' in reply)) return false;

    const { data, width: columns, height: rows } = (reply as Matted).imgDataOut;
    Object.assign(person, { width: columns, height: rows });
    person.getContext('2d')?.putImageData(new ImageData(data, columns, rows), 0, 0);
    return true;
  }

  private start(): Worker {
    this.worker ??= new Worker(new URL('./video-matting.worker', import.meta.url), { type: 'module' });
    return this.worker;
  }

  /** One after another; undefined when there is no answer. */
  private ask(request: MattingRequest): Promise<MattingReply | undefined> {
    const answer = this.last.then(
      () =>
        new Promise<MattingReply | undefined>((resolve) => {
          const worker = this.start();
          const timer = setTimeout(() => resolve(undefined), patience);
          worker.onmessage = ({ data }: MessageEvent<MattingReply>) => {
            clearTimeout(timer);
            resolve(data);
          };
          worker.postMessage(request);
        }),
    );
    this.last = answer;
    return answer;
  }
}
