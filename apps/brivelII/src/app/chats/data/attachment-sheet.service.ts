import { inject, Injectable } from '@angular/core';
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
import { asMessage, intentId } from '@app/website/data/bot-intents';
import { BrivelChatBotService } from '@app/website/data/brivel-chat-bot.service';
import { faqChatbot, intentList } from '@app/website/website.screens';
import { Environment } from '@common/environment';
import { BROADCAST_CHAT_ID, type PollQuestion } from '@common/wire/chats';
import type { ClubRecord } from '@common/wire/session';
import type { BotIntent } from '@common/wire/website';
import type { ActionSheetButton } from '@ionic/angular';
import { PopoverController } from '@ionic/angular/popover-controller';
import { gifSearch, newPoll } from '../chats.screens';
import { ChatService } from './chat.service';
import { PollsService } from './polls.service';

/** What an attachment is for, and how the page receives it. */
export interface AttachmentOptions {
  purpose: 'Upload to Chat' | 'Attach to Email' | 'Add to Post';
  ids: TargetIds;
  /** The page's hidden file input. The page passes chosen files on with `fileSelected`. */
  fileInput: HTMLInputElement;
  currentClub: ClubRecord;
  /** The message goes to many people at once. */
  broadcast?: boolean;
  /** The tap or click that opened the menu, which tells where to show it. */
  event?: Event;
  /** Puts text into the message field, so that the person can edit it. */
  insertText?: (text: string) => void;
  /** The text that was typed so far, and a function that receives markup to send with it. */
  unsentText?: string;
  textCallback?: (markup: string) => void;
  /** Called when a poll was posted in the chat. */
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
/** The path of the page that explains the app's features. */
const FEATURES_PAGE = 'features';
const POLL_ERROR_TOAST = 'poll-refused';

type MenuButton = ActionSheetButton & { handler: () => void };

/** Shows the menu of things that can be attached, and opens the right picker. */
@Injectable({ providedIn: 'root' })
export class AttachmentSheetService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly bot = inject(BrivelChatBotService);
  private readonly camera = inject(CameraService);
  private readonly chats = inject(ChatService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly platform = inject(PlatformService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly polls = inject(PollsService);
  private readonly popovers = inject(PopoverController);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);

  async openActionSheet(wish: AttachmentOptions): Promise<void> {
    const choices = this.createMenuButtons(wish);
    const { purpose, broadcast, fileInput } = wish;
    // With only one choice, a menu isn't needed.
    if (!choices.length || (choices.length === 1 && !broadcast)) return fileInput.click();
    const shown = await this.sheets.create({
      header: broadcast && purpose === 'Upload to Chat' ? 'attach.toBroadcast' : MENU_HEADINGS[purpose],
      buttons: [...choices, { text: 'Cancel', role: 'cancel' }],
    });
    await shown.present();
  }

  /** Takes a photo. Android may close the app while the camera is open, so the chat's id is stored first. */
  async openCamera(ids: TargetIds): Promise<void> {
    await this.storage.set(PHOTO_CHAT_KEY, JSON.stringify(ids)).catch(() => undefined);
    try {
      await this.takePicture(ids);
    } finally {
      await this.storage.remove(PHOTO_CHAT_KEY);
    }
  }

  async takePicture(ids: TargetIds): Promise<void> {
    if (!(await this.camera.requestPermissions())) {
      await this.alerts.showMessage('attach.limited', 'attach.limitedText');
    }
    this.picker.fileSelected(ids, await this.camera.takePhoto());
  }

  /** Adds photos to their chat if the device closed the app while they were taken. */
  restorePhotos(): void {
    this.camera.restoredPhotos.subscribe((photos) => void this.addRestoredPhotos(photos));
  }

  async clubDocumentsPicker(taken: (document: FolderFile) => void): Promise<void> {
    const document = await this.modals.open(documentsPicker, { inModal: true }, documentsPickerLook);
    if (document) {
      taken(document);
    }
  }

  async openGiphySearch(currentUnsent: string, textCallback: (markup: string) => void): Promise<void> {
    const found = await this.modals.open(gifSearch, { currentUnsent });
    if (!found) return;
    const { title, images } = found.giphy;
    const [source, name] = [images.downsized_medium.url, title].map(escapeMarkup);
    textCallback(`<img class="brivelPureImage" style="max-width: 100%;" src="${source}" alt="${name}">`);
  }

  /** Creates a poll in a chat. The form keeps its contents until the poll is posted. */
  async createPoll(conversationId: number | undefined, asked?: () => void): Promise<void> {
    if (!conversationId) return;
    const send = async (poll: PollQuestion) => {
      const isSent = await this.sendPoll(conversationId, poll);
      if (isSent) {
        asked?.();
      }
      return isSent;
    };
    await this.modals.open(newPoll, { send }, { ...bottomSheet, cssClass: 'poll-form' });
    await this.chats.deleteAbandonedPoll(conversationId);
  }

  /** Posts a poll. If that fails, it shows the reason and returns false. */
  private async sendPoll(conversationId: number, poll: PollQuestion): Promise<boolean> {
    if ((await this.offlineCheck.checkNow()).offline) return false;

    void this.toasts.dismiss(POLL_ERROR_TOAST);
    const { club } = this.clubs.getCurrentClub();
    const sent = await this.chats.sendPollMessage(conversationId);
    if (!sent?.conversationMessageId) {
      void this.toasts.presentError(POLL_ERROR_TOAST, 'chat.pollFailed');
      return false;
    }

    const { conversationMessageId } = sent;
    const saved = await this.polls.savePoll(poll, 'CONVERSATION_MESSAGE', conversationMessageId, club);
    if (saved) {
      await this.chats.updateMessagePoll(conversationMessageId, saved.pollQuestion, conversationId);
      return true;
    }

    // The message was sent, but its poll wasn't. Nobody could answer it, so it is deleted.
    const { chat } = await this.chats.getConversation(conversationId);
    const message = chat?.messages.find((other) => other.conversationMessageId === conversationMessageId);
    if (chat && message) {
      await this.chats.markAsDeleted(message, chat);
    }
    return false;
  }

  /** For support staff: inserts a link to a page of the app. */
  async sendBrivelLinks(unsentText: string, textCallback: (markup: string) => void): Promise<void> {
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
    if (role !== 'send' && role !== 'help') return;

    const { text = '', link = '' } =
      role === 'help'
        ? { text: this.language.text('attach.link.help'), link: `/app/${FEATURES_PAGE}` }
        : (data?.values ?? {});
    if (link.length < 2) return;
    if (unsentText.includes('internalLink')) return this.toasts.presentToast('attach.link.onlyOne');

    const [address, name] = [link, text].map(escapeMarkup);
    textCallback(`<a class="internalLink supportLink" data-href="${address}">${name}</a>`);
  }

  /** For support staff: inserts one of the assistant's prepared answers. */
  async loadBotStuff({ event, insertText, textCallback }: AttachmentOptions): Promise<void> {
    const intents = await this.loader.withLoader(() => this.bot.listIntents());
    if (!intents) return;

    const popover = await this.popovers.create({
      component: await intentList(),
      componentProps: { intents },
      event,
      mode: 'ios',
      cssClass: 'intentListPop',
    });
    await popover.present();
    const { role, data: intent } = await popover.onDidDismiss<BotIntent>();
    if (!intent) return;

    if (role === 'send') {
      const [text = '', ...more] = asMessage(intent).split(/(?=<!--)/);
      insertText?.(text.trim());
      textCallback?.(more.join(''));
    }
    if (role === 'edit') {
      const { displayName } = intent;
      const editIntentId = intentId(intent);
      const blockData = { isBlockEdit: true, blockData: { displayName, intentId: editIntentId } };
      await this.modals.open(faqChatbot, { editIntentId, blockData }, sidePanel);
    }
  }

  private async addRestoredPhotos(photos: File[]): Promise<void> {
    const kept = await this.storage.get(PHOTO_CHAT_KEY);
    await this.storage.remove(PHOTO_CHAT_KEY);
    if (!kept || !photos.length) return;

    const ids = JSON.parse(kept) as TargetIds;
    const { currentChatId = BROADCAST_CHAT_ID } = ids;
    // An unsent broadcast or email is lost when the app closes, so there is nothing to add the photo to.
    if (currentChatId === BROADCAST_CHAT_ID) return;

    this.picker.fileSelected(ids, photos);
    await this.router.navigateByUrl(`/app/chats/open/${currentChatId}`);
  }

  private createMenuButtons(wish: AttachmentOptions): MenuButton[] {
    const { purpose, ids, fileInput, broadcast, unsentText = '', textCallback, onClubDocument } = wish;
    const { isNative, name } = this.platform;
    const isPhone = matchMedia('(pointer: coarse)').matches;
    const ofDevice = purpose !== 'Attach to Email';
    const inChat = purpose === 'Upload to Chat' && !broadcast;
    const isSupport = this.account.isSupportUser();
    const customise = wish.currentClub.clientSettings?.['customise'] as
      { clubDocuments?: boolean } | undefined;
    const choice = (text: string, icon: string, handler: () => unknown): MenuButton => ({
      text,
      icon,
      handler: () => void handler(),
    });
    return [
      ofDevice &&
        isPhone &&
        name !== 'ios' &&
        choice('attach.takePhoto', 'camera', () => this.openCamera(ids)),
      ofDevice &&
        isSupport &&
        !isPhone &&
        ['support', 'brivel'].includes(ids.currentClubName ?? '') &&
        choice('attach.botResponses', 'help-buoy-outline', () => this.loadBotStuff(wish)),
      ofDevice && choice(isNative ? 'attach.device' : 'attach.folders', 'folder', () => fileInput.click()),
      !!Environment.cloudDrive &&
        choice('attach.drive', 'cloud-outline', async () =>
          this.picker.fileSelected(ids, (await this.modals.open(cloudDrive, {}, bottomSheet)) ?? []),
        ),
      inChat &&
        textCallback &&
        choice('attach.gif', 'search', () => this.openGiphySearch(unsentText, textCallback)),
      inChat &&
        choice('createPoll.title', 'list', () => this.createPoll(ids.currentChatId, wish.onPollPosted)),
      onClubDocument &&
        choice('attach.clubDocuments', 'folder', () =>
          customise?.clubDocuments ? this.clubDocumentsPicker(onClubDocument) : onClubDocument('explain'),
        ),
      isSupport &&
        !!ids.currentChatId &&
        choice('attach.versions', 'people', () =>
          this.chats.conversationsUsersAppVersions(ids.currentChatId ?? 0),
        ),
      isSupport &&
        textCallback &&
        choice('attach.link.title', 'link', () => this.sendBrivelLinks(unsentText, textCallback)),
    ].filter((one): one is MenuButton => !!one);
  }
}
