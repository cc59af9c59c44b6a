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
import { contactDetail } from '@app/member/member.screens';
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
  private readonly cps = inject(ClubProductsService);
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
  /** Former members can't get messages or memberships. */
  protected readonly isCurrentMember = ({ contact }: MembershipRow) => !isDeletedMember(contact);
  protected readonly hasNoSeason = signal(false);
  private readonly hostElement = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The code of the club whose payments this page shows. If the user opens another club, the page closes. */
  private initialClubCode = '';

  protected readonly formerMemberTotals = computed(() => {
    const rows = this.table.hiddenFormerMembers();
    const { moneyReceived, moneyDue, moneyInvoicedNotPaid } = membershipSummary(rows);
    const format = (amount: number) => this.money.format(amount, this.table.currency());
    return {
      count: rows.length,
      received: format(moneyReceived),
      due: format(sumAmounts([moneyDue, moneyInvoicedNotPaid])),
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
    return columnDisplayOrder
      .filter((key) => {
        const isOverdue = this.table.statusFilter() === 'overdue';
        if (key === 'dueDate') return isOverdue;
        return columns[key]?.visible;
      })
      .map((key) => ({ key, width: columns[key]?.width ?? 96 }));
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
    // Members who are no longer in the table are deselected, so that nobody assigns a membership to them by mistake.
    effect(() => {
      const listed = new Set(table.rows()?.map(this.rowId));
      if (table.rows()) {
        untracked(() => this.deselectMissingMembers(listed));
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
    if (this.initialClubCode) {
      if (this.initialClubCode !== club) {
        await this.navigation.navigateRoot('/app/dashboard');
      }
      return;
    }

    this.initialClubCode = club;
    await this.table.pane.setRootPage(membershipTools, {});
    if (!(await this.currencies.ensure())) {
      void this.toasts.presentToast('manageClub.editProduct.currencyRequired');
      await this.navigation.navigateRoot('/app/manage');
      return;
    }

    await this.table.prepareTable();
    await this.openInitialSeason();
  }

  private async openInitialSeason(): Promise<void> {
    const season = (await this.previouslyOpenSeason()) ?? (await this.cps.getCurrentClubSeason());
    if (this.initialClubCode !== this.table.club().club) return;

    this.table.hasLoadingFailed.set(season === false);
    if (season === false) return;

    if (!season) {
      await this.seasonRequired();
    } else {
      await this.table.openSeason(season);
    }
    await this.askForSections();
  }

  /**
   * Returns the season that the user opened last, unless the club has archived it since. Nobody may assign memberships
   * of an archived season by mistake.
   */
  private async previouslyOpenSeason(): Promise<ClubSeason | undefined> {
    const last = this.centre.currentSeason;
    if (!last || isArchivedSeason(last)) return last;
    const seasons = (await this.cps.getAllClubSeasons({ remembered: true })) || [];
    const now = seasons.find(({ clubSeasonId }) => clubSeasonId === last.clubSeasonId);
    return now && isArchivedSeason(now) ? undefined : last;
  }

  protected async retryLoading(): Promise<void> {
    if (!this.table.members()) {
      await this.centre.loadMembers();
    }
    if (!this.table.hasLoadingFailed()) return;
    await (this.table.season() ? this.table.loadInvoices(true) : this.openInitialSeason());
  }

  /** Offers to create a season, because memberships need one. */
  private async seasonRequired(): Promise<void> {
    this.hasNoSeason.set(true);
    if (!this.rights().canManagePayments) return;
    const isSure = await this.alerts.confirm(
      'manageClub.products.defineClubSeason',
      'manageClub.products.defineClubSeasonExplain',
      'paymentCentre.continue',
    );
    if (isSure) {
      await this.createSeason();
    }
  }

  protected async createSeason(): Promise<void> {
    const season = await this.seasonSettings.createEditClubSeason();
    if (!season) return;
    this.hasNoSeason.set(false);
    this.table.openNewSeason(season);
  }

  /** Asks which sections the tables of the payment centre should show, unless the user has already chosen some. */
  private async askForSections(): Promise<void> {
    // The user may have left the page meanwhile.
    if (this.table.selectedSections() || this.hasNoSeason() || !this.isPageVisible()) return;

    this.centre.setCurrentClubSection([]);
    if (await this.centre.clubSectionMenu(true)) return;

    const labels = this.table.allLabels() ?? [];
    if (!labels.length || labels.some((label) => label.displayAddressBook && isLive(label))) return;

    const [header, message] = ['paymentCentre.clubSectionsMissing', 'paymentCentre.clubSectionsMissingText'];
    const isRead = await this.alerts.ask(header, message, { cancel: '', ok: 'Ok' });
    if (isRead && this.table.isAdministrator()) {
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
    const change = { by: 'showDeleted', value: true } as const;
    this.table.setMemberFilter(change.by, change.value);
    this.paneMessages.mainWindowEvents.next({ action: 'narrow', ...change });
  }

  protected chooseSections(): Promise<boolean> {
    return this.centre.clubSectionMenu(true);
  }

  protected async changeSeason(): Promise<void> {
    const seasons = this.table.seasons().map((season) => ({ label: season.title, value: season }));
    const chosen = await this.sheets.choose('paymentCentre.season', seasons);
    if (!chosen || chosen.clubSeasonId === this.table.season()?.clubSeasonId) return;

    this.table.changeSeason(chosen);
    if (this.table.isWritingMessage()) return;

    this.table.openMemberId.set(0);
    this.selectMembers([]);
  }

  private deselectMissingMembers(listed: ReadonlySet<number>): void {
    const { table } = this;
    const kept = [...table.selectedMemberIds()].filter((id) => listed.has(id));
    if (kept.length < table.selectedMemberIds().size && !table.isWritingMessage()) {
      this.selectMembers(kept);
    }
  }

  protected optInAnswer(row: MembershipRow): 'in' | 'out' | undefined {
    return seasonAnswerOf(row, this.table.club());
  }

  protected hideSearchHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  /** If the user taps the filter for overdue payments again, the table is sorted by due date. */
  protected sortOverdueByDate(segment: StatusFilter): void {
    if (segment === 'overdue' && this.table.statusFilter() === segment) {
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
    await tools.find((tool) => tool.action === action)?.run(this.table, this.injector);
  }

  protected async selectIndividual({ contact, invoices }: MembershipRow): Promise<void> {
    const { table } = this;
    if (table.isWritingMessage()) return;
    if (isDeletedMember(contact)) return this.openFormerMember(contact, invoices);
    if (!(await table.pane.canLeave())) return;
    if (table.openMemberId() === contact.userAccountId) {
      table.openMemberId.set(0);
      return table.pane.returnToFirstPage();
    }

    table.openMemberId.set(contact.userAccountId);
    await table.pane.openPage(contactDetail, {
      contactId: contact.userAccountId,
      contact,
      adminView: true,
      invoices,
      adminSource: 'paymentsCenter',
    });
  }

  /** Shows the payments of a former member. The table doesn't have their name, but the device may still know it. */
  private async openFormerMember(contact: Contact, invoices: Invoice[]): Promise<void> {
    const { deleted, userAccountId } = contact;
    const known = { ...contact, ...this.addressBook.getContactSync(userAccountId), deleted };
    await this.modals.open(paymentDetails, { contact: known, invoices, kind: 'memberships' }, sidePanel);
  }

  protected setMemberSelected({ contact }: MembershipRow, isTicked: boolean): void {
    const others = [...this.table.selectedMemberIds()].filter((id) => id !== contact.userAccountId);
    this.selectMembers(isTicked ? [...others, contact.userAccountId] : others);
  }

  /** Selects members. The pane beside the table then offers to assign a membership to them. */
  protected selectMembers(ids: number[]): void {
    const { table } = this;
    table.selectMembers(ids);
    if (table.isWritingMessage()) return;
    if (!ids.length) return void table.pane.returnToFirstPage();

    table.openMemberId.set(0);
    // On a narrow screen, the pane would cover the table while the user is still selecting members.
    if (!this.isCramped()) {
      void this.openMembershipPurchase();
    }
  }

  protected async openMembershipPurchase(): Promise<void> {
    const { table } = this;
    if (table.pane.isShowing(membershipPurchase)) return table.pane.isOpen.set(true);
    if (!(await table.pane.canLeave())) return;
    await table.pane.openPage(membershipPurchase, {
      targetUserAccountId: this.account.getCurrentUser().userAccountId,
      multiSelect: true,
      adminView: true,
      clubSeason: table.season(),
      callBack: (outcome: MembershipOutcome) => void this.updateAfterAssignment(outcome),
    });
  }

  /** Opens the memberships to assign to a member. The new one replaces their unpaid invoices. */
  protected async assignMembership({ contact, invoices }: MembershipRow): Promise<void> {
    this.table.openMemberId.set(contact.userAccountId);
    await this.table.pane.openPage(membershipPurchase, {
      targetUserAccountId: contact.userAccountId,
      adminView: true,
      clubSeason: this.table.season(),
      invoices: invoices.filter(({ paidTimestamp }) => paidTimestamp === -1),
      callBack: () => void this.openAssignedMember(contact.userAccountId),
    });
  }

  /** Updates the table after a membership was assigned. */
  private async updateAfterAssignment(outcome?: MembershipOutcome): Promise<void> {
    const { table } = this;
    const done = outcome?.byMember ? new Set(outcome.byMember.keys()) : table.selectedMemberIds();
    table.selectMembers([...table.selectedMemberIds()].filter((id) => !done.has(id)));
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
    const work = () => this.settlements.checkSinglePaymentMethod(payer, this.table.club());
    await this.loader.withLoader(work, undefined, { message: 'paymentCentre.checkingMethod' });
  }

  protected async addMembers(): Promise<void> {
    const { AddContactService } = await import('@app/contacts/data/add-contact.service');
    await this.injector.get(AddContactService).showOptions();
  }

  protected async openProductsPage(): Promise<void> {
    await this.navigation.navigateForward('/app/manage/products');
  }
}
