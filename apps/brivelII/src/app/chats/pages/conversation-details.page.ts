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
import { partnerIn } from '../data/conversation-display';

const SHORTEST_TITLE = 3;
/** A group of fewer isn't left. */
const FEW = 5;
const FAR_ENOUGH = 100;

/** "Chat Info": who takes part in a conversation, its name and picture, and how much the person hears of it. */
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
  /** Of a match day's chat. */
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
  private readonly users = computed(
    () =>
      this.conversation()?.conversationUsers.filter(
        (user) => isInConversation(user) && !(user.deleted > 0),
      ) ?? [],
  );
  /** Where a guardian reads along, it isn't with one person. */
  protected readonly kind = computed(() => {
    const type = this.conversation()?.chatType;
    return type === ChatType.INDIVIDUAL && this.users().length > 2 ? undefined : type;
  });
  protected readonly participants = computed(() => {
    const known = this.userMap();
    const { addressBookId = 0 } = this.conversation() ?? {};
    const withTeams = this.contactUtils.teamsNamer(this.labels() ?? [], addressBookId);
    return this.contactUtils.sortConversationUsers(this.users()).map((user) => {
      const contact = known.get(user.userAccountId);
      const seen = user.viewedDateTimestamp;
      return {
        user,
        contact: contact && 'registered' in contact ? withTeams(contact) : undefined,
        lastViewedReadable: seen > 0 ? this.dates.toRelative(seen) : '',
      };
    });
  });

  /** This closes as soon as they are out. */
  private readonly leaves = signal(false);
  /** Somebody may take the person out while this is open. */
  protected readonly takesPart = computed(() => {
    const own = this.conversation()?.userConversationData;
    return this.leaves() || !own || isInConversation(own);
  });
  /** Who only reads the club's news decides about no more than their own place there. */
  private readonly mayChange = computed(() => {
    const chat = this.conversation();
    return !!chat && this.takesPart() && canWriteIn(chat, this.currentUser().userAccountId);
  });
  protected readonly isOwnGroup = computed(() => {
    const { conversationType, labels } = this.conversation() ?? {};
    return this.mayChange() && conversationType === 'Group' && !labels?.length;
  });
  protected readonly showAddParticpant = computed(() => {
    const chat = this.conversation();
    const isOpen = this.isOwnGroup() && !((chat?.eventFixtureId ?? 0) > 0);
    // Its broadcasts go to those who were chosen, and none of them reads here.
    return isOpen && !!chat && !isSentBroadcastCopy(chat, chat.conversationUsers);
  });
  protected readonly mayRename = computed(() => {
    const about = this.users().filter(({ primaryUser }) => primaryUser).length;
    const { conversationType } = this.conversation() ?? {};
    const isForMany = conversationType !== 'Standard' && this.users().length >= 3 && about !== 1;
    return this.mayChange() && (conversationType === 'Group' || isForMany);
  });
  /** People come and go as they like: it is no team's, no match day's, and about nobody. */
  private readonly isOpen = computed(() => {
    const { labels, eventFixtureId = 0, conversationType } = this.conversation() ?? {};
    const about = this.users().filter(({ primaryUser }) => primaryUser).length;
    // Two children with their parents are several people, too.
    const isGroup = conversationType !== 'Standard' && this.users().length >= 3 && about !== 1;
    return this.takesPart() && !labels?.length && eventFixtureId <= 0 && isGroup;
  });
  /** Whoever came for a child that was taken out has no reason to stay, however few are left. */
  private readonly isLeftBehind = computed(() => {
    const chat = this.conversation();
    if (!chat || !this.takesPart() || chat.conversationType !== 'Group') return false;
    if (chat.labels?.length || (chat.eventFixtureId ?? 0) > 0) return false;

    const children = dependantIdsOf(this.currentUser(), chat.addressBookId);
    const were = chat.conversationUsers.filter(({ userAccountId }) => children.includes(userAccountId));
    return were.length > 0 && !were.some(isInConversation);
  });
  /** The person's own place, when they may give it up. */
  protected readonly ownPlace = computed(() => {
    const mayGo = this.isLeftBehind() || (this.isOpen() && this.users().length >= FEW);
    if (!mayGo) return undefined;
    const me = this.currentUser().userAccountId;
    const own = this.users().find(({ userAccountId }) => userAccountId === me);
    return own && this.userMap() && this.mayBeRemoved(own) ? own : undefined;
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

  private finger?: Touch;
  private readonly titleField = viewChild<IonInput>('field');

  /** The new title while it is written. */
  protected readonly title = signal<string | undefined>(undefined);
  /** The one that stood there: who leaves it as it was doesn't take back what somebody else called the chat meanwhile. */
  private titleBefore = '';
  protected readonly titleSaving = signal(false);
  protected readonly showSaveTitle = computed(() => {
    const title = this.title()?.trim() ?? '';
    const isNew = title !== this.titleBefore && title !== this.conversation()?.title;
    return !this.titleSaving() && title.length >= SHORTEST_TITLE && isNew;
  });

  constructor() {
    super();
    const ids = computed(() => this.users().map(({ userAccountId }) => userAccountId), {
      equal: (one, other) => one.join() === other.join(),
    });
    effect(() => {
      const field = this.titleField();
      // Once the page has come to rest.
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
    if (!this.mayRename()) return;
    this.titleBefore = this.conversation()?.title ?? '';
    this.title.set(this.titleBefore);
  }

  /** Ends the renaming, and saves what is a new name. */
  protected async entered(): Promise<void> {
    if (this.showSaveTitle()) {
      await this.saveTitle();
    } else if (!this.titleSaving()) {
      this.title.set(undefined);
    }
  }

  protected touched({ touches: [finger] }: TouchEvent): void {
    this.finger = finger;
  }

  /** The panel came from the right, and goes back there. */
  protected async onSwipe({ changedTouches: [finger] }: TouchEvent): Promise<void> {
    const { finger: start } = this;
    if (!finger || !start) return;
    const [x, y] = [finger.clientX - start.clientX, finger.clientY - start.clientY];
    if (x > FAR_ENOUGH && Math.abs(y) < x / 3) {
      await this.close();
    }
  }

  protected async saveTitle(): Promise<void> {
    const chat = this.conversation();
    const title = this.title()?.trim();
    if (!this.showSaveTitle() || !chat || !title) return;
    this.titleSaving.set(true);
    try {
      const { conversationId, description = '' } = chat;
      if (!(await this.chats.updateConversation(title, description, conversationId))) return;
      this.title.set(undefined);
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
      await this.chats.uploadImage(chat, crop.imageData);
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
    const hours = await this.choose<number>('muteNotifications', options, 'muteExplained');
    if (hours) {
      await this.setMute(hours);
    }
  }

  /** The person's own row leads nowhere while there is nothing to leave. */
  protected isStill({ userAccountId }: ConversationUser): boolean {
    const isMe = userAccountId === this.currentUser().userAccountId;
    return isMe && this.users().length < FEW && !this.isLeftBehind();
  }

  protected async userClicked(user: ConversationUser): Promise<void> {
    const isMe = user.userAccountId === this.currentUser().userAccountId;
    if (!this.conversation() || this.isStill(user)) return;

    const isOpen = this.isOpen() || (isMe && this.isLeftBehind());
    if (!isOpen || !(isMe || this.mayChange())) return this.openContactInfoInModal(user);

    const options: [string, 'view' | 'remove' | 'guardian'][] = [
      ...(isMe ? [] : [['viewContact', 'view'] as [string, 'view']]),
      this.mayBeRemoved(user) ? [isMe ? 'leave' : 'removeUser', 'remove'] : ['guardian', 'guardian'],
    ];
    const chosen = await this.choose('participantOptions', options, undefined, { name: user.firstName });
    if (chosen === 'view') {
      await this.openContactInfoInModal(user);
    }
    if (chosen === 'remove') {
      await (isMe ? this.leave(user) : this.remove(user));
    }
  }

  private async remove(user: ConversationUser): Promise<void> {
    const text = (key: string) => this.language.text(`chatInfo.${key}`, { name: user.firstName });
    const isSure = await this.alerts.confirm(text('removeUser'), text('removeExplained'), text('removeNow'));
    if (isSure && this.has(user)) {
      await this.removeUserFromChat(user);
    }
  }

  protected async leave(own: ConversationUser): Promise<void> {
    const isSure = await this.alerts.confirm(
      'chatInfo.leave',
      'chatInfo.leaveExplained',
      'chatInfo.leaveNow',
    );
    if (!isSure) return;
    this.leaves.set(true);
    try {
      // The chat says the rest.
      if (await this.removeUserFromChat(own)) {
        await this.close();
      }
    } finally {
      this.leaves.set(false);
    }
  }

  protected async addParticipant(): Promise<void> {
    const chat = this.conversation();
    if (!chat) return;

    const excludedContacts = this.users().map(({ userAccountId }) => userAccountId);
    const picked = await this.modals.open(memberPicker, { action: 'addToConversation', excludedContacts });
    // Somebody else may have been quicker.
    if (typeof picked !== 'number' || this.has({ userAccountId: picked })) return;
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
    const others = this.users().filter(({ userAccountId }) => userAccountId !== me.userAccountId);
    const chat = this.conversation();
    // Parents who read along don't make a group of it.
    const partner = chat?.conversationType === 'Standard' ? partnerIn(chat, me) : undefined;
    const [first] = others;
    const only =
      others.length > 1
        ? others.find(({ userAccountId }) => userAccountId === partner?.userAccountId)
        : first;
    if (only) {
      if (!(await this.addressBook.blockUser(only.userAccountId))) return;
      const text = this.language.text('chatInfo.blocked', { name: only.firstName });
      const go = () => this.addressBook.unBlockUser(only.userAccountId);
      void this.toasts.presentToast(text, undefined, { text: 'home.newsfeed.block.undo', go });
      return this.close('blocked');
    }
    void this.alerts.tell(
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
    // Ends a silence without an end, too.
    else {
      await this.chats.muteConversation(chat, hours > 0 ? Date.now() + hours * HOUR_MS : -1);
    }
  }

  private async openContactInfoInModal({ userAccountId }: ConversationUser): Promise<void> {
    await this.modals.open(contactDetail, { contactId: userAccountId }, { ...sidePanel, stack: true });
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

  private has({ userAccountId }: Pick<ConversationUser, 'userAccountId'>): boolean {
    return this.users().some((user) => user.userAccountId === userAccountId);
  }

  /** A guardian stays as long as the child does. */
  private mayBeRemoved({ userAccountId }: ConversationUser): boolean {
    const contact = this.addressBook.getContactSync(userAccountId, true);
    const children = contact ? dependantIdsOf(contact, this.conversation()?.addressBookId ?? 0) : [];
    return !!contact && !this.users().some((user) => children.includes(user.userAccountId));
  }

  private choose<T>(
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
