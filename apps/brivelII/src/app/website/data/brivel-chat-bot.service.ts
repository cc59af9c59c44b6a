import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { BotIntent, IntentSaveRequest } from '@common/wire/website';

/** Manages the questions and answers of Brivel's chatbot, for the support staff. */
@Injectable({ providedIn: 'root' })
export class BrivelChatBotService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);

  /** Returns false on failure; the person has seen an error then. The other methods do the same. */
  async listIntents(): Promise<BotIntent[] | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('listBotIntents', {}));
    return answer && answer.intents;
  }

  async createIntent(intent: IntentSaveRequest): Promise<BotIntent | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('createBotIntent', { intent }));
    return answer && answer.intent;
  }

  async updateIntent(intent: IntentSaveRequest): Promise<BotIntent | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('updateBotIntent', { intent }));
    return answer && answer.intent;
  }
}
