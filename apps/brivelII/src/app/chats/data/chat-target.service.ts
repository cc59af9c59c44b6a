import { inject, Service } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import type { ConversationInput } from './chat-creation.service';
import type { ChatTarget } from './chat-utils.service';
import { ChatService } from './chat.service';

/** The loading indicator disappears after this time. The chat still opens once it is created. */
const LOADER_TIMEOUT_MS = 2000;

/** Opens the chat that somebody has chosen in the menu for new chats. */
@Service()
export class ChatTargetService {
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly loader = inject(LoaderService);

  async openTarget(target: ChatTarget | undefined): Promise<void> {
    if (!target) return;

    const isGroupOrMatch = typeof target === 'object' && ('subject' in target || 'eventFixtureId' in target);
    if (isGroupOrMatch) {
      await this.createAndOpen(target);
    } else {
      await this.chatOpener.findAndOpenStandardChat(target);
    }
  }

  private async createAndOpen(input: ConversationInput): Promise<void> {
    const creation = this.chats.createOrFindConversation(input);
    await this.showSpinnerDuring(creation);
    const conversation = await creation;
    if (conversation) {
      await this.chatOpener.openConversation(conversation.conversationId);
    }
  }

  /** Shows a spinner while a chat is being created, but not longer than `LOADER_TIMEOUT_MS`. */
  private async showSpinnerDuring(creation: Promise<unknown>): Promise<void> {
    try {
      await this.loader.withLoader(() => creation, LOADER_TIMEOUT_MS, { spinner: 'bubbles' });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
  }
}
