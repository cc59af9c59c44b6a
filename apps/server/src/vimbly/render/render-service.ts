import { MINUTE_MS } from '@common/time';
import type { RenderFields } from '@common/wire/vimbly';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { runInBackground } from '../../background';
import { Refusal } from '../../handlers';
import { mediaOf, unreadablePictureError } from '../../shared/media';
import { pictureAt } from '../../shared/picture-at';
import { areaState, type World } from '../../world';
import type { RenderJob } from './draw';
import type { RenderOrder, RenderResult } from './worker';

const WORKER_FILE = join(dirname(fileURLToPath(import.meta.url)), 'thread.js');

interface PendingRender {
  job: RenderJob;
  resolve: (content: Uint8Array) => void;
  reject: (e: Error) => void;
}

/** A thread that draws pictures, so that the server can answer other requests meanwhile. It ends with the server. */
class RenderThread {
  private worker?: Worker;
  private lastId = 0;
  private timer?: NodeJS.Timeout;
  private readonly pendingRenders = new Map<number, PendingRender>();

  /** `longest` is the time in milliseconds after which the thread counts as stuck and is replaced. */
  constructor(private readonly timeout: number) {}

  draw(job: RenderJob): Promise<Uint8Array> {
    return new Promise((done, failed) => this.sendToWorker({ job, resolve: done, reject: failed }));
  }

  private sendToWorker(drawn: PendingRender): void {
    const id = ++this.lastId;
    const worker = this.startWorker();
    if (!this.pendingRenders.size) {
      this.restartTimer(worker);
    }
    this.pendingRenders.set(id, drawn);
    worker.ref();
    worker.postMessage({ id, job: drawn.job } satisfies RenderOrder);
  }

  private startWorker(): Worker {
    if (this.worker) return this.worker;
    const worker = new Worker(WORKER_FILE, { execArgv: [] });
    worker.on('message', ({ id, content, error }: RenderResult) => {
      const order = this.pendingRenders.get(id);
      this.pendingRenders.delete(id);
      this.restartTimer(worker);
      if (!this.pendingRenders.size) {
        worker.unref();
      }
      if (content) {
        order?.resolve(content);
      } else {
        order?.reject(error?.isExpected ? new Refusal(error.message) : new Error(error?.message));
      }
    });
    worker.on('error', (error) => this.replaceWorker(error));
    return (this.worker = worker);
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

  /** Fails the current job, and gives the waiting ones to a new thread. */
  private replaceWorker(error: Error): void {
    this.worker = undefined;
    const [first, ...others] = this.pendingRenders.values();
    this.pendingRenders.clear();
    first?.reject(error);
    for (const other of others) {
      this.sendToWorker(other);
    }
  }
}

// Videos have their own thread, so that pictures don’t have to wait for them.
const renderThreads = { png: new RenderThread(MINUTE_MS), mp4: new RenderThread(10 * MINUTE_MS) };

/** Draws a template as a PNG or MP4. If that isn’t possible, the error’s message tells the user why. */
export async function render(world: World, fields: RenderFields): Promise<Buffer> {
  const { template_id, output_format, max_width, max_height, render_scale, frame_rate, snapshot_time } =
    fields;
  const { modifications } = fields;
  const pictures = new Map<string, Uint8Array>();
  for (const address of findPictureAddresses(modifications)) {
    const file = await pictureAt(world, address).catch(() => undefined);
    if (!file) throw unreadablePictureRefusal(world, address);
    pictures.set(address, Buffer.from(file.content));
  }
  const job = {
    template_id,
    output_format,
    max_width,
    max_height,
    render_scale,
    frame_rate,
    snapshot_time,
    modifications,
    pictures,
  };
  const press = renderThreads[output_format === 'mp4' ? 'mp4' : 'png'];
  try {
    return Buffer.from(await press.draw(job));
  } catch (error) {
    // If a picture couldn’t be read, the error’s message is the address of that picture.
    throw error instanceof Refusal && pictures.has(error.message)
      ? unreadablePictureRefusal(world, error.message)
      : error;
  }
}

/**
 * The function that creates pictures and videos of posts. Tests replace it, because a real video can take minutes on a
 * busy computer.
 */
export const rendererOf = areaState(() => ({ render }));

function unreadablePictureRefusal(world: World, address: string): Refusal {
  const item = [...mediaOf(world).values()].find(
    ({ originalFileLocation: path }) => path && address.endsWith(path),
  );
  return unreadablePictureError(item?.originalFileName ?? address.split('/').pop() ?? '');
}

/** Finds the addresses of all pictures in a value, also in lists. */
function findPictureAddresses(value: unknown, key = ''): string[] {
  if (typeof value === 'string') return /(^|[._])source$/.test(key) && value ? [value] : [];
  if (!value || typeof value !== 'object') return [];
  return [...new Set(Object.entries(value).flatMap(([name, inner]) => findPictureAddresses(inner, name)))];
}
