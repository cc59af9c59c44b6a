import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { BotIntent, IntentSaveRequest } from '@common/wire/website';

/**
 * Manages the questions and answers of Brivel's chatbot, for the support staff. Its methods show an error and return
 * false if the server refuses.
 */
@Service()
export class BrivelChatBotService {
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);

  async listIntents(): Promise<BotIntent[] | false> {
    const reply = await toastOnError(this.toasts, this.socket.request('listBotIntents', {}));
    return reply ? reply.intents : false;
  }

  async createIntent(intent: IntentSaveRequest): Promise<BotIntent | false> {
    const reply = await toastOnError(this.toasts, this.socket.request('createBotIntent', { intent }));
    return reply ? reply.intent : false;
  }

  async updateIntent(intent: IntentSaveRequest): Promise<BotIntent | false> {
    const reply = await toastOnError(this.toasts, this.socket.request('updateBotIntent', { intent }));
    return reply ? reply.intent : false;
  }
}
