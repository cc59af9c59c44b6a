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

/** Whether a tag is more than a phrase that is looked for in the rows. */
export const isMembershipKeyword = (tag: string): boolean =>
  isKeyword(tag) || tag.trim().replace('!', '') === WITH_METHOD;

/** Those who have no product. */
export const NO_PRODUCT = 'No Products';

/** The table of a season's memberships: who is in it, what they owe, who is ticked. Its tools work with this. */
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
  /** Of the season shown. */
  readonly labels = computed(() => {
    const season = this.season();
    const live = (this.allLabels() ?? []).filter(isLive);
    const kept = live.filter(
      ({ archiveSeasonId }) => season && isArchivedSeason(season) && archiveSeasonId === season.clubSeasonId,
    );
    // Seasons that were archived long ago have kept no teams.
    return labelsById(kept.length ? kept : live.filter(isInCurrentSeason));
  });

  /** Everybody in the club, also those who left; undefined while they load. */
  readonly members = toSignal(this.centre.getMembers());
  private readonly byId = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  /** None stands for the whole club, undefined for no choice yet. */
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
  /** The latest first. */
  readonly seasons = computed(() =>
    [...((this.seasonList.hasValue() && this.seasonList.value()) || [])].sort(
      (one, other) => other.startTimestamp - one.startTimestamp,
    ),
  );
  readonly season = signal<ClubSeason | undefined>(undefined);
  private readonly report = signal<Invoice[] | undefined>(undefined);
  readonly hasFailed = signal(false);
  /** Neither the invoices alone nor the members alone make a table. */
  readonly isLost = computed(() => this.hasFailed() || (!this.members() && this.centre.membersFailed()));

  private readonly known = signal<CentreColumns>(membershipColumns());
  /** With a choice of their own, people push the table sideways. */
  private readonly areChosen = signal(false);
  private readonly isNarrow = toSignal(inject(ResolutionService).isTight, { requireSync: true });
  readonly columns = computed(() =>
    this.isNarrow() && !this.areChosen() ? onTablets(this.known()) : this.known(),
  );
  readonly segment = signal<Segment>('all');
  readonly sort = signal<SortKey>('fullName');
  readonly direction = signal<1 | -1>(1);
  readonly searchList = signal<string[]>([]);
  readonly typed = signal('');
  /** The names of those whose buyers are shown; none stands for all. */
  readonly products = signal<string[]>([]);
  readonly ticked = signal<ReadonlySet<number>>(new Set());
  /** Who is open in the pane. */
  readonly selected = signal(0);
  /** Ticks only say to whom, then. */
  readonly isWriting = signal(false);

  private readonly me = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  /** Those chosen. Of others than their own a section's treasurer doesn't know who has paid. None for the whole club. */
  private readonly sectionIds = computed(() => {
    const chosen = (this.sections() ?? []).map(({ contactLabelId }) => contactLabelId);
    if (chosen.length || this.rights().canManagePayments) return chosen;
    return [...treasurerLabelIds(this.me().addressLabels, this.labels())];
  });
  /** Others may be in the club when nobody is left. */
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
      // An earlier season had other members.
      includeTeamless: !this.isNarrowed() && !(season && isArchivedSeason(season)),
    };
    const asked = invoicesByMember(this.report() ?? []);
    // Who still waits to be let in may have paid already, and parents may have a membership of their own.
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
  /** Undefined while something of it loads. */
  readonly rows = computed<MembershipRow[] | undefined>(() => {
    const report = this.report();
    // A new club has no teams yet.
    if (!report || !this.members() || !this.allLabels()) return undefined;

    const byMember = invoicesByMember(report);
    // An earlier season had other sections. Who keeps the books of one today sees then what they were told.
    const isSure = this.rights().canManagePayments || this.sectionIds().length > 0;
    const rows = this.inScope()
      .filter(({ userAccountId }) => isSure || byMember.has(userAccountId))
      .map((member) => membershipRow(member, byMember.get(member.userAccountId) ?? [], this.writing()));
    return this.filters().showDeleted ? [...rows, ...this.deleted()] : rows;
  });
  /** What those were asked who have left. Nobody knows of which section they were. */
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
  /** The sums are without them, which has to be said. */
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
    // The server tells nobody else.
    params: shallowEqualComputed(
      () => (this.isAdministrator() && asksForForms(this.tags()) && this.club().club) || undefined,
    ),
    loader: async () => (await this.forms.whoSigned()) || new Set<number>(),
  });
  readonly shown = computed(() =>
    searchRows(this.sorted(), this.tags(), (row) => this.textOf(row), this.words()),
  );
  /** The keywords of the members centre hold here, too. */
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
      // Of who has left, only what they were asked to pay is known.
      ({ contact }) => (isDeletedMember(contact) ? written(contact).includes(plain(word)) : test(contact)),
    ]);
    return { ...Object.fromEntries(ofRows), [WITH_METHOD]: ({ contact }) => this.hasPaymentMethod(contact) };
  });
  /** What of the table the person wants to see. */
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
      // Who waits to be let in isn't asked for money.
      ...suggestionsFor(typed, { ...columns, ...(columns['age'] && { dob: columns['age'] }) }, groups).filter(
        ({ value }) => !value.includes(WAITING),
      ),
    ];
    const teams = [...this.labels().values()].filter(
      ({ displayTeam, name }) => displayTeam && word && plain(name).includes(word),
    );
    const names = [...new Set(teams.map(({ name }) => name))].slice(0, MOST_TEAMS);
    const tags = new Set(this.searchList());
    // As a phrase, “Men’s 1sts” would also find the Women’s 1sts.
    return [...keywords, ...names.map((name) => ({ value: `ingroup: ${name}` }))].filter(
      ({ value }) => !tags.has(value),
    );
  });

  private readonly helpMarks = toSignal(inject(UserAttributesService).hasAttribute('adminSearchHelp'));
  /** Until the person has hidden it. */
  readonly searchHelp = computed(() => {
    const { dravoVoucherId } = this.club();
    const marks = this.helpMarks() || [];
    return !marks.some((mark) => mark.dravoVoucherId === dravoVoucherId && mark.value !== 'true');
  });

  /** Finds out how the club collects, and brings the columns as they were left. */
  async enter(): Promise<void> {
    const club = this.club();
    const stored = await this.centre.getStoredColumns(TABLE, club);
    const columns = withStored(membershipColumns(), stored);
    this.usesAutoPay.set(await this.autoPay.checkClubAutoPay(club));
    if (this.usesAutoPay()) {
      columns['autoPay'] = { optional: false, visible: true, width: 200 };
      // Beside it stands whether there is a way to pay.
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

  /** Teams and products are of a season. */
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

  /** Shows some people, or leaves them out. */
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

  /** Asks for the season's invoices, or after the first time for what has changed of them. */
  async load(full = false): Promise<void> {
    const season = this.season();
    if (!season) return;

    this.centre.currentSeason = season;
    const filter = { clubSeasonId: season.clubSeasonId, invoiceSearchField: 'created' };
    const invoices = await this.invoices.getMembershipInvoiceReport(filter, full || !this.report());
    if (season !== this.season()) return;

    this.hasFailed.set(!invoices);
    if (!invoices) {
      await this.alerts.tell('Error Loading Data', 'paymentCentre.notLoaded');
      return;
    }

    this.centre.backUpInvoices = invoices;
    this.report.set(invoices);
  }

  /** After what was taken beside the table. */
  async refresh(): Promise<void> {
    if (this.report()) {
      await this.load();
    }
  }

  /** Who pays for a member every month: themselves, or who has taken that on. */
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

/** More would hide the table. */
const MOST_TEAMS = 8;
