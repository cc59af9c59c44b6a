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
import type { Delivery, Order } from './worker';

const thread = join(dirname(fileURLToPath(import.meta.url)), 'thread.js');

interface Drawn {
  job: RenderJob;
  done: (content: Uint8Array) => void;
  failed: (e: Error) => void;
}

/** A thread that draws pictures, so that the server can answer other requests meanwhile. It ends with the server. */
class Press {
  private worker?: Worker;
  private lastId = 0;
  private timer?: NodeJS.Timeout;
  private readonly open = new Map<number, Drawn>();

  /** `longest` is the time in milliseconds after which the thread counts as stuck and is replaced. */
  constructor(private readonly longest: number) {}

  draw(job: RenderJob): Promise<Uint8Array> {
    return new Promise((done, failed) => this.order({ job, done, failed }));
  }

  private order(drawn: Drawn): void {
    const id = ++this.lastId;
    const worker = this.start();
    if (!this.open.size) {
      this.watch(worker);
    }
    this.open.set(id, drawn);
    worker.ref();
    worker.postMessage({ id, job: drawn.job } satisfies Order);
  }

  private start(): Worker {
    if (this.worker) return this.worker;
    const worker = new Worker(thread, { execArgv: [] });
    worker.on('message', ({ id, content, error }: Delivery) => {
      const order = this.open.get(id);
      this.open.delete(id);
      this.watch(worker);
      if (!this.open.size) {
        worker.unref();
      }
      if (content) {
        order?.done(content);
      } else {
        order?.failed(error?.isExpected ? new Refusal(error.message) : new Error(error?.message));
      }
    });
    worker.on('error', (error) => this.fail(error));
    return (this.worker = worker);
  }

  /** Replaces the thread if it doesn’t finish a picture in time. */
  private watch(worker: Worker): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (!this.open.size) return;
      runInBackground(() => worker.terminate());
      this.fail(new Error('The thread that draws didn’t answer'));
    }, this.longest);
    this.timer.unref();
  }

  /** Fails the current job, and gives the waiting ones to a new thread. */
  private fail(error: Error): void {
    this.worker = undefined;
    const [first, ...others] = this.open.values();
    this.open.clear();
    first?.failed(error);
    for (const other of others) {
      this.order(other);
    }
  }
}

// Videos have their own thread, so that pictures don’t have to wait for them.
const presses = { png: new Press(MINUTE_MS), mp4: new Press(10 * MINUTE_MS) };

/** Draws a template as a PNG or MP4. If that isn’t possible, the error’s message tells the user why. */
export async function render(world: World, fields: RenderFields): Promise<Buffer> {
  const { template_id, output_format, max_width, max_height, render_scale, frame_rate, snapshot_time } =
    fields;
  const { modifications } = fields;
  const pictures = new Map<string, Uint8Array>();
  for (const address of sources(modifications)) {
    const file = await pictureAt(world, address).catch(() => undefined);
    if (!file) throw unreadableAt(world, address);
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
  const press = presses[output_format === 'mp4' ? 'mp4' : 'png'];
  try {
    return Buffer.from(await press.draw(job));
  } catch (error) {
    // If a picture couldn’t be read, the error’s message is the address of that picture.
    throw error instanceof Refusal && pictures.has(error.message)
      ? unreadableAt(world, error.message)
      : error;
  }
}

/**
 * The function that creates pictures and videos of posts. Tests replace it, because a real video can take minutes on a
 * busy computer.
 */
export const pressOf = areaState(() => ({ render }));

function unreadableAt(world: World, address: string): Refusal {
  const item = [...mediaOf(world).values()].find(
    ({ originalFileLocation: path }) => path && address.endsWith(path),
  );
  return unreadablePictureError(item?.originalFileName ?? address.split('/').pop() ?? '');
}

/** Finds the addresses of all pictures in a value, also in lists. */
function sources(value: unknown, key = ''): string[] {
  if (typeof value === 'string') return /(^|[._])source$/.test(key) && value ? [value] : [];
  if (!value || typeof value !== 'object') return [];
  return [...new Set(Object.entries(value).flatMap(([name, inner]) => sources(inner, name)))];
}
