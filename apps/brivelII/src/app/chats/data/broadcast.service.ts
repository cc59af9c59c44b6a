import { inject, Injectable } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { emailPortraitUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { fullName } from '@common/members';
import type { BroadcastList, ConversationMessage, SentMessage } from '@common/wire/chats';
import type { Request } from '@common/wire/wire';
import { ChatService } from './chat.service';
import { ForwardService } from './forward.service';
import { escapeTypedText, replaceItalicsIfNotUrlOrEmail } from './message-text';
import { isChat, isLabel, type Recipient } from './recipients';

const EMAIL_TEMPLATE = '/vel/templates/brivel/registration/broadcastEmail/broadcastEmail';

export interface BroadcastRecipients {
  /** Every recipient once, without the sender. */
  userAccountIds: number[];
  chats: Recipient[];
  /** The teams and groups that were chosen as recipients. */
  linkedTeamIds: number[];
  /** Members who were chosen individually. */
  chosenIds: number[];
  /** The number of people who get the message, including those in the chats. */
  peopleCount: number;
}

@Injectable({ providedIn: 'root' })
export class BroadcastService {
  private readonly chats = inject(ChatService);
  private readonly clubs = inject(ClubService);
  private readonly forwarding = inject(ForwardService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MembersService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly wss = inject(WebsocketService);

  /**
   * Finds everybody who will get the message. With `playersOnly` a team means only its players. Returns undefined if
   * the club's members couldn't be loaded; the person has then seen the error.
   */
  async findRecipients(
    recipients: readonly Recipient[],
    playersOnly = false,
  ): Promise<BroadcastRecipients | undefined> {
    const found = await this.forwarding.calcUserAccounts(recipients, playersOnly);
    if (recipients.some(isLabel) && !this.forwarding.allClubsMembers.value) return undefined;

    const people = [...found.userAccounts, ...found.userAccountsFromPeople];
    const own = this.account.getCurrentUser().userAccountId;
    const ids = new Set(people.map(({ userAccountId }) => userAccountId));
    ids.delete(own);
    const chats = recipients.filter(isChat).filter(({ conversationId }) => conversationId > -1);
    const all = new Set([
      ...ids,
      ...chats.flatMap(({ sendTo }) => sendTo.map(({ userAccountId }) => userAccountId)),
    ]);
    const linkedTeamIds = recipients.filter(isLabel).map(({ contactLabelId }) => contactLabelId);
    const chosenIds = found.userAccountsFromPeople.map(({ userAccountId }) => userAccountId);
    return { userAccountIds: [...ids], chats, linkedTeamIds, chosenIds, peopleCount: all.size };
  }

  /** Creates the recipients from a list of member ids. */
  recipientsWithIds(ids: readonly number[]): BroadcastRecipients {
    const own = this.account.getCurrentUser().userAccountId;
    return individualRecipients([...new Set(ids)].filter((id) => id !== own));
  }

  /** The same people, but with the members of the chats as individual recipients. */
  withChatMembersAsRecipients({ userAccountIds, chats }: BroadcastRecipients): BroadcastRecipients {
    const inChats = chats.filter(isChat).flatMap(({ sendTo }) => sendTo);
    return this.recipientsWithIds([...userAccountIds, ...inChats.map(({ userAccountId }) => userAccountId)]);
  }

  /** The sender as the only recipient, to test how the message looks. */
  senderAsRecipient(): BroadcastRecipients {
    return individualRecipients([this.account.getCurrentUser().userAccountId]);
  }

  /**
   * Sends the message to each member individually, and to each chat. Returns the conversation where the sender finds
   * it, and the number of people who got it.
   */
  async sendBroadcast(
    message: ConversationMessage,
    { userAccountIds, chats, linkedTeamIds, chosenIds }: BroadcastRecipients,
    list: Omit<BroadcastList, 'linkedTeamIds' | 'chosenIds'>,
  ): Promise<Partial<Pick<SentMessage, 'conversationId' | 'sentTo' | 'missed'>>> {
    let sent: SentMessage | undefined;
    if (userAccountIds.length) {
      sent = await this.chats.sendMessageMkII(message, undefined, true, true, userAccountIds, undefined, {
        ...list,
        linkedTeamIds,
        chosenIds,
      });
    }
    const { preUploadedAttachments = [], attachments } = message;
    const copy = { ...message, attachments: [...attachments, ...preUploadedAttachments] };
    const mailed = new Set(userAccountIds);
    const refused = await this.forwarding.sendToChats(chats.filter(isChat), copy, ({ sendTo }) => {
      // Nobody gets the email twice, even if they are in several of the chats.
      const others = sendTo.map(({ userAccountId }) => userAccountId).filter((id) => !mailed.has(id));
      for (const id of others) {
        mailed.add(id);
      }
      return list.copyViaEmail ? others : undefined;
    });
    if (refused?.byAll && !userAccountIds.length) throw new RequestError(refused.text);

    if (refused) {
      void this.toasts.presentToastWithOptions(refused.text);
    }
    return sent ?? { conversationId: chats.filter(isChat)[0]?.conversationId };
  }

  async sendNotification(
    userAccountIds: number[],
    message: string,
    more: Omit<Request<'sendNotification'>, 'userAccountIds' | 'message'>,
  ): Promise<void> {
    const notification = { userAccountIds, message, ...more };
    await this.wss.request('sendNotification', notification, { persisted: true });
  }

  /**
   * Creates a preview of the message as an email, with the club's footer. Returns false if the template can't be
   * loaded; the person has then seen the error.
   */
  async previewEmail(
    text: string,
    firstName: string,
    files: string[],
    foot: string,
  ): Promise<{ subject: string; html: string } | false> {
    const page = await this.members.getMessageTemplate(EMAIL_TEMPLATE);
    if (!page) return false;

    const [body = ''] = /<body [^]*<\/body>/.exec(page) ?? [];
    const items = files.map((name) => `<li>${escapeMarkup(name)}</li>`).join('');
    const heading = this.language.text('sendNotifications.attachments');
    const attached = items && `<p><strong>${heading}</strong></p><ul>${items}</ul>`;
    const written = replaceItalicsIfNotUrlOrEmail(escapeTypedText(text))
      .replaceAll('\n', '<br>')
      .replaceAll('!{firstName}', (field) => escapeMarkup(firstName) || field);
    const sender = this.account.getCurrentUser();
    const html = body
      .replace('!message', () => written + attached)
      .replace('!portraitSrc', () => escapeMarkup(emailPortraitUrl(sender)))
      .replace('</body>', () => `${foot}</body>`);
    const { title = '' } = this.clubs.getCurrentClub();
    const club = title.slice(0, 10) + (title.length > 10 ? '...' : '');
    return {
      subject: this.language.text('sendNotifications.mailSubject', { club, name: fullName(sender) }),
      html,
    };
  }
}

const individualRecipients = (userAccountIds: number[]): BroadcastRecipients => ({
  userAccountIds,
  chats: [],
  linkedTeamIds: [],
  chosenIds: userAccountIds,
  peopleCount: userAccountIds.length,
});
