import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { documentsPicker, documentsPickerLook } from '@app/club-folders/club-folders.screens';
import type { FolderFile } from '@app/club-folders/data/folder.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import {
  AttachmentPickerService,
  type TargetIds,
} from '@app/shared/data/attachments/attachment-picker.service';
import '@app/shared/icons';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { cloudDrive } from '@app/shared/shared.screens';
import { Environment } from '@common/environment';
import { BROADCAST_CHAT_ID, type PollQuestion } from '@common/wire/chats';
import type { ClubRecord } from '@common/wire/session';
import type { BotIntent } from '@common/wire/website';
import type { ActionSheetButton } from '@ionic/angular';
import { gifSearch, newPoll } from '../chats.screens';
import { intentId, toChatMessage } from './bot-intents';
import { BrivelChatBotService } from './brivel-chat-bot.service';
import { ChatService } from './chat.service';
import { NewPollService } from './new-poll.service';
import { PollsService } from './polls.service';

/** What the attachments are for, and functions through which the page receives them. */
export interface AttachmentOptions {
  purpose: 'Upload to Chat' | 'Attach to Email' | 'Add to Post';
  /** The chat, post or folder to which the files are added. */
  targetIds: TargetIds;
  /** The page's hidden file input. The page passes the selected files to `AttachmentPickerService.fileSelected()`. */
  fileInput: HTMLInputElement;
  currentClub: ClubRecord;
  /** True if the message goes to many people at once. */
  broadcast?: boolean;
  /** The tap or click that opened the menu. A popover opens at its position. */
  event?: Event;
  /** Puts a text into the message field, where the person can still change it. */
  insertText?: (text: string) => void;
  /** The text that the person has typed so far. */
  unsentText?: string;
  /** Receives HTML that is sent together with the typed text, such as a GIF or a link. */
  insertMarkup?: (markup: string) => void;
  onPollPosted?: () => void;
  /** Receives a document of the club, or "explain" if the club doesn't use documents yet. */
  onClubDocument?: (document: FolderFile | 'explain') => void;
}

const MENU_HEADINGS = {
  'Upload to Chat': 'attach.toChat',
  'Attach to Email': 'attach.toEmail',
  'Add to Post': 'attach.toPost',
};

/** The storage key for the chat for which the person is taking a photo. */
const PHOTO_CHAT_KEY = 'photoFor';
/** The page that explains what the app can do. */
const FEATURES_PAGE = '/app/features';
const POLL_ERROR_TOAST = 'poll-refused';

type MenuButton = ActionSheetButton & { handler: () => void };

/** Shows the menu of things that can be attached, and opens the right picker. */
@Service()
export class AttachmentSheetService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly bot = inject(BrivelChatBotService);
  private readonly camera = inject(CameraService);
  private readonly chats = inject(ChatService);
  private readonly newPolls = inject(NewPollService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly platform = inject(PlatformService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly polls = inject(PollsService);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);

  async openActionSheet(options: AttachmentOptions): Promise<void> {
    const { purpose, broadcast, fileInput } = options;
    const buttons = this.createMenuButtons(options);
    const hasSeveralButtons = buttons.length > 1;
    // The heading of the menu says that the file goes to many people.
    const needsBroadcastHeading = !!broadcast && buttons.length > 0;
    if (!hasSeveralButtons && !needsBroadcastHeading) {
      await this.camera.chooseFilesIn(fileInput);
      return;
    }

    const isBroadcastMessage = broadcast && purpose === 'Upload to Chat';
    const menu = await this.sheets.create({
      header: isBroadcastMessage ? 'attach.toBroadcast' : MENU_HEADINGS[purpose],
      buttons: [...buttons, { text: 'Cancel', role: 'cancel' }],
    });
    await menu.present();
  }

  private createMenuButtons(options: AttachmentOptions): MenuButton[] {
    return [
      ...this.createFileButtons(options),
      ...this.createContentButtons(options),
      ...this.createSupportButtons(options),
    ];
  }

  /** The buttons for files from the device or from a cloud drive. */
  private createFileButtons(options: AttachmentOptions): MenuButton[] {
    const { purpose, targetIds, fileInput } = options;
    const buttons: MenuButton[] = [];
    // The page for emails has its own button for files.
    if (purpose !== 'Attach to Email') {
      if (this.canTakePhoto()) {
        buttons.push(menuButton('attach.takePhoto', 'camera', () => this.openCamera(targetIds)));
      }
      if (this.canUsePreparedAnswers(targetIds)) {
        const openAnswers = () => this.loadBotStuff(options);
        buttons.push(menuButton('attach.botResponses', 'help-buoy-outline', openAnswers));
      }
      const filesText = this.platform.isNative ? 'attach.device' : 'attach.folders';
      buttons.push(menuButton(filesText, 'folder', () => this.camera.chooseFilesIn(fileInput)));
    }
    if (Environment.cloudDrive) {
      buttons.push(menuButton('attach.drive', 'cloud-outline', () => this.attachFromCloudDrive(targetIds)));
    }
    return buttons;
  }

  private async attachFromCloudDrive(targetIds: TargetIds): Promise<void> {
    const files = await this.modals.open(cloudDrive, {}, bottomSheet);
    this.picker.fileSelected(targetIds, files ?? []);
  }

  /** The buttons for GIFs, polls and documents of the club. */
  private createContentButtons(options: AttachmentOptions): MenuButton[] {
    const { purpose, targetIds, unsentText = '', insertMarkup, onClubDocument } = options;
    const isForOneChat = purpose === 'Upload to Chat' && !options.broadcast;
    const buttons: MenuButton[] = [];
    if (isForOneChat && insertMarkup) {
      const searchGif = () => this.openGiphySearch(unsentText, insertMarkup);
      buttons.push(menuButton('attach.gif', 'search', searchGif));
    }
    if (isForOneChat) {
      const createPoll = () => this.createPoll(targetIds.currentChatId, options.onPollPosted);
      buttons.push(menuButton('createPoll.title', 'list', createPoll));
    }
    if (onClubDocument) {
      const chooseDocument = () => this.attachClubDocument(options.currentClub, onClubDocument);
      buttons.push(menuButton('attach.clubDocuments', 'folder', chooseDocument));
    }
    return buttons;
  }

  private async attachClubDocument(
    club: ClubRecord,
    onClubDocument: (document: FolderFile | 'explain') => void,
  ): Promise<void> {
    const customise = club.clientSettings?.['customise'] as { clubDocuments?: boolean } | undefined;
    const hasClubDocuments = !!customise?.clubDocuments;
    if (hasClubDocuments) {
      await this.clubDocumentsPicker(onClubDocument);
    } else {
      onClubDocument('explain');
    }
  }

  private createSupportButtons(options: AttachmentOptions): MenuButton[] {
    if (!this.account.isSupportUser()) return [];

    const { targetIds, unsentText = '', insertMarkup } = options;
    const { currentChatId } = targetIds;
    const buttons: MenuButton[] = [];
    if (currentChatId) {
      const showVersions = () => this.chats.conversationsUsersAppVersions(currentChatId);
      buttons.push(menuButton('attach.versions', 'people', showVersions));
    }
    if (insertMarkup) {
      const insertLink = () => this.sendBrivelLinks(unsentText, insertMarkup);
      buttons.push(menuButton('attach.link.title', 'link', insertLink));
    }
    return buttons;
  }

  private canTakePhoto(): boolean {
    return isTouchDevice() && this.platform.name !== 'ios';
  }

  /** Support staff can use the assistant's answers on a computer, in the clubs for the support. */
  private canUsePreparedAnswers({ currentClubName = '' }: TargetIds): boolean {
    const isSupportClub = ['support', 'brivel'].includes(currentClubName);
    return this.account.isSupportUser() && isSupportClub && !isTouchDevice();
  }

  /** Takes a photo. Android may close the app while the camera is open, so the chat's id is stored first. */
  async openCamera(targetIds: TargetIds): Promise<void> {
    await this.storage.set(PHOTO_CHAT_KEY, JSON.stringify(targetIds)).catch(() => undefined);
    try {
      await this.takePicture(targetIds);
    } finally {
      await this.storage.remove(PHOTO_CHAT_KEY);
    }
  }

  async takePicture(targetIds: TargetIds): Promise<void> {
    const hasAllPermissions = await this.camera.requestPermissions();
    if (!hasAllPermissions) {
      await this.alerts.showMessage('attach.limited', 'attach.limitedText');
    }
    const photos = await this.camera.takePhoto();
    this.picker.fileSelected(targetIds, photos);
  }

  /**
   * Android may close the app while the camera is open. After a restart, this adds the photos to the chat for which
   * they were taken.
   */
  restorePhotos(): void {
    this.camera.restoredPhotos.subscribe((photos) => void this.addRestoredPhotos(photos));
  }

  private async addRestoredPhotos(photos: File[]): Promise<void> {
    const storedIds = await this.storage.get(PHOTO_CHAT_KEY);
    await this.storage.remove(PHOTO_CHAT_KEY);
    if (!storedIds || !photos.length) return;

    const ids = JSON.parse(storedIds) as TargetIds;
    const { currentChatId = BROADCAST_CHAT_ID } = ids;
    // An unsent broadcast or email is lost when the app closes, so there is nothing to add the photo to.
    const wasForLostBroadcast = currentChatId === BROADCAST_CHAT_ID;
    if (wasForLostBroadcast) return;

    this.picker.fileSelected(ids, photos);
    await this.router.navigateByUrl(`/app/chats/open/${currentChatId}`);
  }

  async clubDocumentsPicker(onDocument: (document: FolderFile) => void): Promise<void> {
    const document = await this.modals.open(documentsPicker, { inModal: true }, documentsPickerLook);
    if (document) {
      onDocument(document);
    }
  }

  async openGiphySearch(currentUnsent: string, insertMarkup: (markup: string) => void): Promise<void> {
    const result = await this.modals.open(gifSearch, { currentUnsent });
    if (!result) return;

    const { title, images } = result.giphy;
    const source = escapeMarkup(images.downsized_medium.url);
    const description = escapeMarkup(title);
    insertMarkup(
      `<img class="brivelPureImage" style="max-width: 100%;" src="${source}" alt="${description}">`,
    );
  }

  /** Opens the form for a new poll. If the poll can't be posted, the form stays open with everything in it. */
  async createPoll(conversationId: number | undefined, onPollPosted?: () => void): Promise<void> {
    if (!conversationId) return;

    const send = async (poll: PollQuestion) => {
      const isSent = await this.sendPoll(conversationId, poll);
      if (isSent) {
        onPollPosted?.();
      }
      return isSent;
    };
    await this.modals.open(newPoll, { send }, bottomSheet);
    await this.newPolls.deleteAbandonedPoll(conversationId);
  }

  /** Posts a poll in a chat. If that fails, it shows the reason and returns false. */
  private async sendPoll(conversationId: number, poll: PollQuestion): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    void this.toasts.dismiss(POLL_ERROR_TOAST);
    const { club } = this.clubs.getCurrentClub();
    const sentMessage = await this.chats.sendPollMessage(conversationId);
    if (!sentMessage?.conversationMessageId) {
      void this.toasts.presentError(POLL_ERROR_TOAST, 'chat.pollFailed');
      return false;
    }

    const { conversationMessageId } = sentMessage;
    const savedPoll = await this.polls.savePoll(poll, 'CONVERSATION_MESSAGE', conversationMessageId, club);
    if (!savedPoll) {
      // Deletes the message, because nobody could answer it without its poll.
      await this.deleteMessage(conversationId, conversationMessageId);
      return false;
    }

    await this.chats.updateMessagePoll(conversationMessageId, savedPoll.pollQuestion, conversationId);
    return true;
  }

  private async deleteMessage(conversationId: number, conversationMessageId: number): Promise<void> {
    const { chat } = await this.chats.getConversation(conversationId);
    const message = chat?.messages.find((other) => other.conversationMessageId === conversationMessageId);
    if (chat && message) {
      await this.chats.markAsDeleted(message, chat);
    }
  }

  /** For support staff: inserts a link to a page of the app. */
  async sendBrivelLinks(unsentText: string, insertMarkup: (markup: string) => void): Promise<void> {
    const { text = '', link: path = '' } = await this.askForLink();
    const isPathMissing = path.length < 2;
    if (isPathMissing) return;

    const alreadyHasLink = unsentText.includes('internalLink');
    if (alreadyHasLink) {
      await this.toasts.presentToast('attach.link.onlyOne');
      return;
    }
    insertMarkup(
      `<a class="internalLink supportLink" data-href="${escapeMarkup(path)}">${escapeMarkup(text)}</a>`,
    );
  }

  /** Asks for the text and the path of a link. Returns an empty object if the person cancels. */
  private async askForLink(): Promise<{ text?: string; link?: string }> {
    const alert = await this.alerts.create({
      header: 'attach.link.header',
      message: 'attach.link.explain',
      inputs: [
        { name: 'text', type: 'text', value: this.language.text('attach.link.text') },
        { name: 'link', type: 'text', placeholder: '/app' },
      ],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'attach.link.toHelp', role: 'help' },
        { text: 'attach.link.send', role: 'send' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: { text: string; link: string } }>();
    if (role === 'help') return { text: this.language.text('attach.link.help'), link: FEATURES_PAGE };

    const typedLink = data?.values ?? {};
    return role === 'send' ? typedLink : {};
  }

  /** For support staff: inserts one of the assistant's prepared answers, or opens it to change it. */
  async loadBotStuff({ event, insertText, insertMarkup }: AttachmentOptions): Promise<void> {
    const intents = await this.loader.withLoader(() => this.bot.listIntents());
    if (!intents) return;

    const { intentList } = await import('@app/website/website.screens');
    const choice = await this.modals.open(intentList, { intents }, { openedBy: event });
    if (!choice) return;

    const { action, intent } = choice;
    if (action === 'send') {
      // The cards of an answer are HTML comments after its text.
      const [text = '', ...cards] = toChatMessage(intent).split(/(?=<!--)/);
      insertText?.(text.trim());
      insertMarkup?.(cards.join(''));
    } else {
      await this.editIntent(intent);
    }
  }

  private async editIntent(intent: BotIntent): Promise<void> {
    const editIntentId = intentId(intent);
    const answerToEdit = { displayName: intent.displayName, intentId: editIntentId };
    const inputs = { editIntentId, blockData: { isBlockEdit: true, blockData: answerToEdit } };
    const { faqChatbot } = await import('@app/website/website.screens');
    await this.modals.open(faqChatbot, inputs, sidePanel);
  }
}

const isTouchDevice = () => matchMedia('(pointer: coarse)').matches;

const menuButton = (text: string, icon: string, action: () => unknown): MenuButton => ({
  text,
  icon,
  handler: () => void action(),
});
