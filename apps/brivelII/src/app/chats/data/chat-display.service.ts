import { inject, Service } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { StoredEventsService } from '@app/events/data/stored-events.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isInConversation } from '@common/conversations';
import type { Conversation } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import {
  combineLatest,
  distinctUntilChanged,
  map,
  of,
  shareReplay,
  startWith,
  switchMap,
  type Observable,
} from 'rxjs';
import { ChatRouteService } from './chat-route.service';
import { ChatUtilsService } from './chat-utils.service';
import type { DisplayContext } from './conversation-display';
import { MessagePreviewService } from './message-preview.service';
import { StoredConversationsService } from './stored-conversations.service';

/** The chats as the signed-in person sees them: with their titles, pictures and latest messages. */
@Service()
export class ChatDisplayService {
  private readonly account = inject(UserAccountService);
  private readonly storedLabels = inject(StoredLabelsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly utils = inject(ChatUtilsService);
  private readonly stored = inject(StoredConversationsService);
  private readonly clubs = inject(ClubService);
  private readonly chatRoute = inject(ChatRouteService);
  private readonly previews = inject(MessagePreviewService);

  /** The data for the titles and pictures of chats. Emits again after each change. */
  private readonly displayContext = combineLatest([
    this.account.currentUser,
    this.storedLabels.labels,
    this.addressBook.viewAddressBook,
    inject(StoredEventsService).events,
    toObservable(this.language.current).pipe(startWith(this.language.current()), distinctUntilChanged()),
  ]).pipe(
    map(([user, labels]) => this.utils.createDisplayContext(user, labels ?? [])),
    shareReplay(1),
  );
  /** The result of `withDisplayData()` for each stored conversation, and the data from which it was made. */
  private readonly displayedChats = new WeakMap<
    Conversation,
    { context: DisplayContext; chat: Conversation }
  >();
  private readonly clubConversations = combineLatest([
    this.stored.conversations,
    this.clubs.currentClub,
    this.displayContext,
  ]).pipe(
    map(([chats, club, context]) => {
      const clubChats = chats && this.utils.conversationClubFilter(chats, club);
      return clubChats?.map((chat) => this.withDisplayData(chat, context));
    }),
    shareReplay(1),
  );
  readonly viewConversation: Observable<{ chat: Conversation } | undefined> =
    this.chatRoute.openChatIdSubject.pipe(
      switchMap((id) => (id === undefined ? of(undefined) : this.watchConversation(id))),
      map((chat) => chat && { chat }),
    );
  /** The authors of the latest messages in chats with more than two people, by their `conversationUserId`. */
  readonly lastMessageUsersMap: Observable<Map<number, Contact>> = this.getViewConversations().pipe(
    map((conversations) => this.updateClubConversationLastMessageUsersMap(conversations ?? [])),
  );

  /** The chats of the current club and with the support, with the latest first. Undefined until they are loaded. */
  getViewConversations(): Observable<Conversation[] | undefined> {
    return this.clubConversations;
  }

  /** A conversation of any club. Emits again after each change, and undefined while it isn't on the device. */
  watchConversation(conversationId: number): Observable<Conversation | undefined> {
    return combineLatest([this.stored.conversations, this.displayContext]).pipe(
      map(([, context]) => {
        const chat = this.stored.get(conversationId);
        return chat && this.withDisplayData(chat, context);
      }),
      distinctUntilChanged(),
    );
  }

  /** The conversation as this person sees it. Returns the same object until something changes. */
  private withDisplayData(conversation: Conversation, context: DisplayContext): Conversation {
    const previous = this.displayedChats.get(conversation);
    if (previous?.context === context) return previous.chat;

    const withTitle = this.utils.updateConversationUserProfiles(conversation, context);
    const chat = this.previews.updateRecentMessage(this.utils.injectLatestMessage(withTitle));
    this.displayedChats.set(conversation, { context, chat });
    return chat;
  }

  /** Finds the authors of the latest messages in groups, by their `conversationUserId`. The person is left out. */
  updateClubConversationLastMessageUsersMap(conversations: readonly Conversation[]): Map<number, Contact> {
    const authorsById = new Map<number, Contact>();
    for (const { conversationUsers, latestMessage, userConversationData } of conversations) {
      const authorId = latestMessage?.conversationUserId;
      const isOwnMessage = authorId === userConversationData?.conversationUserId;
      const isGroup = conversationUsers.filter(isInConversation).length > 2;
      if (!authorId || isOwnMessage || !isGroup) continue;

      const author = conversationUsers.find((user) => user.conversationUserId === authorId);
      const contact = author && this.addressBook.getLoadedContact(author.userAccountId);
      if (contact) {
        authorsById.set(authorId, contact);
      }
    }
    return authorsById;
  }
}
