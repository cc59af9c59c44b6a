import { MINUTE_MS } from '@common/time';
import type { RenderFields } from '@common/wire/vimbly';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { runInBackground } from '../../background';
import { Refusal } from '../../handlers';
import { mediaOf, unreadable } from '../../shared/media';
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

/** A thread that draws, so that the server goes on answering. It ends with the server. */
class Press {
  private worker?: Worker;
  private lastId = 0;
  private timer?: NodeJS.Timeout;
  private readonly open = new Map<number, Drawn>();

  /** Nothing takes so long: the thread hangs, and whatever waits behind it would, too. */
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

  /** Until it has drawn the next one. */
  private watch(worker: Worker): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (!this.open.size) return;
      runInBackground(() => worker.terminate());
      this.fail(new Error('The thread that draws didn’t answer'));
    }, this.longest);
    this.timer.unref();
  }

  /** It is the first one's fault; what waited behind it is drawn by the next thread. */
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

// Nobody waits for a picture because somebody else has a film made.
const presses = { png: new Press(MINUTE_MS), mp4: new Press(10 * MINUTE_MS) };

/** Draws a template as a PNG or an MP4. Refuses in words for the person. */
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
    // It names the picture that it could not read.
    throw error instanceof Refusal && pictures.has(error.message)
      ? unreadableAt(world, error.message)
      : error;
  }
}

/** Who draws what people have generated. Journeys bring films of their own: a real one takes a busy machine minutes. */
export const pressOf = areaState(() => ({ render }));

function unreadableAt(world: World, address: string): Refusal {
  const item = [...mediaOf(world).values()].find(
    ({ originalFileLocation: path }) => path && address.endsWith(path),
  );
  return unreadable(item?.originalFileName ?? address.split('/').pop() ?? '');
}

/** The addresses of all pictures, also of those in lists. */
function sources(value: unknown, key = ''): string[] {
  if (typeof value === 'string') return /(^|[._])source$/.test(key) && value ? [value] : [];
  if (!value || typeof value !== 'object') return [];
  return [...new Set(Object.entries(value).flatMap(([name, inner]) => sources(inner, name)))];
}
