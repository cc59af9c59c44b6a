/*
 * Shows one chat live and offers the changes that the person may make to it: rename it, change its
 * picture, mute, archive, report, block, and add or remove members. Almost everything is derived
 * from the `conversation` signal, first the current members, then the permissions, then what the
 * template shows. Handlers that wait for a dialog or a picker often check the current state again
 * afterwards, because the chat can change while it is open. Actions go through the services, and
 * their results come back through the watched conversation. `isLeaving` and `titleSaving` bridge
 * the time in which an action is running.
 */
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
import { CropperService, ROUND_PICTURE } from '@app/shared/data/images/cropper.service';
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
import { ChatDisplayService } from '../data/chat-display.service';
import { ARCHIVE_CHAT, ChatSettingsService, RESTORE_CHAT } from '../data/chat-settings.service';
import { ChatService } from '../data/chat.service';
import { findOwnChatPartner } from '../data/conversation-display';

/**
 * Counted after trimming, so " ab " has two characters and can't be saved.
 */
const MIN_TITLE_LENGTH = 3;
/** People can only leave groups with at least this many members. */
const MIN_MEMBERS_TO_LEAVE = 5;
const MIN_SWIPE_PX = 100;

const TITLE_FOCUS_DELAY_MS = 500;
/**
 * Time limit given to the loading indicator while a member is added or removed.
 */
const SAVING_TIMEOUT_MS = 20_000;

const HOURS_PER_WEEK = 168;
/** In place of a number of hours, these values end a mute, or mute a chat without an end. */
const UNMUTE = -1;
const MUTE_FOR_EVER = 999;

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
  private readonly settings = inject(ChatSettingsService);
  private readonly display = inject(ChatDisplayService);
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

  /**
   * Undefined until the first value arrives, which is why the computed values below all handle a
   * missing chat. `switchMap` drops the old chat when the id changes, so its late updates can't
   * show up here.
   */
  protected readonly conversation = toSignal(
    toObservable(this.conversationId).pipe(switchMap((id) => this.display.watchConversation(id))),
  );
  /** The event of a match's chat. */
  protected readonly event = toSignal(
    toObservable(computed(() => this.conversation()?.eventFixtureId ?? -1)).pipe(
      switchMap((id) => this.events.getEvent(id)),
    ),
  );
  /**
   * With `undefined` as its params the resource stays idle, so the map card is loaded only once
   * there is an event. Later updates of the event keep the value `true` and don't load it again.
   */
  protected readonly eventCard = resource({
    params: shallowEqualComputed(() => !!this.event() || undefined),
    loader: eventMapCard,
  });
  /**
   * The contacts of the members by `userAccountId`. The map is empty while there is no chat, and
   * members whose contact isn't in it are still listed by `participants`.
   */
  private readonly userMap = toSignal(
    toObservable(this.conversation).pipe(
      switchMap((chat) => (chat ? this.chats.makeUserArray(chat) : of(new Map<number, Contact>()))),
    ),
    { initialValue: new Map<number, Contact | CurrentUser>() },
  );
  private readonly labels = toSignal(inject(StoredLabelsService).labels);
  /**
   * The basis for counting members and for most permissions. The list in the conversation also
   * holds people who are no longer in it. The check is written as `!(deleted > 0)` so that a
   * missing value counts as not deleted.
   */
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
    // An individual chat with three current members therefore has no type to show, while one with
    // two members does.
    return type === ChatType.INDIVIDUAL && this.currentMembers().length > 2 ? undefined : type;
  });
  protected readonly participants = computed(() => {
    const contactsById = this.userMap();
    const { addressBookId = 0 } = this.conversation() ?? {};
    const addTeams = this.contactUtils.createTeamsAdder(this.labels() ?? [], addressBookId);
    return this.contactUtils.sortConversationUsers(this.currentMembers()).map((user) => {
      // Only contacts with a `registered` property get their teams added. Without such a contact
      // the row still has `user`, and its `contact` is undefined.
      const contact = contactsById.get(user.userAccountId);
      // Zero or a negative time means that there is no last view to show, and the text stays
      // empty.
      const lastViewedAt = user.viewedDateTimestamp;
      return {
        user,
        contact: contact && 'registered' in contact ? addTeams(contact) : undefined,
        lastViewedReadable: lastViewedAt > 0 ? this.dates.toRelative(lastViewedAt) : '',
      };
    });
  });

  /** True while the person is leaving the chat. Until the page closes, it still treats them as a member. */
  private readonly isLeaving = signal(false);
  /** Whether the person is still in the chat. Somebody else may remove them while this page is open. */
  protected readonly isInChat = computed(() => {
    // Missing conversation data counts as being in the chat. That way the page doesn't treat the
    // person as removed while the chat is still loading.
    const conversationUser = this.conversation()?.userConversationData;
    return this.isLeaving() || !conversationUser || isInConversation(conversationUser);
  });
  /** People who can only read the chat can't change it either. */
  private readonly canChangeChat = computed(() => {
    const chat = this.conversation();
    return !!chat && this.isInChat() && canWriteIn(chat, this.currentUser().userAccountId);
  });
  /**
   * Chats with labels are excluded even if their type is "Group". `canRename` is wider and does
   * allow those.
   */
  protected readonly isChangeableGroup = computed(() => {
    const { conversationType, labels } = this.conversation() ?? {};
    return this.canChangeChat() && conversationType === 'Group' && !labels?.length;
  });
  protected readonly showAddParticpant = computed(() => {
    const chat = this.conversation();
    const isMatchChat = (chat?.eventFixtureId ?? 0) > 0;
    if (!chat || isMatchChat || !this.isChangeableGroup()) return false;
    // Nobody can be added to a broadcast after it was sent, because it only goes to the recipients that were chosen for
    // it.
    return !isSentBroadcastCopy(chat, chat.conversationUsers);
  });
  /**
   * For example, three members of whom one is a `primaryUser` are a chat about one child, so this
   * is false. With two primary users among the three it is true. Two members are too few in any
   * case.
   */
  private readonly isGroupOfSeveral = computed(() => {
    const { conversationType } = this.conversation() ?? {};
    // With two or more children and their parents, the chat is a group and not about one child.
    const isAboutOneChild = this.currentMembers().filter(({ primaryUser }) => primaryUser).length === 1;
    return conversationType !== 'Standard' && this.currentMembers().length >= 3 && !isAboutOneChild;
  });
  /**
   * The type "Group" is enough even with few members. Other chats have to count as a group of
   * several people.
   */
  protected readonly canRename = computed(() => {
    const isGroup = this.conversation()?.conversationType === 'Group';
    return this.canChangeChat() && (isGroup || this.isGroupOfSeveral());
  });
  /**
   * Whether members can be added to the chat and leave it freely. This isn't possible in the chats of teams and
   * matches, nor in chats about one child.
   */
  private readonly isOpenGroup = computed(() => {
    // Either a label or an event id above zero marks the chat of a team or match. Writing isn't
    // required here, so people who can only read may still leave.
    const { labels, eventFixtureId = 0 } = this.conversation() ?? {};
    const isTeamOrMatchChat = !!labels?.length || eventFixtureId > 0;
    return this.isInChat() && !isTeamOrMatchChat && this.isGroupOfSeveral();
  });
  /**
   * Whether the person is only in the group because of their child, who has been removed. They can then leave, even if
   * the group is small.
   */
  private readonly wasAddedForRemovedChild = computed(() => {
    const chat = this.conversation();
    if (!chat || !this.isInChat() || chat.conversationType !== 'Group') return false;
    const isTeamOrMatchChat = !!chat.labels?.length || (chat.eventFixtureId ?? 0) > 0;
    if (isTeamOrMatchChat) return false;

    const childIds = dependantIdsOf(this.currentUser(), chat.addressBookId);
    // Searches all conversation users and not `currentMembers`, because removed children are
    // missing from the latter and could never be found there.
    const children = chat.conversationUsers.filter(({ userAccountId }) => childIds.includes(userAccountId));
    const areAllRemoved = !children.some(isInConversation);
    // Without the check of the length, a person with no child in the chat would pass too, since
    // `some` is false for an empty list.
    return children.length > 0 && areAllRemoved;
  });
  /** The person's own entry in the list of members. Undefined if they can't leave the chat. */
  protected readonly ownEntryIfCanLeave = computed(() => {
    const isLargeGroup = this.currentMembers().length >= MIN_MEMBERS_TO_LEAVE;
    // An open group needs five current members before somebody can leave, so with four this is
    // false. The case of the removed child has no such limit.
    const canLeave = this.wasAddedForRemovedChild() || (this.isOpenGroup() && isLargeGroup);
    if (!canLeave) return undefined;

    const ownId = this.currentUser().userAccountId;
    const ownEntry = this.currentMembers().find(({ userAccountId }) => userAccountId === ownId);
    // `canBeRemoved` reads the address book, which isn't a signal. This checks it again when members are loaded.
    this.userMap();
    // Also undefined if the person's own contact isn't loaded or if a child of theirs is still in
    // the chat, see `canBeRemoved`.
    return ownEntry && this.canBeRemoved(ownEntry) ? ownEntry : undefined;
  });
  protected readonly isArchived = computed(() => {
    const chat = this.conversation();
    return !!chat && isArchivedConversation(chat);
  });
  /**
   * A silent chat is checked first, because it has no end that could be shown. A missing timestamp
   * becomes -1, which lies in the past and so reads as not muted.
   */
  protected readonly muteSentence = computed(() => {
    const { silent, muteUntilTimestamp = -1 } = this.conversation()?.userConversationData ?? {};
    if (silent) return this.language.text('chatInfo.always');

    const remainingMs = muteUntilTimestamp - this.dates.now();
    if (remainingMs <= 0) return this.language.text('chatInfo.muteNo');

    // With less than a day left the time alone is clear: eight hours from 22:00 is shown as 06:00.
    // A mute of one week shows the date instead.
    const endOfMute =
      remainingMs < DAY_MS
        ? this.dates.toFormat(muteUntilTimestamp, 'HH:mm')
        : this.dates.toLocaleString(muteUntilTimestamp, 'DATE_FULL');
    return this.language.text('chatInfo.muteUntil', { value: endOfMute });
  });

  /**
   * Set by `rememberTouchStart` and compared with the end of the touch in `onSwipe`.
   */
  private touchStart?: Touch;
  private readonly titleInput = viewChild<IonInput>('field');

  /** The typed title while the person is editing it. Undefined otherwise. */
  protected readonly editedTitle = signal<string | undefined>(undefined);
  /**
   * The title when editing began. If the person hasn't changed it, it isn't saved, so that a new title from somebody
   * else isn't overwritten.
   */
  private originalTitle = '';
  /**
   * Prevents a second save while one is running, and keeps `finishTitleEditing` from closing the
   * field too early.
   */
  protected readonly titleSaving = signal(false);
  protected readonly showSaveTitle = computed(() => {
    const title = this.editedTitle()?.trim() ?? '';
    // Compares with both titles. If somebody else has meanwhile chosen the very title that was
    // typed, there is nothing left to save.
    const isNew = title !== this.originalTitle && title !== this.conversation()?.title;
    return !this.titleSaving() && title.length >= MIN_TITLE_LENGTH && isNew;
  });

  constructor() {
    super();
    // Runs again whenever the query finds a field, so the focus is also set when editing starts
    // long after the page has opened.
    effect(() => {
      const titleInput = this.titleInput();
      // Waits until the animation of the page has finished.
      if (titleInput) {
        setTimeout(() => void titleInput.setFocus(), TITLE_FOCUS_DELAY_MS);
      }
    });
    // `currentMembers` builds a new array with each update of the chat. Comparing the joined ids
    // keeps this value unchanged as long as the ids and their order are the same. Without it, each
    // such update would request the activity of the members again.
    const memberIds = computed(() => this.currentMembers().map(({ userAccountId }) => userAccountId), {
      equal: (previousIds, nextIds) => previousIds.join() === nextIds.join(),
    });
    effect(() => {
      const requestedIds = memberIds();
      if (requestedIds.length) {
        // `untracked` keeps signals that are read inside the call from becoming triggers of this
        // effect. It should run for new member ids only.
        untracked(() => void this.addressBook.updateUserActivity(requestedIds));
      }
    });
  }

  protected onTitleClick(): void {
    if (!this.canRename()) return;
    // Both values start out equal, so the title counts as unchanged until something is typed.
    this.originalTitle = this.conversation()?.title ?? '';
    this.editedTitle.set(this.originalTitle);
  }

  /** Stops editing the title, and saves it if it has changed. */
  protected async finishTitleEditing(): Promise<void> {
    // A title that is too short or unchanged is dropped and the old one shown again. While a save
    // is running, neither branch applies, because `saveTitle` closes the field itself when it
    // succeeds.
    if (this.showSaveTitle()) {
      await this.saveTitle();
    } else if (!this.titleSaving()) {
      this.editedTitle.set(undefined);
    }
  }

  protected rememberTouchStart({ touches: [firstTouch] }: TouchEvent): void {
    this.touchStart = firstTouch;
  }

  /** Closes this side panel when it is swiped to the right. */
  protected async onSwipe({ changedTouches: [touchEnd] }: TouchEvent): Promise<void> {
    const { touchStart } = this;
    if (!touchEnd || !touchStart) return;

    const movedRight = touchEnd.clientX - touchStart.clientX;
    const movedVertically = Math.abs(touchEnd.clientY - touchStart.clientY);
    // The movement to the right must be more than three times the vertical one. With 150 px to the
    // right, 40 px up or down still closes the panel, but 60 px doesn't. A swipe to the left gives
    // a negative number and can't pass.
    const isHorizontal = movedVertically < movedRight / 3;
    if (movedRight > MIN_SWIPE_PX && isHorizontal) {
      await this.close();
    }
  }

  protected async saveTitle(): Promise<void> {
    const chat = this.conversation();
    const title = this.editedTitle()?.trim();
    // Checks the same condition as the save button, so a call during a running save or with an
    // invalid title does nothing.
    if (!this.showSaveTitle() || !chat || !title) return;

    this.titleSaving.set(true);
    try {
      const { conversationId, description = '' } = chat;
      // The description goes along unchanged, since the call takes the title and the description
      // together.
      const isSaved = await this.chats.updateConversation(title, description, conversationId);
      // The field stays open with the typed title, so the person can try again.
      if (!isSaved) return;

      this.editedTitle.set(undefined);
      void this.toasts.presentToast('chatInfo.renamed');
      // Sent only after the title has been saved, so the chat doesn't announce a change that
      // failed. `titleSaving` stays true until this is done.
      await this.chats.sendStatusMessage(ChatStatusMessage.changeGroupTitle, conversationId, title);
    } finally {
      this.titleSaving.set(false);
    }
  }

  protected async updateGroupImage(fileInput: HTMLInputElement): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;

    const croppedImage = await this.cropper.chooseAndCropPicture(fileInput, {
      id: chat.conversationId,
      title: 'chatInfo.newImage',
      whose: 'newGroupImage',
      ...ROUND_PICTURE,
    });
    // The cropper can also return nothing or `removeImage`. Neither changes the picture here, only
    // new image data is uploaded.
    if (croppedImage && croppedImage !== 'removeImage' && croppedImage.imageData) {
      await this.settings.uploadGroupImage(chat, croppedImage.imageData);
    }
  }

  protected async showMuteOptions(): Promise<void> {
    const chat = this.conversation();
    if (!chat?.userConversationData) return;

    const muteOptions: [string, number][] = [
      ['hours8', 8],
      ['week1', HOURS_PER_WEEK],
      ['always', MUTE_FOR_EVER],
    ];
    const unmuteOption: [string, number] = ['unmute', UNMUTE];
    // A muted chat offers only the end of the mute. To choose another duration, the person has to
    // unmute it first.
    const options = isMuted(chat) ? [unmuteOption] : muteOptions;
    const hours = await this.chooseOption('muteNotifications', options, 'muteExplained');
    // This also lets `UNMUTE` through, because -1 is truthy. An option with the value 0 would be
    // taken for no choice.
    if (hours) {
      await this.setMute(hours);
    }
  }

  private async setMute(hours: number): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;

    // Looked up again because the chat may have changed while the options were open, even though
    // `showMuteOptions` has checked this before.
    if (!chat.userConversationData) {
      await this.toasts.presentToast('chatInfo.cantMute');
    } else if (hours === MUTE_FOR_EVER) {
      await this.chats.toggleSilenceConversation(chat, true);
    } else {
      // The time -1 ends any mute, also a permanent one.
      const muteUntil = hours > 0 ? Date.now() + hours * HOUR_MS : -1;
      await this.chats.muteConversation(chat, muteUntil);
    }
  }

  /**
   * A tap on a member shows what can be done. It does nothing on the person's own entry if they can't leave the chat.
   */
  protected ignoresTap({ userAccountId }: ConversationUser): boolean {
    const isMe = userAccountId === this.currentUser().userAccountId;
    // Only the size of the group counts here, not its kind. In a team's chat with five or more
    // members, a tap on the own entry goes through, and `userClicked` opens the contact page
    // because leaving isn't possible.
    const isSmallGroup = this.currentMembers().length < MIN_MEMBERS_TO_LEAVE;
    return isMe && isSmallGroup && !this.wasAddedForRemovedChild();
  }

  protected async userClicked(user: ConversationUser): Promise<void> {
    if (!this.conversation() || this.ignoresTap(user)) return;

    const isMe = user.userAccountId === this.currentUser().userAccountId;
    const canLeave = this.isOpenGroup() || this.wasAddedForRemovedChild();
    // Removing others requires the right to write, whereas leaving doesn't.
    const canRemoveOthers = this.isOpenGroup() && this.canChangeChat();
    const hasOptions = isMe ? canLeave : canRemoveOthers;
    if (!hasOptions) {
      await this.openContactInfoInModal(user);
      return;
    }

    // Closing the sheet or choosing `guardian` matches none of the branches below, so nothing more
    // happens.
    const chosenOption = await this.chooseMemberOption(user, isMe);
    if (chosenOption === 'view') {
      await this.openContactInfoInModal(user);
    } else if (chosenOption === 'remove' && isMe) {
      await this.confirmLeaving(user);
    } else if (chosenOption === 'remove') {
      await this.confirmRemoval(user);
    }
  }

  private async openContactInfoInModal({ userAccountId }: ConversationUser): Promise<void> {
    await this.modals.open(contactDetail, { contactId: userAccountId }, { ...sidePanel, hasPageStack: true });
  }

  private chooseMemberOption(
    user: ConversationUser,
    isMe: boolean,
  ): Promise<'view' | 'remove' | 'guardian' | undefined> {
    const options: [string, 'view' | 'remove' | 'guardian'][] = [];
    if (!isMe) {
      options.push(['viewContact', 'view']);
    }
    // A member who can't be removed gets the `guardian` entry in place of the removal. That
    // includes members whose contact isn't loaded, as `canBeRemoved` is false for them.
    if (this.canBeRemoved(user)) {
      options.push([isMe ? 'leave' : 'removeUser', 'remove']);
    } else {
      options.push(['guardian', 'guardian']);
    }
    return this.chooseOption('participantOptions', options, undefined, { name: user.firstName });
  }

  private async confirmRemoval(user: ConversationUser): Promise<void> {
    const text = (key: string) => this.language.text(`chatInfo.${key}`, { name: user.firstName });
    const isConfirmed = await this.alerts.confirm(
      text('removeUser'),
      text('removeExplained'),
      text('removeNow'),
    );
    // Somebody else may have removed the member while the question was open. Removing them again
    // would also send a second status message.
    if (isConfirmed && this.isMember(user)) {
      await this.removeUserFromChat(user);
    }
  }

  protected async confirmLeaving(ownEntry: ConversationUser): Promise<void> {
    const isConfirmed = await this.alerts.confirm(
      'chatInfo.leave',
      'chatInfo.leaveExplained',
      'chatInfo.leaveNow',
    );
    if (!isConfirmed) return;

    // Has to be set before the removal. The watched conversation can report that the person is out
    // before `removeUserFromChat` returns, and `isInChat` would then turn false on a page that is
    // about to close.
    this.isLeaving.set(true);
    try {
      const hasLeft = await this.removeUserFromChat(ownEntry);
      // No message is needed, because the page of the chat says that the person has left.
      if (hasLeft) {
        await this.close();
      }
    } finally {
      // Reset after a failure as well, so that the page goes back to showing the real membership.
      this.isLeaving.set(false);
    }
  }

  protected async addParticipant(): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;

    // Only current members are excluded, so somebody who has left or was removed can be picked
    // again.
    const excludedContacts = this.currentMembers().map(({ userAccountId }) => userAccountId);
    const pickedId = await this.modals.open(memberPicker, { action: 'addToConversation', excludedContacts });
    // Somebody else may have added this member in the meantime.
    if (typeof pickedId !== 'number' || this.isMember({ userAccountId: pickedId })) return;

    const addMember = () => this.chats.conversationAddUser(chat, pickedId);
    await this.loader.withLoader(addMember, SAVING_TIMEOUT_MS, { spinner: 'bubbles' });
  }

  protected async toggleArchive(): Promise<void> {
    const chat = this.conversation();
    if (chat) {
      await this.chats.toggleArchiveChat(chat, this.isArchived() ? RESTORE_CHAT : ARCHIVE_CHAT);
    }
  }

  protected async reportChat(): Promise<void> {
    await this.modals.open(reportChat, { conversationId: this.conversationId() }, bottomSheet);
  }

  protected async blockUser(): Promise<void> {
    const ownId = this.currentUser().userAccountId;
    const otherMembers = this.currentMembers().filter(({ userAccountId }) => userAccountId !== ownId);
    const [firstMember] = otherMembers;
    // With exactly one other member there is no doubt whom to block. With several, only a chat of
    // the type "Standard" can name a partner. If there is none, the person is told about groups,
    // and if nobody else is in the chat, that there are no users.
    const memberToBlock = otherMembers.length > 1 ? this.findPartner(otherMembers) : firstMember;
    if (memberToBlock) {
      await this.blockAndClose(memberToBlock);
    } else if (firstMember) {
      void this.alerts.showMessage('chatInfo.blockGroup', 'chatInfo.blockGroupExplained');
    } else {
      void this.alerts.showMessage('chatInfo.blockUser', 'chatInfo.noUsers');
    }
  }

  /**
   * In a chat between two people, parents of a child may be members, too. This finds the other person, and not their
   * parents.
   */
  private findPartner(otherMembers: ConversationUser[]): ConversationUser | undefined {
    const chat = this.conversation();
    if (chat?.conversationType !== 'Standard') return undefined;
    const partner = findOwnChatPartner(chat, this.currentUser());
    // Returns the entry from the current members, so a partner who is no longer in the chat isn't
    // found. Without a partner the comparison is with `undefined` and finds nothing either.
    return otherMembers.find(({ userAccountId }) => userAccountId === partner?.userAccountId);
  }

  private async blockAndClose({ userAccountId, firstName }: ConversationUser): Promise<void> {
    const isBlocked = await this.addressBook.blockUser(userAccountId);
    if (!isBlocked) return;

    const message = this.language.text('chatInfo.blocked', { name: firstName });
    const undoButton = {
      text: 'home.newsfeed.block.undo',
      action: () => this.addressBook.unBlockUser(userAccountId),
    };
    // Not awaited, so the page closes right away while the button to undo the block is still
    // offered. The result `blocked` tells the opener why the page closed.
    void this.toasts.presentToast(message, undefined, undoButton);
    await this.close('blocked');
  }

  /**
   * Used both for leaving and for removing somebody else. True means that the member is out and
   * the status message has been sent, and `confirmLeaving` closes the page only then.
   */
  private async removeUserFromChat({ userAccountId, firstName }: ConversationUser): Promise<boolean> {
    const chat = this.conversation();
    if (!chat) return false;

    const removeUser = () => this.chats.conversationRemoveUser(chat, userAccountId);
    const isRemoved = await this.loader.withLoader(removeUser, SAVING_TIMEOUT_MS, { spinner: 'bubbles' });
    if (!isRemoved) return false;

    const { conversationId } = chat;
    const isMe = userAccountId === this.currentUser().userAccountId;
    // The message depends on who was removed. Only the one about somebody else needs a name, since
    // the person who leaves is the sender.
    if (isMe) {
      await this.chats.sendStatusMessage(ChatStatusMessage.leftTheGroup, conversationId);
    } else {
      await this.chats.sendStatusMessage(ChatStatusMessage.ejectedFromTheGroup, conversationId, firstName);
    }
    return true;
  }

  /**
   * Reads the members at the time of the call, which makes it suitable for checks after a dialog.
   */
  private isMember({ userAccountId }: Pick<ConversationUser, 'userAccountId'>): boolean {
    return this.currentMembers().some((user) => user.userAccountId === userAccountId);
  }

  /** Guardians can't be removed while their child is in the chat. */
  private canBeRemoved({ userAccountId }: ConversationUser): boolean {
    const contact = this.addressBook.getLoadedContact(userAccountId);
    // Without the contact it is unknown whether a child is in the chat, so removal isn't offered.
    if (!contact) return false;

    const childIds = dependantIdsOf(contact, this.conversation()?.addressBookId ?? 0);
    // If member 7 is a child of this contact and still in the chat, the contact can't be removed.
    // Once 7 is out, they can.
    const isChildInChat = this.currentMembers().some((user) => childIds.includes(user.userAccountId));
    return !isChildInChat;
  }

  /**
   * Shared by the mute options and the member options, which differ only in the type of the value.
   * The keys are looked up below `chatInfo`, and `textValues` fills the placeholders in the
   * header, the buttons and the explanation alike. The result is undefined if nothing was chosen.
   */
  private chooseOption<T>(
    headerKey: string,
    options: [string, T][],
    explanationKey?: string,
    textValues?: Record<string, string>,
  ): Promise<T | undefined> {
    const text = (key: string) => this.language.text(`chatInfo.${key}`, textValues);
    // The value `remove` marks a button as destructive, so leaving and removing both get that
    // role. The numbers of the mute options never match it.
    const buttons = options.map(([key, value]) => ({
      label: text(key),
      value,
      role: value === 'remove' ? ('destructive' as const) : undefined,
    }));
    const explanation = explanationKey ? text(explanationKey) : undefined;
    return this.sheets.choose(text(headerKey), buttons, explanation);
  }
}
