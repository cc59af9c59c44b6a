import { inject, Injectable } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AssistantMessage, BotFinding } from '@common/wire/chats';
import { filter, map, type Observable, share } from 'rxjs';

/**
 * Connects to two assistants: the one that answers first in chats with the support, and the AI assistant that support
 * staff can try.
 */
@Injectable({ providedIn: 'root' })
export class SupportBotService {
  private readonly wss = inject(WebsocketService);

  private readonly findings = this.wss.pushes('supportBot', { everyClub: true }).pipe(share());
  private threadId?: string;

  /** Emits when the assistant has no answer to a message. */
  getBotDefaulted(): Observable<BotFinding> {
    return this.findings.pipe(filter(({ answered }) => !answered));
  }

  getBotAnswered(): Observable<boolean> {
    return this.findings.pipe(
      map(({ answered }) => answered),
      filter(Boolean),
    );
  }

  /** Sets the thread of the AI assistant in which the next question is asked. Undefined begins a new one. */
  setThreadId(threadId: string | undefined): void {
    this.threadId = threadId;
  }

  /**
   * Asks the AI assistant. Returns the whole thread with the newest message first, or undefined if there is no answer.
   */
  async sendMessage(text: string, instructions: string): Promise<AssistantMessage[] | undefined> {
    try {
      const { threadId } = this;
      return (await this.wss.request('askAssistant', { text, instructions, threadId })).messages;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return undefined;
    }
  }
}
