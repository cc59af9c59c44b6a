import { inject, Service } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom, from, NEVER, race, switchMap, timer } from 'rxjs';

type MessageKey = Pick<ConversationMessage, 'conversationId' | 'sentLocal'>;

/** Messages wait at most this long for the files of an earlier one, such as a long video. */
const MAX_WAIT_MS = 20_000;

/**
 * Keeps messages in their order. Photos take longer to send than text, so a text that was written after a photo waits
 * for a while.
 */
@Service()
export class FilesFirstService {
  private readonly state = inject(AppStateService);
  private readonly socket = inject(WebsocketService);
  /**
   * The messages whose files are being sent, each with a promise as its key. When the promise resolves, later messages
   * no longer have to wait.
   */
  private readonly pendingMessages = new Map<Promise<unknown>, MessageKey>();

  /** Makes later messages of this chat wait until `sending` is finished, whether it succeeds or fails. */
  delayLaterMessages({ conversationId, sentLocal }: MessageKey, sending: Promise<void>): Promise<void> {
    const waitIsOver = this.waitForSending(sending);
    this.pendingMessages.set(waitIsOver, { conversationId, sentLocal });
    void waitIsOver.then(() => this.pendingMessages.delete(waitIsOver));
    return sending;
  }

  /** Resolves when `sending` is finished or takes too long, or when the person leaves the app. */
  private waitForSending(sending: Promise<void>): Promise<unknown> {
    const finished = from(Promise.allSettled([sending]));
    // The time limit only runs while there is a connection.
    const timedOut = this.socket.socketConnected.pipe(
      switchMap((state) => (state === 'isOpenWs' ? timer(MAX_WAIT_MS) : NEVER)),
    );
    // If the person leaves the app, the waiting messages are sent at once.
    const appPaused = this.state.paused.pipe(filter(Boolean));
    return firstValueFrom(race(finished, timedOut, appPaused));
  }

  /**
   * Waits until the files of earlier messages in the chat are sent, or until this takes too long. Returns undefined if
   * there is nothing to wait for.
   */
  waitForEarlierFiles({ conversationId, sentLocal }: MessageKey): Promise<unknown> | undefined {
    const waitsForEarlierFiles: Promise<unknown>[] = [];
    for (const [waitIsOver, otherMessage] of this.pendingMessages) {
      const isInSameChat = otherMessage.conversationId === conversationId;
      const isEarlier = otherMessage.sentLocal < sentLocal;
      if (isInSameChat && isEarlier) {
        waitsForEarlierFiles.push(waitIsOver);
      }
    }
    return waitsForEarlierFiles.length ? Promise.all(waitsForEarlierFiles) : undefined;
  }
}
