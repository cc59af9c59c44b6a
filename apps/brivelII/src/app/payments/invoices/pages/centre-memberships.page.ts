import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastPane } from '@app/chats/chats.screens';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { contactDetail } from '@app/member/member.screens';
import { downloadWizard } from '@app/members-center/members-center.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CentreCellDirective, CentreTableComponent } from '@app/shared/components/centre-table.component';
import { TagSearchComponent } from '@app/shared/components/tag-search.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, panel } from '@app/shared/modal.service';
import { autoPayLimit } from '@common/auto-pay';
import { Environment } from '@common/environment';
import { isArchived } from '@common/invoices';
import { ageOf, isCurrent, isDeletedMember, isLive, labelsById, withLabelsBelow } from '@common/members';
import { sumOf } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { AutoPayUtilsService } from '../../accounts/data/auto-pay-utils.service';
import { ClubCurrencyService } from '../../accounts/data/club-currency.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { SeasonSettingsService } from '../../products/data/season-settings.service';
import { type CentreColumns, withStored } from '../data/centre-columns';
import {
  invoicesByMember,
  isInScope,
  isInSegment,
  membershipRow,
  type MembershipRow,
  productTitles,
  rowsOfDeleted,
  type Segment,
  segments,
  sortedRows,
  type SortKey,
  summaryOfRows,
  withProducts,
} from '../data/membership-rows';
import { cellOf, membershipColumns, optIn, shownOrder, sortKeys } from '../data/membership-table';
import { PaymentCenterService } from '../data/payment-center.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type { MembershipFilter, RightBarMessage } from '@app/shared/data/pane-messages';
import { plain, searchRows, type SearchWords } from '../data/row-search';
import { membershipPurchase, membershipTools, type MembershipOutcome } from '../invoices.screens';

const TABLE = 'paymentsCenter';

const sums = ['amount', 'total'];

/** Who is a member of the season, what they owe for it, and who isn't yet. */
@Component({
  selector: 'app-centre-memberships',
  imports: [
    ionic,
    CentreCellDirective,
    CentreTableComponent,
    MoneyPipe,
    TagSearchComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './centre-memberships.page.html',
  styleUrl: '../../../shared/components/centre-table.css',
})
export class PaymentCentreMembershipsPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly autoPay = inject(AutoPayService);
  private readonly centre = inject(PaymentCenterService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly currencies = inject(ClubCurrencyService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly injector = inject(Injector);
  private readonly navigation = inject(NavController);
  private readonly pane = inject(RightPaneService);
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly settlements = inject(AutoPayUtilsService);
  private readonly sheets = inject(ActionSheetController);
  private readonly toasts = inject(ToastService);

  protected readonly segments = segments;
  protected readonly sortKeys = sortKeys;
  protected readonly sums = sums;
  protected readonly idOf = ({ contact }: MembershipRow) => contact.userAccountId;
  protected readonly nameOf = ({ contact }: MembershipRow) => `${contact.firstName} ${contact.lastName}`;

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  private readonly allLabels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly members = toSignal(this.centre.getMembers());
  private readonly byId = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  private readonly sections = toSignal(this.centre.getCurrentClubSection());
  private readonly helpMarks = toSignal(this.attributes.hasAttribute('adminSearchHelp'));

  private readonly seasonList = resource({
    params: () => this.club().club || undefined,
    loader: () => this.cps.getAllClubSeasons({ remembered: true }),
  });
  protected readonly seasons = computed(() => (this.seasonList.hasValue() && this.seasonList.value()) || []);
  protected readonly season = signal<ClubSeason | undefined>(undefined);
  protected readonly hasNoSeason = signal(false);
  private readonly report = signal<Invoice[] | undefined>(undefined);
  protected readonly hasFailed = signal(false);
  protected readonly usesAutoPay = signal(false);
  private readonly filters = signal<Record<MembershipFilter, boolean>>({
    ...{ showDeleted: false, excludeManagers: false, excludeGuardians: true },
  });
  /** The club with which the page was opened. */
  private entered = '';

  protected readonly columns = signal<CentreColumns>(membershipColumns());
  protected readonly segment = signal<Segment>('all');
  protected readonly currentSort = signal<SortKey>('fullName');
  protected readonly sortDirection = signal<1 | -1>(1);
  protected readonly searchList = signal<string[]>([]);
  protected readonly typed = signal('');
  protected readonly products = signal<string[]>([]);
  protected readonly checked = signal<ReadonlySet<number>>(new Set());
  /** Who is open in the pane. */
  protected readonly selected = signal(0);
  /** Ticks only say to whom, then. */
  private readonly isWriting = signal(false);

  protected readonly searchHelp = computed(() => {
    const { dravoVoucherId } = this.club();
    const marks = this.helpMarks() || [];
    return !marks.some((mark) => mark.dravoVoucherId === dravoVoucherId && mark.value !== 'true');
  });
  protected readonly suggestions = computed(() => {
    const [typed, tags] = [plain(this.typed()), this.searchList()];
    const teams = [...this.labels().values()].filter((label) => label.displayTeam).map(({ name }) => name);
    return [...new Set([...(this.usesAutoPay() ? ['hasPaymentMethod', '!hasPaymentMethod'] : []), ...teams])]
      .filter((word) => plain(word).includes(typed) && !tags.includes(word))
      .slice(0, MOST_SUGGESTIONS)
      .map((value) => ({ value }));
  });
  protected readonly isAdministrator = computed(() => !!this.user()?.voucherAdministrator);
  private readonly user = toSignal(this.account.currentUser);

  private readonly labels = computed(() => {
    const season = this.season();
    const ofSeason = (this.allLabels() ?? []).filter(
      (label) =>
        isLive(label) &&
        (season && isArchived(season) && label.archiveSeasonId
          ? label.archiveSeasonId === season.clubSeasonId
          : isCurrent(label)),
    );
    return labelsById(ofSeason);
  });

  private readonly inScope = computed(() => {
    const [labels, club] = [this.labels(), this.club()];
    const ids = (list: { contactLabelId: number }[]) => list.map(({ contactLabelId }) => contactLabelId);
    const scope = {
      sectionIds: withLabelsBelow(ids(this.sections() ?? []), labels),
      excludedIds: withLabelsBelow(ids(this.centre.regExclusionGroups), labels),
      labels,
      excludeManagers: this.filters().excludeManagers,
      includeGuardians: !this.filters().excludeGuardians,
    };
    return (this.members() ?? []).filter((member) => isInScope(member, scope, club));
  });

  private readonly tools = computed(() => ({
    labels: this.labels(),
    day: (time: number) => this.dates.toFormat(time, 'dd/MM/yy'),
  }));
  protected readonly rows = computed<MembershipRow[] | undefined>(() => {
    const report = this.report();
    // A new club has no teams yet.
    if (!report || !this.members() || !this.allLabels()) return undefined;
    const byMember = invoicesByMember(report);
    const rows = this.inScope().map((member) =>
      membershipRow(member, byMember.get(member.userAccountId) ?? [], this.tools()),
    );
    return this.filters().showDeleted ? [...rows, ...this.deleted()] : rows;
  });
  /** What those were asked who have left. Nobody knows of which section they were. */
  private readonly deleted = computed<MembershipRow[]>(() => {
    const report = this.report();
    const isWholeClub = !this.sections()?.length && !this.centre.regExclusionGroups.length;
    if (!report || !this.members() || !isWholeClub) return [];
    const isMember = (id: number) => {
      const known = this.byId().get(id);
      return !!known && !isDeletedMember(known);
    };
    const nameOf = (number: number) => ({
      firstName: this.language.text('paymentCentre.deletedName'),
      lastName: this.language.text('paymentCentre.deletedMemberNo', { number }),
    });
    return rowsOfDeleted(invoicesByMember(report), isMember, nameOf, this.tools());
  });
  /** The sums are without them, which has to be said. */
  protected readonly leftOut = computed(() => {
    const rows = this.filters().showDeleted ? [] : this.deleted();
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = summaryOfRows(rows);
    const format = (amount: number) => this.money.format(amount, this.currency());
    return {
      count: rows.length,
      received: format(moneyReceived),
      due: format(sumOf([moneyDue, moneyInvoicedNotPaid])),
    };
  });
  private readonly ofProducts = computed(() => {
    const chosen = this.products();
    return withProducts(
      this.rows() ?? [],
      chosen.filter((title) => title !== NONE),
      chosen.includes(NONE),
    );
  });
  protected readonly summary = computed(() => summaryOfRows(this.ofProducts()));
  protected readonly summarySums = computed(() => {
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = this.summary();
    return [
      { key: 'received', amount: moneyReceived },
      { key: 'instalments', amount: moneyDue },
      { key: 'invoiced', amount: moneyInvoicedNotPaid },
      { key: 'total', amount: sumOf([moneyReceived, moneyDue, moneyInvoicedNotPaid]) },
    ];
  });
  protected readonly showOverdue = computed(() => this.ofProducts().filter(isInSegment.overdue).length);
  private readonly sorted = computed(() =>
    sortedRows(
      this.ofProducts().filter(isInSegment[this.segment()]),
      this.currentSort(),
      this.sortDirection(),
    ),
  );
  private readonly texts = new WeakMap<MembershipRow, string>();
  protected readonly shown = computed(() =>
    searchRows(this.sorted(), [...this.searchList(), this.typed()], (row) => this.textOf(row), this.words),
  );
  protected readonly visible = computed(() => {
    const columns = this.columns();
    return shownOrder
      .filter((key) => {
        const isOverdue = this.segment() === 'overdue';
        // All have the same status there, and when it was due says more.
        if (key === 'dueDate' || key === 'status') return isOverdue === (key === 'dueDate');
        return columns[key]?.visible;
      })
      .map((key) => ({ key, width: columns[key]?.width ?? 96 }));
  });
  private readonly words: SearchWords<MembershipRow> = {
    hasPaymentMethod: ({ contact }) => this.hasPaymentMethod(contact),
  };

  constructor() {
    inject(UserActionService).recordOnce('viewedPaymentsCenterDesktop');
    effect(() => {
      const club = this.club();
      if (club.club) untracked(() => void this.enter());
    });
    effect(() => {
      const season = this.season();
      if (season) untracked(() => void this.load());
    });
    // What is taken beside the table changes its rows.
    this.invoices.invoicesWritten.pipe(debounceTime(SETTLED), takeUntilDestroyed()).subscribe(() => {
      if (this.report()) void this.load();
    });
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => {
      // Behind another page it may lie with a table of its own.
      if (host.closest('.panes')?.checkVisibility()) void this.hear(message);
    });
  }

  /** What stands in a column without a look of its own. */
  protected text(key: string, row: MembershipRow): string {
    const { contact, days, paymentMethod, status } = row;
    const say = (name: string, values?: Record<string, unknown>) =>
      this.language.text(`paymentCentre.${name}`, values);
    const money = (amount: number) => this.money.format(amount, this.currency());
    const day = (time: number) => (time > 0 ? this.dates.toFormat(time, 'd MMM yy') : '');
    switch (key) {
      case 'membershipId':
        return String(contact.userAccountId);
      case 'teams':
        return row.teams;
      case 'sections':
        return row.sections;
      case 'product':
        return row.productTitle;
      case 'notes':
        return row.invoiceNotes;
      case 'references':
        return row.references;
      case 'seasonOptIn': {
        const answer = optIn(row, this.club());
        return answer ? say(`optIn.${answer}`) : '';
      }
      case 'active':
        return days < 0 ? '' : days > 9999 ? say('never') : say('days', { count: days });
      case 'adultJunior':
        return say(row.adult ? 'adult' : 'junior');
      case 'dueDate':
        return day(row.overdue?.paymentDueTimestamp ?? 0);
      case 'method':
        return paymentMethod && this.language.text(`payments.types.${paymentMethod}`);
      case 'amount':
        return status && money(row.amountDue);
      case 'total':
        return status && money(row.amountPaid);
      case 'requested':
        return day(row.requested);
      case 'joined':
        return isDeletedMember(contact) ? '' : say('days', { count: row.joinedDays });
      case 'created':
        return day(contact.address?.createdTimestamp ?? 0);
      case 'age':
        return row.age === 'unknown' ? '' : `${contact.dob} (${row.age})`;
      case 'autoPay':
        return this.autoPayOf(contact);
      default:
        return row.invoices.map(({ amount }) => money(amount)).join(', ');
    }
  }

  protected optedIn(row: MembershipRow): 'in' | 'out' | undefined {
    return optIn(row, this.club());
  }

  protected hideHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  protected sortBy(sort: string): void {
    const key = sort as SortKey;
    if (this.currentSort() === key) this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    this.currentSort.set(key);
  }

  protected setSegment(segment: Segment): void {
    this.segment.set(segment);
    if (segment === 'overdue') this.sortBy('overdueDate');
    else if (this.currentSort() === 'overdueDate') this.currentSort.set('fullName');
  }

  protected async changeSeason(): Promise<void> {
    const sheet = await this.sheets.create({
      header: this.language.text('paymentCentre.season'),
      buttons: [
        ...this.seasons().map((season) => ({ text: season.title, data: season })),
        { text: this.language.text('Cancel'), role: 'cancel' },
      ],
    });
    await sheet.present();
    const { data } = await sheet.onDidDismiss<ClubSeason | undefined>();
    if (!data || data.clubSeasonId === this.season()?.clubSeasonId) return;
    this.centre.regExclusionGroups = [];
    this.centre.setCurrentClubSection([]);
    this.products.set([]);
    this.report.set(undefined);
    this.season.set(data);
  }

  protected chooseSections(): Promise<boolean> {
    return this.centre.clubSectionMenu();
  }

  protected async selectIndividual(row: MembershipRow): Promise<void> {
    const { contact, invoices } = row;
    if (this.isWriting() || isDeletedMember(contact)) return;
    if (this.selected() === contact.userAccountId) {
      this.selected.set(0);
      return this.pane.clear();
    }
    this.selected.set(contact.userAccountId);
    await this.pane.show(contactDetail, {
      ...{ contactId: contact.userAccountId, contact, adminView: true, invoices },
      adminSource: 'paymentsCenter',
    });
  }

  protected check({ contact }: MembershipRow, isChecked: boolean): void {
    const others = [...this.checked()].filter((id) => id !== contact.userAccountId);
    this.setChecked(isChecked ? [...others, contact.userAccountId] : others);
  }

  protected checkAll(isChecked: boolean): void {
    this.setChecked(isChecked ? this.shown().map(({ contact }) => contact.userAccountId) : []);
  }

  /** Gives one member a membership, or another one. */
  protected async assignMembership({ contact, invoices }: MembershipRow): Promise<void> {
    this.selected.set(contact.userAccountId);
    await this.pane.show(membershipPurchase, {
      targetUserAccountId: contact.userAccountId,
      adminView: true,
      invoices: invoices.filter(({ paidTimestamp }) => paidTimestamp === -1),
      callBack: () => void this.assignedTo(contact.userAccountId),
    });
  }

  /** How much is taken for a member each month, and who pays it. */
  protected async editAutoPay(contact: Contact): Promise<void> {
    this.centre.pushUpdatedMembers(await this.autoPay.editAutoPay(this.club(), contact));
  }

  /** Looks for a card or an account of the member, or of who pays for them. */
  protected async checkPaymentMethod(contact: Contact): Promise<void> {
    const payer = this.byId().get(contact.address.autoPayerId ?? 0) ?? contact;
    const work = () => this.settlements.checkSinglePaymentMethod(payer, this.club());
    const changed = await this.loader.withLoader(work, undefined, {
      message: 'paymentCentre.checkingMethod',
    });
    if (changed) this.centre.pushUpdatedMembers([changed]);
  }

  protected retry(): Promise<void> {
    return this.load(true);
  }

  protected async addMembers(): Promise<void> {
    const { AddContactService } = await import('@app/contacts/data/add-contact.service');
    await this.injector
      .get(AddContactService)
      .showOptions(undefined, (contact) => this.centre.pushMembers(contact));
  }

  protected async createMembership(): Promise<void> {
    await this.navigation.navigateForward('/app/manage/products');
  }

  protected async createSeason(): Promise<void> {
    const season = await this.seasonSettings.createEditClubSeason();
    if (!season) return;
    this.hasNoSeason.set(false);
    this.seasonList.reload();
    this.season.set(season);
  }

  /** Writes to those who are ticked. */
  protected async sendNotifications(): Promise<void> {
    if (!this.checked().size) return this.toasts.presentToast('paymentCentre.chooseFirst');
    this.isWriting.set(true);
    await this.pane.show(broadcastPane, {
      ...{ sendType: 'broadcast', showChoice: true, isModal: false, adminSource: 'paymentsCenter' },
      callBack: () => {
        this.isWriting.set(false);
        this.setChecked([]);
      },
    });
  }

  private setChecked(ids: number[]): void {
    this.checked.set(new Set(ids));
    this.cps.setSelectedUsers(this.selectedUsers());
    if (this.isWriting()) return;
    if (!ids.length) return void this.pane.clear();
    this.selected.set(0);
    if (this.pane.shows(membershipPurchase)) return;
    void this.pane.show(membershipPurchase, {
      targetUserAccountId: this.account.getCurrentUser().userAccountId,
      ...{ multiSelect: true, adminView: true },
      callBack: (outcome: MembershipOutcome) => void this.assigned(outcome),
    });
  }

  private selectedUsers(): Contact[] {
    const ids = this.checked();
    return (this.rows() ?? []).map(({ contact }) => contact).filter((one) => ids.has(one.userAccountId));
  }

  /** Somebody has a new membership. */
  private async assigned(outcome?: MembershipOutcome): Promise<void> {
    const done = outcome?.byMember ? new Set(outcome.byMember.keys()) : this.checked();
    this.checked.set(new Set([...this.checked()].filter((id) => !done.has(id))));
    this.cps.setSelectedUsers(this.selectedUsers());
    this.selected.set(0);
    await this.pane.clear();
    await this.load();
  }

  /** What the member has to pay now, with the ways to take it. */
  private async assignedTo(userAccountId: number): Promise<void> {
    await this.assigned();
    const row = this.rows()?.find(({ contact }) => contact.userAccountId === userAccountId);
    if (row) await this.selectIndividual(row);
  }

  private async enter(): Promise<void> {
    const club = this.club();
    if (this.entered) {
      if (this.entered !== club.club) await this.navigation.navigateRoot('/app/dashboard');
      return;
    }
    this.entered = club.club;
    await this.pane.begin(membershipTools, {});
    if (!(await this.currencies.ensure())) {
      void this.toasts.presentToast('manageClub.editProduct.currencyRequired');
      await this.navigation.navigateRoot('/app/manage');
      return;
    }
    this.columns.set(withStored(membershipColumns(), await this.centre.getStoredColumns(TABLE, club)));
    this.usesAutoPay.set(await this.autoPay.checkClubAutoPay(club));
    if (this.usesAutoPay()) {
      this.columns.update((columns) => ({
        ...columns,
        autoPay: { optional: false, visible: true, width: 200 },
      }));
    }
    if (Environment.clubsShowingJoinedCreated.includes(club.club)) {
      this.columns.update((columns) =>
        Object.fromEntries(
          Object.entries(columns).map(([key, column]) => [
            key,
            key === 'joined' || key === 'created' ? { ...column, visible: true } : column,
          ]),
        ),
      );
    }
    const season = this.centre.currentSeason ?? (await this.cps.getCurrentClubSeason());
    if (club.club !== this.club().club) return;
    if (season) this.season.set(season);
    else await this.seasonRequired();
    await this.offerSections();
  }

  /** Memberships belong to one. */
  private async seasonRequired(): Promise<void> {
    this.hasNoSeason.set(true);
    const isSure = await this.alerts.confirm(
      'manageClub.products.defineClubSeason',
      'manageClub.products.defineClubSeasonExplain',
      'paymentCentre.continue',
    );
    if (isSure) await this.createSeason();
  }

  /** Once for each time in the club: the tables of the centre keep the choice. */
  private async offerSections(): Promise<void> {
    if (this.sections() || this.hasNoSeason()) return;
    this.centre.setCurrentClubSection([]);
    if (await this.centre.clubSectionMenu()) return;
    const labels = this.allLabels() ?? [];
    if (!labels.length || labels.some((label) => label.displayAddressBook && isLive(label))) return;
    const alert = await this.alerts.create({
      header: 'paymentCentre.clubSectionsMissing',
      message: 'paymentCentre.clubSectionsMissingText',
      buttons: [{ text: 'Ok', role: 'ok' }],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    if (role === 'ok' && this.isAdministrator()) {
      await this.navigation.navigateForward('/app/manage/md/editTeams');
    }
  }

  protected showDeleted(): void {
    this.filters.update((filters) => ({ ...filters, showDeleted: true }));
  }

  private async load(full = false): Promise<void> {
    const season = this.season();
    if (!season) return;
    this.centre.currentSeason = season;
    const filter = { clubSeasonId: season.clubSeasonId, invoiceSearchField: 'created' };
    const invoices = await this.invoices.getMembershipInvoiceReport(filter, full || !this.report());
    if (season !== this.season()) return;
    this.hasFailed.set(!invoices);
    if (!invoices) {
      const alert = await this.alerts.create({
        header: 'Error Loading Data',
        message: 'paymentCentre.notLoaded',
        buttons: ['Ok'],
      });
      return alert.present();
    }
    this.centre.backUpInvoices = invoices;
    this.report.set(invoices);
  }

  private async hear(message: RightBarMessage): Promise<void> {
    if (message.action === 'manageColumns') await this.manageColumns();
    if (message.action === 'downloadView') await this.prepForDownload();
    if (message.action === 'filterByProduct') await this.filterByProduct();
    if (message.action === 'sendNotifications') await this.sendNotifications();
    if (message.action === 'usefulSearches') await this.usefulSearches();
    if (message.action === 'clearSelection') this.selected.set(0);
    if (message.action === 'downloadWizard') await this.openDownloadWizard();
    if (message.action === 'checkAutoPay') await this.checkUsersHavePaymentMethod();
    if (message.action === 'narrow') {
      this.filters.update((filters) => ({ ...filters, [message.by]: message.value }));
    }
    if (message.action === 'assignMembership') {
      const row = this.rows()?.find(({ contact }) => contact.userAccountId === message.userAccountId);
      if (row) await this.assignMembership(row);
    }
  }

  /** Goes through all members, whatever the table shows. */
  private async checkUsersHavePaymentMethod(): Promise<void> {
    const alert = await this.alerts.create({
      header: 'paymentCentre.autoPayCheck.title',
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        ...(['methods', 'both', 'bothAdults', 'authorise'] as const).map((role) => ({
          ...{ text: `paymentCentre.autoPayCheck.${role}`, role },
        })),
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    if (!role || role === 'cancel' || role === 'backdrop') return;
    const isCovered = ({ dob }: Contact) => {
      const age = ageOf(dob);
      return role !== 'bothAdults' || age === 'Unknown' || age > 18;
    };
    const changed = await this.settlements.manageClubUsersAutoSettings(
      (this.members() ?? []).filter(isCovered),
      this.club(),
      { checksMethods: role !== 'authorise', authorises: role !== 'methods' },
    );
    this.centre.pushUpdatedMembers(changed);
  }

  private async manageColumns(): Promise<void> {
    await this.centre.manageColumns(
      {
        columns: this.columns,
        setColumns: (columns) => {
          this.columns.set(columns);
          void this.centre.setStoredColumns(TABLE, columns, this.club());
        },
      },
      'columns',
    );
  }

  protected hasPaymentMethod({ userAccountId, address }: Contact): boolean {
    const payer = this.byId().get(address?.autoPayerId || userAccountId);
    return !!payer?.address?.clubData?.autoPay?.paymentMethod;
  }

  private autoPayOf(contact: Contact): string {
    const say = (name: string, values?: Record<string, unknown>) =>
      this.language.text(`paymentCentre.${name}`, values);
    if (Environment.clubsOverideAutoPay.includes(this.club().club)) return say('hasMethod');
    const payer = this.byId().get(contact.address?.autoPayerId ?? 0);
    if (payer && payer.userAccountId !== contact.userAccountId) {
      return say('paidByOther', { name: `${payer.firstName} ${payer.lastName}` });
    }
    if (!this.hasPaymentMethod(contact)) return say('noMethod');
    const limit = autoPayLimit(this.club(), contact, payer ?? contact);
    return say('limit', { amount: this.money.format(limit, this.currency()) });
  }

  private textOf(row: MembershipRow): string {
    const known = this.texts.get(row);
    if (known !== undefined) return known;
    const { contact, teams, sections, productTitle, references, invoiceNotes, status } = row;
    const text = plain(
      [
        ...[`${contact.firstName} ${contact.lastName}`, contact.email, teams, sections, productTitle],
        ...[references, invoiceNotes, status, String(contact.userAccountId)],
      ].join('\n'),
    );
    this.texts.set(row, text);
    return text;
  }

  private async prepForDownload(): Promise<void> {
    const [columns, club] = [this.columns(), this.club()];
    const known = this.shown()[0];
    const keys = Object.keys(columns).filter(
      (key) => columns[key]?.visible && known && cellOf(key, known, club, this.dates) !== undefined,
    );
    if (!keys.length) return this.toasts.presentToast('paymentCentre.nothingToDownload');
    const header = keys.map((key) => this.language.text(`manageClub.paymentsCenter.columns.${key}`));
    const cells = this.shown().map((row) => keys.map((key) => cellOf(key, row, club, this.dates) ?? ''));
    await this.downloads.makeCVS(header, cells, 'memberships');
  }

  /** A file with more than the table shows, in any order. */
  private async openDownloadWizard(): Promise<void> {
    const rows = this.shown();
    await this.modals.open(
      downloadWizard,
      {
        viewMembers: rows.map(({ contact }) => contact),
        viewMembershipInvoices: rows,
        columns: this.centre.membersCenterColumns(),
        allMembers: this.members() ?? [],
      },
      { ...panel, backdropDismiss: false },
    );
  }

  private async filterByProduct(): Promise<void> {
    const titles = [NONE, ...productTitles(this.rows() ?? [])];
    const alert = await this.alerts.create({
      header: 'paymentCentre.filterByProduct',
      backdropDismiss: false,
      inputs: titles.map((value) => ({
        ...{ type: 'checkbox', value, checked: this.products().includes(value) },
        label: value === NONE ? this.language.text('paymentCentre.noProducts') : value,
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'Ok', role: 'ok' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: string[] }>();
    if (role === 'ok') this.products.set(data?.values ?? []);
  }

  private async usefulSearches(): Promise<void> {
    const text = (key: string) => this.language.text(`paymentCentre.search.${key}`);
    const alert = await this.alerts.create({
      header: 'paymentCentre.search.title',
      message: markup`${text('explain')}${this.usesAutoPay() ? markup`<br/><br/>${text('autoPay')}` : ''}`,
      buttons: [
        ...(this.searchHelp() ? [] : [{ text: 'paymentCentre.search.showHelp', role: 'show' }]),
        { text: 'Ok', role: 'cancel' },
      ],
    });
    await alert.present();
    if ((await alert.onDidDismiss()).role === 'show') await this.centre.updateSavedSearchHelp(true);
  }
}

/** Several invoices are often written at once. */
const SETTLED = 500;

/** More would hide the table. */
const MOST_SUGGESTIONS = 8;

/** Those who have no product. */
const NONE = 'No Products';
