import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

/** Checks whether the server has a newer version of the app. */
@Injectable({ providedIn: 'root' })
export class AppVersionService {
  private readonly newer = new BehaviorSubject(false);
  private running?: string;

  readonly hasUpdate = this.newer.asObservable();

  /** Loads the latest version. The first answer is taken as the version that is running. */
  async look(): Promise<void> {
    const answer = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
    const built = answer?.ok ? (await answer.text()).trim() : '';
    if (!/^\d+$/.test(built)) return;
    this.running ??= built;
    this.newer.next(Number(built) > Number(this.running));
  }
}
