import { MINUTE_MS } from '@common/time';
import type { RenderFields } from '@common/wire/vimbly';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { areaState } from '../../area-state';
import { runInBackground } from '../../background';
import { Refusal } from '../../handlers';
import { mediaOf, unreadablePictureError } from '../../shared/media';
import { pictureAt } from '../../shared/picture-at';
import type { World } from '../../world';
import type { RenderJob } from './draw';
import type { RenderOrder, RenderResult } from './worker';

const WORKER_FILE = join(dirname(fileURLToPath(import.meta.url)), 'thread.js');

interface PendingRender {
  job: RenderJob;
  resolve: (content: Uint8Array) => void;
  reject: (error: Error) => void;
}

/** A thread that draws pictures. Meanwhile, the server can answer other requests. */
class RenderThread {
  private worker?: Worker;
  private lastId = 0;
  private timer?: NodeJS.Timeout;
  private readonly pendingRenders = new Map<number, PendingRender>();

  /**
   * If a picture takes longer than `timeout` milliseconds, the thread is replaced by a new one, because it may be
   * stuck.
   */
  constructor(private readonly timeout: number) {}

  draw(job: RenderJob): Promise<Uint8Array> {
    return new Promise((resolve, reject) => this.sendToWorker({ job, resolve, reject }));
  }

  private sendToWorker(pendingRender: PendingRender): void {
    const worker = this.startWorker();
    const isIdle = !this.pendingRenders.size;
    if (isIdle) {
      this.restartTimer(worker);
    }
    this.lastId++;
    this.pendingRenders.set(this.lastId, pendingRender);
    worker.ref();
    worker.postMessage({ id: this.lastId, job: pendingRender.job } satisfies RenderOrder);
  }

  private startWorker(): Worker {
    if (this.worker) return this.worker;

    const worker = new Worker(WORKER_FILE, { execArgv: [] });
    worker.on('message', (result: RenderResult) => this.finishRender(worker, result));
    worker.on('error', (error) => this.replaceWorker(error));
    this.worker = worker;
    return worker;
  }

  private finishRender(worker: Worker, { id, content, error }: RenderResult): void {
    const pendingRender = this.pendingRenders.get(id);
    this.pendingRenders.delete(id);
    this.restartTimer(worker);
    if (!this.pendingRenders.size) {
      worker.unref();
    }
    if (content) {
      pendingRender?.resolve(content);
    } else {
      pendingRender?.reject(error?.isExpected ? new Refusal(error.message) : new Error(error?.message));
    }
  }

  /** Replaces the thread if it doesn’t finish a picture in time. */
  private restartTimer(worker: Worker): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (!this.pendingRenders.size) return;

      runInBackground(() => worker.terminate());
      this.replaceWorker(new Error('The thread that draws didn’t answer'));
    }, this.timeout);
    this.timer.unref();
  }

  /** Starts a new thread for the jobs that are still waiting. The current job fails. */
  private replaceWorker(error: Error): void {
    this.worker = undefined;
    const [currentRender, ...waitingRenders] = this.pendingRenders.values();
    this.pendingRenders.clear();
    currentRender?.reject(error);
    for (const waitingRender of waitingRenders) {
      this.sendToWorker(waitingRender);
    }
  }
}

// Videos have their own thread, so that pictures don’t have to wait for them.
const renderThreads = { png: new RenderThread(MINUTE_MS), mp4: new RenderThread(10 * MINUTE_MS) };

/** Draws a template as a PNG or MP4. If that isn’t possible, the error’s message tells the user why. */
export async function render(world: World, fields: RenderFields): Promise<Buffer> {
  const pictures = await loadPictures(world, fields.modifications);
  const thread = renderThreads[fields.output_format === 'mp4' ? 'mp4' : 'png'];
  try {
    const content = await thread.draw({ ...fields, pictures });
    return Buffer.from(content);
  } catch (error) {
    // If a picture couldn’t be read, the error’s message is the address of that picture.
    const isUnreadablePicture = error instanceof Refusal && pictures.has(error.message);
    throw isUnreadablePicture ? unreadablePictureRefusal(world, error.message) : error;
  }
}

/** Loads all pictures and videos that a post needs, by their address. */
async function loadPictures(
  world: World,
  modifications: RenderFields['modifications'],
): Promise<Map<string, Uint8Array>> {
  const pictures = new Map<string, Uint8Array>();
  for (const address of findPictureAddresses(modifications)) {
    const file = await pictureAt(world, address).catch(() => undefined);
    if (!file) throw unreadablePictureRefusal(world, address);
    pictures.set(address, Buffer.from(file.content));
  }
  return pictures;
}

/**
 * The function that creates pictures and videos of posts. Tests replace it by a faster one, because a real video can
 * take minutes.
 */
export const rendererOf = areaState(() => ({ render }));

/** The error for a picture that can’t be read. It contains the file name that the person knows. */
function unreadablePictureRefusal(world: World, address: string): Refusal {
  const clubMedia = [...mediaOf(world).values()].find(
    ({ originalFileLocation }) => originalFileLocation && address.endsWith(originalFileLocation),
  );
  const nameInAddress = address.split('/').pop() ?? '';
  return unreadablePictureError(clubMedia?.originalFileName ?? nameInAddress);
}

/**
 * Finds the addresses of all pictures in a value, including those in lists. Each address is in a field whose name ends
 * with “source”, such as “Crest.source”.
 */
function findPictureAddresses(value: unknown, key = ''): string[] {
  if (typeof value === 'string') {
    const isPicture = /(^|[._])source$/.test(key) && value !== '';
    return isPicture ? [value] : [];
  }
  if (!value || typeof value !== 'object') return [];

  const addresses = Object.entries(value).flatMap(([innerKey, innerValue]) =>
    findPictureAddresses(innerValue, innerKey),
  );
  return [...new Set(addresses)];
}
