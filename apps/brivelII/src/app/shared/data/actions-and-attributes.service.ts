import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';
import { defer, ignoreElements, merge, type Observable, tap } from 'rxjs';

export type ActionsAndAttributes = Reply<'getUserActions'>;

/** Loads the actions and attributes of the signed-in person, when a page first needs them. */
@Service()
export class ActionsAndAttributesService {
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly latestRequest = this.clubs.createClubState<object>();
  private readonly loaded = this.clubs.createClubState<ActionsAndAttributes>();

  readonly actionsAndAttributes: Observable<ActionsAndAttributes | undefined> = defer(() =>
    merge(
      this.loaded,
      this.clubs.currentClubChanges.pipe(
        tap(() => void this.load()),
        ignoreElements(),
      ),
    ),
  );

  get loadedValue(): ActionsAndAttributes | undefined {
    return this.loaded.value;
  }

  /** Changes the data on this device, after a change was sent to the server. Does nothing while the data is loading. */
  updateLoadedValue(change: (loaded: ActionsAndAttributes) => ActionsAndAttributes): void {
    if (this.loaded.value) {
      this.loaded.next(change(this.loaded.value));
    }
  }

  /** Loads the data again, to include what the person has done on other devices. */
  refresh(): Promise<void> {
    this.latestRequest.next(undefined);
    return this.load();
  }

  private async load(): Promise<void> {
    const isRequested = !!this.latestRequest.value;
    if (isRequested) return;

    const request = {};
    this.latestRequest.next(request);
    try {
      this.loaded.next(await this.socket.request('getUserActions', {}));
    } catch {
      // Without the data, no tips appear. The next subscriber loads it again.
      if (this.latestRequest.value === request) {
        this.latestRequest.next(undefined);
      }
    }
  }
}
