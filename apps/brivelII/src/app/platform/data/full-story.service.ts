import { Injectable } from '@angular/core';

type Recorder = { identify?(userId: string, properties: { displayName: string; email: string }): void };

/** Tells the recording of a visit whose it is, where the page holds the recorder's script. */
@Injectable({ providedIn: 'root' })
export class FullStoryService {
  /** A deployment that records visits has the recorder's script in its page. */
  appendFullStoryCode(): void {
    // So there is nothing to add to it.
  }

  identifyUser(userId: number, displayName: string, email: string): void {
    try {
      (window as { FS?: Recorder }).FS?.identify?.(String(userId), { displayName, email });
    } catch {
      // A visit that isn't recorded is nobody's trouble.
    }
  }
}
