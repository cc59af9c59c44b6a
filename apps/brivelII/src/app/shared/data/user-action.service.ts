import { inject, Injectable } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { UserAction } from '@common/wire/sign-up';
import { first, map, type Observable } from 'rxjs';
import { type UserMarks, UserMarksService } from './user-marks.service';

/**
 * Records on the server what the signed-in person has done or seen. So a tip appears only once, even on several
 * devices.
 */
@Injectable({ providedIn: 'root' })
export class UserActionService {
  private readonly wss = inject(WebsocketService);
  private readonly store = inject(UserMarksService);

  /** Emits the record of an action, false if the person has never done it, or undefined while this is unknown. */
  hasAction(name: string): Observable<UserAction | false | undefined> {
    return this.store.marks.pipe(map((marks) => marks && (find(marks, name) ?? false)));
  }

  /**
   * Records an action, which may happen several times. Errors are ignored, because then a tip only appears once more.
   */
  record(name: string): void {
    const action = { name, latestDate: Date.now() };
    this.keep(action);
    // Add it again, because the server's list may have replaced the first one in the meantime.
    this.wss.request('recordAction', { name }).then(
      () => this.keep(action),
      () => {},
    );
  }

  recordOnce(name: string): void {
    // `record` changes the list immediately, so a second call can't record the action again.
    this.hasAction(name)
      .pipe(first((action) => action !== undefined))
      .subscribe((action) => {
        if (!action) {
          this.record(name);
        }
      });
  }

  /** Returns everything that a member has done, with the latest action first. Only support staff may see this. */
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
