import { Service } from '@angular/core';

type Recorder = { identify?(userId: string, properties: { displayName: string; email: string }): void };

/** Tells the FullStory script who is using the app, if the page contains this script. */
@Service()
export class FullStoryService {
  /** Does nothing, because deployments that record visits already have the script in their page. */
  appendFullStoryCode(): void {
    // The page already contains the script.
  }

  identifyUser(userId: number, displayName: string, email: string): void {
    try {
      (window as { FS?: Recorder }).FS?.identify?.(String(userId), { displayName, email });
    } catch {
      // The app works without the recording, so an error in it doesn't matter.
    }
  }
}
