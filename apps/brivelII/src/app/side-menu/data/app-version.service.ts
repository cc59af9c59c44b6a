import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

/** Checks whether the server has a newer version of the app. */
@Injectable({ providedIn: 'root' })
export class AppVersionService {
  private readonly newerVersionExists = new BehaviorSubject(false);
  private runningVersion?: string;

  readonly hasUpdate = this.newerVersionExists.asObservable();

  /** Loads the number of the latest version. The first one is taken as the version that is running. */
  async checkForUpdate(): Promise<void> {
    const response = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
    const latestVersion = response?.ok ? (await response.text()).trim() : '';
    const isNumber = /^\d+$/.test(latestVersion);
    if (!isNumber) return;

    this.runningVersion ??= latestVersion;
    this.newerVersionExists.next(Number(latestVersion) > Number(this.runningVersion));
  }
}
