import { signal } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

const SAVE_DELAY_MS = 5000;

/** All instances of `DelayedSave` with unsaved changes. */
const unsavedInstances = new Set<DelayedSave>();
let isPageGuarded = false;

function saveAll(): void {
  for (const unsaved of unsavedInstances) {
    void unsaved.saveNow();
  }
}

/**
 * If somebody closes the page with unsaved changes, saves them. Until this is done, the browser asks for confirmation.
 */
function saveBeforePageCloses(): void {
  if (isPageGuarded) return;
  isPageGuarded = true;
  guardPageUnload(() => {
    saveAll();
    return unsavedInstances.size > 0;
  });
  // Phones don't ask for confirmation, and may close the page after the person has switched to another app.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      saveAll();
    }
  });
}

/** Saves changes automatically after a short pause. If this fails, they are saved together with the next changes. */
export class DelayedSave {
  readonly isPending = signal(false);
  private timer?: ReturnType<typeof setTimeout>;
  private failureCount = 0;
  private version = 0;
  private currentRequest?: { version: number; done: Promise<void> };

  /** `save` sends the changes, and returns whether this was successful. */
  constructor(
    private readonly save: () => Promise<boolean>,
    private readonly delayMs = SAVE_DELAY_MS,
    /**
     * The time before a failed save is repeated. It doubles after each failure. With 0, a failed save isn't repeated.
     */
    private readonly retryDelayMs = 0,
  ) {}

  schedule(): void {
    this.version++;
    this.failureCount = 0;
    this.isPending.set(true);
    unsavedInstances.add(this);
    saveBeforePageCloses();
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.saveNow(), this.delayMs);
  }

  /** Cancels the planned save, because the changes were saved in another way or are no longer needed. */
  cancel(): void {
    this.version++;
    clearTimeout(this.timer);
    this.isPending.set(false);
    unsavedInstances.delete(this);
  }

  async saveNow(): Promise<void> {
    clearTimeout(this.timer);
    if (!this.isPending()) return;
    // When a page is closed, this method may be called twice. Both calls wait for the same request.
    if (this.currentRequest?.version !== this.version) {
      this.currentRequest = { version: this.version, done: this.sendChanges(this.version) };
    }
    await this.currentRequest.done;
  }

  private async sendChanges(version: number): Promise<void> {
    try {
      const isSaved = await this.save();
      // Something was changed during the request. These changes are saved separately, later.
      if (version !== this.version) return;

      if (isSaved) {
        this.cancel();
      } else if (this.retryDelayMs) {
        this.scheduleRetry();
      }
    } finally {
      if (this.currentRequest?.version === version) {
        this.currentRequest = undefined;
      }
    }
  }

  private scheduleRetry(): void {
    const delayMs = this.retryDelayMs * 2 ** this.failureCount;
    this.failureCount++;
    this.timer = setTimeout(() => void this.saveNow(), delayMs);
  }
}
