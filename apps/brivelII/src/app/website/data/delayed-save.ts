import { signal } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

const WAITS = 5000;

/** Those with something to save. */
const waiting = new Set<DelayedSave>();
let isGuarded = false;

const saveAll = () => waiting.forEach((save) => void save.now());

/** Who reloads or closes the page is asked, and has it saved meanwhile. */
function guard(): void {
  if (isGuarded) return;
  isGuarded = true;
  guardPageUnload(() => {
    saveAll();
    return waiting.size > 0;
  });
  // Phones ask nobody, and who turns to another app there may not come back to this one.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      saveAll();
    }
  });
}

/** Saves by itself once a person has paused, and keeps what couldn't be saved for the next time. */
export class DelayedSave {
  readonly pending = signal(false);
  private timer?: ReturnType<typeof setTimeout>;
  private failures = 0;
  private version = 0;
  private running?: { version: number; done: Promise<void> };

  /** `save` answers whether it was done. */
  constructor(
    private readonly save: () => Promise<boolean>,
    private readonly waits = WAITS,
    /** After so long it tries again what wasn't done, and then after twice as long; 0 for never. */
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

  /** Nothing is left to save: it was saved in another way, or given up. */
  stop(): void {
    this.version++;
    clearTimeout(this.timer);
    this.pending.set(false);
    waiting.delete(this);
  }

  async now(): Promise<void> {
    clearTimeout(this.timer);
    if (!this.pending()) return;
    // Who leaves a page asks for it twice.
    if (this.running?.version !== this.version) {
      this.running = { version: this.version, done: this.run(this.version) };
    }
    await this.running.done;
  }

  private async run(version: number): Promise<void> {
    try {
      // What was changed meanwhile has its own turn.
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
