import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { DAY_MS } from '@common/time';
import type { Conversation } from '@common/wire/chats';
import { filter, firstValueFrom } from 'rxjs';
import { runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { StoredConversationsService } from './stored-conversations.service';

/** Chats without messages for this long can be removed from the device. The server keeps them. */
const IDLE_CHAT_MS = 365 * DAY_MS;

/** Removes chats from the device that were idle for a year, if the person has chosen this. The server keeps them. */
@Service()
export class IdleChatsService {
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatRoute = inject(ChatRouteService);

  /** When idle chats were last removed from the device. If it is 0, the next sync does this again. */
  lastCleared = Date.now();

  /**
   * Removes idle chats from the device. It also saves when this was done, so that the list of chats can explain where
   * they are.
   */
  async removeIdleChats(): Promise<void> {
    const allChats = this.stored.list;
    const remainingChats = new Set(this.cleanConversations(allChats));
    const idleChats = allChats.filter((chat) => !remainingChats.has(chat));
    if (!idleChats.length) return;

    await this.stored.remove(idleChats.map(({ conversationId }) => conversationId));
    runInBackground(this.saveCleaningTime());
  }

  /** Leaves out chats that were idle for a year, if the person has chosen this in the settings. */
  cleanConversations(conversations: readonly Conversation[]): Conversation[] {
    const removesIdleChats = this.account.getCurrentUser().brivelSettings?.optimiseChats;
    if (!removesIdleChats) return [...conversations];

    this.lastCleared = Date.now();
    const idleSince = Date.now() - IDLE_CHAT_MS;
    return conversations.filter((chat) => {
      const lastTimestamp = chat.latestMessage?.sentTimestamp ?? chat.startDateTimestamp;
      return lastTimestamp > idleSince || this.isInUse(chat);
    });
  }

  /** Whether the chat is open, or has something that the person hasn't read or sent yet. */
  private isInUse(chat: Conversation): boolean {
    const { pendingMessageText, pendingMarkup, pendingDocuments } = chat;
    const hasDraft = !!(pendingMessageText || pendingMarkup || pendingDocuments?.length);
    const hasUnsentMessage = chat.messages.some((message) => !message.conversationMessageId);
    const isOpen = chat.conversationId === this.chatRoute.openChatIdSubject.value;
    return isOpen || !!chat.newMessages || hasDraft || hasUnsentMessage;
  }

  private async saveCleaningTime(): Promise<void> {
    // The time is saved in the person's record, which may still be loading.
    const loadedUser = this.account.currentUser.pipe(filter(({ address }) => !!address));
    await firstValueFrom(loadedUser);
    await this.addressBook.saveOptimiseChats();
  }
}
