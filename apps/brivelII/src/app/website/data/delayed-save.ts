import { signal } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

const WAITS = 5000;

/** All instances with unsaved changes. */
const waiting = new Set<DelayedSave>();
let isGuarded = false;

const saveAll = () => waiting.forEach((save) => void save.now());

/** Asks for confirmation before the page is closed with unsaved changes, and saves them in the meantime. */
function guard(): void {
  if (isGuarded) return;
  isGuarded = true;
  guardPageUnload(() => {
    saveAll();
    return waiting.size > 0;
  });
  // Phones don't ask for confirmation, and may close the page after the person has switched to another app.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      saveAll();
    }
  });
}

/** Saves changes automatically after a short pause. If this fails, they are saved the next time. */
export class DelayedSave {
  readonly pending = signal(false);
  private timer?: ReturnType<typeof setTimeout>;
  private failures = 0;
  private version = 0;
  private running?: { version: number; done: Promise<void> };

  /** `save` returns whether it was successful. */
  constructor(
    private readonly save: () => Promise<boolean>,
    private readonly waits = WAITS,
    /** The delay before a failed save is repeated. It doubles after each failure. 0 means that it isn't repeated. */
    private readonly retries = 0,
  ) {}

  later(): void {
    this.version++;
    this.failures = 0;
    this.pending.set(true);
    waiting.add(this);
    guard();
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.now(), this.waits);
  }

  /** Discards the pending changes, because they were saved in another way or are no longer needed. */
  stop(): void {
    this.version++;
    clearTimeout(this.timer);
    this.pending.set(false);
    waiting.delete(this);
  }

  async now(): Promise<void> {
    clearTimeout(this.timer);
    if (!this.pending()) return;
    // This can be called twice when a page is closed. Both calls share one request.
    if (this.running?.version !== this.version) {
      this.running = { version: this.version, done: this.run(this.version) };
    }
    await this.running.done;
  }

  private async run(version: number): Promise<void> {
    try {
      // Changes that are made during the request are saved separately.
      const isDone = await this.save();
      if (version !== this.version) return;
      if (isDone) {
        this.stop();
      } else if (this.retries) {
        this.timer = setTimeout(() => void this.now(), this.retries * 2 ** this.failures++);
      }
    } finally {
      if (this.running?.version === version) {
        this.running = undefined;
      }
    }
  }
}
