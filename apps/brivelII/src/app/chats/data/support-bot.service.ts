import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AssistantMessage, BotFinding } from '@common/wire/chats';
import { filter, map, type Observable, share } from 'rxjs';

/**
 * Talks to two assistants: the one that answers members before the support staff do, and the AI assistant that support
 * staff can try out.
 */
@Service()
export class SupportBotService {
  private readonly socket = inject(WebsocketService);

  private readonly findings = this.socket.pushes('supportBot', { everyClub: true }).pipe(share());
  private threadId?: string;

  /** Emits when the assistant has no answer to a message. */
  getBotDefaulted(): Observable<BotFinding> {
    return this.findings.pipe(filter(({ answered }) => !answered));
  }

  getBotAnswered(): Observable<boolean> {
    return this.findings.pipe(
      map(({ answered }) => answered),
      filter((answered) => answered),
    );
  }

  /** Sets the thread in which the AI assistant gets the next question. With undefined, it begins a new thread. */
  setThreadId(threadId: string | undefined): void {
    this.threadId = threadId;
  }

  /**
   * Asks the AI assistant. Returns the whole thread with the newest message first, or undefined if there is no answer.
   */
  async sendMessage(text: string, instructions: string): Promise<AssistantMessage[] | undefined> {
    try {
      const request = { text, instructions, threadId: this.threadId };
      const { messages } = await this.socket.request('askAssistant', request);
      return messages;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return undefined;
    }
  }
}
