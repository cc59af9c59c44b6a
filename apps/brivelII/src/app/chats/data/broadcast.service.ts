import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MembersService } from '@app/contacts/data/members.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { emailPortraitUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { fullName, guardianIdsOf, isDeletedMember, isWaiting } from '@common/members';
import type { BroadcastList, ConversationMessage, SentMessage } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { Request } from '@common/wire/wire';
import { ForwardService } from './forward.service';
import { MessageSendingService } from './message-sending.service';
import { escapeTypedText, replaceItalicsIfNotUrlOrEmail } from './message-text';
import { type ChatRecipient, existingChats, isPerson, isTeamOrGroup, type Recipient } from './recipients';

const EMAIL_TEMPLATE = '/vel/templates/brivel/registration/broadcastEmail/broadcastEmail';
/** A longer club name is shortened in the subject of an email. */
const MAX_CLUB_NAME_LENGTH = 10;

export interface BroadcastRecipients {
  /** The members who get the message individually, without the sender. */
  userAccountIds: number[];
  chats: ChatRecipient[];
  /** The teams and groups that were chosen as recipients. */
  linkedTeamIds: number[];
  /** The members who were chosen individually, and not as part of a team. */
  chosenIds: number[];
  /** The number of people who get the message, including those in the chats. */
  peopleCount: number;
}

/** Sends messages and notifications to many people at once. */
@Service()
export class BroadcastService {
  private readonly addressBook = inject(AddressBookService);
  private readonly sending = inject(MessageSendingService);
  private readonly clubs = inject(ClubService);
  private readonly forwarding = inject(ForwardService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MembersService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);

  /**
   * Finds everybody who will get the message. With `playersOnly`, only the players of a team get it. Returns undefined
   * if the club's members couldn't be loaded; the person has then seen the error.
   */
  async findRecipients(
    recipients: readonly Recipient[],
    playersOnly = false,
  ): Promise<BroadcastRecipients | undefined> {
    const userAccountIds = await this.forwarding.findMemberIds(recipients, this.senderId, playersOnly);
    if (!userAccountIds) return undefined;

    const chats = existingChats(recipients);
    const idsInChats = chats.flatMap(({ sendTo }) => userAccountIdsOf(sendTo));
    const everybody = new Set([...userAccountIds, ...idsInChats]);
    const teams = recipients.filter(isTeamOrGroup);
    const individuallyChosenMembers = recipients.filter(isPerson).map(({ contact }) => contact);
    return {
      userAccountIds,
      chats,
      linkedTeamIds: teams.map(({ contactLabelId }) => contactLabelId),
      chosenIds: userAccountIdsOf(individuallyChosenMembers),
      peopleCount: everybody.size,
    };
  }

  /** Creates the recipients from a list of member ids. The sender is left out. */
  recipientsWithIds(userAccountIds: readonly number[]): BroadcastRecipients {
    const uniqueIds = [...new Set(userAccountIds)];
    return individualRecipients(uniqueIds.filter((id) => id !== this.senderId));
  }

  /** Replaces the chats among the recipients with their members, who then get the message individually. */
  withChatMembersAsRecipients({ userAccountIds, chats }: BroadcastRecipients): BroadcastRecipients {
    const idsInChats = chats.flatMap(({ sendTo }) => userAccountIdsOf(sendTo));
    return this.recipientsWithIds([...userAccountIds, ...idsInChats]);
  }

  /** The sender as the only recipient, to test how the message looks. */
  senderAsRecipient(): BroadcastRecipients {
    return individualRecipients([this.senderId]);
  }

  /** Whether all current members of the club get the message. */
  reachesEverybody(userAccountIds: readonly number[]): boolean {
    const idsWithSender = new Set([...userAccountIds, this.senderId]);
    const members = this.addressBook
      .getViewAddressBook()
      .filter(
        (contact) => !isDeletedMember(contact) && !isWaiting(contact) && contact.address.inactive === -1,
      );
    return members.every(({ userAccountId }) => idsWithSender.has(userAccountId));
  }

  /** Whether neither the member nor a guardian has ever opened the club. The club can only send them invitations. */
  getsOnlyInvitations(userAccountId: number): boolean {
    const findContact = (id: number) => this.addressBook.getLoadedContact(id);
    const isOnlyInvited = (contact?: Contact) => !!contact?.address.contactAccount;
    const member = findContact(userAccountId);
    if (!member || !isOnlyInvited(member)) return false;

    const guardianIds = guardianIdsOf(member, member.addressBookId);
    return guardianIds.every((id) => isOnlyInvited(findContact(id)));
  }

  /**
   * Sends the message to each member individually, and to each chat. Returns the conversation in which the sender can
   * see the message, and the number of people who got it.
   */
  async sendBroadcast(
    message: ConversationMessage,
    recipients: BroadcastRecipients,
    options: Omit<BroadcastList, 'linkedTeamIds' | 'chosenIds'>,
  ): Promise<Partial<Pick<SentMessage, 'conversationId' | 'sentTo' | 'missed'>>> {
    const { userAccountIds, chats } = recipients;
    const sentMessage = userAccountIds.length
      ? await this.sendToMembers(message, recipients, options)
      : undefined;

    const { preUploadedAttachments = [], attachments } = message;
    const chatMessage = { ...message, attachments: [...attachments, ...preUploadedAttachments] };
    const emailIdsByChat = options.copyViaEmail ? findEmailRecipients(chats, userAccountIds) : undefined;
    const refusal = await this.forwarding.sendToChats(chats, chatMessage, emailIdsByChat);
    const isSentToNobody = refusal?.isByAllChats && !userAccountIds.length;
    if (isSentToNobody) throw new RequestError(refusal.text);

    if (refusal) {
      void this.toasts.presentToastWithOptions(refusal.text);
    }
    return sentMessage ?? { conversationId: chats[0]?.conversationId };
  }

  private sendToMembers(
    message: ConversationMessage,
    { userAccountIds, linkedTeamIds, chosenIds }: BroadcastRecipients,
    options: BroadcastList,
  ): Promise<SentMessage | undefined> {
    const list = { ...options, linkedTeamIds, chosenIds };
    return this.sending.sendBroadcast(message, userAccountIds, { showSentIndicator: true, list });
  }

  async sendNotification(
    userAccountIds: number[],
    message: string,
    options: Omit<Request<'sendNotification'>, 'userAccountIds' | 'message'>,
  ): Promise<void> {
    const notification = { userAccountIds, message, ...options };
    await this.socket.request('sendNotification', notification, { persisted: true });
  }

  /**
   * Shows how the message will look as an email, with the club's footer. Returns false if the template can't be loaded;
   * the person has then seen the error.
   */
  async previewEmail(
    text: string,
    firstName: string,
    fileNames: string[],
    footer: string,
  ): Promise<{ subject: string; html: string } | false> {
    const template = await this.members.getMessageTemplate(EMAIL_TEMPLATE);
    if (!template) return false;

    const [body = ''] = /<body [^]*<\/body>/.exec(template) ?? [];
    const message = formatEmailText(text, firstName) + this.formatFileList(fileNames);
    const sender = this.account.getCurrentUser();
    const html = body
      .replace('!message', () => message)
      .replace('!portraitSrc', () => escapeMarkup(emailPortraitUrl(sender)))
      .replace('</body>', () => `${footer}</body>`);

    const { title = '' } = this.clubs.getCurrentClub();
    const isLongTitle = title.length > MAX_CLUB_NAME_LENGTH;
    const club = isLongTitle ? `${title.slice(0, MAX_CLUB_NAME_LENGTH)}...` : title;
    const subject = this.language.text('sendNotifications.mailSubject', { club, name: fullName(sender) });
    return { subject, html };
  }

  private formatFileList(fileNames: string[]): string {
    if (!fileNames.length) return '';

    const heading = this.language.text('sendNotifications.attachments');
    const items = fileNames.map((name) => `<li>${escapeMarkup(name)}</li>`).join('');
    return `<p><strong>${heading}</strong></p><ul>${items}</ul>`;
  }

  private get senderId(): number {
    return this.account.getCurrentUser().userAccountId;
  }
}

const userAccountIdsOf = (people: readonly { userAccountId: number }[]) =>
  people.map(({ userAccountId }) => userAccountId);

/**
 * Finds the members of each chat who get a copy by email. Nobody gets it twice, even if they are in several chats or
 * among the members who get the message individually (`emailedIds`).
 */
function findEmailRecipients(
  chats: readonly ChatRecipient[],
  emailedIds: readonly number[],
): Map<ChatRecipient, number[]> {
  const allEmailedIds = new Set(emailedIds);
  const emailIdsByChat = new Map<ChatRecipient, number[]>();
  for (const chat of chats) {
    const newIds = userAccountIdsOf(chat.sendTo).filter((id) => !allEmailedIds.has(id));
    emailIdsByChat.set(chat, newIds);
    for (const id of newIds) {
      allEmailedIds.add(id);
    }
  }
  return emailIdsByChat;
}

/** Turns a typed text into HTML. The placeholder "!{firstName}" stays if the recipient's name is unknown. */
function formatEmailText(text: string, firstName: string): string {
  return replaceItalicsIfNotUrlOrEmail(escapeTypedText(text))
    .replaceAll('\n', '<br>')
    .replaceAll('!{firstName}', (placeholder) => escapeMarkup(firstName) || placeholder);
}

const individualRecipients = (userAccountIds: number[]): BroadcastRecipients => ({
  userAccountIds,
  chats: [],
  linkedTeamIds: [],
  chosenIds: userAccountIds,
  peopleCount: userAccountIds.length,
});
