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
type Row =
  | { key: string; heading: GroupType }
  | { key: string; person: Contact }
  | { key: string; chat: Conversation; depth: number }
  | { key: string; label: ContactLabel; depth: number };

/** The result of this page: the recipients of a forwarded message, or those who were chosen for another purpose. */
export type Chosen = { messageRecipients: Recipient[] } | { recipients: Recipient[]; showSearchTerm: string };

const SENT_SHOWS = 2000;

/**
 * Chooses people, teams and chats. It is used to forward a message, to choose the recipients of a broadcast, and to
 * choose the members who get a product.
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
export class ForwardMessagePage extends ModalScreen<Chosen> {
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
  /** Receives the chosen members. It isn't used for fines, because this page opens their form itself. */
  readonly callBack = input<(members: Contact[]) => unknown>();

  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly addressBook = inject(AddressBookService);
  private readonly book = toSignal(this.addressBook.viewAddressBook);
  private readonly isWhole = toSignal(this.addressBook.full2022AddressBookReady);
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly conversations = toSignal(this.chats.getViewConversations());
  /** Administrators can search the whole club, also by team and role. */
  protected readonly canAdvanceSearch = computed(() => this.rights.rights().clubAdmin);
  /** Treasurers can charge all members of the club. */
  private readonly reachesAll = computed(
    () => this.canAdvanceSearch() || (!!this.productTypeId() && this.rights.rights().canManagePayments),
  );
  protected readonly isFine = computed(() => this.productTypeId() === ProductType.Fine);
  private readonly listsPeople = computed(() => this.showSearch() || this.groupType() === 'people');
  protected readonly isReady = computed(
    () =>
      !!this.book() &&
      !!this.labels() &&
      // On a new device only some members are loaded at first, so this waits for all of them.
      (!this.listsPeople() || (!!this.isWhole() && !this.payments.isLoading())),
  );

  protected readonly row = rowHeight(24, 44);
  protected readonly groupTypes = computed<GroupType[]>(() => {
    if (this.productTypeId()) return ['people'];
    return this.fromShare() || this.forwardMessage() ? ['recents', 'people', 'teams'] : ['people', 'teams'];
  });
  protected readonly groupType = linkedSignal<GroupType>(() => this.groupTypes()[0] ?? 'people');
  /** True if only the files are forwarded, without the text. */
  protected readonly clearedMessage = signal(false);
  protected readonly sending = signal(false);

  protected readonly typed = signal('');
  private readonly searchTerm = computed(() => searchWordsOf(this.typed()));
  /** Shows an invitation button to administrators, because a new club may have no members to choose from. */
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
  private readonly filtersPayments = computed(() =>
    this.currentFilters().some(({ name, checked }) => checked && isPaymentFilter(name)),
  );
  /** The members by the state of their payments. They are loaded when one of these filters is used. */
  private readonly payments = resource({
    params: () => (this.filtersPayments() && this.contacts().length ? this.contacts() : undefined),
    loader: async ({ params }) => {
      const found = await this.memberPayments.findMembersByPayments(params);
      if (!found) {
        void this.toasts.presentToast('recipients.noPayments');
      }
      return found;
    },
  });

  /** True once the members of other teams are needed. Managers can also find people outside their own teams. */
  private readonly loadSectionStarted = signal(false);
  private readonly section = resource({
    params: shallowEqualComputed(() => (this.loadSectionStarted() && this.labels() ? true : undefined)),
    loader: () => this.loadMembersFromClubSection(),
  });
  protected readonly showSearchClubMessage = this.section.isLoading;

  /**
   * Whether a member can be charged. Managers can only charge members of the teams that they manage, and not of those
   * where they play.
   */
  private readonly mayGet = computed(() => {
    const teams = this.productTypeId() && !this.reachesAll() && this.teamPayments.chargeableLabelIds();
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
    const reached = findReachableMembers(this.book() ?? [], asking);
    const near = reached.filter(({ address }) => address.inactive === -1);
    // People can't write to themselves, but they can add a product for themselves.
    const self = this.productTypeId()
      ? this.book()?.find((one) => one.userAccountId === user.userAccountId)
      : undefined;
    if (self) {
      near.push(self);
    }
    const known = new Set(near.map(({ userAccountId }) => userAccountId));
    const others = (this.section.value() ?? []).filter(({ userAccountId }) => !known.has(userAccountId));
    return this.contactUtils.sortContacts([...near, ...others].filter(this.mayGet()));
  });
  protected readonly withTeams = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );
  private readonly finder = computed(() =>
    createMemberSearch(this.labels() ?? [], this.language.text('recipients.roles.Manager')),
  );
  protected readonly people = computed(() => {
    if (this.showSearch()) return this.finder()(this.contacts(), this.searchTerm());

    const names = this.currentFilters().flatMap(({ name, checked }) => (checked ? name : []));
    const wantedRoles = names.filter((name) => !isPaymentFilter(name));
    const wanted = names.filter(isPaymentFilter);
    const payments = wanted.length > 0 && this.payments.value();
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

  private readonly offered = resource({
    params: () => (this.labels() && this.user().userAccountId > 0 ? this.user() : undefined),
    loader: ({ params }) =>
      this.teamChooser.chooseTeam(
        params,
        this.forwardMessage() && !this.canAdvanceSearch() ? 'forwardMessage' : 'broadcast',
      ),
  });
  private readonly offeredTeams = keepPreviousValue(this.offered.value);
  private readonly myTeams = computed(() => {
    const labels = this.offeredTeams() ?? [];
    const isFlat = this.forwardMessage() && !this.canAdvanceSearch();
    return labels.map((label) => ({ label, depth: isFlat ? 0 : depthOf(label, labels) }));
  });

  protected readonly rows = computed<Row[]>(() => {
    const people = () => this.people().map((person) => ({ key: `person ${person.userAccountId}`, person }));
    const chats = () =>
      this.recentChats().map((chat) => ({ key: `chat ${chat.conversationId}`, chat, depth: 0 }));
    const teams = () => this.myTeams().map((team) => ({ key: recipientKey(team.label), ...team }));
    if (!this.showSearch()) return { recents: chats, people, teams }[this.groupType()]();

    const has = (name: string) => {
      const words = searchWordsOf(name).join(' ');
      return this.searchTerm().every((word) => hasWordStartingWith(words, word));
    };
    const found: Record<GroupType, () => Row[]> = {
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
  private readonly covered = computed(() => {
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
  private readonly reach = resource({
    params: () => (this.forwardMessage() && this.recipients().length ? this.recipients() : undefined),
    loader: async ({ params }) => {
      const hasTeams = params.some(isLabel);
      // This is done before counting, where it would block the page with a loading indicator.
      if (hasTeams) {
        await this.forwarding.refreshMembers();
      }
      const isKnown = !hasTeams || !!this.forwarding.allClubsMembers.value;
      return isKnown ? (await this.broadcasts.findRecipients(params))?.peopleCount : undefined;
    },
  });
  /** The number of people who get the message. With a section, it can be much larger than the number of chosen rows. */
  protected readonly reached = keepPreviousValue(this.reach.value);
  protected readonly toggleAllChecked = computed(() =>
    this.people().every((person) => this.isChecked(person)),
  );
  protected readonly offersAll = computed(() => {
    const mayTakeAll = this.canAdvanceSearch() || (!this.showSearch() && this.filterLength() > 0);
    return this.listsPeople() && this.isReady() && mayTakeAll && !this.isFine() && this.people().length > 0;
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
  }

  protected readonly byKey = (_: number, { key }: Row) => key;
  protected readonly chatOf = (chat: Conversation) => chatRecipient(chat, this.user().userAccountId);
  protected readonly personOf = (contact: Contact) => personRecipient(contact);

  protected async invite(): Promise<void> {
    await this.adding.showOptions();
  }

  protected isChecked(person: Contact): boolean {
    return this.chosen().has(`person ${person.userAccountId}`) || this.isCovered(person);
  }

  /** Whether a member already gets the message with their team or a chat. They can't be chosen separately then. */
  protected isCovered({ userAccountId, addressLabels }: Contact): boolean {
    const { labels, people } = this.covered();
    return (
      people.has(userAccountId) ||
      addressLabels.some((place) => isLive(place) && labels.has(place.contactLabelId))
    );
  }

  /** Whether a team already gets the message with its section. */
  protected isWithin({ contactLabelId }: ContactLabel): boolean {
    return this.covered().within.has(contactLabelId);
  }

  protected async checkChecked(checked: boolean, recipient: Recipient): Promise<void> {
    if (checked === this.chosen().has(recipientKey(recipient))) return;
    this.showSearchTerm.set('');
    if (!checked) return this.recipients.update((recipients) => removeRecipient(recipients, recipient));
    this.recipients.update((recipients) => [...recipients, recipient]);
    if (isLabel(recipient) && !this.showSearch()) {
      await this.offerSubGroups(recipient);
    }
  }

  protected toggleAll(): void {
    const shown = new Set(this.people().map(({ userAccountId }) => userAccountId));
    const others = this.recipients().filter(
      (recipient) => !isPerson(recipient) || !shown.has(recipient.userAccountId),
    );
    const query = this.showSearch() ? this.searchTerm().join(', ') : '';
    const added = this.toggleAllChecked() ? [] : this.people().map((one) => personRecipient(one, query));
    this.recipients.set([...others, ...added]);
    this.showSearchTerm.set(added.length ? commonSearchQuery(this.recipients()) : '');
  }

  protected filterTechnologies(text: string): void {
    this.typed.set(text);
    const { addressLabels } = this.user();
    if (this.showSearch() && (this.canAdvanceSearch() || managerLabelIds(addressLabels).size)) {
      this.loadSectionStarted.set(true);
    }
  }

  protected searchDone(): void {
    this.typed.set('');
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
  protected done(): Promise<void> {
    return this.close({ recipients: this.recipients(), showSearchTerm: this.showSearchTerm() });
  }

  protected async assign(members: Contact[]): Promise<void> {
    if (!this.isFine()) return void this.callBack()?.(members);
    this.recipients.set(members.map((member) => personRecipient(member)));
    const { EventFeesService } = await import('@app/events/data/event-fees.service');
    await this.injector.get(EventFeesService).assignFine(members[0]);
  }

  protected async forwardMessageSend(): Promise<void> {
    const message = this.forwardMessage();
    if (!message || this.sending() || !this.recipients().length) return;
    this.sending.set(true);
    try {
      const recipients = [...this.recipients()];
      if (!(await this.forwarding.forwardIt(recipients, this.copyOf(message)))) return;
      await this.close({ messageRecipients: recipients });
      void this.loader.withLoader(() => wait(SENT_SHOWS), 10_000, {
        offline: true,
        spinner: null,
        translucent: true,
        message: markup`<ion-icon name="paper-plane"></ion-icon>`,
      });
    } finally {
      this.sending.set(false);
    }
  }

  /** Copies a message to forward it. Its files are on the server already, so they aren't uploaded again. */
  private copyOf({ message, attachments }: ConversationMessage): ConversationMessage {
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
  private async offerSubGroups({ contactLabelId }: ContactLabel): Promise<void> {
    const below = this.labelService
      .findSubLabels(contactLabelId)
      .filter((label) => isLive(label) && !this.isWithin(label));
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

  /** Loads all members for administrators. Others get the members of the sections that they manage. */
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
    return (untracked(this.reachesAll) ? found.allMembers : found.membersInSection).filter(
      (contact) =>
        contact.userAccountId !== user.userAccountId &&
        !isDeletedMember(contact) &&
        isActiveMember(contact, club),
    );
  }
}

/** The number of levels above a team or group in the list. */
function depthOf(label: ContactLabel, labels: readonly ContactLabel[]): number {
  const byId = labelsById(labels);
  let depth = 0;
  for (let at = byId.get(label.parentContactLabelId); at && depth < 10; depth++) {
    at = byId.get(at.parentContactLabelId);
  }
  return depth;
}
