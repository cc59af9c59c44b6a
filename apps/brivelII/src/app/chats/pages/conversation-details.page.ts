import { NgComponentOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { memberPicker } from '@app/contacts/contacts.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { eventMapCard } from '@app/events/events.screens';
import { contactDetail } from '@app/member/member.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { CropperService } from '@app/shared/data/images/cropper.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import {
  canWriteIn,
  isArchivedConversation,
  isInConversation,
  isMuted,
  isSentBroadcastCopy,
} from '@common/conversations';
import { dependantIdsOf } from '@common/members';
import { DAY_MS, HOUR_MS } from '@common/time';
import { ChatStatusMessage, ChatType, type ConversationUser } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';
import { of, switchMap } from 'rxjs';
import { reportChat } from '../chats.screens';
import { ChatIconComponent } from '../components/chat-icon.component';
import { ChatService } from '../data/chat.service';
import { findOwnChatPartner } from '../data/conversation-display';

const MIN_TITLE_LENGTH = 3;
/** People can only leave groups with at least this many members. */
const MIN_MEMBERS_TO_LEAVE = 5;
const MIN_SWIPE_PX = 100;

/** Shows a chat's members, name, picture and notification settings. */
@Component({
  selector: 'app-conversation-details',
  imports: [
    ionic,
    ModalHeadComponent,
    ChatIconComponent,
    ContactRowComponent,
    NgComponentOutlet,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './conversation-details.page.html',
  styleUrl: './conversation-details.page.css',
})
export class ConversationDetailsComponent extends ModalScreen<'blocked'> {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly conversationId = input.required<number>();
  readonly currentUser = input.required<CurrentUser>();

  protected readonly conversation = toSignal(
    toObservable(this.conversationId).pipe(switchMap((id) => this.chats.watchConversation(id))),
  );
  /** The event of a match's chat. */
  protected readonly event = toSignal(
    toObservable(computed(() => this.conversation()?.eventFixtureId ?? -1)).pipe(
      switchMap((id) => this.events.getEvent(id)),
    ),
  );
  protected readonly eventCard = resource({
    params: shallowEqualComputed(() => !!this.event() || undefined),
    loader: eventMapCard,
  });
  private readonly userMap = toSignal(
    toObservable(this.conversation).pipe(
      switchMap((chat) => (chat ? this.chats.makeUserArray(chat) : of(new Map<number, Contact>()))),
    ),
    { initialValue: new Map<number, Contact | CurrentUser>() },
  );
  private readonly labels = toSignal(inject(StoredLabelsService).labels);
  private readonly currentMembers = computed(
    () =>
      this.conversation()?.conversationUsers.filter(
        (user) => isInConversation(user) && !(user.deleted > 0),
      ) ?? [],
  );
  /**
   * The type of chat that is shown below the title. A chat between two people isn't called "individual" if guardians
   * can read it, too.
   */
  protected readonly displayedChatType = computed(() => {
    const type = this.conversation()?.chatType;
    return type === ChatType.INDIVIDUAL && this.currentMembers().length > 2 ? undefined : type;
  });
  protected readonly participants = computed(() => {
    const known = this.userMap();
    const { addressBookId = 0 } = this.conversation() ?? {};
    const withTeams = this.contactUtils.createTeamsAdder(this.labels() ?? [], addressBookId);
    return this.contactUtils.sortConversationUsers(this.currentMembers()).map((user) => {
      const contact = known.get(user.userAccountId);
      const seen = user.viewedDateTimestamp;
      return {
        user,
        contact: contact && 'registered' in contact ? withTeams(contact) : undefined,
        lastViewedReadable: seen > 0 ? this.dates.toRelative(seen) : '',
      };
    });
  });

  /** True while the person is leaving the chat. Until the page closes, it still treats them as a member. */
  private readonly isLeaving = signal(false);
  /** Whether the person is still in the chat. Somebody else may remove them while this page is open. */
  protected readonly isInChat = computed(() => {
    const own = this.conversation()?.userConversationData;
    return this.isLeaving() || !own || isInConversation(own);
  });
  /** People who can only read the chat can't change it either. */
  private readonly canChangeChat = computed(() => {
    const chat = this.conversation();
    return !!chat && this.isInChat() && canWriteIn(chat, this.currentUser().userAccountId);
  });
  protected readonly isChangeableGroup = computed(() => {
    const { conversationType, labels } = this.conversation() ?? {};
    return this.canChangeChat() && conversationType === 'Group' && !labels?.length;
  });
  protected readonly showAddParticpant = computed(() => {
    const chat = this.conversation();
    const isOpen = this.isChangeableGroup() && !((chat?.eventFixtureId ?? 0) > 0);
    // Nobody can be added to a broadcast after it was sent, because it only goes to the recipients that were chosen for
    // it.
    return isOpen && !!chat && !isSentBroadcastCopy(chat, chat.conversationUsers);
  });
  protected readonly canRename = computed(() => {
    const about = this.currentMembers().filter(({ primaryUser }) => primaryUser).length;
    const { conversationType } = this.conversation() ?? {};
    const isForMany = conversationType !== 'Standard' && this.currentMembers().length >= 3 && about !== 1;
    return this.canChangeChat() && (conversationType === 'Group' || isForMany);
  });
  /**
   * Whether members can be added to the chat and leave it freely. This isn't possible in the chats of teams and
   * matches, nor in chats about one child.
   */
  private readonly isOpenGroup = computed(() => {
    const { labels, eventFixtureId = 0, conversationType } = this.conversation() ?? {};
    const about = this.currentMembers().filter(({ primaryUser }) => primaryUser).length;
    // With two or more children and their parents, the chat is a group and not about one child.
    const isGroup = conversationType !== 'Standard' && this.currentMembers().length >= 3 && about !== 1;
    return this.isInChat() && !labels?.length && eventFixtureId <= 0 && isGroup;
  });
  /**
   * Whether the person is only in the group because of their child, who has been removed. They can then leave, even if
   * the group is small.
   */
  private readonly isOnlyChildRemoved = computed(() => {
    const chat = this.conversation();
    if (!chat || !this.isInChat() || chat.conversationType !== 'Group') return false;
    if (chat.labels?.length || (chat.eventFixtureId ?? 0) > 0) return false;

    const children = dependantIdsOf(this.currentUser(), chat.addressBookId);
    const were = chat.conversationUsers.filter(({ userAccountId }) => children.includes(userAccountId));
    return were.length > 0 && !were.some(isInConversation);
  });
  /** The person's own entry in the list of members. Undefined if they can't leave the chat. */
  protected readonly ownEntryIfCanLeave = computed(() => {
    const mayGo =
      this.isOnlyChildRemoved() ||
      (this.isOpenGroup() && this.currentMembers().length >= MIN_MEMBERS_TO_LEAVE);
    if (!mayGo) return undefined;
    const me = this.currentUser().userAccountId;
    const own = this.currentMembers().find(({ userAccountId }) => userAccountId === me);
    return own && this.userMap() && this.canBeRemoved(own) ? own : undefined;
  });
  protected readonly isArchived = computed(() => {
    const chat = this.conversation();
    return !!chat && isArchivedConversation(chat);
  });
  protected readonly muteSentence = computed(() => {
    const { silent, muteUntilTimestamp: until = -1 } = this.conversation()?.userConversationData ?? {};
    if (silent) return this.language.text('chatInfo.always');

    const left = until - this.dates.now();
    if (left <= 0) return this.language.text('chatInfo.muteNo');

    const value =
      left < DAY_MS ? this.dates.toFormat(until, 'HH:mm') : this.dates.toLocaleString(until, 'DATE_FULL');
    return this.language.text('chatInfo.muteUntil', { value });
  });

  private touchStart?: Touch;
  private readonly titleInput = viewChild<IonInput>('field');

  /** The typed title while the person is editing it. Undefined otherwise. */
  protected readonly editedTitle = signal<string | undefined>(undefined);
  /**
   * The title when editing began. If the person hasn't changed it, it isn't saved, so that a new title from somebody
   * else isn't overwritten.
   */
  private originalTitle = '';
  protected readonly titleSaving = signal(false);
  protected readonly showSaveTitle = computed(() => {
    const title = this.editedTitle()?.trim() ?? '';
    const isNew = title !== this.originalTitle && title !== this.conversation()?.title;
    return !this.titleSaving() && title.length >= MIN_TITLE_LENGTH && isNew;
  });

  constructor() {
    super();
    const ids = computed(() => this.currentMembers().map(({ userAccountId }) => userAccountId), {
      equal: (one, other) => one.join() === other.join(),
    });
    effect(() => {
      const field = this.titleInput();
      // Waits until the animation of the page has finished.
      if (field) {
        setTimeout(() => void field.setFocus(), 500);
      }
    });
    effect(() => {
      const asked = ids();
      if (asked.length) {
        untracked(() => void this.addressBook.updateUserActivity(asked));
      }
    });
  }

  protected onTitleClick(): void {
    if (!this.canRename()) return;
    this.originalTitle = this.conversation()?.title ?? '';
    this.editedTitle.set(this.originalTitle);
  }

  /** Stops editing the title, and saves it if it has changed. */
  protected async finishTitleEditing(): Promise<void> {
    if (this.showSaveTitle()) {
      await this.saveTitle();
    } else if (!this.titleSaving()) {
      this.editedTitle.set(undefined);
    }
  }

  protected rememberTouchStart({ touches: [finger] }: TouchEvent): void {
    this.touchStart = finger;
  }

  /** Closes this side panel when it is swiped to the right. */
  protected async onSwipe({ changedTouches: [finger] }: TouchEvent): Promise<void> {
    const { touchStart: start } = this;
    if (!finger || !start) return;
    const [x, y] = [finger.clientX - start.clientX, finger.clientY - start.clientY];
    if (x > MIN_SWIPE_PX && Math.abs(y) < x / 3) {
      await this.close();
    }
  }

  protected async saveTitle(): Promise<void> {
    const chat = this.conversation();
    const title = this.editedTitle()?.trim();
    if (!this.showSaveTitle() || !chat || !title) return;
    this.titleSaving.set(true);
    try {
      const { conversationId, description = '' } = chat;
      if (!(await this.chats.updateConversation(title, description, conversationId))) return;
      this.editedTitle.set(undefined);
      void this.toasts.presentToast('chatInfo.renamed');
      await this.chats.sendStatusMessage(ChatStatusMessage.changeGroupTitle, conversationId, title);
    } finally {
      this.titleSaving.set(false);
    }
  }

  protected async updateGroupImage(field: HTMLInputElement): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;
    const title = 'chatInfo.newImage';
    const crop = await this.cropper.getImage(
      field,
      chat.conversationId,
      title,
      300,
      300,
      'newGroupImage',
      true,
    );
    if (crop && crop !== 'removeImage' && crop.imageData) {
      await this.chats.uploadGroupImage(chat, crop.imageData);
    }
  }

  protected async showMuteOptions(): Promise<void> {
    const chat = this.conversation();
    if (!chat?.userConversationData) return;
    const options: [string, number][] = isMuted(chat)
      ? [['unmute', -1]]
      : [
          ['hours8', 8],
          ['week1', 168],
          ['always', 999],
        ];
    const hours = await this.chooseOption<number>('muteNotifications', options, 'muteExplained');
    if (hours) {
      await this.setMute(hours);
    }
  }

  /**
   * A tap on a member shows what can be done. It does nothing on the person's own entry if they can't leave the chat.
   */
  protected ignoresTap({ userAccountId }: ConversationUser): boolean {
    const isMe = userAccountId === this.currentUser().userAccountId;
    return isMe && this.currentMembers().length < MIN_MEMBERS_TO_LEAVE && !this.isOnlyChildRemoved();
  }

  protected async userClicked(user: ConversationUser): Promise<void> {
    const isMe = user.userAccountId === this.currentUser().userAccountId;
    if (!this.conversation() || this.ignoresTap(user)) return;

    const isOpen = this.isOpenGroup() || (isMe && this.isOnlyChildRemoved());
    if (!isOpen || !(isMe || this.canChangeChat())) return this.openContactInfoInModal(user);

    const options: [string, 'view' | 'remove' | 'guardian'][] = [
      ...(isMe ? [] : [['viewContact', 'view'] as [string, 'view']]),
      this.canBeRemoved(user) ? [isMe ? 'leave' : 'removeUser', 'remove'] : ['guardian', 'guardian'],
    ];
    const chosen = await this.chooseOption('participantOptions', options, undefined, {
      name: user.firstName,
    });
    if (chosen === 'view') {
      await this.openContactInfoInModal(user);
    }
    if (chosen === 'remove') {
      await (isMe ? this.confirmLeaving(user) : this.confirmRemoval(user));
    }
  }

  private async confirmRemoval(user: ConversationUser): Promise<void> {
    const text = (key: string) => this.language.text(`chatInfo.${key}`, { name: user.firstName });
    const isSure = await this.alerts.confirm(text('removeUser'), text('removeExplained'), text('removeNow'));
    if (isSure && this.isMember(user)) {
      await this.removeUserFromChat(user);
    }
  }

  protected async confirmLeaving(own: ConversationUser): Promise<void> {
    const isSure = await this.alerts.confirm(
      'chatInfo.leave',
      'chatInfo.leaveExplained',
      'chatInfo.leaveNow',
    );
    if (!isSure) return;
    this.isLeaving.set(true);
    try {
      // No message is needed, because the page of the chat says that the person has left.
      if (await this.removeUserFromChat(own)) {
        await this.close();
      }
    } finally {
      this.isLeaving.set(false);
    }
  }

  protected async addParticipant(): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;

    const excludedContacts = this.currentMembers().map(({ userAccountId }) => userAccountId);
    const picked = await this.modals.open(memberPicker, { action: 'addToConversation', excludedContacts });
    // Somebody else may have added this member in the meantime.
    if (typeof picked !== 'number' || this.isMember({ userAccountId: picked })) return;
    await this.loader.withLoader(() => this.chats.conversationAddUser(chat, picked), 20_000, {
      spinner: 'bubbles',
    });
  }

  protected async toggleArchive(): Promise<void> {
    const chat = this.conversation();
    if (chat) {
      await this.chats.toggleArchiveChat(chat, this.isArchived() ? 2 : 1);
    }
  }

  protected async reportChat(): Promise<void> {
    await this.modals.open(reportChat, { conversationId: this.conversationId() }, bottomSheet);
  }

  protected async blockUser(): Promise<void> {
    const me = this.currentUser();
    const others = this.currentMembers().filter(({ userAccountId }) => userAccountId !== me.userAccountId);
    const chat = this.conversation();
    // In a chat between two people, parents of a child may be members, too. Then only the other person is blocked, and
    // not their parents.
    const partner = chat?.conversationType === 'Standard' ? findOwnChatPartner(chat, me) : undefined;
    const [first] = others;
    const only =
      others.length > 1
        ? others.find(({ userAccountId }) => userAccountId === partner?.userAccountId)
        : first;
    if (only) {
      if (!(await this.addressBook.blockUser(only.userAccountId))) return;
      const text = this.language.text('chatInfo.blocked', { name: only.firstName });
      const go = () => this.addressBook.unBlockUser(only.userAccountId);
      void this.toasts.presentToast(text, undefined, { text: 'home.newsfeed.block.undo', action: go });
      return this.close('blocked');
    }
    void this.alerts.showMessage(
      first ? 'chatInfo.blockGroup' : 'chatInfo.blockUser',
      first ? 'chatInfo.blockGroupExplained' : 'chatInfo.noUsers',
    );
  }

  private async setMute(hours: number): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;
    if (!chat.userConversationData) return this.toasts.presentToast('chatInfo.cantMute');
    if (hours === 999) {
      await this.chats.toggleSilenceConversation(chat, true);
    }
    // With -1, this also ends a permanent mute.
    else {
      await this.chats.muteConversation(chat, hours > 0 ? Date.now() + hours * HOUR_MS : -1);
    }
  }

  private async openContactInfoInModal({ userAccountId }: ConversationUser): Promise<void> {
    await this.modals.open(contactDetail, { contactId: userAccountId }, { ...sidePanel, hasPageStack: true });
  }

  private async removeUserFromChat({ userAccountId, firstName }: ConversationUser): Promise<boolean> {
    const chat = this.conversation();
    if (!chat) return false;

    const removal = () => this.chats.conversationRemoveUser(chat, userAccountId);
    if (!(await this.loader.withLoader(removal, 20_000, { spinner: 'bubbles' }))) return false;

    const { conversationId } = chat;
    if (userAccountId === this.currentUser().userAccountId) {
      await this.chats.sendStatusMessage(ChatStatusMessage.leftTheGroup, conversationId);
    } else {
      await this.chats.sendStatusMessage(ChatStatusMessage.ejectedFromTheGroup, conversationId, firstName);
    }
    return true;
  }

  private isMember({ userAccountId }: Pick<ConversationUser, 'userAccountId'>): boolean {
    return this.currentMembers().some((user) => user.userAccountId === userAccountId);
  }

  /** Guardians can't be removed while their child is in the chat. */
  private canBeRemoved({ userAccountId }: ConversationUser): boolean {
    const contact = this.addressBook.getContactSync(userAccountId, true);
    const children = contact ? dependantIdsOf(contact, this.conversation()?.addressBookId ?? 0) : [];
    return !!contact && !this.currentMembers().some((user) => children.includes(user.userAccountId));
  }

  private chooseOption<T>(
    header: string,
    options: [string, T][],
    explanation?: string,
    values?: Record<string, string>,
  ): Promise<T | undefined> {
    const text = (key: string) => this.language.text(`chatInfo.${key}`, values);
    const list = options.map(([key, value]) => ({
      label: text(key),
      value,
      role: value === 'remove' ? ('destructive' as const) : undefined,
    }));
    return this.sheets.choose(text(header), list, explanation && text(explanation));
  }
}
