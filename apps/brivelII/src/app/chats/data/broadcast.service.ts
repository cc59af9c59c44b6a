import { inject, Injectable } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { mailPortrait } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { fullName } from '@common/members';
import type { BroadcastList, ConversationMessage, SentMessage } from '@common/wire/chats';
import type { Request } from '@common/wire/wire';
import { ChatService } from './chat.service';
import { ForwardService } from './forward.service';
import { replaceItalicsIfNotUrlOrEmail, typedText } from './message-text';
import { isChat, isLabel, type Recipient } from './recipients';

const TEMPLATE = '/vel/templates/brivel/registration/broadcastEmail/broadcastEmail';

export interface Reached {
  /** Each once, without the sender. */
  userAccountIds: number[];
  chats: Recipient[];
  /** The teams and groups through which it reaches them. */
  linkedTeamIds: number[];
  /** Those beside them. */
  chosenIds: number[];
  /** Who gets it, those in the chats too. */
  total: number;
}

/** Sends a message or a notification to many people. */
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
   * With `playersOnly` a team stands for its players. Nothing when the club's members could not be read, which the
   * person was told.
   */
  async reach(recipients: readonly Recipient[], playersOnly = false): Promise<Reached | undefined> {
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
    return { userAccountIds: [...ids], chats, linkedTeamIds, chosenIds, total: all.size };
  }

  /** Members of whom no more is known than their ids. */
  those(ids: readonly number[]): Reached {
    const own = this.account.getCurrentUser().userAccountId;
    return only([...new Set(ids)].filter((id) => id !== own));
  }

  /** The same people, those in the chats one by one. */
  eachOf({ userAccountIds, chats }: Reached): Reached {
    const inChats = chats.filter(isChat).flatMap(({ sendTo }) => sendTo);
    return this.those([...userAccountIds, ...inChats.map(({ userAccountId }) => userAccountId)]);
  }

  /** For a test of how it looks. */
  oneself(): Reached {
    return only([this.account.getCurrentUser().userAccountId]);
  }

  /** One to one to the people, and into each chat. Answers with where the sender finds it, and how many got it. */
  async sendBroadcast(
    message: ConversationMessage,
    { userAccountIds, chats, linkedTeamIds, chosenIds }: Reached,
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
    const refused = await this.forwarding.sendInto(chats.filter(isChat), copy, ({ sendTo }) => {
      // Nobody gets two mails.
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

  /** The message as a mail shows it, above the club's foot: its subject and its markup. False when that can't be had, which the person was told. */
  async previewEmail(
    text: string,
    firstName: string,
    files: string[],
    foot: string,
  ): Promise<{ subject: string; html: string } | false> {
    const page = await this.members.getMessageTemplate(TEMPLATE);
    if (!page) return false;

    const [body = ''] = /<body [^]*<\/body>/.exec(page) ?? [];
    const items = files.map((name) => `<li>${escapeMarkup(name)}</li>`).join('');
    const heading = this.language.text('sendNotifications.attachments');
    const attached = items && `<p><strong>${heading}</strong></p><ul>${items}</ul>`;
    const written = replaceItalicsIfNotUrlOrEmail(typedText(text))
      .replaceAll('\n', '<br>')
      .replaceAll('!{firstName}', (field) => escapeMarkup(firstName) || field);
    const sender = this.account.getCurrentUser();
    const html = body
      .replace('!message', () => written + attached)
      .replace('!portraitSrc', () => escapeMarkup(mailPortrait(sender)))
      .replace('</body>', () => `${foot}</body>`);
    const { title = '' } = this.clubs.getCurrentClub();
    const club = title.slice(0, 10) + (title.length > 10 ? '...' : '');
    return {
      subject: this.language.text('sendNotifications.mailSubject', { club, name: fullName(sender) }),
      html,
    };
  }
}

const only = (userAccountIds: number[]): Reached => ({
  userAccountIds,
  chats: [],
  linkedTeamIds: [],
  chosenIds: userAccountIds,
  total: userAccountIds.length,
});
