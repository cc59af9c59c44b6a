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
import { type CentreColumns, withStored } from './centre-columns';
import { ClubInvoicesService } from './club-invoices.service';
import {
  invoicesByMember,
  isInScope,
  isInSegment,
  membershipRow,
  type MembershipRow,
  rowsOfDeleted,
  type Segment,
  sortedRows,
  type SortKey,
  summaryOfRows,
  withProducts,
} from './membership-rows';
import { membershipColumns, onTablets } from './membership-table';
import { PaymentCenterService } from './payment-center.service';
import { plain, searchRows, type SearchWords } from './row-search';
import { SettlementService } from './settlement.service';

const TABLE = 'paymentsCenter';
const WITH_METHOD = 'hasPaymentMethod';

/** Whether a search term is a keyword. All other terms are searched for in the rows. */
export const isMembershipKeyword = (tag: string): boolean =>
  isKeyword(tag) || tag.trim().replace('!', '') === WITH_METHOD;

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
  private readonly byId = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  /**
   * The selected sections. An empty list stands for the whole club, and undefined means that nothing was selected yet.
   */
  readonly sections = toSignal(this.centre.getCurrentClubSection());
  private readonly filters = signal<Record<MembershipFilter, boolean>>({
    showDeleted: false,
    excludeManagers: false,
    excludeGuardians: true,
  });

  private readonly seasonList = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.cps.getAllClubSeasons({ remembered: true }),
  });
  /** All seasons, beginning with the latest. */
  readonly seasons = computed(() =>
    [...((this.seasonList.hasValue() && this.seasonList.value()) || [])].sort(
      (one, other) => other.startTimestamp - one.startTimestamp,
    ),
  );
  readonly season = signal<ClubSeason | undefined>(undefined);
  private readonly report = signal<Invoice[] | undefined>(undefined);
  readonly hasFailed = signal(false);
  /** Whether the table can't be shown, because the invoices or the members couldn't be loaded. */
  readonly isLost = computed(() => this.hasFailed() || (!this.members() && this.centre.membersFailed()));

  private readonly known = signal<CentreColumns>(membershipColumns());
  /** If the user has chosen the columns, none are hidden on a tablet, and the table scrolls sideways. */
  private readonly areChosen = signal(false);
  private readonly isNarrow = toSignal(inject(ResolutionService).isTooNarrowForLargeText, {
    requireSync: true,
  });
  readonly columns = computed(() =>
    this.isNarrow() && !this.areChosen() ? onTablets(this.known()) : this.known(),
  );
  readonly segment = signal<Segment>('all');
  readonly sort = signal<SortKey>('fullName');
  readonly direction = signal<1 | -1>(1);
  readonly searchList = signal<string[]>([]);
  readonly typed = signal('');
  /** The names of the products in the filter. An empty list stands for all. */
  readonly products = signal<string[]>([]);
  readonly ticked = signal<ReadonlySet<number>>(new Set());
  /** The id of the member who is open in the pane. */
  readonly selected = signal(0);
  /** While the user writes a message, the selection only decides who gets it. */
  readonly isWriting = signal(false);

  private readonly me = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  /**
   * The ids of the selected sections, or an empty list for the whole club. A section's treasurer only sees the payments
   * of their own sections.
   */
  private readonly sectionIds = computed(() => {
    const chosen = (this.sections() ?? []).map(({ contactLabelId }) => contactLabelId);
    if (chosen.length || this.rights().canManagePayments) return chosen;
    return [...treasurerLabelIds(this.me().addressLabels, this.labels())];
  });
  /** Whether the filters may hide members, so that an empty table doesn't mean an empty club. */
  readonly isNarrowed = computed(
    () =>
      this.sectionIds().length + this.centre.regExclusionGroups.length > 0 || this.filters().excludeManagers,
  );
  private readonly inScope = computed(() => {
    const [labels, club, season] = [this.labels(), this.club(), this.season()];
    const ids = (list: { contactLabelId: number }[]) => list.map(({ contactLabelId }) => contactLabelId);
    const scope = {
      sectionIds: withDescendantLabels(this.sectionIds(), labels),
      excludedIds: withDescendantLabels(ids(this.centre.regExclusionGroups), labels),
      labels,
      excludeManagers: this.filters().excludeManagers,
      includeGuardians: !this.filters().excludeGuardians,
      // For an archived season, today's members without a team don't matter.
      includeTeamless: !this.isNarrowed() && !(season && isArchivedSeason(season)),
    };
    const asked = invoicesByMember(this.report() ?? []);
    // Everybody with an invoice is included, such as parents with a membership or people who haven't been accepted yet.
    const isAsked = (member: Contact) =>
      !this.isNarrowed() && asked.has(member.userAccountId) && !isDeletedMember(member);
    return (this.members() ?? []).filter((member) => isInScope(member, scope, club) || isAsked(member));
  });
  private readonly writing = computed(() => ({
    labels: this.labels(),
    day: (time: number) => this.dates.toFormat(time, 'dd/MM/yy'),
    isSettled: (invoice: Invoice) =>
      this.settlement.isAutoPayable(invoice, this.club()) ||
      this.settlement.isDeferred({ ...invoice }, this.club()),
  }));
  /** All rows, or undefined while data is loading. */
  readonly rows = computed<MembershipRow[] | undefined>(() => {
    const report = this.report();
    // An empty list of teams is fine, because a new club has none.
    if (!report || !this.members() || !this.allLabels()) return undefined;

    const byMember = invoicesByMember(report);
    // Today's section treasurers may not know the sections of an archived season. They then only see members with
    // invoices.
    const isSure = this.rights().canManagePayments || this.sectionIds().length > 0;
    const rows = this.inScope()
      .filter(({ userAccountId }) => isSure || byMember.has(userAccountId))
      .map((member) => membershipRow(member, byMember.get(member.userAccountId) ?? [], this.writing()));
    return this.filters().showDeleted ? [...rows, ...this.deleted()] : rows;
  });
  /** The rows of former members. Their section is unknown, so they only appear for the whole club. */
  private readonly deleted = computed<MembershipRow[]>(() => {
    const report = this.report();
    const isWholeClub = !this.sectionIds().length && !this.centre.regExclusionGroups.length;
    if (!report || !this.members() || !isWholeClub) return [];

    const isMember = (id: number) => {
      const known = this.byId().get(id);
      return !!known && !isDeletedMember(known);
    };
    const nameOf = (number: number) => ({
      firstName: this.language.text('paymentCentre.deletedName'),
      lastName: this.language.text('paymentCentre.deletedMemberNo', { number }),
    });
    return rowsOfDeleted(invoicesByMember(report), isMember, nameOf, this.writing());
  });
  /** The former members who are missing from the totals. The page mentions them. */
  readonly leftOut = computed(() => (this.filters().showDeleted ? [] : this.deleted()));

  readonly productNames = computed(() =>
    this.products()
      .map((title) => (title === NO_PRODUCT ? this.language.text('paymentCentre.noProducts') : title))
      .join(', '),
  );
  private readonly ofProducts = computed(() => {
    const chosen = this.products();
    return withProducts(
      this.rows() ?? [],
      chosen.filter((title) => title !== NO_PRODUCT),
      chosen.includes(NO_PRODUCT),
    );
  });
  readonly sums = computed(() => {
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = summaryOfRows(this.ofProducts());
    return [
      { key: 'received', amount: moneyReceived },
      { key: 'instalments', amount: moneyDue },
      { key: 'invoiced', amount: moneyInvoicedNotPaid },
      { key: 'total', amount: sumAmounts([moneyReceived, moneyDue, moneyInvoicedNotPaid]) },
    ];
  });
  readonly overdueCount = computed(() => this.ofProducts().filter(isInSegment.overdue).length);
  private readonly sorted = computed(() =>
    sortedRows(this.ofProducts().filter(isInSegment[this.segment()]), this.sort(), this.direction()),
  );
  private readonly texts = new WeakMap<MembershipRow, string>();
  private readonly tags = computed(() => [...this.searchList(), this.typed()]);
  private readonly signed = resource({
    // Only administrators can see who has signed forms.
    params: shallowEqualComputed(
      () => (this.isAdministrator() && asksForForms(this.tags()) && this.club().club) || undefined,
    ),
    loader: async () => (await this.forms.whoSigned()) || new Set<number>(),
  });
  readonly shown = computed(() =>
    searchRows(this.sorted(), this.tags(), (row) => this.textOf(row), this.words()),
  );
  /** The keywords for the search. They are the same as for the list of all members. */
  private readonly words = computed<SearchWords<MembershipRow>>(() => {
    const rows = new Map(this.sorted().map((row) => [row.contact, row]));
    const written = (member: Contact) => {
      const row = rows.get(member);
      return row ? this.textOf(row) : '';
    };
    const { addressBookId, requireOptInSeasonId: seasonId = 0 } = this.club();
    const signed = this.signed.hasValue() ? this.signed.value() : undefined;
    const keywords = keywordsOf(this.tags(), {
      labels: this.labels(),
      addressBookId,
      seasonId,
      signed,
      textOf: written,
    });
    const ofRows = Object.entries(keywords).map(([word, test]): [string, (row: MembershipRow) => boolean] => [
      word,
      // For former members, only the text of the row can be searched.
      ({ contact }) => (isDeletedMember(contact) ? written(contact).includes(plain(word)) : test(contact)),
    ]);
    return { ...Object.fromEntries(ofRows), [WITH_METHOD]: ({ contact }) => this.hasPaymentMethod(contact) };
  });
  /** Identifies the current filters and search terms. */
  readonly view = computed(() =>
    [this.segment(), ...this.products(), ...this.searchList(), this.typed()].join('\n'),
  );
  readonly suggestions = computed<SearchSuggestion[]>(() => {
    const typed = this.typed();
    if (!this.searchHelp() && !typed.trim()) return [];

    const word = plain(typed);
    const columns = this.columns();
    const groups = [...this.labels().values()].map(({ name }) => name);
    const methods = this.usesAutoPay() ? [WITH_METHOD, `!${WITH_METHOD}`] : [];
    const keywords = [
      ...methods
        .filter((value) => plain(value).startsWith(word))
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
      ({ displayTeam, name }) => displayTeam && word && plain(name).includes(word),
    );
    const names = [...new Set(teams.map(({ name }) => name))].slice(0, MOST_TEAMS);
    const tags = new Set(this.searchList());
    // A keyword finds the exact team. As normal text, “Men’s 1sts” would also find “Women’s 1sts”.
    return [...keywords, ...names.map((name) => ({ value: `ingroup: ${name}` }))].filter(
      ({ value }) => !tags.has(value),
    );
  });

  private readonly helpMarks = toSignal(inject(UserAttributesService).hasAttribute('adminSearchHelp'));
  /** Whether to show help for the search. The user can hide it. */
  readonly searchHelp = computed(() => {
    const { dravoVoucherId } = this.club();
    const marks = this.helpMarks() || [];
    return !marks.some((mark) => mark.dravoVoucherId === dravoVoucherId && mark.value !== 'true');
  });

  /** Prepares the table: checks for monthly payments, and restores the columns that the user has chosen. */
  async enter(): Promise<void> {
    const club = this.club();
    const stored = await this.centre.getStoredColumns(TABLE, club);
    const columns = withStored(membershipColumns(), stored);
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
    this.known.set(columns);
    this.areChosen.set(!!stored);
  }

  setColumns(columns: CentreColumns): void {
    this.known.set(columns);
    this.areChosen.set(true);
    void this.centre.setStoredColumns(TABLE, columns, this.club());
  }

  /** Opens another season. The selected sections and products are reset, because they belong to a season. */
  show(season: ClubSeason): void {
    this.centre.regExclusionGroups = [];
    this.centre.setCurrentClubSection([]);
    this.products.set([]);
    this.report.set(undefined);
    void this.open(season);
  }

  begin(season: ClubSeason): void {
    this.seasonList.reload();
    void this.open(season);
  }

  open(season: ClubSeason): Promise<void> {
    this.season.set(season);
    return this.load();
  }

  setTags(tags: readonly string[]): void {
    const phrases = tags.filter((tag) => !isMembershipKeyword(tag));
    this.searchList.set([...tags.filter(isMembershipKeyword), ...phrases]);
  }

  sortBy(key: SortKey): void {
    if (this.sort() === key) {
      this.direction.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sort.set(key);
  }

  setSegment(segment: Segment): void {
    this.segment.set(segment);
    if (segment === 'overdue') {
      this.sortBy('overdueDate');
    } else if (this.sort() === 'overdueDate') {
      this.sort.set('fullName');
    }
  }

  /** Changes one of the filters for members. */
  narrow(by: MembershipFilter, value: boolean): void {
    this.filters.update((filters) => ({ ...filters, [by]: value }));
  }

  tick(ids: readonly number[]): void {
    this.ticked.set(new Set(ids));
    this.cps.setSelectedUsers(this.tickedRows());
  }

  private tickedRows(): MembershipRow[] {
    const ids = this.ticked();
    return (this.rows() ?? []).filter(({ contact }) => ids.has(contact.userAccountId));
  }

  rowOf(userAccountId: number): MembershipRow | undefined {
    return this.rows()?.find(({ contact }) => contact.userAccountId === userAccountId);
  }

  /** Loads the invoices of the season. Later calls only load the changes, unless `full` is set. */
  async load(full = false): Promise<void> {
    const season = this.season();
    if (!season) return;

    this.centre.currentSeason = season;
    const filter = { clubSeasonId: season.clubSeasonId, invoiceSearchField: 'created' };
    const invoices = await this.invoices.getMembershipInvoiceReport(filter, full || !this.report());
    if (season !== this.season()) return;

    this.hasFailed.set(!invoices);
    if (!invoices) {
      await this.alerts.showMessage('Error Loading Data', 'paymentCentre.notLoaded');
      return;
    }

    this.centre.backUpInvoices = invoices;
    this.report.set(invoices);
  }

  /** Loads the changes after a payment was recorded in the pane. */
  async refresh(): Promise<void> {
    if (this.report()) {
      await this.load();
    }
  }

  /** The person who makes the monthly payments for a member. This can be the member. */
  payerOf({ userAccountId, address }: Contact): Contact | undefined {
    return this.byId().get(address.autoPayerId || userAccountId);
  }

  hasPaymentMethod(member: Contact): boolean {
    return !!this.payerOf(member)?.address.clubData?.autoPay?.paymentMethod;
  }

  private textOf(row: MembershipRow): string {
    const known = this.texts.get(row);
    if (known !== undefined) return known;

    const { contact, teams, sections, productTitle, references, invoiceNotes, status } = row;
    const text = plain(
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
    this.texts.set(row, text);
    return text;
  }
}

/** More suggestions would cover the table. */
const MOST_TEAMS = 8;
