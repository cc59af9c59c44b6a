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
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CentreCellDirective, CentreTableComponent } from '@app/shared/components/centre-table.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { TagSearchComponent } from '@app/shared/components/tag-search.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isArchivedSeason } from '@common/invoices';
import { fullName, isDeletedMember, isLive } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayUtilsService } from '../../accounts/data/auto-pay-utils.service';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { ClubCurrencyService } from '../../accounts/data/club-currency.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { SeasonSettingsService } from '../../products/data/season-settings.service';
import { createUnsavedChangesGuard } from '../data/centre-pages';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { MembershipCellsService } from '../data/membership-cells.service';
import {
  type MembershipRow,
  type MembershipSortKey,
  membershipSummary,
  type StatusFilter,
  statusFilters,
} from '../data/membership-rows';
import { columnDisplayOrder, seasonAnswerOf, sortKeyOfColumn } from '../data/membership-table';
import { membershipTools as tools } from '../data/membership-tools';
import { isMembershipKeyword, MembershipsTableService } from '../data/memberships-table.service';
import { PaymentCenterService } from '../data/payment-center.service';
import {
  type MembershipOutcome,
  membershipPurchase,
  membershipTools,
  paymentDetails,
} from '../invoices.screens';

const DEFAULT_COLUMN_WIDTH = 96;

/** The table in the payment centre that shows which members have a membership, and how much they still owe. */
@Component({
  selector: 'app-centre-memberships',
  imports: [
    ionic,
    CentreCellDirective,
    CentreTableComponent,
    MoneyPipe,
    NotLoadedComponent,
    TagSearchComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './centre-memberships.page.html',
  styleUrl: '../../../shared/components/centre-table.css',
  providers: [MembershipCellsService, MembershipsTableService],
})
export class PaymentCentreMembershipsPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  protected readonly centre = inject(PaymentCenterService);
  private readonly products = inject(ClubProductsService);
  private readonly currencies = inject(ClubCurrencyService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly navigation = inject(NavController);
  private readonly paneMessages = inject(PaneMessagesService);
  protected readonly rights = inject(RightsService).rights;
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly settlements = inject(AutoPayUtilsService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  protected readonly cells = inject(MembershipCellsService);
  protected readonly table = inject(MembershipsTableService);

  /** Whether the pane with the tools covers the table, because the screen is too narrow for both. */
  protected readonly isCramped = toSignal(inject(ResolutionService).isTooNarrowForTables, {
    requireSync: true,
  });
  protected readonly segments = statusFilters;
  protected readonly isKeyword = isMembershipKeyword;
  protected readonly sortKeys = sortKeyOfColumn;
  protected readonly amountColumns = ['amount', 'total'];
  protected readonly pinnedColumns = [...this.amountColumns, 'status'];
  protected readonly rowId = ({ contact }: MembershipRow) => contact.userAccountId;
  protected readonly rowName = ({ contact }: MembershipRow) => fullName(contact);
  /** Whether the member is still in the club. Former members can't get messages or memberships. */
  protected readonly isCurrentMember = ({ contact }: MembershipRow) => !isDeletedMember(contact);
  protected readonly hasNoSeason = signal(false);
  private readonly hostElement = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The code of the club whose payments this page shows. If the user opens another club, the page closes. */
  private initialClubCode = '';

  /** The number of former members who aren't in the table, and what they have paid and still owe. */
  protected readonly formerMemberTotals = computed(() => {
    const rows = this.table.hiddenFormerMembers();
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = membershipSummary(rows);
    const unpaidAmount = sumAmounts([moneyDue, moneyInvoicedNotPaid]);
    return {
      count: rows.length,
      received: this.money.format(moneyReceived, this.table.currency()),
      due: this.money.format(unpaidAmount, this.table.currency()),
    };
  });
  /** Whether the club has no members yet except the user who created it. */
  protected readonly hasOnlyFounder = computed(() => {
    const rows = this.table.rows();
    const { userAccountId } = this.account.getCurrentUser();
    return !!rows?.every(({ contact, status }) => contact.userAccountId === userAccountId && !status);
  });
  protected readonly visibleColumns = computed(() => {
    const columns = this.table.columns();
    const showsOverdue = this.table.statusFilter() === 'overdue';
    const visibleKeys = columnDisplayOrder.filter((key) =>
      key === 'dueDate' ? showsOverdue : columns[key]?.visible,
    );
    return visibleKeys.map((key) => ({ key, width: columns[key]?.width ?? DEFAULT_COLUMN_WIDTH }));
  });

  constructor() {
    const { table } = this;
    inject(UserActionService).recordOnce('viewedPaymentsCenterDesktop');
    effect(() => {
      const { club } = table.club();
      if (club) {
        untracked(() => void this.openForClub(club));
      }
    });
    // Members who are no longer in the table are deselected, so that nobody assigns a membership to them by mistake. During
    // a search, they stay selected, so that a treasurer can search for one member after another.
    effect(() => {
      const listedIds = new Set(table.filteredRows().map(this.rowId));
      if (table.rows()) {
        untracked(() => this.deselectMissingMembers(listedIds));
      }
    });
    // Load the table again when the user has recorded a payment in the pane beside it.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => void table.refreshInvoices());
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => {
      // Ignore the messages of the pane while this page is hidden, because they are for the table of another page.
      if (this.isPageVisible()) {
        void this.handlePaneMessage(message);
      }
    });
  }

  readonly canDeactivate = createUnsavedChangesGuard();

  private isPageVisible(): boolean {
    return isElementVisible(this.hostElement.closest('.panes'));
  }

  private async openForClub(club: string): Promise<void> {
    if (!this.initialClubCode) {
      this.initialClubCode = club;
      await this.openTable();
    } else if (this.initialClubCode !== club) {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }

  private async openTable(): Promise<void> {
    await this.table.pane.setRootPage(membershipTools, {});
    const hasCurrency = await this.currencies.ensureCurrency();
    if (!hasCurrency) {
      void this.toasts.presentToast('manageClub.editProduct.currencyRequired');
      await this.navigation.navigateRoot('/app/manage');
      return;
    }

    await this.table.prepareTable();
    await this.openInitialSeason();
  }

  private async openInitialSeason(): Promise<void> {
    const previousSeason = await this.previouslyOpenSeason();
    const season = previousSeason ?? (await this.products.getCurrentClubSeason());
    const hasClubChanged = this.initialClubCode !== this.table.club().club;
    if (hasClubChanged) return;

    this.table.hasLoadingFailed.set(season === false);
    if (season === false) return;

    if (season) {
      await this.table.openSeason(season);
    } else {
      await this.seasonRequired();
    }
    await this.askForSections();
  }

  /**
   * Returns the season that the user opened last, unless the club has archived it since. Nobody may assign memberships
   * of an archived season by mistake.
   */
  private async previouslyOpenSeason(): Promise<ClubSeason | undefined> {
    const previousSeason = this.centre.currentSeason;
    if (!previousSeason || isArchivedSeason(previousSeason)) return previousSeason;

    const seasons = (await this.products.getAllClubSeasons({ remembered: true })) || [];
    const currentVersion = seasons.find(({ clubSeasonId }) => clubSeasonId === previousSeason.clubSeasonId);
    const wasArchivedSince = !!currentVersion && isArchivedSeason(currentVersion);
    return wasArchivedSince ? undefined : previousSeason;
  }

  protected async retryLoading(): Promise<void> {
    if (!this.table.members()) {
      await this.centre.loadMembers();
    }
    if (!this.table.hasLoadingFailed()) return;

    if (this.table.season()) {
      await this.table.loadInvoices({ full: true });
    } else {
      await this.openInitialSeason();
    }
  }

  /** Offers to create a season, because memberships need one. */
  private async seasonRequired(): Promise<void> {
    this.hasNoSeason.set(true);
    if (!this.rights().canManagePayments) return;

    const wantsSeason = await this.alerts.confirm(
      'manageClub.products.defineClubSeason',
      'manageClub.products.defineClubSeasonExplain',
      'paymentCentre.continue',
    );
    if (wantsSeason) {
      await this.createSeason();
    }
  }

  protected async createSeason(): Promise<void> {
    const season = await this.seasonSettings.createEditClubSeason();
    if (season) {
      this.hasNoSeason.set(false);
      this.table.openNewSeason(season);
    }
  }

  /** Asks which sections the tables of the payment centre should show, unless the user has already chosen some. */
  private async askForSections(): Promise<void> {
    const hasChosenSections = !!this.table.selectedSections();
    // The user may have left the page meanwhile.
    if (hasChosenSections || this.hasNoSeason() || !this.isPageVisible()) return;

    this.centre.setCurrentClubSection([]);
    const hasSeveralSections = await this.chooseSections();
    if (hasSeveralSections) return;

    const labels = this.table.allLabels() ?? [];
    const hasSection = labels.some((label) => label.displayAddressBook && isLive(label));
    if (labels.length && !hasSection) {
      await this.explainMissingSections();
    }
  }

  private async explainMissingSections(): Promise<void> {
    const isConfirmed = await this.alerts.ask(
      'paymentCentre.clubSectionsMissing',
      'paymentCentre.clubSectionsMissingText',
      { cancel: '', ok: 'Ok' },
    );
    if (isConfirmed && this.table.isAdministrator()) {
      await this.navigation.navigateForward('/app/manage/md/editTeams');
    }
  }

  /** The sections whose payments the user manages. If there is only one, the user can't choose. */
  protected readonly selectableSections = resource({
    params: shallowEqualComputed(() => this.table.club().club || undefined),
    loader: () => this.centre.getClubSectionsAsTreasurer(),
  });

  /** Shows former members in the table, and turns on the switch for them in the tools beside the table. */
  protected showFormerMembers(): void {
    this.table.setMemberFilter('showDeleted', true);
    this.paneMessages.mainWindowEvents.next({ action: 'narrow', by: 'showDeleted', value: true });
  }

  /** Lets the user choose the sections for the tables. Returns false if there is nothing to choose from. */
  protected chooseSections(): Promise<boolean> {
    return this.centre.clubSectionMenu({ isAboutMoney: true });
  }

  protected async changeSeason(): Promise<void> {
    const choices = this.table.seasons().map((season) => ({ label: season.title, value: season }));
    const selectedSeason = await this.sheets.choose('paymentCentre.season', choices);
    const isSameSeason = selectedSeason?.clubSeasonId === this.table.season()?.clubSeasonId;
    if (!selectedSeason || isSameSeason) return;

    this.table.changeSeason(selectedSeason);
    if (!this.table.isWritingMessage()) {
      this.table.openMemberId.set(0);
      this.selectMembers([]);
    }
  }

  private deselectMissingMembers(listedIds: ReadonlySet<number>): void {
    const selectedIds = [...this.table.selectedMemberIds()];
    const remainingIds = selectedIds.filter((id) => listedIds.has(id));
    const hasMissingMembers = remainingIds.length < selectedIds.length;
    if (hasMissingMembers && !this.table.isWritingMessage()) {
      this.selectMembers(remainingIds);
    }
  }

  protected optInAnswer(row: MembershipRow): 'in' | 'out' | undefined {
    return seasonAnswerOf(row, this.table.club());
  }

  protected hideSearchHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  /** If the user taps the filter for overdue payments again, the table is sorted by due date. */
  protected sortOverdueByDate(tappedFilter: StatusFilter): void {
    const isAlreadyActive = tappedFilter === this.table.statusFilter();
    if (tappedFilter === 'overdue' && isAlreadyActive) {
      this.table.sortBy('overdueDate');
    }
  }

  protected sortBy(key: string): void {
    this.table.sortBy(key as MembershipSortKey);
  }

  private async handlePaneMessage(message: RightBarMessage): Promise<void> {
    const { table } = this;
    if (message.action === 'clearSelection') {
      table.openMemberId.set(0);
    } else if (message.action === 'narrow') {
      table.setMemberFilter(message.by, message.value);
    } else if (message.action === 'assignMembership') {
      const row = table.rowOf(message.userAccountId);
      if (row) {
        await this.assignMembership(row);
      }
    } else {
      await this.runTool(message.action);
    }
  }

  protected async runTool(action: RightBarMessage['action']): Promise<void> {
    const selectedTool = tools.find((tool) => tool.action === action);
    await selectedTool?.run(this.table, this.injector);
  }

  protected async selectIndividual({ contact, invoices }: MembershipRow): Promise<void> {
    const { table } = this;
    if (table.isWritingMessage()) return;

    if (isDeletedMember(contact)) {
      await this.openFormerMember(contact, invoices);
      return;
    }
    const canReplacePane = await table.pane.canLeave();
    if (!canReplacePane) return;

    const isAlreadyOpen = table.openMemberId() === contact.userAccountId;
    if (isAlreadyOpen) {
      table.openMemberId.set(0);
      await table.pane.returnToFirstPage();
    } else {
      await this.openMember(contact, invoices);
    }
  }

  private async openMember(contact: Contact, invoices: Invoice[]): Promise<void> {
    this.table.openMemberId.set(contact.userAccountId);
    const { contactDetail } = await import('@app/member/member.screens');
    await this.table.pane.openPage(contactDetail, {
      contactId: contact.userAccountId,
      contact,
      adminView: true,
      invoices,
      adminSource: 'paymentsCenter',
    });
  }

  /** Shows the payments of a former member. The table doesn't have their name, but the device may still know it. */
  private async openFormerMember(formerMember: Contact, invoices: Invoice[]): Promise<void> {
    const { deleted, userAccountId } = formerMember;
    const knownDetails = this.addressBook.getContactSync(userAccountId);
    const contact = { ...formerMember, ...knownDetails, deleted };
    await this.modals.open(paymentDetails, { contact, invoices, kind: 'memberships' }, sidePanel);
  }

  protected setMemberSelected({ contact }: MembershipRow, isSelected: boolean): void {
    const otherIds = [...this.table.selectedMemberIds()].filter((id) => id !== contact.userAccountId);
    this.selectMembers(isSelected ? [...otherIds, contact.userAccountId] : otherIds);
  }

  /** Selects members. The pane beside the table then offers to assign a membership to them. */
  protected selectMembers(memberIds: number[]): void {
    const { table } = this;
    table.selectMembers(memberIds);
    if (table.isWritingMessage()) return;

    if (!memberIds.length) {
      void table.pane.returnToFirstPage();
      return;
    }
    table.openMemberId.set(0);
    // On a narrow screen, the pane would cover the table while the user is still selecting members.
    if (!this.isCramped()) {
      void this.openMembershipPurchase();
    }
  }

  /** Opens the pane in which the user can assign a membership to all selected members. */
  protected async openMembershipPurchase(): Promise<void> {
    const { table } = this;
    if (table.pane.isShowing(membershipPurchase)) {
      table.pane.isOpen.set(true);
      return;
    }
    const canReplacePane = await table.pane.canLeave();
    if (!canReplacePane) return;

    await table.pane.openPage(membershipPurchase, {
      targetUserAccountId: this.account.getCurrentUser().userAccountId,
      multiSelect: true,
      adminView: true,
      clubSeason: table.season(),
      callBack: (outcome: MembershipOutcome) => void this.updateAfterAssignment(outcome),
    });
  }

  /** Lets the user assign a membership to a member. It replaces their unpaid invoices. */
  protected async assignMembership({ contact, invoices }: MembershipRow): Promise<void> {
    const unpaidInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    this.table.openMemberId.set(contact.userAccountId);
    await this.table.pane.openPage(membershipPurchase, {
      targetUserAccountId: contact.userAccountId,
      adminView: true,
      clubSeason: this.table.season(),
      invoices: unpaidInvoices,
      callBack: () => void this.openAssignedMember(contact.userAccountId),
    });
  }

  /** Updates the table after a membership was assigned. */
  private async updateAfterAssignment(outcome?: MembershipOutcome): Promise<void> {
    const { table } = this;
    const selectedIds = table.selectedMemberIds();
    const assignedIds = outcome?.byMember ? new Set(outcome.byMember.keys()) : selectedIds;
    // Members for whom it failed stay selected.
    const failedIds = [...selectedIds].filter((id) => !assignedIds.has(id));
    table.selectMembers(failedIds);
    table.openMemberId.set(0);
    await table.pane.returnToFirstPage();
    await table.loadInvoices();
  }

  /** Opens the member who has just got a membership, so that the treasurer can record a payment. */
  private async openAssignedMember(userAccountId: number): Promise<void> {
    await this.updateAfterAssignment();
    const row = this.table.rowOf(userAccountId);
    if (row) {
      await this.selectIndividual(row);
    }
  }

  /** Lets the user change how much a member pays monthly at most, and who pays for them. */
  protected async editAutoPay(contact: Contact): Promise<void> {
    await this.autoPay.editAutoPay(this.table.club(), contact);
  }

  /** Checks whether the person who pays for the member has a card or direct debit. */
  protected async checkPaymentMethod(contact: Contact): Promise<void> {
    const payer = this.table.payerOf(contact) ?? contact;
    const checkMethod = () => this.settlements.checkSinglePaymentMethod(payer, this.table.club());
    await this.loader.withLoader(checkMethod, undefined, { message: 'paymentCentre.checkingMethod' });
  }

  protected async addMembers(): Promise<void> {
    const { AddContactService } = await import('@app/contacts/data/add-contact.service');
    await this.injector.get(AddContactService).showOptions();
  }

  protected async openProductsPage(): Promise<void> {
    await this.navigation.navigateForward('/app/manage/products');
  }
}
