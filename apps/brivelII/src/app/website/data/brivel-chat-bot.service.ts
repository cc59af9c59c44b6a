import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { BotIntent, IntentSaveRequest } from '@common/wire/website';

/** The questions that the product's assistant knows, with their answers. They are for the support's staff. */
@Injectable({ providedIn: 'root' })
export class BrivelChatBotService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);

  /** False after a failure, which the person is told of; so are the others. */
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
