import { computed, inject, Injectable, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import {
  asksForForms,
  isKeyword,
  keywordsOf,
  type SearchSuggestion,
  suggestionsFor,
  WAITING,
} from '@app/members-center/data/member-search';
import { SignedFormsService } from '@app/members-center/data/signed-forms.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { MembershipFilter } from '@app/shared/data/pane-messages';
import { RightPaneService } from '@app/shared/data/right-pane.service';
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
import { type TableColumns, withStoredVisibility } from './centre-columns';
import { ClubInvoicesService } from './club-invoices.service';
import {
  filterByProducts,
  formerMemberRows,
  invoicesByMember,
  isInScope,
  matchesStatusFilter,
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

const COLUMNS_STORAGE_KEY = 'paymentsCenter';
const PAYMENT_METHOD_KEYWORD = 'hasPaymentMethod';

/** Whether a search term is a keyword. All other terms are searched for in the rows. */
export const isMembershipKeyword = (tag: string): boolean =>
  isKeyword(tag) || tag.trim().replace('!', '') === PAYMENT_METHOD_KEYWORD;

/** The entry in the filter for members without a product. */
export const NO_PRODUCT = 'No Products';

/** The data of the table of memberships: its rows, filters and selection. The tools beside the table use it, too. */
@Injectable()
export class MembershipsTableService {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly centre = inject(PaymentCenterService);
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly forms = inject(SignedFormsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService).rights;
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
    const live = (this.allLabels() ?? []).filter(isLive);
    const kept = live.filter(
      ({ archiveSeasonId }) => season && isArchivedSeason(season) && archiveSeasonId === season.clubSeasonId,
    );
    // Seasons that were archived long ago have no teams of their own.
    return labelsById(kept.length ? kept : live.filter(isInCurrentSeason));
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
    loader: () => this.cps.getAllClubSeasons({ remembered: true }),
  });
  /** All seasons, beginning with the latest. */
  readonly seasons = computed(() =>
    [...((this.seasonsResource.hasValue() && this.seasonsResource.value()) || [])].sort(
      (one, other) => other.startTimestamp - one.startTimestamp,
    ),
  );
  readonly season = signal<ClubSeason | undefined>(undefined);
  private readonly seasonInvoices = signal<Invoice[] | undefined>(undefined);
  readonly hasLoadingFailed = signal(false);
  /** Whether the table can't be shown, because the invoices or the members couldn't be loaded. */
  readonly isUnavailable = computed(
    () => this.hasLoadingFailed() || (!this.members() && this.centre.membersFailed()),
  );

  private readonly allColumns = signal<TableColumns>(membershipColumns());
  /** If the user has chosen the columns, none are hidden on a tablet, and the table scrolls sideways. */
  private readonly hasChosenColumns = signal(false);
  private readonly isNarrow = toSignal(inject(ResolutionService).isTooNarrowForLargeText, {
    requireSync: true,
  });
  readonly columns = computed(() =>
    this.isNarrow() && !this.hasChosenColumns() ? withTabletColumns(this.allColumns()) : this.allColumns(),
  );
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
    const chosen = (this.selectedSections() ?? []).map(({ contactLabelId }) => contactLabelId);
    if (chosen.length || this.rights().canManagePayments) return chosen;
    return [...treasurerLabelIds(this.currentUser().addressLabels, this.labels())];
  });
  /** Whether the filters may hide members, so that an empty table doesn't mean an empty club. */
  readonly isNarrowed = computed(
    () =>
      this.sectionIds().length + this.centre.regExclusionGroups.length > 0 ||
      this.memberFilters().excludeManagers,
  );
  private readonly membersInScope = computed(() => {
    const [labels, club, season] = [this.labels(), this.club(), this.season()];
    const ids = (list: { contactLabelId: number }[]) => list.map(({ contactLabelId }) => contactLabelId);
    const scope = {
      sectionIds: withDescendantLabels(this.sectionIds(), labels),
      excludedIds: withDescendantLabels(ids(this.centre.regExclusionGroups), labels),
      labels,
      excludeManagers: this.memberFilters().excludeManagers,
      includeGuardians: !this.memberFilters().excludeGuardians,
      // For an archived season, today's members without a team don't matter.
      includeTeamless: !this.isNarrowed() && !(season && isArchivedSeason(season)),
    };
    const asked = invoicesByMember(this.seasonInvoices() ?? []);
    // Everybody with an invoice is included, such as parents with a membership or people who haven't been accepted yet.
    const isAsked = (member: Contact) =>
      !this.isNarrowed() && asked.has(member.userAccountId) && !isDeletedMember(member);
    return (this.members() ?? []).filter((member) => isInScope(member, scope, club) || isAsked(member));
  });
  private readonly rowOptions = computed(() => ({
    labels: this.labels(),
    formatDate: (time: number) => this.dates.toFormat(time, 'dd/MM/yy'),
    isSettled: (invoice: Invoice) =>
      this.settlement.isAutoPayable(invoice, this.club()) ||
      this.settlement.isDeferred({ ...invoice }, this.club()),
  }));
  /** All rows, or undefined while data is loading. */
  readonly rows = computed<MembershipRow[] | undefined>(() => {
    const report = this.seasonInvoices();
    // An empty list of teams is fine, because a new club has none.
    if (!report || !this.members() || !this.allLabels()) return undefined;

    const byMember = invoicesByMember(report);
    // Today's section treasurers may not know the sections of an archived season. They then only see members with
    // invoices.
    const isSure = this.rights().canManagePayments || this.sectionIds().length > 0;
    const rows = this.membersInScope()
      .filter(({ userAccountId }) => isSure || byMember.has(userAccountId))
      .map((member) => membershipRow(member, byMember.get(member.userAccountId) ?? [], this.rowOptions()));
    return this.memberFilters().showDeleted ? [...rows, ...this.formerMembers()] : rows;
  });
  /** The rows of former members. Their section is unknown, so they only appear for the whole club. */
  private readonly formerMembers = computed<MembershipRow[]>(() => {
    const report = this.seasonInvoices();
    const isWholeClub = !this.sectionIds().length && !this.centre.regExclusionGroups.length;
    if (!report || !this.members() || !isWholeClub) return [];

    const isMember = (id: number) => {
      const known = this.membersById().get(id);
      return !!known && !isDeletedMember(known);
    };
    const nameOf = (number: number) => ({
      firstName: this.language.text('paymentCentre.deletedName'),
      lastName: this.language.text('paymentCentre.deletedMemberNo', { number }),
    });
    return formerMemberRows(invoicesByMember(report), isMember, nameOf, this.rowOptions());
  });
  /** The former members who are missing from the totals. The page mentions them. */
  readonly hiddenFormerMembers = computed(() =>
    this.memberFilters().showDeleted ? [] : this.formerMembers(),
  );

  readonly productFilterText = computed(() =>
    this.productFilter()
      .map((title) => (title === NO_PRODUCT ? this.language.text('paymentCentre.noProducts') : title))
      .join(', '),
  );
  private readonly rowsWithProducts = computed(() => {
    const chosen = this.productFilter();
    return filterByProducts(
      this.rows() ?? [],
      chosen.filter((title) => title !== NO_PRODUCT),
      chosen.includes(NO_PRODUCT),
    );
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
  private readonly sortedRows = computed(() =>
    sortedRows(
      this.rowsWithProducts().filter(matchesStatusFilter[this.statusFilter()]),
      this.sortKey(),
      this.sortDirection(),
    ),
  );
  private readonly searchTexts = new WeakMap<MembershipRow, string>();
  private readonly searchTerms = computed(() => [...this.searchTags(), this.typedSearch()]);
  private readonly signedFormMemberIds = resource({
    // Only administrators can see who has signed forms.
    params: shallowEqualComputed(
      () => (this.isAdministrator() && asksForForms(this.searchTerms()) && this.club().club) || undefined,
    ),
    loader: async () => (await this.forms.whoSigned()) || new Set<number>(),
  });
  readonly visibleRows = computed(() =>
    searchRows(this.sortedRows(), this.searchTerms(), (row) => this.searchTextOf(row), this.searchKeywords()),
  );
  /** The keywords for the search. They are the same as for the list of all members. */
  private readonly searchKeywords = computed<SearchKeywords<MembershipRow>>(() => {
    const rows = new Map(this.sortedRows().map((row) => [row.contact, row]));
    const written = (member: Contact) => {
      const row = rows.get(member);
      return row ? this.searchTextOf(row) : '';
    };
    const { addressBookId, requireOptInSeasonId: seasonId = 0 } = this.club();
    const signed = this.signedFormMemberIds.hasValue() ? this.signedFormMemberIds.value() : undefined;
    const keywords = keywordsOf(this.searchTerms(), {
      labels: this.labels(),
      addressBookId,
      seasonId,
      signed,
      textOf: written,
    });
    const ofRows = Object.entries(keywords).map(([word, test]): [string, (row: MembershipRow) => boolean] => [
      word,
      // For former members, only the text of the row can be searched.
      ({ contact }) =>
        isDeletedMember(contact) ? written(contact).includes(toSearchText(word)) : test(contact),
    ]);
    return {
      ...Object.fromEntries(ofRows),
      [PAYMENT_METHOD_KEYWORD]: ({ contact }) => this.hasPaymentMethod(contact),
    };
  });
  /** Identifies the current filters and search terms. */
  readonly filterKey = computed(() =>
    [this.statusFilter(), ...this.productFilter(), ...this.searchTags(), this.typedSearch()].join('\n'),
  );
  readonly searchSuggestions = computed<SearchSuggestion[]>(() => {
    const typed = this.typedSearch();
    if (!this.showsSearchHelp() && !typed.trim()) return [];

    const word = toSearchText(typed);
    const columns = this.columns();
    const groups = [...this.labels().values()].map(({ name }) => name);
    const methods = this.usesAutoPay() ? [PAYMENT_METHOD_KEYWORD, `!${PAYMENT_METHOD_KEYWORD}`] : [];
    const keywords = [
      ...methods
        .filter((value) => toSearchText(value).startsWith(word))
        .map((value) => ({
          value,
          explain: `paymentCentre.search.with${value.startsWith('!') ? 'out' : ''}Method`,
        })),
      // People who haven't been accepted yet don't get invoices.
      ...suggestionsFor(typed, { ...columns, ...(columns['age'] && { dob: columns['age'] }) }, groups).filter(
        ({ value }) => !value.includes(WAITING),
      ),
    ];
    const teams = [...this.labels().values()].filter(
      ({ displayTeam, name }) => displayTeam && word && toSearchText(name).includes(word),
    );
    const names = [...new Set(teams.map(({ name }) => name))].slice(0, MAX_SUGGESTED_TEAMS);
    const tags = new Set(this.searchTags());
    // A keyword finds the exact team. As normal text, “Men’s 1sts” would also find “Women’s 1sts”.
    return [...keywords, ...names.map((name) => ({ value: `ingroup: ${name}` }))].filter(
      ({ value }) => !tags.has(value),
    );
  });

  private readonly searchHelpAttributes = toSignal(
    inject(UserAttributesService).hasAttribute('adminSearchHelp'),
  );
  /** Whether to show help for the search. The user can hide it. */
  readonly showsSearchHelp = computed(() => {
    const { dravoVoucherId } = this.club();
    const marks = this.searchHelpAttributes() || [];
    return !marks.some((mark) => mark.dravoVoucherId === dravoVoucherId && mark.value !== 'true');
  });

  /** Prepares the table: checks for monthly payments, and restores the columns that the user has chosen. */
  async prepareTable(): Promise<void> {
    const club = this.club();
    const stored = await this.centre.getStoredColumns(COLUMNS_STORAGE_KEY, club);
    const columns = withStoredVisibility(membershipColumns(), stored);
    this.usesAutoPay.set(await this.autoPay.checkClubAutoPay(club));
    if (this.usesAutoPay()) {
      columns['autoPay'] = { optional: false, visible: true, width: 200 };
      // The neighbouring column shows whether the member has a card or direct debit.
      if (columns['status']) {
        columns['status'] = { ...columns['status'], width: 132 };
      }
    }
    for (const key of Environment.clubsShowingJoinedCreated.includes(club.club)
      ? ['joined', 'created']
      : []) {
      if (columns[key]) {
        columns[key] = { ...columns[key], visible: true };
      }
    }
    this.allColumns.set(columns);
    this.hasChosenColumns.set(!!stored);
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

  openNewSeason(season: ClubSeason): void {
    this.seasonsResource.reload();
    void this.openSeason(season);
  }

  openSeason(season: ClubSeason): Promise<void> {
    this.season.set(season);
    return this.loadInvoices();
  }

  setSearchTags(tags: readonly string[]): void {
    const phrases = tags.filter((tag) => !isMembershipKeyword(tag));
    this.searchTags.set([...tags.filter(isMembershipKeyword), ...phrases]);
  }

  sortBy(key: MembershipSortKey): void {
    if (this.sortKey() === key) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sortKey.set(key);
  }

  setStatusFilter(segment: StatusFilter): void {
    this.statusFilter.set(segment);
    if (segment === 'overdue') {
      this.sortBy('overdueDate');
    } else if (this.sortKey() === 'overdueDate') {
      this.sortKey.set('fullName');
    }
  }

  /** Changes one of the filters for members. */
  setMemberFilter(by: MembershipFilter, value: boolean): void {
    this.memberFilters.update((filters) => ({ ...filters, [by]: value }));
  }

  selectMembers(ids: readonly number[]): void {
    this.selectedMemberIds.set(new Set(ids));
    this.cps.setSelectedUsers(this.getSelectedRows());
  }

  private getSelectedRows(): MembershipRow[] {
    const ids = this.selectedMemberIds();
    return (this.rows() ?? []).filter(({ contact }) => ids.has(contact.userAccountId));
  }

  rowOf(userAccountId: number): MembershipRow | undefined {
    return this.rows()?.find(({ contact }) => contact.userAccountId === userAccountId);
  }

  /** Loads the invoices of the season. Later calls only load the changes, unless `full` is set. */
  async loadInvoices(full = false): Promise<void> {
    const season = this.season();
    if (!season) return;

    this.centre.currentSeason = season;
    const filter = { clubSeasonId: season.clubSeasonId, invoiceSearchField: 'created' };
    const invoices = await this.invoices.getMembershipInvoiceReport(filter, full || !this.seasonInvoices());
    if (season !== this.season()) return;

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
    return this.membersById().get(address.autoPayerId || userAccountId);
  }

  hasPaymentMethod(member: Contact): boolean {
    return !!this.payerOf(member)?.address.clubData?.autoPay?.paymentMethod;
  }

  private searchTextOf(row: MembershipRow): string {
    const known = this.searchTexts.get(row);
    if (known !== undefined) return known;

    const { contact, teams, sections, productTitle, references, invoiceNotes, status } = row;
    const text = toSearchText(
      [
        fullName(contact),
        contact.email,
        teams,
        sections,
        productTitle,
        references,
        invoiceNotes,
        status,
        String(contact.userAccountId),
      ].join('\n'),
    );
    this.searchTexts.set(row, text);
    return text;
  }
}

/** More suggestions would cover the table. */
const MAX_SUGGESTED_TEAMS = 8;
