import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError } from '@app/session/data/websocket.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { MINUTE_MS } from '@common/time';
import type { ConversationMessage } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import { BehaviorSubject } from 'rxjs';
import { MessageSendingService } from './message-sending.service';
import {
  type ChatRecipient,
  existingChats,
  findMembersOfTeams,
  isPerson,
  isTeamOrGroup,
  personRecipient,
  type Recipient,
} from './recipients';

const FORWARD_ERROR_TOAST = 'forward-refused';
/** After this time, the club's members are loaded again, because others may have joined a team. */
const MEMBERS_CACHE_MS = MINUTE_MS;

/** Tells which chats didn't accept a message. */
interface ChatRefusal {
  /** An error message with the names of these chats and the reasons. */
  text: string;
  /** True if none of the chats has accepted the message. */
  isByAllChats: boolean;
}

/** Forwards a message to people, teams and chats. */
@Service()
export class ForwardService {
  private readonly sending = inject(MessageSendingService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly toasts = inject(ToastService);

  /** The members of the current club. Undefined until they are needed. */
  readonly allClubsMembers = new BehaviorSubject<Contact[] | undefined>(undefined);
  private membersLoadedAt = 0;

  constructor() {
    inject(ClubService).currentClubChanges.subscribe(() => this.allClubsMembers.next(undefined));
  }

  /** Sends a new message to a member. Returns false if it wasn't sent; the person has seen the reason then. */
  sendTo(member: Contact, text: string): Promise<boolean> {
    return this.forwardIt([personRecipient(member)], this.sending.newMessage(text));
  }

  async loadAllMembers(): Promise<void> {
    const members = await this.members.getMembers();
    this.membersLoadedAt = Date.now();
    this.allClubsMembers.next(members || undefined);
  }

  /** Loads the club's members again if the list is too old. No loading indicator is shown. */
  async refreshMembers(): Promise<void> {
    const canUseLoadedMembers = await this.canUseLoadedMembers();
    if (!canUseLoadedMembers) {
      await this.loadAllMembers();
    }
  }

  /** Finds the members of the chosen teams, and the people who were chosen individually. */
  async calcUserAccounts(
    recipients: readonly Recipient[],
    playersOnly = false,
  ): Promise<{ userAccounts: Contact[]; userAccountsFromPeople: Contact[] }> {
    const userAccountsFromPeople = recipients.filter(isPerson).map(({ contact }) => contact);
    const teams = recipients.filter(isTeamOrGroup);
    if (!teams.length) return { userAccounts: [], userAccountsFromPeople };

    const canUseLoadedMembers = await this.canUseLoadedMembers();
    if (!canUseLoadedMembers) {
      await this.loader.withLoader(() => this.loadAllMembers());
    }
    const members = this.allClubsMembers.value ?? [];
    const userAccounts = findMembersOfTeams(members, teams, this.labels.flattenLabelTree(), playersOnly);
    return { userAccounts, userAccountsFromPeople };
  }

  /** Whether the list of members can still be used. Without a connection, an old list is better than none. */
  private async canUseLoadedMembers(): Promise<boolean> {
    if (!this.allClubsMembers.value) return false;

    const isRecent = this.membersLoadedAt > Date.now() - MEMBERS_CACHE_MS;
    if (isRecent) return true;

    const canLoadMembersAgain = await this.loader.isConnected();
    return !canLoadMembersAgain;
  }

  /**
   * Finds the ids of the members who get a message individually, without its sender. Returns undefined if the club's
   * members couldn't be loaded to find those of the chosen teams; the person has then seen the error.
   */
  async findMemberIds(
    recipients: readonly Recipient[],
    senderId: number,
    playersOnly = false,
  ): Promise<number[] | undefined> {
    const { userAccounts: teamMembers, userAccountsFromPeople: chosenMembers } = await this.calcUserAccounts(
      recipients,
      playersOnly,
    );
    const needsClubMembers = recipients.some(isTeamOrGroup);
    const areClubMembersLoaded = !!this.allClubsMembers.value;
    if (needsClubMembers && !areClubMembersLoaded) return undefined;

    const memberIds = new Set([...teamMembers, ...chosenMembers].map(({ userAccountId }) => userAccountId));
    memberIds.delete(senderId);
    return [...memberIds];
  }

  /**
   * Sends a message to each person individually, and to each chat. Without a connection it waits on the device. Returns
   * false if nobody got the message; the person has then seen the reason.
   */
  async forwardIt(recipients: readonly Recipient[], message: ConversationMessage): Promise<boolean> {
    void this.toasts.dismiss(FORWARD_ERROR_TOAST);
    const memberIds = await this.findMemberIds(recipients, message.userAccountId);
    if (!memberIds) return false;

    const chats = existingChats(recipients);
    const hasRecipients = memberIds.length > 0 || chats.length > 0;
    if (!hasRecipients) {
      void this.toasts.presentError(FORWARD_ERROR_TOAST, 'recipients.nobody');
      return false;
    }

    const sending = this.sendToMembersAndChats(message, memberIds, chats);
    const result = await resultUnlessOffline(sending, () => this.loader.isConnected());
    if (result === 'waits') {
      void this.toasts.presentToast('sendNotifications.waits');
    }
    return !!result;
  }

  /** Returns false if nobody got the message. The person has then seen the reason. */
  private async sendToMembersAndChats(
    message: ConversationMessage,
    memberIds: number[],
    chats: readonly ChatRecipient[],
  ): Promise<boolean> {
    if (memberIds.length) {
      const isSent = await this.sendToMembers(message, memberIds);
      if (!isSent) return false;
    }

    const refusal = await this.sendToChats(chats, message);
    if (refusal) {
      void this.toasts.presentError(FORWARD_ERROR_TOAST, refusal.text);
    }
    return memberIds.length > 0 || !refusal?.isByAllChats;
  }

  /** Sends a message to each member individually. If the server refuses, shows the reason and returns false. */
  private async sendToMembers(message: ConversationMessage, memberIds: number[]): Promise<boolean> {
    try {
      await this.sending.sendBroadcast(message, memberIds);
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (isWorthReporting(error)) {
        void this.toasts.presentError(FORWARD_ERROR_TOAST, error.message);
      }
      return false;
    }
  }

  /**
   * Sends a message to each chat. `emailIdsByChat` contains the ids of the members who also get it by email. Returns
   * undefined if all chats have accepted the message.
   */
  async sendToChats(
    chats: readonly ChatRecipient[],
    message: ConversationMessage,
    emailIdsByChat?: ReadonlyMap<ChatRecipient, number[]>,
  ): Promise<ChatRefusal | undefined> {
    const reasons = new Set<string>();
    const onError = (error: RequestError) => {
      reasons.add(error.message);
    };
    // Sends all messages at the same time. So without a connection, all of them are already stored on the device if the
    // person closes the app.
    const sentMessages = await Promise.all(
      chats.map((chat) => {
        const { conversationId, conversationHash } = chat;
        const chatMessage = { ...message, conversationId, conversationHash };
        const emailIds = emailIdsByChat?.get(chat);
        return this.sending.sendMessage(chatMessage, chat, { emailUserAccountIds: emailIds, onError });
      }),
    );
    const refusingChats = chats.filter((_, index) => !sentMessages[index]);
    if (!refusingChats.length) return undefined;

    const text = this.language.text('recipients.refused', {
      chats: refusingChats.map(({ title }) => title).join(', '),
      why: [...reasons].join('. '),
    });
    return { text, isByAllChats: refusingChats.length === chats.length };
  }
}
