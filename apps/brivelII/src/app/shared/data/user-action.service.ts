import { inject, Injectable } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { UserAction } from '@common/wire/sign-up';
import { first, map, type Observable } from 'rxjs';
import { type UserMarks, UserMarksService } from './user-marks.service';

/** Remembers across devices what the signed-in person has done or seen, so that a first-time tip shows once. */
@Injectable({ providedIn: 'root' })
export class UserActionService {
  private readonly wss = inject(WebsocketService);
  private readonly store = inject(UserMarksService);

  /** Undefined until it is known, then the record of the action, or false. */
  hasAction(name: string): Observable<UserAction | false | undefined> {
    return this.store.marks.pipe(map((marks) => marks && (find(marks, name) ?? false)));
  }

  /** Can be called each time the thing happens. A failure is nobody's concern: the tip shows once more. */
  record(name: string): void {
    const action = { name, latestDate: Date.now() };
    this.keep(action);
    // Kept once more, because the list may have arrived meanwhile.
    this.wss.request('recordAction', { name }).then(
      () => this.keep(action),
      () => {},
    );
  }

  recordOnce(name: string): void {
    // Decided in the same breath as the answer, so that two calls cannot both take it for the first time.
    this.hasAction(name)
      .pipe(first((action) => action !== undefined))
      .subscribe((action) => {
        if (!action) {
          this.record(name);
        }
      });
  }

  /** For support staff: what a member has done, the latest first. */
  async actionsOf(targetUserAccountId: number): Promise<UserAction[]> {
    const { actions } = await this.wss.request('getUserActions', { targetUserAccountId });
    return actions.sort((one, other) => other.latestDate - one.latestDate);
  }

  private keep(action: UserAction): void {
    this.store.change((marks) => ({
      ...marks,
      actions: [...marks.actions.filter((other) => other.name !== action.name), action],
    }));
  }
}

function find({ actions }: UserMarks, name: string): UserAction | undefined {
  return actions.find((action) => action.name === name);
}
