import { inject, Service } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { UserAction } from '@common/wire/sign-up';
import { first, map, type Observable } from 'rxjs';
import { type ActionsAndAttributes, ActionsAndAttributesService } from './actions-and-attributes.service';

/**
 * Records on the server what the signed-in person has done or seen. So a tip appears only once, even on several
 * devices.
 */
@Service()
export class UserActionService {
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(ActionsAndAttributesService);

  /** Emits the record of an action, false if the person has never done it, or undefined while this is unknown. */
  hasAction(name: string): Observable<UserAction | false | undefined> {
    return this.store.actionsAndAttributes.pipe(
      map((loaded) => {
        if (!loaded) return undefined;
        return findAction(loaded, name) ?? false;
      }),
    );
  }

  /**
   * Records an action, which may happen several times. If this fails, a tip may only appear once more, so errors are
   * ignored.
   */
  record(name: string): void {
    const action = { name, latestDate: Date.now() };
    this.addToLoadedActions(action);
    // Add the action again, because the server's list may have arrived in the meantime without it.
    this.socket.request('recordAction', { name }).then(
      () => this.addToLoadedActions(action),
      () => {},
    );
  }

  recordOnce(name: string): void {
    // `record` changes the list immediately, so a second call can't record the action again.
    this.hasAction(name)
      .pipe(first((action) => action !== undefined))
      .subscribe((action) => {
        const isNew = !action;
        if (isNew) {
          this.record(name);
        }
      });
  }

  /** Returns everything that a member has done, with the latest action first. Only support staff may see this. */
  async actionsOf(targetUserAccountId: number): Promise<UserAction[]> {
    const { actions } = await this.socket.request('getUserActions', { targetUserAccountId });
    return actions.sort((a, b) => b.latestDate - a.latestDate);
  }

  private addToLoadedActions(action: UserAction): void {
    this.store.updateLoadedValue((loaded) => {
      const otherActions = loaded.actions.filter(({ name }) => name !== action.name);
      return { ...loaded, actions: [...otherActions, action] };
    });
  }
}

function findAction({ actions }: ActionsAndAttributes, name: string): UserAction | undefined {
  return actions.find((action) => action.name === name);
}
