import { computed, inject, resource, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SignedFormsService } from '@app/registration/data/signed-forms.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { MembershipFilter } from '@app/shared/data/pane-messages';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Environment } from '@common/environment';
import { isArchivedSeason } from '@common/invoices';
import {
  fullName,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  labelsById,
  treasurerLabelIds,
  withDescendantLabels,
} from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { type TableColumn, type TableColumns, withStoredVisibility } from './centre-columns';
import {
  createKeywordTests,
  isKeyword,
  searchesForSignedForms,
  type SearchSuggestion,
  suggestKeywords,
  WAITING_TAG,
} from './member-search';
import { MembershipInvoicesService } from './membership-invoices.service';
import {
  filterByProducts,
  formerMemberRows,
  invoicesByMember,
  isShownInTable,
  matchesStatusFilter,
  type MemberScope,
  membershipRow,
  type MembershipRow,
  type MembershipSortKey,
  membershipSummary,
  sortedRows,
  type StatusFilter,
} from './membership-rows';
import { membershipColumns, withTabletColumns } from './membership-table';
import { PaymentCenterService } from './payment-center.service';
import { type SearchKeywords, searchRows, toSearchText } from './row-search';
import { SettlementService } from './settlement.service';

/** The columns that the user has chosen are stored under this name. */
const COLUMNS_STORAGE_KEY = 'paymentsCenter';
const PAYMENT_METHOD_KEYWORD = 'hasPaymentMethod';

/** Whether a search term is a keyword. All other terms are searched for in the rows. */
export function isMembershipKeyword(searchTerm: string): boolean {
  const isPaymentMethodKeyword = searchTerm.trim().replace('!', '') === PAYMENT_METHOD_KEYWORD;
  return isKeyword(searchTerm) || isPaymentMethodKeyword;
}

/** The entry in the filter for members without a product. */
export const NO_PRODUCT = 'No Products';

/** The data of the table of memberships: its rows, filters and selection. The tools beside the table use it, too. */
@Service({ autoProvided: false })
export class MembershipsTableService {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly centre = inject(PaymentCenterService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly forms = inject(SignedFormsService);
  private readonly membershipInvoices = inject(MembershipInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService).rights;
  private readonly roles = inject(RoleNamesService);
  private readonly settlement = inject(SettlementService);
  readonly pane = inject(RightPaneService);

  readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  readonly currency = computed(() => this.club().currency || 'gbp');
  readonly isAdministrator = computed(() => this.rights().clubAdmin);
  readonly usesAutoPay = signal(false);

  readonly allLabels = toSignal(inject(ContactLabelService).allContactLabels);
  /** The teams and sections of the selected season. */
  readonly labels = computed(() => {
    const season = this.season();
    const liveLabels = (this.allLabels() ?? []).filter(isLive);
    const archivedLabels =
      season && isArchivedSeason(season)
        ? liveLabels.filter((label) => label.archiveSeasonId === season.clubSeasonId)
        : [];
    // Seasons that were archived long ago have no teams of their own.
    return labelsById(archivedLabels.length ? archivedLabels : liveLabels.filter(isInCurrentSeason));
  });

  /** All members, including former ones, or undefined while they load. */
  readonly members = toSignal(this.centre.getMembers());
  private readonly membersById = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  /**
   * The selected sections. An empty list stands for the whole club, and undefined means that nothing was selected yet.
   */
  readonly selectedSections = toSignal(this.centre.getCurrentClubSection());
  private readonly memberFilters = signal<Record<MembershipFilter, boolean>>({
    showDeleted: false,
    excludeManagers: false,
    excludeGuardians: true,
  });

  private readonly seasonsResource = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.products.getAllClubSeasons({ remembered: true }),
  });
  /** All seasons, beginning with the latest. */
  readonly seasons = computed(() => {
    const seasons = this.seasonsResource.hasValue() ? this.seasonsResource.value() : undefined;
    return [...(seasons || [])].sort((a, b) => b.startTimestamp - a.startTimestamp);
  });
  readonly season = signal<ClubSeason | undefined>(undefined);
  private readonly seasonInvoices = signal<Invoice[] | undefined>(undefined);
  readonly hasLoadingFailed = signal(false);
  /** Whether the table can't be shown, because the invoices or the members couldn't be loaded. */
  readonly isUnavailable = computed(() => {
    const haveMembersFailed = !this.members() && this.centre.membersFailed();
    return this.hasLoadingFailed() || haveMembersFailed;
  });

  private readonly allColumns = signal<TableColumns>(membershipColumns());
  /** If the user has chosen the columns, none are hidden on a tablet, and the table scrolls sideways. */
  private readonly hasChosenColumns = signal(false);
  private readonly isNarrow = toSignal(inject(ResolutionService).isTooNarrowForLargeText, {
    requireSync: true,
  });
  readonly columns = computed(() => {
    const hidesColumns = this.isNarrow() && !this.hasChosenColumns();
    return hidesColumns ? withTabletColumns(this.allColumns()) : this.allColumns();
  });
  readonly statusFilter = signal<StatusFilter>('all');
  readonly sortKey = signal<MembershipSortKey>('fullName');
  readonly sortDirection = signal<1 | -1>(1);
  readonly searchTags = signal<string[]>([]);
  readonly typedSearch = signal('');
  /** The names of the products in the filter. An empty list stands for all. */
  readonly productFilter = signal<string[]>([]);
  readonly selectedMemberIds = signal<ReadonlySet<number>>(new Set());
  /** The id of the member who is open in the pane. */
  readonly openMemberId = signal(0);
  /** While the user writes a message, the selection only decides who gets it. */
  readonly isWritingMessage = signal(false);

  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  /**
   * The ids of the selected sections, or an empty list for the whole club. A section's treasurer only sees the payments
   * of their own sections.
   */
  private readonly sectionIds = computed(() => {
    const selectedIds = (this.selectedSections() ?? []).map(({ contactLabelId }) => contactLabelId);
    if (selectedIds.length || this.rights().canManagePayments) return selectedIds;
    return [...treasurerLabelIds(this.currentUser().addressLabels, this.labels())];
  });
  /** Whether the filters may hide members, so that an empty table doesn't mean an empty club. */
  readonly isNarrowed = computed(() => {
    const hasSectionFilter = this.sectionIds().length > 0 || this.centre.regExclusionGroups.length > 0;
    return hasSectionFilter || this.memberFilters().excludeManagers;
  });
  private readonly invoicesByMember = computed(() => invoicesByMember(this.seasonInvoices() ?? []));
  private readonly membersInScope = computed(() => {
    const club = this.club();
    const scope = this.createMemberScope();
    // Everybody with an invoice is included, such as parents with a membership or people who haven't been accepted yet.
    const hasInvoice = (member: Contact) =>
      !this.isNarrowed() && this.invoicesByMember().has(member.userAccountId) && !isDeletedMember(member);
    return (this.members() ?? []).filter(
      (member) => isShownInTable(member, scope, club) || hasInvoice(member),
    );
  });

  private createMemberScope(): MemberScope {
    const labels = this.labels();
    const season = this.season();
    const isArchived = !!season && isArchivedSeason(season);
    const excludedIds = this.centre.regExclusionGroups.map(({ contactLabelId }) => contactLabelId);
    return {
      sectionIds: withDescendantLabels(this.sectionIds(), labels),
      excludedIds: withDescendantLabels(excludedIds, labels),
      labels,
      excludeManagers: this.memberFilters().excludeManagers,
      includeGuardians: !this.memberFilters().excludeGuardians,
      // For an archived season, today's members without a team don't matter.
      includeTeamless: !this.isNarrowed() && !isArchived,
    };
  }

  private readonly rowOptions = computed(() => ({
    labels: this.labels(),
    managerLetter: this.roles.managerLetter,
    formatDate: (timestamp: number) => this.dates.toFormat(timestamp, 'dd/MM/yy'),
    isSettled: (invoice: Invoice) =>
      this.settlement.isAutoPayable(invoice, this.club()) ||
      this.settlement.isDeferred({ ...invoice }, this.club()),
  }));
  /** All rows, or undefined while data is loading. */
  readonly rows = computed<MembershipRow[] | undefined>(() => {
    const seasonInvoices = this.seasonInvoices();
    // An empty list of teams is fine, because a new club has none.
    if (!seasonInvoices || !this.members() || !this.allLabels()) return undefined;

    // Today's section treasurers may not know the sections of an archived season. They then only see members with
    // invoices.
    const canSeeEverybody = this.rights().canManagePayments || this.sectionIds().length > 0;
    const listedMembers = this.membersInScope().filter(
      ({ userAccountId }) => canSeeEverybody || this.invoicesByMember().has(userAccountId),
    );
    const rows = listedMembers.map((member) => {
      const memberInvoices = this.invoicesByMember().get(member.userAccountId) ?? [];
      return membershipRow(member, memberInvoices, this.rowOptions());
    });
    return this.memberFilters().showDeleted ? [...rows, ...this.formerMembers()] : rows;
  });
  /** The rows of former members. Their section is unknown, so they only appear for the whole club. */
  private readonly formerMembers = computed<MembershipRow[]>(() => {
    const seasonInvoices = this.seasonInvoices();
    const isWholeClub = !this.sectionIds().length && !this.centre.regExclusionGroups.length;
    if (!seasonInvoices || !this.members() || !isWholeClub) return [];

    const isCurrentMember = (userAccountId: number) => {
      const member = this.membersById().get(userAccountId);
      return !!member && !isDeletedMember(member);
    };
    const createName = (userAccountId: number, memberNumber: number) => {
      const member = this.membersById().get(userAccountId);
      const isNameKnown = !!member && !!fullName(member);
      const { firstName, lastName } = isNameKnown
        ? member
        : { firstName: this.language.text('paymentCentre.deletedName'), lastName: memberNumber };
      return { firstName, lastName: this.language.text('paymentCentre.notInClub', { name: lastName }) };
    };
    return formerMemberRows(this.invoicesByMember(), isCurrentMember, createName, this.rowOptions());
  });
  /** The former members who are missing from the totals. The page mentions them. */
  readonly hiddenFormerMembers = computed(() =>
    this.memberFilters().showDeleted ? [] : this.formerMembers(),
  );

  readonly productFilterText = computed(() => {
    const titles = this.productFilter().map((title) =>
      title === NO_PRODUCT ? this.language.text('paymentCentre.noProducts') : title,
    );
    return titles.join(', ');
  });
  /** The rows that match the filter for products. */
  private readonly rowsWithProducts = computed(() => {
    const selectedTitles = this.productFilter();
    const productTitles = selectedTitles.filter((title) => title !== NO_PRODUCT);
    const withoutProducts = selectedTitles.includes(NO_PRODUCT);
    return filterByProducts(this.rows() ?? [], productTitles, withoutProducts);
  });
  readonly totals = computed(() => {
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = membershipSummary(this.rowsWithProducts());
    return [
      { key: 'received', amount: moneyReceived },
      { key: 'instalments', amount: moneyDue },
      { key: 'invoiced', amount: moneyInvoicedNotPaid },
      { key: 'total', amount: sumAmounts([moneyReceived, moneyDue, moneyInvoicedNotPaid]) },
    ];
  });
  readonly overdueCount = computed(() => this.rowsWithProducts().filter(matchesStatusFilter.overdue).length);
  /** The rows that match all filters, also if the search hides them. */
  readonly filteredRows = computed(() =>
    this.rowsWithProducts().filter(matchesStatusFilter[this.statusFilter()]),
  );
  private readonly sortedRows = computed(() =>
    sortedRows(this.filteredRows(), this.sortKey(), this.sortDirection()),
  );
  private readonly searchTexts = new WeakMap<MembershipRow, string>();
  private readonly searchTerms = computed(() => [...this.searchTags(), this.typedSearch()]);
  private readonly signedFormMemberIds = resource({
    params: shallowEqualComputed(() => {
      // Only administrators can see who has signed forms.
      const needsForms = this.isAdministrator() && searchesForSignedForms(this.searchTerms());
      const clubCode = this.club().club;
      return needsForms && clubCode ? clubCode : undefined;
    }),
    loader: async () => (await this.forms.loadSignedMemberIds()) || new Set<number>(),
  });
  /** The rows that match all filters and the search. */
  readonly visibleRows = computed(() =>
    searchRows(this.sortedRows(), this.searchTerms(), (row) => this.searchTextOf(row), this.searchKeywords()),
  );
  /** The keywords for the search. They are the same as for the list of all members. */
  private readonly searchKeywords = computed<SearchKeywords<MembershipRow>>(() => {
    const rowsByMember = new Map(this.sortedRows().map((row) => [row.contact, row]));
    const memberTextOf = (member: Contact) => {
      const row = rowsByMember.get(member);
      return row ? this.searchTextOf(row) : '';
    };
    const { addressBookId, requireOptInSeasonId: seasonId = 0 } = this.club();
    const signed = this.signedFormMemberIds.hasValue() ? this.signedFormMemberIds.value() : undefined;
    const memberKeywords = createKeywordTests(this.searchTerms(), {
      labels: this.labels(),
      addressBookId,
      seasonId,
      signedIds: signed,
      searchTextOf: memberTextOf,
    });
    const rowKeywords: SearchKeywords<MembershipRow> = {};
    for (const [keyword, matchesMember] of Object.entries(memberKeywords)) {
      rowKeywords[keyword] = ({ contact }) => {
        if (!isDeletedMember(contact)) return matchesMember(contact);
        // For former members, only the text of the row can be searched.
        return memberTextOf(contact).includes(toSearchText(keyword));
      };
    }
    rowKeywords[PAYMENT_METHOD_KEYWORD] = ({ contact }) => this.hasPaymentMethod(contact);
    return rowKeywords;
  });
  /** How many selected members the search hides. */
  readonly hiddenSelectionCount = computed(() => {
    const visibleIds = new Set(this.visibleRows().map(({ contact }) => contact.userAccountId));
    return [...this.selectedMemberIds()].filter((id) => !visibleIds.has(id)).length;
  });
  /** Identifies the current filters and search terms. */
  readonly filterKey = computed(() => {
    const filters = [this.statusFilter(), ...this.productFilter(), ...this.searchTags(), this.typedSearch()];
    return filters.join('\n');
  });
  readonly searchSuggestions = computed<SearchSuggestion[]>(() => {
    const typedText = this.typedSearch();
    const isTyping = !!typedText.trim();
    if (!this.showsSearchHelp() && !isTyping) return [];

    const usedTags = new Set(this.searchTags());
    const suggestions = [
      ...this.suggestedPaymentKeywords(typedText),
      ...this.suggestedMemberKeywords(typedText),
      ...this.suggestedTeams(typedText),
    ];
    return suggestions.filter(({ value }) => !usedTags.has(value));
  });

  private suggestedPaymentKeywords(typedText: string): SearchSuggestion[] {
    if (!this.usesAutoPay()) return [];

    const suggestions = [
      { value: PAYMENT_METHOD_KEYWORD, explanation: 'paymentCentre.search.withMethod' },
      { value: `!${PAYMENT_METHOD_KEYWORD}`, explanation: 'paymentCentre.search.withoutMethod' },
    ];
    return suggestions.filter(({ value }) => toSearchText(value).startsWith(toSearchText(typedText)));
  }

  private suggestedMemberKeywords(typedText: string): SearchSuggestion[] {
    const columns = { ...this.columns() };
    if (columns['age']) {
      columns['dob'] = columns['age'];
    }
    const teamNames = [...this.labels().values()].map(({ name }) => name);
    const suggestions = suggestKeywords(typedText, columns, teamNames);
    // Leaves out the keyword for people who wait to be accepted, because they don't get invoices.
    return suggestions.filter(({ value }) => !value.includes(WAITING_TAG));
  }

  /**
   * Suggests keywords for the teams whose names contain the typed text. A keyword finds the exact team. As normal text,
   * “Men’s 1sts” would also find “Women’s 1sts”.
   */
  private suggestedTeams(typedText: string): SearchSuggestion[] {
    const searchText = toSearchText(typedText);
    if (!searchText) return [];

    const teams = [...this.labels().values()].filter(
      (label) => label.displayTeam && toSearchText(label.name).includes(searchText),
    );
    const teamNames = new Set(teams.map(({ name }) => name));
    return [...teamNames].slice(0, MAX_SUGGESTED_TEAMS).map((name) => ({ value: `ingroup: ${name}` }));
  }

  private readonly searchHelpAttributes = toSignal(
    inject(UserAttributesService).hasAttribute('adminSearchHelp'),
  );
  /** Whether to show help for the search. The user can hide it. */
  readonly showsSearchHelp = computed(() => {
    const { dravoVoucherId } = this.club();
    const attributes = this.searchHelpAttributes() || [];
    const isHidden = attributes.some(
      (attribute) => attribute.dravoVoucherId === dravoVoucherId && attribute.value !== 'true',
    );
    return !isHidden;
  });

  /** Prepares the table: checks for monthly payments, and restores the columns that the user has chosen. */
  async prepareTable(): Promise<void> {
    const club = this.club();
    const storedColumns = await this.centre.getStoredColumns(COLUMNS_STORAGE_KEY, club);
    const columns = withStoredVisibility(membershipColumns(), storedColumns);
    const changeColumn = (key: string, changes: Partial<TableColumn>) => {
      const column = columns[key];
      if (column) {
        columns[key] = { ...column, ...changes };
      }
    };

    this.usesAutoPay.set(await this.autoPay.checkClubAutoPay(club));
    if (this.usesAutoPay()) {
      columns['autoPay'] = { optional: false, visible: true, width: 200 };
      // The neighbouring column shows whether the member has a card or direct debit.
      changeColumn('status', { width: 132 });
    }
    if (Environment.clubsShowingJoinedCreated.includes(club.club)) {
      changeColumn('joined', { visible: true });
      changeColumn('created', { visible: true });
    }
    this.allColumns.set(columns);
    this.hasChosenColumns.set(!!storedColumns);
  }

  setColumns(columns: TableColumns): void {
    this.allColumns.set(columns);
    this.hasChosenColumns.set(true);
    void this.centre.setStoredColumns(COLUMNS_STORAGE_KEY, columns, this.club());
  }

  /** Opens another season. The selected sections and products are reset, because they belong to a season. */
  changeSeason(season: ClubSeason): void {
    this.centre.regExclusionGroups = [];
    this.centre.setCurrentClubSection([]);
    this.productFilter.set([]);
    this.seasonInvoices.set(undefined);
    void this.openSeason(season);
  }

  /** Opens a season that the user has just created. */
  openNewSeason(season: ClubSeason): void {
    this.seasonsResource.reload();
    void this.openSeason(season);
  }

  openSeason(season: ClubSeason): Promise<void> {
    this.season.set(season);
    return this.loadInvoices();
  }

  /** Sets the search terms. Keywords come first. */
  setSearchTags(tags: readonly string[]): void {
    const keywords = tags.filter((tag) => isMembershipKeyword(tag));
    const otherTags = tags.filter((tag) => !isMembershipKeyword(tag));
    this.searchTags.set([...keywords, ...otherTags]);
  }

  /** Sorts by a column. If the table is already sorted by it, the order is reversed. */
  sortBy(key: MembershipSortKey): void {
    if (this.sortKey() === key) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sortKey.set(key);
  }

  setStatusFilter(statusFilter: StatusFilter): void {
    this.statusFilter.set(statusFilter);
    if (statusFilter === 'overdue') {
      this.sortBy('overdueDate');
    } else if (this.sortKey() === 'overdueDate') {
      this.sortKey.set('fullName');
    }
  }

  setMemberFilter(filterName: MembershipFilter, value: boolean): void {
    this.memberFilters.update((filters) => ({ ...filters, [filterName]: value }));
  }

  selectMembers(userAccountIds: readonly number[]): void {
    this.selectedMemberIds.set(new Set(userAccountIds));
    this.products.setSelectedUsers(this.getSelectedRows());
  }

  private getSelectedRows(): MembershipRow[] {
    const selectedIds = this.selectedMemberIds();
    return (this.rows() ?? []).filter(({ contact }) => selectedIds.has(contact.userAccountId));
  }

  rowOf(userAccountId: number): MembershipRow | undefined {
    return this.rows()?.find(({ contact }) => contact.userAccountId === userAccountId);
  }

  /** Loads the invoices of the season. Later calls only load the changes, unless `full` is set. */
  async loadInvoices({ full = false } = {}): Promise<void> {
    const season = this.season();
    if (!season) return;

    this.centre.currentSeason = season;
    const filter = { clubSeasonId: season.clubSeasonId, invoiceSearchField: 'created' };
    const isFirstTime = !this.seasonInvoices();
    const invoices = await this.membershipInvoices.getMembershipInvoiceReport(filter, full || isFirstTime);
    const hasSeasonChanged = season !== this.season();
    if (hasSeasonChanged) return;

    this.hasLoadingFailed.set(!invoices);
    if (!invoices) {
      await this.alerts.showMessage('Error Loading Data', 'paymentCentre.notLoaded');
      return;
    }

    this.centre.backUpInvoices = invoices;
    this.seasonInvoices.set(invoices);
  }

  /** Loads the changes after a payment was recorded in the pane. */
  async refreshInvoices(): Promise<void> {
    if (this.seasonInvoices()) {
      await this.loadInvoices();
    }
  }

  /** The person who makes the monthly payments for a member. This can be the member. */
  payerOf({ userAccountId, address }: Contact): Contact | undefined {
    const payerId = address.autoPayerId || userAccountId;
    return this.membersById().get(payerId);
  }

  hasPaymentMethod(member: Contact): boolean {
    const payer = this.payerOf(member);
    return !!payer?.address.clubData?.autoPay?.paymentMethod;
  }

  /** The text of a row that can be searched. It is kept, because it is needed again for each typed letter. */
  private searchTextOf(row: MembershipRow): string {
    const knownText = this.searchTexts.get(row);
    if (knownText !== undefined) return knownText;

    const { contact } = row;
    const searchableValues = [
      fullName(contact),
      contact.email,
      row.teams,
      row.sections,
      row.productTitle,
      row.references,
      row.invoiceNotes,
      row.status,
      String(contact.userAccountId),
    ];
    const text = toSearchText(searchableValues.join('\n'));
    this.searchTexts.set(row, text);
    return text;
  }
}

/** More suggestions would cover the table. */
const MAX_SUGGESTED_TEAMS = 8;
