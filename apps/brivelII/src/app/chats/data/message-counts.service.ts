import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { isArchivedConversation } from '@common/conversations';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, distinctUntilChanged, map } from 'rxjs';
import { ChatUtilsService } from './chat-utils.service';
import { isSent } from './message-merge';
import { StoredConversationsService } from './stored-conversations.service';

/** Counts unread and unsent messages. */
@Service()
export class MessageCountsService {
  private readonly stored = inject(StoredConversationsService);
  private readonly clubs = inject(ClubService);
  private readonly utils = inject(ChatUtilsService);

  /** The number of unread messages in all clubs. */
  readonly unreadTotal = new BehaviorSubject(0);
  /** The number of the person's own messages that aren't sent yet. */
  readonly unsentTotal = this.stored.conversations.pipe(
    map((chats = []) => {
      const messages = chats.flatMap((chat) => chat.messages);
      return messages.filter((message) => !isSent(message)).length;
    }),
    distinctUntilChanged(),
  );

  constructor() {
    this.stored.conversations.subscribe(() => this.updateNewMessageCount());
  }

  /** Counts the unread messages of each club. The chat with the support counts for every club. */
  updateNewMessageCount(): void {
    const clubs = this.clubs.getClubs();
    if (!clubs.length || !this.stored.isLoaded) return;

    const countedClubs = clubs.map((club) => ({ ...club, unreadChatCount: this.countUnreadMessages(club) }));
    const isChanged = countedClubs.some(
      ({ unreadChatCount }, index) => unreadChatCount !== (clubs[index]?.unreadChatCount ?? 0),
    );
    if (isChanged) {
      this.clubs.setClubs(countedClubs);
    }
    // After a restart the clubs may already have the right numbers, but the total still has to be set.
    const total = countedClubs.reduce((sum, { unreadChatCount }) => sum + unreadChatCount, 0);
    if (total !== this.unreadTotal.value) {
      this.unreadTotal.next(total);
    }
  }

  private countUnreadMessages(club: ClubRecord): number {
    return this.utils
      .conversationClubFilter(this.stored.list, club)
      .filter((chat) => !isArchivedConversation(chat))
      .reduce((sum, { newMessages = 0 }) => sum + newMessages, 0);
  }
}
