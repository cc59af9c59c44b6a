import { inject, Injectable } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AssistantMessage, BotFinding } from '@common/wire/chats';
import { filter, map, type Observable, share } from 'rxjs';

/** The assistant that answers first in the chat with the support, and the AI assistant that support staff try out. */
@Injectable({ providedIn: 'root' })
export class SupportBotService {
  private readonly wss = inject(WebsocketService);

  private readonly findings = this.wss.pushes('supportBot', { everyClub: true }).pipe(share());
  private threadId?: string;

  /** Each message to which it had no answer. */
  getBotDefaulted(): Observable<BotFinding> {
    return this.findings.pipe(filter(({ answered }) => !answered));
  }

  getBotAnswered(): Observable<boolean> {
    return this.findings.pipe(
      map(({ answered }) => answered),
      filter(Boolean),
    );
  }

  /** The next question to the AI assistant goes on in this thread; without one it begins anew. */
  setThreadId(threadId: string | undefined): void {
    this.threadId = threadId;
  }

  /** The whole thread, the newest message first; nothing when there is no answer. */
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
