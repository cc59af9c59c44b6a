import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  inject,
  Injector,
  input,
  linkedSignal,
  model,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { findReachableMembers, isActiveMember, type PickerContext } from '@app/contacts/data/member-picker';
import { MembersService } from '@app/contacts/data/members.service';
import { TeamPaymentsService } from '@app/payments/invoices/data/team-payments.service';
import { isOnAnyTeam } from '@app/payments/products/data/offered-products';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { rowHeight } from '@app/shared/data/row-height';
import { hasWordStartingWith, searchWordsOf } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { keepPreviousValue, shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isInConversation } from '@common/conversations';
import { isDeletedMember, isLive, labelsById, managerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import { wait } from '@common/wait';
import { ChatType, type Conversation, type ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatIconComponent } from '../components/chat-icon.component';
import { ForwardMessagePreviewComponent } from '../components/forward-message-preview.component';
import { RecipientChipsComponent } from '../components/recipient-chips.component';
import { RecipientFilterPopoverComponent } from '../components/recipient-filter-popover.component';
import { BroadcastService } from '../data/broadcast.service';
import { archivedOrActiveChats, hasOnlyOwnBroadcasts } from '../data/chat-list';
import { ChatService } from '../data/chat.service';
import { ForwardService } from '../data/forward.service';
import { MemberPaymentsService } from '../data/member-payments.service';
import {
  chatRecipient,
  commonSearchQuery,
  createMemberSearch,
  hasRole,
  isChat,
  isLabel,
  isPaymentFilter,
  isPerson,
  MEMBER_ROLES,
  PAYMENT_FILTERS,
  personRecipient,
  recipientKey,
  removeRecipient,
  type Recipient,
  type RecipientFilter,
} from '../data/recipients';

type GroupType = 'recents' | 'people' | 'teams';

/** A row of the list: a heading, or a possible recipient. */
type RecipientRow =
  | { key: string; heading: GroupType }
  | { key: string; person: Contact }
  | { key: string; chat: Conversation; depth: number }
  | { key: string; label: ContactLabel; depth: number };

/**
 * The result of this page: the recipients to whom a message was forwarded, or those that were chosen for a broadcast.
 */
export type ChosenRecipients =
  { messageRecipients: Recipient[] } | { recipients: Recipient[]; showSearchTerm: string };

const SENT_INDICATOR_MS = 2000;

/**
 * Lets the person choose members, teams and chats: to forward a message to them, to write to them, or to charge them
 * for a product.
 */
@Component({
  selector: 'app-forward-message-page',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ChatIconComponent,
    ContactLabelIconComponent,
    ContactRowComponent,
    ForwardMessagePreviewComponent,
    LoadingStateComponent,
    RecipientChipsComponent,
    TranslatePipe,
  ],
  templateUrl: './forward-message.page.html',
  styleUrl: './forward-message.page.css',
})
export class ForwardMessagePage extends ModalScreen<ChosenRecipients> {
  private readonly adding = inject(AddContactService);
  private readonly alerts = inject(AlertsService);
  private readonly broadcasts = inject(BroadcastService);
  private readonly chats = inject(ChatService);
  private readonly forwarding = inject(ForwardService);
  private readonly labelService = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly memberPayments = inject(MemberPaymentsService);
  private readonly members = inject(MembersService);
  private readonly popovers = inject(PopoverController);
  private readonly injector = inject(Injector);
  private readonly rights = inject(RightsService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly forwardMessage = input<ConversationMessage>();
  readonly fromShare = input(false);
  readonly recipients = model<Recipient[]>([]);
  /** The search term, if the person selected all of its results. */
  readonly showSearchTerm = model('');
  /** The type of product that the members will get. For a fine, only one member can be chosen. */
  readonly productTypeId = input<number>();
  /** Called with the chosen members. For a fine it isn't called, because this page itself opens the form for fines. */
  readonly callBack = input<(members: Contact[]) => unknown>();

  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly addressBook = inject(AddressBookService);
  private readonly clubMembers = toSignal(this.addressBook.viewAddressBook);
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly conversations = toSignal(this.chats.getViewConversations());
  /** Administrators can search the whole club, also by team and role. */
  protected readonly canAdvanceSearch = computed(() => this.rights.rights().clubAdmin);
  /** Treasurers can also charge all members of the club. */
  private readonly canChooseWholeClub = computed(
    () => this.canAdvanceSearch() || (!!this.productTypeId() && this.rights.rights().canManagePayments),
  );
  protected readonly isFine = computed(() => this.productTypeId() === ProductType.Fine);
  private readonly showsPeople = computed(() => this.showSearch() || this.groupType() === 'people');
  protected readonly isReady = computed(
    () =>
      !!this.clubMembers() &&
      !!this.labels() &&
      // On a new device, only some members are loaded at first. People are listed once all members are loaded.
      (!this.showsPeople() || (!!this.isAddressBookComplete() && !this.membersByPayments.isLoading())),
  );

  protected readonly rowHeightPx = rowHeight(24, 44);
  protected readonly groupTypes = computed<GroupType[]>(() => {
    if (this.productTypeId()) return ['people'];
    return this.fromShare() || this.forwardMessage() ? ['recents', 'people', 'teams'] : ['people', 'teams'];
  });
  protected readonly groupType = linkedSignal<GroupType>(() => this.groupTypes()[0] ?? 'people');
  /** True if only the files are forwarded, without the text. */
  protected readonly clearedMessage = signal(false);
  protected readonly isSending = signal(false);

  protected readonly searchText = signal('');
  private readonly searchTerm = computed(() => searchWordsOf(this.searchText()));
  /** Administrators can invite members from here, because a new club may have none to choose from. */
  protected readonly canInvite = computed(
    () => this.rights.rights().clubAdmin && (!!this.productTypeId() || !this.contacts().length),
  );
  protected readonly showSearch = computed(() => this.searchTerm().length > 0);

  private readonly currentFilters = signal<readonly RecipientFilter[]>(
    MEMBER_ROLES.map((name) => ({ name, checked: false })),
  );
  protected readonly filterLength = computed(
    () => this.currentFilters().filter(({ checked }) => checked).length,
  );
  private readonly hasPaymentFilter = computed(() =>
    this.currentFilters().some(({ name, checked }) => checked && isPaymentFilter(name)),
  );
  /**
   * The ids of members, grouped by the state of their payments. They are loaded when the person filters by payments.
   */
  private readonly membersByPayments = resource({
    params: () => (this.hasPaymentFilter() && this.contacts().length ? this.contacts() : undefined),
    loader: async ({ params }) => {
      const found = await this.memberPayments.findMembersByPayments(params);
      if (!found) {
        void this.toasts.presentToast('recipients.noPayments');
      }
      return found;
    },
  });

  /** True once the person searches for members outside their own teams. */
  private readonly loadSectionStarted = signal(false);
  private readonly otherTeamsMembers = resource({
    params: shallowEqualComputed(() => (this.loadSectionStarted() && this.labels() ? true : undefined)),
    loader: () => this.loadMembersFromClubSection(),
  });
  protected readonly showSearchClubMessage = this.otherTeamsMembers.isLoading;

  /**
   * Returns a function that says whether a member can be charged. Managers can charge the members of teams that they
   * manage, but not those of teams in which they play.
   */
  private readonly canBeChargedCheck = computed(() => {
    const teams =
      this.productTypeId() && !this.canChooseWholeClub() && this.teamPayments.chargeableLabelIds();
    return (contact: Contact) => !teams || isOnAnyTeam(contact, teams);
  });
  private readonly contacts = computed(() => {
    const labels = this.labels();
    if (!labels) return [];

    const user = this.user();
    const asking: PickerContext = {
      action: 'newChat',
      user,
      labels,
      club: this.club(),
      excludedIds: new Set<number>(),
      // Treasurers of a section can choose its members without being on any of its teams.
      isAdministrator: this.canAdvanceSearch() || !!this.productTypeId(),
      isManagerOf: this.labelService.createManagerCheck(user),
    };
    const reached = findReachableMembers(this.clubMembers() ?? [], asking);
    const near = reached.filter(({ address }) => address.inactive === -1);
    // People can't write to themselves, but they can charge themselves for a product.
    const self = this.productTypeId()
      ? this.clubMembers()?.find((one) => one.userAccountId === user.userAccountId)
      : undefined;
    if (self) {
      near.push(self);
    }
    const known = new Set(near.map(({ userAccountId }) => userAccountId));
    const others = (this.otherTeamsMembers.value() ?? []).filter(
      ({ userAccountId }) => !known.has(userAccountId),
    );
    return this.contactUtils.sortContacts([...near, ...others].filter(this.canBeChargedCheck()));
  });
  protected readonly teamsAdder = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );
  private readonly memberSearch = computed(() =>
    createMemberSearch(this.labels() ?? [], this.language.text('recipients.roles.Manager')),
  );
  protected readonly listedPeople = computed(() => {
    if (this.showSearch()) return this.memberSearch()(this.contacts(), this.searchTerm());

    const names = this.currentFilters().flatMap(({ name, checked }) => (checked ? name : []));
    const wantedRoles = names.filter((name) => !isPaymentFilter(name));
    const wanted = names.filter(isPaymentFilter);
    const payments = wanted.length > 0 && this.membersByPayments.value();
    return this.contacts().filter(
      (contact) =>
        (!wantedRoles.length || wantedRoles.some((name) => hasRole(contact, name))) &&
        (!wanted.length || (payments && wanted.some((name) => payments[name].has(contact.userAccountId)))),
    );
  });

  private readonly recentChats = computed(() => {
    const all = this.conversations() ?? [];
    const { userAccountId } = this.user();
    // Archived chats come last.
    return [...archivedOrActiveChats(all), ...archivedOrActiveChats(all, true)].filter(
      (chat) =>
        chat.conversationId !== this.forwardMessage()?.conversationId &&
        chat.chatType !== ChatType.SUPPORT &&
        !chat.broadcast &&
        !hasOnlyOwnBroadcasts(chat) &&
        chat.conversationUsers.some((one) => one.userAccountId === userAccountId && isInConversation(one)),
    );
  });

  private readonly teamsResource = resource({
    params: () => (this.labels() && this.user().userAccountId > 0 ? this.user() : undefined),
    loader: ({ params }) =>
      this.teamChooser.chooseTeam(
        params,
        this.forwardMessage() && !this.canAdvanceSearch() ? 'forwardMessage' : 'broadcast',
      ),
  });
  private readonly selectableTeams = keepPreviousValue(this.teamsResource.value);
  private readonly myTeams = computed(() => {
    const labels = this.selectableTeams() ?? [];
    const isFlat = this.forwardMessage() && !this.canAdvanceSearch();
    return labels.map((label) => ({ label, depth: isFlat ? 0 : countLevelsAbove(label, labels) }));
  });

  protected readonly rows = computed<RecipientRow[]>(() => {
    const people = () =>
      this.listedPeople().map((person) => ({ key: `person ${person.userAccountId}`, person }));
    const chats = () =>
      this.recentChats().map((chat) => ({ key: `chat ${chat.conversationId}`, chat, depth: 0 }));
    const teams = () => this.myTeams().map((team) => ({ key: recipientKey(team.label), ...team }));
    if (!this.showSearch()) return { recents: chats, people, teams }[this.groupType()]();

    const has = (name: string) => {
      const words = searchWordsOf(name).join(' ');
      return this.searchTerm().every((word) => hasWordStartingWith(words, word));
    };
    const found: Record<GroupType, () => RecipientRow[]> = {
      recents: () => chats().filter(({ chat }) => has(chat.title)),
      people,
      teams: () =>
        teams()
          .filter(({ label }) => has(label.name))
          .map((team) => ({ ...team, depth: 0 })),
    };
    return this.groupTypes().flatMap((heading) => {
      const rows = found[heading]();
      return rows.length ? [{ key: heading, heading }, ...rows] : [];
    });
  });

  protected readonly chosen = computed(() => new Set(this.recipients().map(recipientKey)));
  protected readonly chosenPeople = computed(() =>
    this.recipients()
      .filter(isPerson)
      .map(({ contact }) => contact),
  );
  /** The people and teams that already get the message because of a chosen team, section or chat. */
  private readonly indirectRecipients = computed(() => {
    const recipients = this.recipients();
    const labels = new Set(recipients.filter(isLabel).map(({ contactLabelId }) => contactLabelId));
    const within = (this.labels() ?? [])
      .filter((label) => labels.has(label.parentSectionContactLabelId))
      .map(({ contactLabelId }) => contactLabelId);
    return {
      labels: new Set([...labels, ...within]),
      within: new Set(within),
      people: new Set(
        recipients.filter(isChat).flatMap(({ sendTo }) => sendTo.map((user) => user.userAccountId)),
      ),
    };
  });
  private readonly recipientCountResource = resource({
    params: () => (this.forwardMessage() && this.recipients().length ? this.recipients() : undefined),
    loader: async ({ params }) => {
      const hasTeams = params.some(isLabel);
      // Loads the members without blocking the page. Otherwise the next step would load them and show a loading
      // indicator.
      if (hasTeams) {
        await this.forwarding.refreshMembers();
      }
      const isKnown = !hasTeams || !!this.forwarding.allClubsMembers.value;
      return isKnown ? (await this.broadcasts.findRecipients(params))?.peopleCount : undefined;
    },
  });
  /**
   * The number of people who get the message. If a section is chosen, this can be much more than the number of selected
   * rows.
   */
  protected readonly recipientCount = keepPreviousValue(this.recipientCountResource.value);
  protected readonly toggleAllChecked = computed(() =>
    this.listedPeople().every((person) => this.isChecked(person)),
  );
  protected readonly showsSelectAll = computed(() => {
    const mayTakeAll = this.canAdvanceSearch() || (!this.showSearch() && this.filterLength() > 0);
    return (
      this.showsPeople() && this.isReady() && mayTakeAll && !this.isFine() && this.listedPeople().length > 0
    );
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
  }

  protected readonly trackByKey = (_: number, { key }: RecipientRow) => key;
  protected readonly toChatRecipient = (chat: Conversation) => chatRecipient(chat, this.user().userAccountId);
  protected readonly toPersonRecipient = (contact: Contact) => personRecipient(contact);

  protected async showInviteOptions(): Promise<void> {
    await this.adding.showOptions();
  }

  protected isChecked(person: Contact): boolean {
    return this.chosen().has(`person ${person.userAccountId}`) || this.isIndirectRecipient(person);
  }

  /**
   * Whether a member already gets the message as a member of a chosen team or chat. Then they can't be selected
   * separately.
   */
  protected isIndirectRecipient({ userAccountId, addressLabels }: Contact): boolean {
    const { labels, people } = this.indirectRecipients();
    return (
      people.has(userAccountId) ||
      addressLabels.some((place) => isLive(place) && labels.has(place.contactLabelId))
    );
  }

  /** Whether a team already gets the message because its whole section is chosen. */
  protected isInChosenSection({ contactLabelId }: ContactLabel): boolean {
    return this.indirectRecipients().within.has(contactLabelId);
  }

  protected async checkChecked(isChosen: boolean, recipient: Recipient): Promise<void> {
    if (isChosen === this.chosen().has(recipientKey(recipient))) return;
    this.showSearchTerm.set('');
    if (!isChosen) return this.recipients.update((recipients) => removeRecipient(recipients, recipient));
    this.recipients.update((recipients) => [...recipients, recipient]);
    if (isLabel(recipient) && !this.showSearch()) {
      await this.offerToAddSubGroups(recipient);
    }
  }

  protected toggleAll(): void {
    const shown = new Set(this.listedPeople().map(({ userAccountId }) => userAccountId));
    const others = this.recipients().filter(
      (recipient) => !isPerson(recipient) || !shown.has(recipient.userAccountId),
    );
    const query = this.showSearch() ? this.searchTerm().join(', ') : '';
    const added = this.toggleAllChecked()
      ? []
      : this.listedPeople().map((one) => personRecipient(one, query));
    this.recipients.set([...others, ...added]);
    this.showSearchTerm.set(added.length ? commonSearchQuery(this.recipients()) : '');
  }

  protected filterTechnologies(text: string): void {
    this.searchText.set(text);
    const { addressLabels } = this.user();
    if (this.showSearch() && (this.canAdvanceSearch() || managerLabelIds(addressLabels).size)) {
      this.loadSectionStarted.set(true);
    }
  }

  protected searchDone(): void {
    this.searchText.set('');
  }

  protected async openFilter(event: Event): Promise<void> {
    if (
      !this.currentFilters().some(({ name }) => isPaymentFilter(name)) &&
      (await this.rights.hasAnyRight('canManagePayments'))
    ) {
      const more = PAYMENT_FILTERS.map((name) => ({ name, checked: false }));
      this.currentFilters.update((filters) => [...filters, ...more]);
    }
    const popover = await this.popovers.create({
      component: RecipientFilterPopoverComponent,
      componentProps: { currentFilters: this.currentFilters() },
      event,
    });
    await popover.present();
    const { data } = await popover.onDidDismiss<{ currentFilters: RecipientFilter[] }>();
    if (data) {
      this.currentFilters.set(data.currentFilters);
    }
  }

  /** Closes the page with the recipients for a broadcast. */
  protected confirmRecipients(): Promise<void> {
    return this.close({ recipients: this.recipients(), showSearchTerm: this.showSearchTerm() });
  }

  protected async continueWithMembers(members: Contact[]): Promise<void> {
    if (!this.isFine()) return void this.callBack()?.(members);
    this.recipients.set(members.map((member) => personRecipient(member)));
    const { EventFeesService } = await import('@app/events/data/event-fees.service');
    await this.injector.get(EventFeesService).assignFine(members[0]);
  }

  protected async forwardMessageSend(): Promise<void> {
    const message = this.forwardMessage();
    if (!message || this.isSending() || !this.recipients().length) return;
    this.isSending.set(true);
    try {
      const recipients = [...this.recipients()];
      if (!(await this.forwarding.forwardIt(recipients, this.createForwardedCopy(message)))) return;
      await this.close({ messageRecipients: recipients });
      void this.loader.withLoader(() => wait(SENT_INDICATOR_MS), 10_000, {
        offline: true,
        spinner: null,
        translucent: true,
        message: markup`<ion-icon name="paper-plane"></ion-icon>`,
      });
    } finally {
      this.isSending.set(false);
    }
  }

  /** Copies a message to forward it. Its files aren't uploaded again, because they are already on the server. */
  private createForwardedCopy({ message, attachments }: ConversationMessage): ConversationMessage {
    const made = this.chats.newMessage(this.clearedMessage() ? '' : message);
    return {
      ...made,
      attachments: attachments.map(({ contentType, contentId }, at) => ({
        contentType,
        contentId,
        attachmentLocalId: made.sentLocal + at,
        localId: made.sentLocal + at,
      })),
    };
  }

  /** Asks whether to add the groups below the chosen one, too. */
  private async offerToAddSubGroups({ contactLabelId }: ContactLabel): Promise<void> {
    const below = this.labelService
      .findSubLabels(contactLabelId)
      .filter((label) => isLive(label) && !this.isInChosenSection(label));
    if (!below.length) return;

    const isSure = await this.alerts.confirm(
      'recipients.subGroups',
      'recipients.subGroupsExplain',
      'recipients.yes',
      'recipients.no',
    );
    if (!isSure) return;

    const added = below.filter((label) => !this.chosen().has(recipientKey(label)));
    this.recipients.update((recipients) => [...recipients, ...added]);
  }

  /**
   * Loads all members of the club for administrators and treasurers. Managers get the members of the sections to which
   * their teams belong.
   */
  private async loadMembersFromClubSection(): Promise<Contact[]> {
    const {
      labels = [],
      user,
      club,
    } = untracked(() => ({
      labels: this.labels(),
      user: this.user(),
      club: this.club(),
    }));
    const byId = labelsById(labels.filter(isLive));
    const managed = [...managerLabelIds(user.addressLabels)].flatMap((id) => byId.get(id) ?? []);
    const sections = new Set(managed.map(({ parentSectionContactLabelId: id }) => id));
    const found = await this.members.getMembersInSections(
      [...sections].filter((id) => id > 0),
      labels,
    );
    if (!found) return [];
    return (untracked(this.canChooseWholeClub) ? found.allMembers : found.membersInSection).filter(
      (contact) =>
        contact.userAccountId !== user.userAccountId &&
        !isDeletedMember(contact) &&
        isActiveMember(contact, club),
    );
  }
}

function countLevelsAbove(label: ContactLabel, labels: readonly ContactLabel[]): number {
  const byId = labelsById(labels);
  let depth = 0;
  for (let at = byId.get(label.parentContactLabelId); at && depth < 10; depth++) {
    at = byId.get(at.parentContactLabelId);
  }
  return depth;
}
