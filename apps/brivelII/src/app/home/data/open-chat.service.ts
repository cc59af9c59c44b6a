import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { Conversation } from '@common/wire/chats';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { GotoPageService } from './goto-page.service';

/** The page or chat that a notification, a status or a link in a text opens. */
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
@Service()
export class OpenChatService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pageOpener = inject(GotoPageService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);
  private readonly loadChatService = injectLater(async () => {
    const { ChatService } = await import('@app/chats/data/chat.service');
    return ChatService;
  });
  private readonly loadChatUtils = injectLater(async () => {
    const { ChatUtilsService } = await import('@app/chats/data/chat-utils.service');
    return ChatUtilsService;
  });

  /**
   * Opens the chat with a member or a team. `message` is put into the text field. With `closesModals`, all open modals
   * are closed first.
   */
  async findAndOpenStandardChat(
    target: number | ContactLabel,
    closesModals = false,
    message = '',
  ): Promise<void> {
    if (typeof target !== 'number') {
      await this.searchChatsForTeamChat(target);
      return;
    }

    const isAllowed = await this.offerToUnblock(target);
    if (!isAllowed) return;

    const chats = await this.loadChatService();
    const conversation = await chats.findOrCreateChatWith(target);
    if (!conversation) return;

    const { conversationId } = conversation;
    if (message) {
      await chats.prepareMessage(conversationId, message);
    }
    if (closesModals) {
      const areModalsClosed = await this.modals.dismissAll();
      // A modal with unsaved changes may stay open.
      if (!areModalsClosed) return;
    }
    await this.openConversation(conversationId);
  }

  /** Opens the chat with a member. A message is put into the text field. */
  closeModalsAndOpenChat(userAccountId: number, message?: string): Promise<void> {
    return this.findAndOpenStandardChat(userAccountId, true, message);
  }

  /** Opens the chat with a member, and puts a message into the text field. */
  openChatWithMessage(userAccountId: number, message: string): Promise<void> {
    return this.findAndOpenStandardChat(userAccountId, false, message);
  }

  /** Opens the chat with Brivel's support. `message` is put into the text field. */
  openSupportChat(closesModals = true, message = ''): Promise<void> {
    return this.findAndOpenStandardChat(this.clubs.SUPPORT_USER.userAccountId, closesModals, message);
  }

  /** Opens the page that the parameters describe. */
  async navToParamFake({ event, chatId, ...fees }: ParamTarget): Promise<void> {
    if (chatId) {
      await this.openConversation(chatId);
    } else if (event) {
      await this.navigation.navigateForward(`${this.eventsPath()}/open${this.routeSuffix}/${event}`);
    } else if (fees.matchFee) {
      await this.pageOpener.open({ funcName: 'matchFee', funcData: fees });
    } else if (fees.reviewFees) {
      await this.pageOpener.open({ funcName: 'reviewFees', funcData: fees });
    } else if (fees.tickets) {
      await this.pageOpener.open({ funcName: 'tickets', funcData: fees });
    }
  }

  /** On a phone, an event that is opened from a chat has its own path. So the back button returns to the chat. */
  private eventsPath(): string {
    const isInChats = location.pathname.startsWith('/app/chats');
    return this.resolution.isMobileResolution && isInChats ? '/app/chats/s/events' : '/app/events';
  }

  /** Opens a chat. With `detail`, it also shows the chat's members and settings. */
  async openConversation(conversationId: number, { detail } = { detail: false }): Promise<void> {
    const path = `/app/chats/open${this.routeSuffix}/${conversationId}`;
    const { pathname: previousPath } = location;
    const isInChats = previousPath.startsWith('/app/chats');
    // On a phone, this makes the back button return to the page from which the chat was opened.
    const state = this.resolution.isMobileResolution && !isInChats ? { from: previousPath } : undefined;
    await this.navigation.navigateForward(detail ? `${path}?detail` : path, { state });
  }

  /** If the person has blocked this member, asks whether to unblock them. Returns false if they stay blocked. */
  private async offerToUnblock(userAccountId: number): Promise<boolean> {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    const isBlocked = contactsFilter?.blockedUserAccountIds?.includes(userAccountId);
    if (!isBlocked) return true;

    const name = this.addressBook.getContactSync(userAccountId)?.firstName ?? '';
    const header = this.language.text('chatView.isBlocked.header', { name });
    const isConfirmed = await this.alerts.confirm(
      header,
      'chatView.isBlocked.message',
      'chatView.isBlocked.lift',
    );
    return isConfirmed && this.addressBook.unBlockUser(userAccountId);
  }

  /** Lets the person choose one of the team's chats, or create a new one. */
  async searchChatsForTeamChat(label: ContactLabel): Promise<void> {
    const teamChats = await this.loadTeamChats(label);
    if (!teamChats) return;

    if (!teamChats.length) {
      await this.createTeamChat(label);
      return;
    }

    const { button, chosenId } = await this.askForTeamChat(label, teamChats);
    if (button === 'new') {
      await this.createTeamChat(label);
    } else if (button === 'open' && chosenId) {
      await this.openConversation(chosenId, { detail: true });
    } else if (button === 'open') {
      await this.alerts.showMessage('chatView.pleaseSelectAConversation');
      await this.searchChatsForTeamChat(label);
    }
  }

  /**
   * Finds the chats of a team. If there are none, loads all chats and looks again, so that the team doesn't get a second
   * chat by mistake. Returns undefined if this fails; the person has then seen the error.
   */
  private async loadTeamChats(label: ContactLabel): Promise<Conversation[] | undefined> {
    const chatsOnDevice = await this.findTeamChats(label);
    if (chatsOnDevice.length) return chatsOnDevice;

    const areAllLoaded = await this.loadAllChats();
    return areAllLoaded ? this.findTeamChats(label) : undefined;
  }

  private async findTeamChats({ contactLabelId }: ContactLabel): Promise<Conversation[]> {
    const chats = await this.loadChatService();
    const conversations = await firstDefinedValue(chats.getViewConversations());
    return conversations.filter(
      ({ labels }) => labels?.length === 1 && labels[0]?.contactLabelId === contactLabelId,
    );
  }

  /** Shows the team's chats. Returns the name of the button that was pressed, and the id of the chosen chat. */
  private async askForTeamChat(
    label: ContactLabel,
    teamChats: Conversation[],
  ): Promise<{ button?: string; chosenId?: number }> {
    const count = teamChats.length;
    const alert = await this.alerts.create({
      header: 'chatView.teamChatExists',
      message: this.language.text('chatView.teamChatExistsMsg', { count, teamName: label.name }),
      inputs: teamChats.map(({ title, conversationId }) => ({
        type: 'radio',
        name: 'conversation',
        label: title,
        value: conversationId,
        checked: count === 1,
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'chatView.openRename', role: 'open' },
        { text: 'chatView.createNew', role: 'new' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    return { button: role, chosenId: data?.values };
  }

  /** Makes sure that all chats are on the device. If this fails, it shows an error and returns false. */
  private async loadAllChats(): Promise<boolean> {
    try {
      const chats = await this.loadChatService();
      const isComplete = await this.loader.withLoader(() => chats.ensureAllChatsAreLoaded());
      if (!isComplete) {
        void this.toasts.presentToast('chatsPage.notAnswered');
      }
      return isComplete;
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;

      void this.toasts.presentToast(error.message);
      return false;
    }
  }

  private async createTeamChat(label: ContactLabel): Promise<void> {
    const [chats, chatUtils] = await Promise.all([this.loadChatService(), this.loadChatUtils()]);
    const input = await chatUtils.newChatForContactLabel(label);
    const conversation = input && (await chats.createOrFindConversation(input));
    if (conversation) {
      await this.openConversation(conversation.conversationId);
    }
  }

  /** On a wide screen, chats and events open beside their lists, at paths of their own. */
  private get routeSuffix(): string {
    return this.resolution.isMobileResolution ? '' : '-md';
  }
}
