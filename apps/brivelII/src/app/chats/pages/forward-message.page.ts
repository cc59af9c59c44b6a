/*
 * Lists people, teams and chats and collects the chosen ones in `recipients`, for forwarding,
 * broadcasts or charging for a product. Signals build on each other: club members, labels and
 * rights lead to `contacts`, a search or filters narrow these to `listedPeople`, and `rows` turns
 * the groups into list rows. Payments, members of other teams and the recipient count come from
 * resources that stay idle until their parameters are defined. `forwardMessage` and
 * `productTypeId` decide which groups appear. The page ends by forwarding, by returning the
 * recipients, or by handing over members to be charged.
 */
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
import { createRoleSearch } from '@app/contacts/data/role-search';
import { TeamPaymentsService } from '@app/payments/invoices/data/team-payments.service';
import { isOnAnyTeam } from '@app/payments/products/data/offered-products';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { rowHeight } from '@app/shared/data/row-height';
import { hasWordStartingWith, searchWordsOf } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { keepPreviousValue, shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { isInConversation } from '@common/conversations';
import { isDeletedMember, isLive, labelsById, managerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import { wait } from '@common/wait';
import { ChatType, type Conversation, type ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { recipientFilter } from '../chats.screens';
import { ChatIconComponent } from '../components/chat-icon.component';
import { ForwardMessagePreviewComponent } from '../components/forward-message-preview.component';
import { RecipientChipsComponent } from '../components/recipient-chips.component';
import { BroadcastService } from '../data/broadcast.service';
import { findActiveChats, findArchivedChats, hasOnlyOwnBroadcasts } from '../data/chat-list';
import { ChatService } from '../data/chat.service';
import { ForwardService } from '../data/forward.service';
import { MemberPaymentsService } from '../data/member-payments.service';
import {
  chatRecipient,
  commonSearchQuery,
  hasRole,
  isChat,
  isPaymentFilter,
  isPerson,
  isTeamOrGroup,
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
 * Ends the climb through parent teams in `countLevelsAbove`, even if labels name each other as
 * parents in a circle.
 */
const MAX_TEAM_LEVELS = 10;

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
  private readonly modals = inject(ModalService);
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
  private readonly injector = inject(Injector);
  private readonly rights = inject(RightsService);
  private readonly roles = inject(RoleNamesService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly forwardMessage = input<ConversationMessage>();
  readonly fromShare = input(false);
  /**
   * A model, so the opener can pass in recipients and receive changes. Updates here replace the
   * array instead of changing it in place; otherwise the computed signals below wouldn't notice
   * them.
   */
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
  /**
   * A search runs through all groups, so it needs the people even while another group is selected.
   */
  private readonly showsPeople = computed(() => this.showSearch() || this.groupType() === 'people');
  /**
   * Recent chats and teams can appear as soon as members and labels are there. The people, and so
   * any search, also wait for the complete address book and for payments that are being loaded.
   */
  protected readonly isReady = computed(() => {
    const hasClubData = !!this.clubMembers() && !!this.labels();
    if (!hasClubData || !this.showsPeople()) return hasClubData;
    // On a new device, only some members are loaded at first. People are listed once all members are loaded.
    return !!this.isAddressBookComplete() && !this.membersByPayments.isLoading();
  });

  protected readonly rowHeightPx = rowHeight(24, 44);
  /**
   * Only people can be charged, so a product leaves just that group. Existing chats are offered
   * for forwarding and sharing, but not when choosing the recipients of a broadcast.
   */
  protected readonly groupTypes = computed<GroupType[]>(() => {
    if (this.productTypeId()) return ['people'];
    const canChooseChats = this.fromShare() || !!this.forwardMessage();
    return canChooseChats ? ['recents', 'people', 'teams'] : ['people', 'teams'];
  });
  /**
   * Can be set by hand, but goes back to the first group when `groupTypes` changes. If a message
   * to forward arrives, for example, the selection moves from 'people' to 'recents'.
   */
  protected readonly groupType = linkedSignal<GroupType>(() => this.groupTypes()[0] ?? 'people');
  /** True if only the files are forwarded, without the text. */
  protected readonly clearedMessage = signal(false);

  protected readonly searchText = signal('');
  private readonly searchTerm = computed(() => searchWordsOf(this.searchText()));
  /** Administrators can invite members from here, because a new club may have none to choose from. */
  protected readonly canInvite = computed(
    () => this.rights.rights().clubAdmin && (!!this.productTypeId() || !this.contacts().length),
  );
  protected readonly showSearch = computed(() => this.searchTerm().length > 0);

  /**
   * Starts with the roles only. `openFilter` appends the payment filters later, and only for
   * people who may manage payments.
   */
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
    // Undefined keeps the resource idle, so no payments are requested before a payment filter is
    // checked and there are members to look up. When `contacts` changes while such a filter is
    // checked, the payments are loaded again.
    params: () => (this.hasPaymentFilter() && this.contacts().length ? this.contacts() : undefined),
    loader: async ({ params: members }) => {
      const membersByPayments = await this.memberPayments.findMembersByPayments(members);
      if (!membersByPayments) {
        // Without a result the toast explains the empty list, because `listedPeople` then leaves
        // out everybody as long as a payment filter is checked.
        void this.toasts.presentToast('recipients.noPayments');
      }
      return membersByPayments;
    },
  });

  /** True once the person searches for members outside their own teams. */
  private readonly loadSectionStarted = signal(false);
  /**
   * The parameter is merely true, so a later change of the labels doesn't load the members again.
   * The loader reads the labels, user and club itself when it starts.
   */
  private readonly otherTeamsMembers = resource({
    params: shallowEqualComputed(() => (this.loadSectionStarted() && this.labels() ? true : undefined)),
    loader: () => this.loadMembersFromClubSection(),
  });
  protected readonly showSearchClubMessage = this.otherTeamsMembers.isLoading;

  /**
   * Returns a function that says whether a member can be charged. Managers can charge the members of teams that they
   * manage, but not those of teams in which they play.
   */
  private readonly canBeChargedCheck = computed<(contact: Contact) => boolean>(() => {
    // Without a product nobody is charged, so the check lets everybody through.
    const canChooseEverybody = !this.productTypeId() || this.canChooseWholeClub();
    if (canChooseEverybody) return () => true;

    const chargeableLabelIds = this.teamPayments.chargeableLabelIds();
    return (contact) => isOnAnyTeam(contact, chargeableLabelIds);
  });
  /**
   * Joins the members the person can reach with those loaded from other teams. Someone in both
   * appears once, in the reachable version: 1, 2 and 2, 3 become 1, 2, 3. The check for charging
   * comes after the merge so that it covers both sources. Without labels the list is empty, which
   * also keeps the payments from being loaded.
   */
  private readonly contacts = computed(() => {
    const labels = this.labels();
    if (!labels) return [];

    const reachableMembers = this.findReachableContacts(labels);
    const reachableIds = new Set(reachableMembers.map(({ userAccountId }) => userAccountId));
    const otherMembers = (this.otherTeamsMembers.value() ?? []).filter(
      ({ userAccountId }) => !reachableIds.has(userAccountId),
    );
    const selectableMembers = [...reachableMembers, ...otherMembers].filter(this.canBeChargedCheck());
    return this.contactUtils.sortContacts(selectableMembers);
  });
  protected readonly teamsAdder = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );
  /**
   * Prepared once per set of labels and then reused for each new search term.
   */
  private readonly memberSearch = computed(() =>
    createRoleSearch(this.labels() ?? [], this.roles.searchWordsFor),
  );

  /**
   * A search ignores the checked filters and looks through all `contacts`. Otherwise one matching
   * role is enough, and one matching payment state is enough, but both kinds must match. With two
   * roles and one payment filter checked, a member needs either of the roles and that payment
   * state.
   */
  protected readonly listedPeople = computed(() => {
    if (this.showSearch()) {
      const searchMembers = this.memberSearch();
      return searchMembers(this.contacts(), this.searchTerm());
    }

    const filterNames = this.currentFilters().flatMap(({ name, checked }) => (checked ? name : []));
    const roles = filterNames.filter((name) => !isPaymentFilter(name));
    const paymentFilters = filterNames.filter(isPaymentFilter);
    // Reads the resource only if a payment filter is checked. It is false without such a filter
    // and undefined while the payments are loading; in the second case nobody is listed rather
    // than people who may not match.
    const membersByPayments = paymentFilters.length > 0 && this.membersByPayments.value();
    return this.contacts().filter((contact) => {
      const hasAnyRole = !roles.length || roles.some((role) => hasRole(contact, role));
      if (!hasAnyRole || !paymentFilters.length) return hasAnyRole;
      if (!membersByPayments) return false;
      return paymentFilters.some((name) => membersByPayments[name].has(contact.userAccountId));
    });
  });

  /**
   * Archived chats can be chosen as well, but come after the active ones.
   */
  private readonly recentChats = computed(() => {
    const allChats = this.conversations() ?? [];
    const activeChatsFirst = [...findActiveChats(allChats), ...findArchivedChats(allChats)];
    return activeChatsFirst.filter((chat) => this.canForwardToChat(chat));
  });

  /**
   * Waits for the labels and for a user with a positive id. Ordinary members who forward a message
   * are offered another choice of teams than those who write a broadcast.
   */
  private readonly teamsResource = resource({
    params: () => (this.labels() && this.user().userAccountId > 0 ? this.user() : undefined),
    loader: ({ params: user }) =>
      this.teamChooser.chooseTeam(user, this.isForwardedByMember() ? 'forwardMessage' : 'broadcast'),
  });
  /**
   * Angular clears the value of a resource when its parameters change. The wrapper is there so
   * that the teams don't vanish from the list during a reload.
   */
  private readonly selectableTeams = keepPreviousValue(this.teamsResource.value);
  /**
   * Depth counts only parents that are offered themselves, so a team whose parent isn't in the
   * list stands at level 0. Members who forward a message get a flat list.
   */
  private readonly myTeams = computed(() => {
    const labels = this.selectableTeams() ?? [];
    const isFlatList = this.isForwardedByMember();
    return labels.map((label) => ({ label, depth: isFlatList ? 0 : countLevelsAbove(label, labels) }));
  });

  /**
   * Without a search only the selected group is listed. A search shows the matches of all
   * available groups, one below the other, whichever group is selected.
   */
  protected readonly rows = computed<RecipientRow[]>(() => {
    if (!this.showSearch()) return this.createRows(this.groupType());
    return this.groupTypes().flatMap((groupType) => this.createSearchResults(groupType));
  });

  /**
   * Compares recipients by key instead of by object, since the same person can be represented by
   * different objects. `isChecked` and `createRows` write the key of a person out as `person 12`,
   * so that form must stay equal to what `recipientKey` returns.
   */
  protected readonly chosen = computed(() => new Set(this.recipients().map(recipientKey)));
  protected readonly chosenPeople = computed(() =>
    this.recipients()
      .filter(isPerson)
      .map(({ contact }) => contact),
  );
  /** The people and teams that already get the message because of a chosen team, section or chat. */
  private readonly indirectRecipients = computed(() => {
    // Suppose section 5 is chosen and teams 7 and 8 belong to it. Then `labelIds` is 5, 7, 8 and
    // makes the members of all three count as recipients, while `labelIdsInSections` is only 7, 8.
    // Section 5 is missing there because it was chosen directly and can still be deselected.
    const chosenTeams = this.recipients().filter(isTeamOrGroup);
    const chosenChats = this.recipients().filter(isChat);
    const chosenLabelIds = new Set(chosenTeams.map(({ contactLabelId }) => contactLabelId));
    const labelIdsInSections = (this.labels() ?? [])
      .filter((label) => chosenLabelIds.has(label.parentSectionContactLabelId))
      .map(({ contactLabelId }) => contactLabelId);
    const chatMembers = chosenChats.flatMap(({ sendTo }) => sendTo);
    return {
      labelIds: new Set([...chosenLabelIds, ...labelIdsInSections]),
      labelIdsInSections: new Set(labelIdsInSections),
      userAccountIds: new Set(chatMembers.map(({ userAccountId }) => userAccountId)),
    };
  });
  private readonly recipientCountResource = resource({
    // Counts only when a message is forwarded and at least one recipient is chosen. Each change of
    // the selection starts a new count.
    params: () => (this.forwardMessage() && this.recipients().length ? this.recipients() : undefined),
    loader: async ({ params: recipients }) => {
      const hasTeams = recipients.some(isTeamOrGroup);
      // Loads the members without blocking the page. Otherwise the next step would load them and show a loading
      // indicator.
      if (hasTeams) {
        await this.forwarding.refreshMembers();
      }
      // If teams are chosen but their members couldn't be loaded, the result is undefined, as a
      // count without these members would be too low.
      const canCount = !hasTeams || !!this.forwarding.allClubsMembers.value;
      if (!canCount) return undefined;

      const broadcastRecipients = await this.broadcasts.findRecipients(recipients);
      return broadcastRecipients?.peopleCount;
    },
  });
  /**
   * The number of people who get the message. If a section is chosen, this can be much more than the number of selected
   * rows.
   */
  protected readonly recipientCount = keepPreviousValue(this.recipientCountResource.value);
  /**
   * People who are included through a chosen team or chat count as checked. `every` is also true
   * for an empty list, which is why `showsSelectAll` requires at least one listed person.
   */
  protected readonly toggleAllChecked = computed(() =>
    this.listedPeople().every((person) => this.isChecked(person)),
  );
  /**
   * Never offered for a fine, which goes to one member. Administrators get it for searches and for
   * the plain list of people, others only after checking a filter and not during a search.
   */
  protected readonly showsSelectAll = computed(() => {
    const isFiltered = !this.showSearch() && this.filterLength() > 0;
    const canSelectAll = !this.isFine() && (this.canAdvanceSearch() || isFiltered);
    const hasPeople = this.showsPeople() && this.isReady() && this.listedPeople().length > 0;
    return canSelectAll && hasPeople;
  });

  constructor() {
    super();
    // Not awaited, as a constructor can't wait. The page opens at once, and `isReady` holds back
    // the people until the address book reports that it is complete.
    void this.addressBook.waitForAllMembers();
  }

  /**
   * Whether an ordinary member forwards a message. They can choose their own teams, without the sections above these.
   */
  private isForwardedByMember(): boolean {
    return !!this.forwardMessage() && !this.canAdvanceSearch();
  }

  /**
   * Narrows the club to the members this person may choose. The own contact is looked up among all
   * club members, so it is added for a charge without passing the checks for reachable and active
   * members. `contacts` still applies the check for charging to it.
   */
  private findReachableContacts(labels: ContactLabel[]): Contact[] {
    const user = this.user();
    const isChargingMembers = !!this.productTypeId();
    const pickerContext: PickerContext = {
      action: 'newChat',
      user,
      labels,
      club: this.club(),
      excludedIds: new Set<number>(),
      // Treasurers can choose the members of their section without being on any of its teams, like administrators.
      isAdministrator: this.canAdvanceSearch() || isChargingMembers,
      isManagerOf: this.labelService.createManagerCheck(user),
    };
    const clubMembers = this.clubMembers() ?? [];
    const reachableMembers = findReachableMembers(clubMembers, pickerContext);
    const activeMembers = reachableMembers.filter(({ address }) => address.inactive === -1);
    // People can't write to themselves, but they can charge themselves for a product.
    const ownContact = isChargingMembers
      ? clubMembers.find(({ userAccountId }) => userAccountId === user.userAccountId)
      : undefined;
    return ownContact ? [...activeMembers, ownContact] : activeMembers;
  }

  /**
   * The person must still be in the chat. The chat from which the message comes is left out, as
   * are chats with support and broadcasts. When something is shared there is no original message,
   * so no chat is excluded as its origin.
   */
  private canForwardToChat(chat: Conversation): boolean {
    const { userAccountId: ownId } = this.user();
    const isOriginalChat = chat.conversationId === this.forwardMessage()?.conversationId;
    const isWithSupport = chat.chatType === ChatType.SUPPORT;
    const isBroadcast = !!chat.broadcast || hasOnlyOwnBroadcasts(chat);
    const isMember = chat.conversationUsers.some(
      (user) => user.userAccountId === ownId && isInConversation(user),
    );
    return isMember && !isOriginalChat && !isWithSupport && !isBroadcast;
  }

  /**
   * Keys carry the kind of recipient, because a search shows several groups together: person 12
   * and chat 12 must not share a key.
   */
  private createRows(groupType: GroupType): RecipientRow[] {
    switch (groupType) {
      case 'people':
        return this.listedPeople().map((person) => ({ key: `person ${person.userAccountId}`, person }));
      case 'recents':
        return this.recentChats().map((chat) => ({ key: `chat ${chat.conversationId}`, chat, depth: 0 }));
      case 'teams':
        return this.myTeams().map(({ label, depth }) => ({ key: recipientKey(label), label, depth }));
    }
  }

  /** The rows of this group that match the search, below a heading. */
  private createSearchResults(groupType: GroupType): RecipientRow[] {
    // Matching teams lose their indentation, since the teams above them may not match and would be
    // missing from the results.
    const matchingRows = this.createRows(groupType)
      .filter((row) => this.matchesSearch(row))
      .map((row) => ('label' in row ? { ...row, depth: 0 } : row));
    // A group without matches gets no heading either.
    if (!matchingRows.length) return [];
    return [{ key: groupType, heading: groupType }, ...matchingRows];
  }

  private matchesSearch(row: RecipientRow): boolean {
    // During a search, `listedPeople` only contains people who match it.
    if ('person' in row || 'heading' in row) return true;

    const name = 'chat' in row ? row.chat.title : row.label.name;
    const nameWords = searchWordsOf(name).join(' ');
    // Every search word must begin some word of the name, in any order. "bl re" finds a team
    // called "red blue", while "lue" doesn't.
    return this.searchTerm().every((word) => hasWordStartingWith(nameWords, word));
  }

  /**
   * Rows are created anew whenever `rows` is computed, so the list needs the key to recognize
   * those it already shows.
   */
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
    const { labelIds, userAccountIds } = this.indirectRecipients();
    // Only live memberships count, so someone who has left the chosen team can still be selected
    // separately.
    const isInChosenTeam = addressLabels.some((label) => isLive(label) && labelIds.has(label.contactLabelId));
    return isInChosenTeam || userAccountIds.has(userAccountId);
  }

  /** Whether a team already gets the message because its whole section is chosen. */
  protected isInChosenSection({ contactLabelId }: ContactLabel): boolean {
    return this.indirectRecipients().labelIdsInSections.has(contactLabelId);
  }

  /** Adds a recipient, or removes it if it is no longer chosen. */
  protected async checkChecked(isChosen: boolean, recipient: Recipient): Promise<void> {
    const wasChosen = this.chosen().has(recipientKey(recipient));
    // Ignores an event that reports the state already held. Otherwise a repeated event could add
    // the same recipient twice.
    if (isChosen === wasChosen) return;

    // The term stands for having selected all of its results, which no longer holds once a single
    // recipient changes.
    this.showSearchTerm.set('');
    if (!isChosen) {
      this.recipients.update((recipients) => removeRecipient(recipients, recipient));
      return;
    }
    // Must happen before the question about subgroups: `offerToAddSubGroups` leaves out teams in a
    // chosen section, and this one counts as chosen only from here on. During a search the
    // question isn't asked.
    this.recipients.update((recipients) => [...recipients, recipient]);
    if (isTeamOrGroup(recipient) && !this.showSearch()) {
      await this.offerToAddSubGroups(recipient);
    }
  }

  /** Asks whether to add the groups below the chosen one, too. */
  private async offerToAddSubGroups({ contactLabelId }: ContactLabel): Promise<void> {
    // Teams that are covered by a chosen section get the message anyway, so they aren't offered.
    // If no other live group is left, the person isn't asked at all.
    const subGroups = this.labelService
      .findSubLabels(contactLabelId)
      .filter((label) => isLive(label) && !this.isInChosenSection(label));
    if (!subGroups.length) return;

    const isConfirmed = await this.alerts.confirm(
      'recipients.subGroups',
      'recipients.subGroupsExplain',
      'recipients.yes',
      'recipients.no',
    );
    if (!isConfirmed) return;

    // Compared with the selection only after the answer, because the person may have chosen one of
    // these groups before. It would otherwise be in the list twice.
    const addedGroups = subGroups.filter((label) => !this.chosen().has(recipientKey(label)));
    this.recipients.update((recipients) => [...recipients, ...addedGroups]);
  }

  /**
   * Changes only the listed people and keeps the rest. With 1, 2, 3 listed and a team, person 2
   * and person 9 chosen, the first call gives the team, 9, 1, 2, 3. Person 2 is taken out before
   * being added again and so isn't doubled. The next call leaves the team and 9.
   */
  protected toggleAll(): void {
    const listedPeople = this.listedPeople();
    const listedIds = new Set(listedPeople.map(({ userAccountId }) => userAccountId));
    const otherRecipients = this.recipients().filter(
      (recipient) => !isPerson(recipient) || !listedIds.has(recipient.userAccountId),
    );
    if (this.toggleAllChecked()) {
      this.recipients.set(otherRecipients);
      this.showSearchTerm.set('');
    } else {
      // People added during a search remember its words, such as "anna, berg". The shared term
      // below is then derived from the new recipients, so they have to be set first.
      const searchQuery = this.showSearch() ? this.searchTerm().join(', ') : '';
      const addedPeople = listedPeople.map((person) => personRecipient(person, searchQuery));
      this.recipients.set([...otherRecipients, ...addedPeople]);
      this.showSearchTerm.set(commonSearchQuery(this.recipients()));
    }
  }

  /** Searches the recipients. Managers and administrators also find members outside their own teams. */
  protected filterTechnologies(searchText: string): void {
    // Has to come before the check below, because `showSearch` is computed from this text.
    this.searchText.set(searchText);
    const isManager = managerLabelIds(this.user().addressLabels).size > 0;
    const canSearchOtherTeams = this.canAdvanceSearch() || isManager;
    if (this.showSearch() && canSearchOtherTeams) {
      // Isn't set back when the search ends, so the members found outside the own teams stay in
      // the list.
      this.loadSectionStarted.set(true);
    }
  }

  protected searchDone(): void {
    this.searchText.set('');
  }

  protected async openFilter(event: Event): Promise<void> {
    // Payment filters are added once. If they are already there, the rights aren't checked again
    // and the checked states stay as they are.
    const hasPaymentFilters = this.currentFilters().some(({ name }) => isPaymentFilter(name));
    if (!hasPaymentFilters) {
      await this.addPaymentFiltersForTreasurers();
    }
    const inputs = { currentFilters: this.currentFilters() };
    const newFilters = await this.modals.open(recipientFilter, inputs, { openedBy: event });
    // Closing the filter without a result keeps the current filters.
    if (newFilters) {
      this.currentFilters.set(newFilters);
    }
  }

  private async addPaymentFiltersForTreasurers(): Promise<void> {
    const isTreasurer = await this.rights.hasAnyRight('canManagePayments');
    if (!isTreasurer) return;

    const paymentFilters = PAYMENT_FILTERS.map((name) => ({ name, checked: false }));
    this.currentFilters.update((filters) => [...filters, ...paymentFilters]);
  }

  /** Closes the page with the recipients for a broadcast. */
  protected confirmRecipients(): Promise<void> {
    return this.close({ recipients: this.recipients(), showSearchTerm: this.showSearchTerm() });
  }

  /**
   * For a fine, the passed members replace the selection and the form for fines opens for the
   * first of them. For other products the opener's callback takes over, and this method leaves the
   * page open.
   */
  protected async continueWithMembers(members: Contact[]): Promise<void> {
    if (!this.isFine()) {
      this.callBack()?.(members);
      return;
    }
    this.recipients.set(members.map((member) => personRecipient(member)));
    // Loaded on demand, so the code for fines is fetched only when someone issues one. The service
    // comes from the stored injector because `inject` can't be called after an `await`.
    const { EventFeesService } = await import('@app/events/data/event-fees.service');
    await this.injector.get(EventFeesService).assignFine(members[0]);
  }

  protected readonly forwardMessageSend = new Task(async () => {
    const message = this.forwardMessage();
    // A copy of the selection at the moment of sending. The page reports exactly these recipients,
    // even if the selection changes while the message is on its way.
    const recipients = [...this.recipients()];
    if (!message || !recipients.length) return;

    const isSent = await this.forwarding.forwardIt(recipients, this.createForwardedCopy(message));
    // If sending fails, the page stays open with its selection. Otherwise it closes first, and the
    // indicator appears after that.
    if (isSent) {
      await this.close({ messageRecipients: recipients });
      this.showSentIndicator();
    }
  });

  /** Shows a paper plane for a moment. */
  private showSentIndicator(): void {
    // There is no work behind this loader: the wait of 2000 ms is what keeps the icon visible. It
    // isn't awaited, so the task for sending ends right away.
    void this.loader.withLoader(() => wait(SENT_INDICATOR_MS), 10_000, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
  }

  /** Copies a message to forward it. Its files aren't uploaded again, because they are already on the server. */
  private createForwardedCopy({ message, attachments }: ConversationMessage): ConversationMessage {
    const forwardedText = this.clearedMessage() ? '' : message;
    const copy = this.chats.newMessage(forwardedText);
    // Keeps only the type and id of the content and gives each file a new local id, counted up
    // from `sentLocal`. With a value of 1000, three files get 1000, 1001 and 1002, so they stay
    // distinct within the message.
    const copiedAttachments = attachments.map(({ contentType, contentId }, index) => {
      const localId = copy.sentLocal + index;
      return { contentType, contentId, attachmentLocalId: localId, localId };
    });
    return { ...copy, attachments: copiedAttachments };
  }

  /**
   * Loads all members of the club for administrators and treasurers. Managers get the members of the sections to which
   * their teams belong.
   */
  private async loadMembersFromClubSection(): Promise<Contact[]> {
    // Takes the values as they are now, without making the caller depend on them.
    const labels = untracked(this.labels) ?? [];
    const user = untracked(this.user);
    const club = untracked(this.club);
    const sectionIds = findManagedSectionIds(user, labels);
    const clubMembers = await this.members.getMembersInSections(sectionIds, labels);
    // Without a result from the server the list stays empty, and `contacts` then holds just the
    // reachable members.
    if (!clubMembers) return [];

    const canChooseWholeClub = untracked(this.canChooseWholeClub);
    const members = canChooseWholeClub ? clubMembers.allMembers : clubMembers.membersInSection;
    // The own contact is left out here because `findReachableContacts` adds it when members are
    // charged. Deleted and inactive members can't be chosen.
    return members.filter((member) => {
      const isSelf = member.userAccountId === user.userAccountId;
      return !isSelf && !isDeletedMember(member) && isActiveMember(member, club);
    });
  }
}

/**
 * Follows the parents as far as they are in the given list. If team 3 is below 2, 2 is below 1,
 * and the parent of 1 isn't listed, then 3 gets level 2, 2 gets level 1 and 1 gets level 0.
 */
function countLevelsAbove(label: ContactLabel, labels: readonly ContactLabel[]): number {
  const allLabelsById = labelsById(labels);
  let levels = 0;
  let parentLabel = allLabelsById.get(label.parentContactLabelId);
  while (parentLabel && levels < MAX_TEAM_LEVELS) {
    levels++;
    parentLabel = allLabelsById.get(parentLabel.parentContactLabelId);
  }
  return levels;
}

/** The sections to which the user's teams belong, if the user manages these teams. */
function findManagedSectionIds(user: CurrentUser, labels: readonly ContactLabel[]): number[] {
  // Only live labels are looked up, so a managed team that no longer exists contributes no
  // section.
  const currentLabelsById = labelsById(labels.filter(isLive));
  const managedIds = [...managerLabelIds(user.addressLabels)];
  const managedLabels = managedIds.flatMap((id) => currentLabelsById.get(id) ?? []);
  // Several teams in one section count once, and ids that aren't positive are dropped. Managed
  // teams with the section ids 5, 5 and 0 result in just 5; someone who manages no team gets an
  // empty list.
  const sectionIds = new Set(managedLabels.map((label) => label.parentSectionContactLabelId));
  return [...sectionIds].filter((id) => id > 0);
}
