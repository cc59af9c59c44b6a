import { inject, Injectable } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom, from, NEVER, race, switchMap, timer } from 'rxjs';

type Key = Pick<ConversationMessage, 'conversationId' | 'sentLocal'>;

/** A long video holds up nobody who goes on writing. */
const PATIENCE = 20_000;

/** Photos take longer than the words after them: "Which one?" waits a while, so that it stands behind them. */
@Injectable({ providedIn: 'root' })
export class FilesFirstService {
  private readonly state = inject(AppStateService);
  private readonly socket = inject(WebsocketService);
  private readonly onTheirWay = new Map<Promise<unknown>, Key>();

  /** Has what is written after a message with files wait until it is `sent` or has failed. */
  hold({ conversationId, sentLocal }: Key, sent: Promise<void>): Promise<void> {
    const isLong = this.socket.socketConnected.pipe(
      switchMap((state) => (state === 'isOpenWs' ? timer(PATIENCE) : NEVER)),
    );
    // Who puts the app away right after writing means to have sent it.
    const isLeft = this.state.paused.pipe(filter(Boolean));
    const over = firstValueFrom(race(from(Promise.allSettled([sent])), isLong, isLeft));
    this.onTheirWay.set(over, { conversationId, sentLocal });
    void over.then(() => this.onTheirWay.delete(over));
    return sent;
  }

  /** Undefined when there is nothing to wait for. */
  before({ conversationId, sentLocal }: Key): Promise<unknown> | undefined {
    const earlier = [...this.onTheirWay]
      .filter(([, other]) => other.conversationId === conversationId && other.sentLocal < sentLocal)
      .map(([over]) => over);
    return earlier.length ? Promise.all(earlier) : undefined;
  }
}
