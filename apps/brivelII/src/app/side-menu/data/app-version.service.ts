import { inject, Service } from '@angular/core';
import { loadVersionTimestamp } from '@app/platform/data/version-timestamp';
import { StartService } from '@app/startup/start.service';
import { BehaviorSubject } from 'rxjs';

/** Checks whether the server has a newer version of the app than the one that is running. */
@Service()
export class AppVersionService {
  private readonly runningVersion = inject(StartService).versionTimestamp;
  private readonly newerVersionExists = new BehaviorSubject(false);

  readonly hasUpdate = this.newerVersionExists.asObservable();

  async checkForUpdate(): Promise<void> {
    const newestVersion = await loadVersionTimestamp();
    if (!newestVersion) return;

    // If there was no connection when the app started, its version isn't known yet.
    const runningVersion = this.runningVersion() ?? newestVersion;
    this.runningVersion.set(runningVersion);
    this.newerVersionExists.next(newestVersion > runningVersion);
  }
}
