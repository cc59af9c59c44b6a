import { inject, Injectable } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom, from, NEVER, race, switchMap, timer } from 'rxjs';

type MessageKey = Pick<ConversationMessage, 'conversationId' | 'sentLocal'>;

/** Messages wait at most this long for files, such as a long video. */
const MAX_WAIT_MS = 20_000;

/**
 * Keeps messages in their order. Photos take longer to send than text, so a text that was written after a photo waits
 * for a while.
 */
@Injectable({ providedIn: 'root' })
export class FilesFirstService {
  private readonly state = inject(AppStateService);
  private readonly socket = inject(WebsocketService);
  private readonly pendingMessages = new Map<Promise<unknown>, MessageKey>();

  /** Holds back later messages of this chat until this one was `sent` or has failed. */
  delayLaterMessages({ conversationId, sentLocal }: MessageKey, sent: Promise<void>): Promise<void> {
    const isLong = this.socket.socketConnected.pipe(
      switchMap((state) => (state === 'isOpenWs' ? timer(MAX_WAIT_MS) : NEVER)),
    );
    // If the person leaves the app, the waiting messages are sent at once.
    const isLeft = this.state.paused.pipe(filter(Boolean));
    const over = firstValueFrom(race(from(Promise.allSettled([sent])), isLong, isLeft));
    this.pendingMessages.set(over, { conversationId, sentLocal });
    void over.then(() => this.pendingMessages.delete(over));
    return sent;
  }

  /** The files that a message has to wait for. Undefined if there are none. */
  earlierFilesSent({ conversationId, sentLocal }: MessageKey): Promise<unknown> | undefined {
    const earlier = [...this.pendingMessages]
      .filter(([, other]) => other.conversationId === conversationId && other.sentLocal < sentLocal)
      .map(([over]) => over);
    return earlier.length ? Promise.all(earlier) : undefined;
  }
}
