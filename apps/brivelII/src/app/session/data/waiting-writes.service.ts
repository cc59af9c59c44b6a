import { computed, inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Method, Request } from '@common/wire/wire';
import { ClubService } from './club.service';
import type { PersistedRequest } from './request-queue';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

/** What the person has written and the server hasn't confirmed yet. Pages mark it as "Not sent yet". */
@Service()
export class WaitingWritesService {
  private readonly persistedRequests = toSignal(inject(WebsocketService).persistedQueue, {
    initialValue: [],
  });
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  /** All waiting requests of this person for the current club, the oldest first. */
  readonly waitingRequests = computed(() => {
    const isForCurrentClub = ({ wsSendData }: PersistedRequest) => wsSendData.club === this.club().club;
    const isOwnRequest = ({ userAccountId }: PersistedRequest) =>
      userAccountId === Number(this.user().userAccountId);
    return this.persistedRequests()
      .filter(isForCurrentClub)
      .filter(isOwnRequest)
      .map(({ wsSendData }) => wsSendData);
  });

  /** The waiting requests with this method. Templates that call it are updated after each change. */
  requestsOf<M extends Method>(method: M): Request<M>[] {
    return this.waitingRequests().filter((request) => request.method === method) as unknown as Request<M>[];
  }
}
