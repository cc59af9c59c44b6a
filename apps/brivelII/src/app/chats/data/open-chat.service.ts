import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { ChatUtilsService } from './chat-utils.service';
import { ChatService } from './chat.service';

/** What a notification, a status or a link in a text opens. */
export interface ParamTarget {
  event?: number;
  chatId?: number;
  /** The id of an event whose match fees are shown. `uaId` limits them to one member, and `spId` to one product. */
  matchFee?: number;
  uaId?: number;
  spId?: number;
  /** The id of an event whose fees a manager checks. `cLId` is the manager's team. */
  reviewFees?: number;
  cLId?: number;
  /** The id of an event for which tickets are given to people. */
  tickets?: number;
}

/** Opens chats with members, teams and the support. If a chat doesn't exist yet, it is created. */
@Injectable({ providedIn: 'root' })
export class OpenChatService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pageOpener = inject(GotoPageService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);
  private readonly utils = inject(ChatUtilsService);

  /**
   * Opens the chat with a member or a team. `message` is put into the text field, and `outside` closes all open modals
   * first.
   */
  async findAndOpenStandardChat(target: number | ContactLabel, outside = false, message = ''): Promise<void> {
    if (typeof target !== 'number') return this.searchChatsForTeamChat(target);
    if (!(await this.offerToUnblock(target))) return;

    const conversation = await this.chats.findOrCreateChatWith(target);
    if (!conversation) return;

    const { conversationId } = conversation;
    if (message) {
      await this.chats.prepareMessage(conversationId, message);
    }
    if (outside && !(await this.modals.dismissAll())) return;
    await this.openConversation(conversationId);
  }

  /** Opens the chat with Brivel's support. `message` is put into the text field. */
  openSupportChat(outside = true, message = ''): Promise<void> {
    return this.findAndOpenStandardChat(this.clubs.SUPPORT_USER.userAccountId, outside, message);
  }

  /** Opens the page that the parameters describe. */
  async navToParamFake({ event, chatId, ...fees }: ParamTarget): Promise<void> {
    if (chatId) return this.openConversation(chatId);
    // On a phone, this path makes the back button return to the chat.
    const beside = this.resolution.isMobileResolution && /^\/app\/chats/.test(location.pathname);
    const events = beside ? '/app/chats/s/events' : '/app/events';
    if (event) {
      await this.navigation.navigateForward(`${events}/open${this.routeSuffix}/${event}`);
    } else if (fees.matchFee) {
      await this.pageOpener.open({ funcName: 'matchFee', funcData: fees });
    } else if (fees.reviewFees) {
      await this.pageOpener.open({ funcName: 'reviewFees', funcData: fees });
    } else if (fees.tickets) {
      await this.pageOpener.open({ funcName: 'tickets', funcData: fees });
    }
  }

  async openConversation(conversationId: number, detail = false): Promise<void> {
    const path = `/app/chats/open${this.routeSuffix}/${conversationId}`;
    // On a phone, this makes the back button return to the page from which the chat was opened.
    const { pathname } = location;
    const isElsewhere = this.resolution.isMobileResolution && !pathname.startsWith('/app/chats');
    const state = isElsewhere ? { from: pathname } : undefined;
    await this.navigation.navigateForward(detail ? `${path}?detail` : path, { state });
  }

  /** If the person has blocked this member, asks whether to unblock them. Returns false if they stay blocked. */
  private async offerToUnblock(userAccountId: number): Promise<boolean> {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    if (!contactsFilter?.blockedUserAccountIds?.includes(userAccountId)) return true;

    const name = this.addressBook.getContactSync(userAccountId)?.firstName ?? '';
    const header = this.language.text('chatView.isBlocked.header', { name });
    const isMeant = await this.alerts.confirm(
      header,
      'chatView.isBlocked.message',
      'chatView.isBlocked.lift',
    );
    return isMeant && this.addressBook.unBlockUser(userAccountId);
  }

  /** Lets the person choose one of the team's chats, or create a new one. */
  async searchChatsForTeamChat(label: ContactLabel): Promise<void> {
    const find = async () =>
      (await firstDefinedValue(this.chats.getViewConversations())).filter(
        ({ labels }) => labels?.length === 1 && labels[0]?.contactLabelId === label.contactLabelId,
      );
    const known = await find();
    // All chats have to be loaded first. Otherwise the team could get a second chat by mistake.
    if (!known.length && !(await this.loadAllChats())) return undefined;

    const chats = known.length ? known : await find();
    if (!chats.length) return this.createTeamChat(label);

    const alert = await this.alerts.create({
      header: 'chatView.teamChatExists',
      message: this.language.text('chatView.teamChatExistsMsg', {
        count: chats.length,
        teamName: label.name,
      }),
      inputs: chats.map(({ title, conversationId }) => ({
        type: 'radio',
        name: 'conversation',
        label: title,
        value: conversationId,
        checked: chats.length === 1,
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'chatView.openRename', role: 'open' },
        { text: 'chatView.createNew', role: 'new' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    if (role === 'new') return this.createTeamChat(label);
    if (role !== 'open') return undefined;
    if (data?.values) return this.openConversation(data.values, true);

    await this.alerts.showMessage('chatView.pleaseSelectAConversation');
    return this.searchChatsForTeamChat(label);
  }

  /** Whether all chats are loaded. If this fails, it shows an error and returns false. */
  private async loadAllChats(): Promise<boolean> {
    try {
      if (await this.loader.withLoader(() => this.chats.isComplete())) return true;
      void this.toasts.presentToast('chatsPage.notAnswered');
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
      void this.toasts.presentToast(error.message);
    }
    return false;
  }

  private async createTeamChat(label: ContactLabel): Promise<void> {
    const input = await this.utils.newChatForContactLabel(label);
    const conversation = input && (await this.chats.createOrFindConversation(input));
    if (conversation) {
      await this.openConversation(conversation.conversationId);
    }
  }

  private get routeSuffix(): string {
    return this.resolution.isMobileResolution ? '' : '-md';
  }
}
