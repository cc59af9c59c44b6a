import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

/** Whether the server has a newer build of the app than the one that runs. */
@Injectable({ providedIn: 'root' })
export class AppVersionService {
  private readonly newer = new BehaviorSubject(false);
  private running?: string;

  readonly hasUpdate = this.newer.asObservable();

  /** The first answer is the running build. */
  async look(): Promise<void> {
    const answer = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
    const built = answer?.ok ? (await answer.text()).trim() : '';
    if (!/^\d+$/.test(built)) return;
    this.running ??= built;
    this.newer.next(Number(built) > Number(this.running));
  }
}
