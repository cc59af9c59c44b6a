/*
 * Keeps the member lists of the stored conversations in step with the server, and looks up the
 * contacts behind those members. Changes arrive in two ways, as pushes over the socket and as
 * answers to the requests made here, and both end in the same merge into the stored conversation.
 * A request that brings no answer leaves the stored list untouched. The lookup of contacts is
 * separate: it works on the conversation it is given and follows the address book, not the store.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ChatStatusMessage, type Conversation, type ConversationUser } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { distinctUntilChanged, map, type Observable } from 'rxjs';
import { conversationKey, NOT_DELETED, runInBackground } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { ConversationSyncService } from './conversation-sync.service';
import { MessageSendingService } from './message-sending.service';
import { StoredConversationsService } from './stored-conversations.service';

/** Adds members to chats, and removes them. */
@Service()
export class ChatMembersService {
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly sending = inject(MessageSendingService);
  private readonly conversationSync = inject(ConversationSyncService);

  constructor() {
    // Somebody has joined or left a conversation.
    this.socket
      .pushes('movedInConversation', { everyClub: true })
      .subscribe(({ conversationId, conversationUsers }) => {
        // A conversation that isn't found may just not have been read from the device yet, so it
        // is fetched only once the store is loaded. Before that, or for an administrator acting as
        // a member, the push is dropped.
        const isOnDevice = !!this.stored.get(conversationId);
        if (isOnDevice) {
          runInBackground(this.updateParticipants(conversationId, conversationUsers));
        } else if (this.stored.isLoaded && !this.account.isAdministratorAsMember) {
          void this.conversationSync.getConversationWs(conversationId);
        }
      });
  }

  /** Adds a member to a conversation. Returns everybody who was added, including the member's guardians. */
  async conversationAddUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<ConversationUser[] | false> {
    const { conversationId } = conversation;
    const request = this.socket.request(
      'conversationAddUser',
      { ...conversationKey(conversation), targetUserAccountId },
      this.utils.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    const { conversationUser, guardianConversationUsers = [] } = answer;
    // `deleted` comes after the spread, so it overrides whatever the answer has there, and the new
    // entries count as present members.
    const addedUsers = [conversationUser, ...guardianConversationUsers].map((user) => ({
      ...user,
      deleted: NOT_DELETED,
    }));
    // The stored list is updated before the status message is sent. If sending rejects, so does
    // this method, although the member has already been added.
    await this.updateParticipants(conversationId, addedUsers);
    const { firstName } = conversationUser;
    await this.sending.sendStatusMessage(ChatStatusMessage.addUserToGroup, conversationId, firstName);
    return addedUsers;
  }

  /**
   * Removes a member from a conversation. The entry in the server's answer replaces the stored
   * one, so the person stays in the list with their new state. Unlike adding, this sends no status
   * message.
   */
  async conversationRemoveUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<'success' | false> {
    const request = this.socket.request(
      'conversationRemoveUser',
      { ...conversationKey(conversation), targetUserAccountId },
      this.utils.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.updateParticipants(conversation.conversationId, [answer.conversationUser]);
    return 'success';
  }

  /** Adds members to a conversation, or replaces those that are already there. */
  private async updateParticipants(conversationId: number, users: ConversationUser[]): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      // Everybody keeps their place, because the two people of a one-to-one chat have to come first.
      const usersById = new Map(
        [...chat.conversationUsers, ...users].map((user) => [user.conversationUserId, user]),
      );
      // A `Map` keeps the place of a key that is set again, and new keys go to the end. Members 7,
      // 8, 9 merged with a changed 8 and a new 10 give 7, the changed 8, 9, 10.
      const changed: Conversation = { ...chat, conversationUsers: [...usersById.values()] };
      const ownEntry = chat.userConversationData;
      const newOwnEntry = users.find((user) => user.conversationUserId === ownEntry?.conversationUserId);
      // The signed-in person may be one of the changed members. If they have left, they can't write in the chat any
      // more.
      if (newOwnEntry) {
        // The own entry is stored a second time outside the list, so it has to change too. Merging
        // keeps fields that the new entry lacks.
        changed.userConversationData = { ...ownEntry, ...newOwnEntry };
      }
      return changed;
    });
  }

  /** The members of a conversation by their id. Emits again when the address book changes. */
  makeUserArray({ conversationUsers }: Conversation): Observable<Map<number, Contact | CurrentUser>> {
    // The person and the member list are read when this is called, not at each emission. After
    // members change, call it again with the new conversation.
    const currentUser = this.account.getCurrentUser();
    return this.addressBook.viewAddressBook.pipe(
      map(() => {
        const contactsById = new Map<number, Contact | CurrentUser>();
        // The keys are `userAccountId`s, not `conversationUserId`s. Members without a contact are
        // left out, so the map can be smaller than the list.
        for (const { userAccountId } of conversationUsers) {
          const contact = this.findContact(userAccountId, currentUser);
          if (contact) {
            contactsById.set(userAccountId, contact);
          }
        }
        return contactsById;
      }),
      distinctUntilChanged(hasSameEntries),
    );
  }

  /**
   * The person and the support are handled first, as their details don't come from the address
   * book lookup at the end.
   */
  private findContact(userAccountId: number, currentUser: CurrentUser): Contact | CurrentUser | undefined {
    if (userAccountId === currentUser.userAccountId) return currentUser;
    if (userAccountId === this.clubs.SUPPORT_USER.userAccountId) return this.utils.supportContact;

    if (this.account.isSupportUser()) {
      // This isn't awaited, so the lookup below may still find nothing. The contact then appears
      // when the address book emits again.
      void this.addressBook.getMissingSupportContact(userAccountId);
    }
    return this.addressBook.getContactSync(userAccountId);
  }
}

function hasSameEntries<Key, Value>(
  first: ReadonlyMap<Key, Value>,
  second: ReadonlyMap<Key, Value>,
): boolean {
  // Values are compared by identity, so a contact replaced by an equal copy counts as a change.
  // With equal sizes, checking one direction is enough: for keys 1, 2 and 1, 3, the lookup of 2
  // gives undefined and the maps differ.
  return first.size === second.size && [...first].every(([key, value]) => second.get(key) === value);
}
