import { inject, Injectable } from '@angular/core';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import type { ChatTarget } from './chat-utils.service';
import { ChatService } from './chat.service';
import { OpenChatService } from './open-chat.service';

/** The loading indicator disappears after this time. The chat still opens once it is loaded. */
const LOADER_TIMEOUT_MS = 2000;

@Injectable({ providedIn: 'root' })
export class ChatTargetService {
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly loader = inject(LoaderService);

  async openTarget(target: ChatTarget | undefined): Promise<void> {
    if (!target) return;
    if (typeof target === 'number' || !('subject' in target || 'eventFixtureId' in target)) {
      return this.chatOpener.findAndOpenStandardChat(target);
    }

    const made = this.chats.createOrFindConversation(target);
    try {
      await this.loader.withLoader(() => made, LOADER_TIMEOUT_MS, { spinner: 'bubbles' });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
    const conversation = await made;
    if (conversation) {
      await this.chatOpener.openConversation(conversation.conversationId);
    }
  }
}
