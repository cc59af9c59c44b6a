import { inject, Injectable } from '@angular/core';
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
import { ChatService } from './chat.service';
import { type ChatRecipient, isChat, isLabel, isPerson, membersOfLabels, type Recipient } from './recipients';

const FORWARD_ERROR_TOAST = 'forward-refused';
/** How long the list of members is used before it is loaded again, as others may have joined a team. */
const MEMBERS_CACHE_MS = MINUTE_MS;

/** Forwards a message to people, teams and chats. */
@Injectable({ providedIn: 'root' })
export class ForwardService {
  private readonly chats = inject(ChatService);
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

  async loadAllMembers(): Promise<void> {
    const members = await this.members.getMembers();
    this.membersLoadedAt = Date.now();
    this.allClubsMembers.next(members || undefined);
  }

  /** Loads the members again if the list is too old, without a loading indicator. */
  async refreshMembers(): Promise<void> {
    if (!(await this.hasCurrentMembers())) {
      await this.loadAllMembers();
    }
  }

  /** The members of the chosen teams, and the people who were chosen individually. */
  async calcUserAccounts(
    recipients: readonly Recipient[],
    playersOnly = false,
  ): Promise<{ userAccounts: Contact[]; userAccountsFromPeople: Contact[] }> {
    const teams = recipients.filter(isLabel);
    const userAccountsFromPeople = recipients.filter(isPerson).map(({ contact }) => contact);
    if (teams.length && !(await this.hasCurrentMembers())) {
      await this.loader.withLoader(() => this.loadAllMembers());
    }
    const members = this.allClubsMembers.value ?? [];
    const userAccounts = teams.length
      ? membersOfLabels(members, teams, this.labels.flattenLabelTree(), playersOnly)
      : [];
    return { userAccounts, userAccountsFromPeople };
  }

  /** Whether the list of members can still be used. Without a connection, an old list is better than none. */
  private async hasCurrentMembers(): Promise<boolean> {
    if (!this.allClubsMembers.value) return false;
    return this.membersLoadedAt > Date.now() - MEMBERS_CACHE_MS || !(await this.loader.isConnected());
  }

  /**
   * Sends a message to each person individually, and to each chat. Without a connection it waits on the device. Returns
   * false if nobody got it; the person has then seen the reason.
   */
  async forwardIt(recipients: readonly Recipient[], message: ConversationMessage): Promise<boolean> {
    void this.toasts.dismiss(FORWARD_ERROR_TOAST);
    const { userAccounts, userAccountsFromPeople } = await this.calcUserAccounts(recipients);
    // The members couldn't be loaded, and the person has seen the error. Without them, the message would miss everybody
    // in the teams.
    if (recipients.some(isLabel) && !this.allClubsMembers.value) return false;

    const everybody = [...userAccounts, ...userAccountsFromPeople].map(({ userAccountId }) => userAccountId);
    const people = [...new Set(everybody)].filter((id) => id !== message.userAccountId);
    const chats = recipients.filter(isChat).filter(({ conversationId }) => conversationId > -1);
    if (!people.length && !chats.length) {
      void this.toasts.presentError(FORWARD_ERROR_TOAST, 'recipients.nobody');
      return false;
    }

    const sending = this.sendToPeopleAndChats(message, people, chats);
    const result = await resultUnlessOffline(sending, () => this.loader.isConnected());
    if (result === 'waits') {
      void this.toasts.presentToast('sendNotifications.waits');
    }
    return !!result;
  }

  private async sendToPeopleAndChats(
    message: ConversationMessage,
    people: number[],
    chats: readonly ChatRecipient[],
  ): Promise<boolean> {
    try {
      if (people.length) {
        await this.chats.sendMessageMkII(message, undefined, false, true, people);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentError(FORWARD_ERROR_TOAST, error.message);
      }
      return false;
    }
    const refused = await this.sendToChats(chats, message);
    if (refused) {
      void this.toasts.presentError(FORWARD_ERROR_TOAST, refused.text);
    }
    return people.length > 0 || !refused?.byAll;
  }

  /** Sends a message to each chat. If some chats refuse it, returns a text that names them and the reason. */
  async sendToChats(
    chats: readonly ChatRecipient[],
    message: ConversationMessage,
    mailedIn?: (chat: ChatRecipient) => number[] | undefined,
  ): Promise<{ text: string; byAll: boolean } | undefined> {
    const reasons = new Set<string>();
    const failed = (error: RequestError) => void reasons.add(error.message);
    // All messages are sent at the same time. So without a connection, each of them is already stored on the device if
    // the app is closed.
    const sent = await Promise.all(
      chats.map((chat) => {
        const { conversationId, conversationHash } = chat;
        const copy = { ...message, conversationId, conversationHash };
        return this.chats.sendMessage(copy, chat, { persisted: true }, mailedIn?.(chat), failed);
      }),
    );
    const refused = chats.filter((_, at) => !sent[at]).map(({ title }) => title);
    if (!refused.length) return undefined;

    const text = this.language.text('recipients.refused', {
      chats: refused.join(', '),
      why: [...reasons].join('. '),
    });
    return { text, byAll: refused.length === chats.length };
  }
}
