import { inject, Injectable } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom, from, NEVER, race, switchMap, timer } from 'rxjs';

type Key = Pick<ConversationMessage, 'conversationId' | 'sentLocal'>;

/** Messages wait at most this long for files, such as a long video. */
const PATIENCE = 20_000;

/**
 * Keeps messages in their order. Photos take longer to send than text, so a text that was written after a photo waits
 * for a while.
 */
@Injectable({ providedIn: 'root' })
export class FilesFirstService {
  private readonly state = inject(AppStateService);
  private readonly socket = inject(WebsocketService);
  private readonly onTheirWay = new Map<Promise<unknown>, Key>();

  /** Holds back later messages of this chat until this one was `sent` or has failed. */
  hold({ conversationId, sentLocal }: Key, sent: Promise<void>): Promise<void> {
    const isLong = this.socket.socketConnected.pipe(
      switchMap((state) => (state === 'isOpenWs' ? timer(PATIENCE) : NEVER)),
    );
    // If the person leaves the app, the waiting messages are sent at once.
    const isLeft = this.state.paused.pipe(filter(Boolean));
    const over = firstValueFrom(race(from(Promise.allSettled([sent])), isLong, isLeft));
    this.onTheirWay.set(over, { conversationId, sentLocal });
    void over.then(() => this.onTheirWay.delete(over));
    return sent;
  }

  /** The files that a message has to wait for. Undefined if there are none. */
  before({ conversationId, sentLocal }: Key): Promise<unknown> | undefined {
    const earlier = [...this.onTheirWay]
      .filter(([, other]) => other.conversationId === conversationId && other.sentLocal < sentLocal)
      .map(([over]) => over);
    return earlier.length ? Promise.all(earlier) : undefined;
  }
}
