import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';
import { defer, ignoreElements, merge, type Observable, tap } from 'rxjs';

export type UserMarks = Reply<'getUserActions'>;

/** Loads the actions and attributes of the signed-in person, when a page first needs them. */
@Injectable({ providedIn: 'root' })
export class UserMarksService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly asked = this.clubs.createClubState<object>();
  private readonly held = this.clubs.createClubState<UserMarks>();

  readonly marks: Observable<UserMarks | undefined> = defer(() =>
    merge(
      this.held,
      this.clubs.currentClubChanges.pipe(
        tap(() => void this.load()),
        ignoreElements(),
      ),
    ),
  );

  get known(): UserMarks | undefined {
    return this.held.value;
  }

  change(change: (marks: UserMarks) => UserMarks): void {
    if (this.held.value) {
      this.held.next(change(this.held.value));
    }
  }

  /** Loads the data again, to include what the person has done on other devices. */
  refresh(): Promise<void> {
    this.asked.next(undefined);
    return this.load();
  }

  private async load(): Promise<void> {
    if (this.asked.value) return;
    const asked = {};
    this.asked.next(asked);
    try {
      this.held.next(await this.wss.request('getUserActions', {}));
    } catch {
      // Subscribers get no value, so no tip appears. The next subscriber tries again.
      if (this.asked.value === asked) {
        this.asked.next(undefined);
      }
    }
  }
}
