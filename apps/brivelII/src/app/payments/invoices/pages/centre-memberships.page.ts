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

/** The table of memberships in the payment centre: who has one, and what members still owe. */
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

  /** Whether the tools cover the table, because the screen is too narrow for both. */
  protected readonly isCramped = toSignal(inject(ResolutionService).isTooNarrowForTables, {
    requireSync: true,
  });
  protected readonly segments = statusFilters;
  protected readonly isKeyword = isMembershipKeyword;
  protected readonly sortKeys = sortKeyOfColumn;
  protected readonly sums = ['amount', 'total'];
  protected readonly held = [...this.sums, 'status'];
  protected readonly idOf = ({ contact }: MembershipRow) => contact.userAccountId;
  protected readonly nameOf = ({ contact }: MembershipRow) => fullName(contact);
  /** Former members can't get messages or memberships. */
  protected readonly isMember = ({ contact }: MembershipRow) => !isDeletedMember(contact);
  protected readonly hasNoSeason = signal(false);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The code of the club for which the page was opened. */
  private entered = '';

  protected readonly leftOut = computed(() => {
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
  protected readonly isFounderAlone = computed(() => {
    const rows = this.table.rows();
    const { userAccountId } = this.account.getCurrentUser();
    return !!rows?.every(({ contact, status }) => contact.userAccountId === userAccountId && !status);
  });
  protected readonly visible = computed(() => {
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
        untracked(() => void this.enter(club));
      }
    });
    // Members who are no longer in the table are deselected, so that nobody assigns a membership to them by mistake.
    effect(() => {
      const listed = new Set(table.rows()?.map(this.idOf));
      if (table.rows()) {
        untracked(() => this.forgetOthers(listed));
      }
    });
    // Payments that are recorded beside the table change its rows.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => void table.refreshInvoices());
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => {
      // Ignores messages while the page is hidden, because another page may have a table of its own.
      if (this.isInSight()) {
        void this.hear(message);
      }
    });
  }

  readonly canDeactivate = createUnsavedChangesGuard();

  private isInSight(): boolean {
    return isElementVisible(this.host.closest('.panes'));
  }

  private async enter(club: string): Promise<void> {
    if (this.entered) {
      if (this.entered !== club) {
        await this.navigation.navigateRoot('/app/dashboard');
      }
      return;
    }

    this.entered = club;
    await this.table.pane.setRootPage(membershipTools, {});
    if (!(await this.currencies.ensure())) {
      void this.toasts.presentToast('manageClub.editProduct.currencyRequired');
      await this.navigation.navigateRoot('/app/manage');
      return;
    }

    await this.table.prepareTable();
    await this.findSeason();
  }

  private async findSeason(): Promise<void> {
    const season = (await this.lastSeason()) ?? (await this.cps.getCurrentClubSeason());
    if (this.entered !== this.table.club().club) return;

    this.table.hasLoadingFailed.set(season === false);
    if (season === false) return;

    if (!season) {
      await this.seasonRequired();
    }
    // If the invoices can't be loaded, the page shows an error, so it asks nothing else.
    else {
      await this.table.openSeason(season);
    }
    await this.offerSections();
  }

  /**
   * Returns the season that was open before. If the club has archived it meanwhile, the table must not assign its
   * memberships.
   */
  private async lastSeason(): Promise<ClubSeason | undefined> {
    const last = this.centre.currentSeason;
    if (!last || isArchivedSeason(last)) return last;
    const seasons = (await this.cps.getAllClubSeasons({ remembered: true })) || [];
    const now = seasons.find(({ clubSeasonId }) => clubSeasonId === last.clubSeasonId);
    return now && isArchivedSeason(now) ? undefined : last;
  }

  protected async tryAgain(): Promise<void> {
    if (!this.table.members()) {
      await this.centre.loadMembers();
    }
    if (!this.table.hasLoadingFailed()) return;
    await (this.table.season() ? this.table.loadInvoices(true) : this.findSeason());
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

  /** Asks once for the sections to show. All tables of the payment centre share the selection. */
  private async offerSections(): Promise<void> {
    // The user may have left the page meanwhile.
    if (this.table.selectedSections() || this.hasNoSeason() || !this.isInSight()) return;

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

  /** The sections that the user can choose from. With a single one, there is no choice. */
  protected readonly kept = resource({
    params: shallowEqualComputed(() => this.table.club().club || undefined),
    loader: () => this.centre.getClubSectionsAsTreasurer(),
  });

  /** Shows former members, and updates the switch in the tools beside the table. */
  protected showLeftOut(): void {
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
    // The pane still shows a member of the previous season.
    if (this.table.isWritingMessage()) return;

    this.table.openMemberId.set(0);
    this.setTicked([]);
  }

  private forgetOthers(listed: ReadonlySet<number>): void {
    const { table } = this;
    const kept = [...table.selectedMemberIds()].filter((id) => listed.has(id));
    if (kept.length < table.selectedMemberIds().size && !table.isWritingMessage()) {
      this.setTicked(kept);
    }
  }

  protected optedIn(row: MembershipRow): 'in' | 'out' | undefined {
    return seasonAnswerOf(row, this.table.club());
  }

  protected hideHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  /** If the user taps the filter for overdue payments again, the table is sorted by due date. */
  protected turnRound(segment: StatusFilter): void {
    if (segment === 'overdue' && this.table.statusFilter() === segment) {
      this.table.sortBy('overdueDate');
    }
  }

  protected sortBy(key: string): void {
    this.table.sortBy(key as MembershipSortKey);
  }

  private async hear(message: RightBarMessage): Promise<void> {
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
      await this.use(message.action);
    }
  }

  protected async use(action: RightBarMessage['action']): Promise<void> {
    await tools.find((tool) => tool.action === action)?.run(this.table, this.injector);
  }

  protected async selectIndividual({ contact, invoices }: MembershipRow): Promise<void> {
    const { table } = this;
    if (table.isWritingMessage()) return;
    if (isDeletedMember(contact)) return this.showLeft(contact, invoices);
    if (!(await table.pane.canLeave())) return;
    if (table.openMemberId() === contact.userAccountId) {
      table.openMemberId.set(0);
      return table.pane.clear();
    }

    table.openMemberId.set(contact.userAccountId);
    await table.pane.show(contactDetail, {
      contactId: contact.userAccountId,
      contact,
      adminView: true,
      invoices,
      adminSource: 'paymentsCenter',
    });
  }

  /** Shows the payments of a former member. The device may still know their name. */
  private async showLeft(contact: Contact, invoices: Invoice[]): Promise<void> {
    const { deleted, userAccountId } = contact;
    const known = { ...contact, ...this.addressBook.getContactSync(userAccountId), deleted };
    await this.modals.open(paymentDetails, { contact: known, invoices, kind: 'memberships' }, sidePanel);
  }

  protected check({ contact }: MembershipRow, isTicked: boolean): void {
    const others = [...this.table.selectedMemberIds()].filter((id) => id !== contact.userAccountId);
    this.setTicked(isTicked ? [...others, contact.userAccountId] : others);
  }

  /** Selects members. The pane beside the table then offers to assign a membership to them. */
  protected setTicked(ids: number[]): void {
    const { table } = this;
    table.selectMembers(ids);
    if (table.isWritingMessage()) return;
    if (!ids.length) return void table.pane.clear();

    table.openMemberId.set(0);
    // If the pane covers the table, it only opens when the user has selected everybody.
    if (!this.isCramped()) {
      void this.openPurchase();
    }
  }

  protected async openPurchase(): Promise<void> {
    const { table } = this;
    if (table.pane.shows(membershipPurchase)) return table.pane.isOpen.set(true);
    if (!(await table.pane.canLeave())) return;
    await table.pane.show(membershipPurchase, {
      targetUserAccountId: this.account.getCurrentUser().userAccountId,
      multiSelect: true,
      adminView: true,
      clubSeason: table.season(),
      callBack: (outcome: MembershipOutcome) => void this.assigned(outcome),
    });
  }

  /** Assigns a membership to one member, or replaces an unpaid one. */
  protected async assignMembership({ contact, invoices }: MembershipRow): Promise<void> {
    this.table.openMemberId.set(contact.userAccountId);
    await this.table.pane.show(membershipPurchase, {
      targetUserAccountId: contact.userAccountId,
      adminView: true,
      clubSeason: this.table.season(),
      invoices: invoices.filter(({ paidTimestamp }) => paidTimestamp === -1),
      callBack: () => void this.assignedTo(contact.userAccountId),
    });
  }

  /** Updates the table after a membership was assigned. */
  private async assigned(outcome?: MembershipOutcome): Promise<void> {
    const { table } = this;
    const done = outcome?.byMember ? new Set(outcome.byMember.keys()) : table.selectedMemberIds();
    table.selectMembers([...table.selectedMemberIds()].filter((id) => !done.has(id)));
    table.openMemberId.set(0);
    await table.pane.clear();
    await table.loadInvoices();
  }

  /** Opens the member, so that the treasurer can record a payment. */
  private async assignedTo(userAccountId: number): Promise<void> {
    await this.assigned();
    const row = this.table.rowOf(userAccountId);
    if (row) {
      await this.selectIndividual(row);
    }
  }

  /** Changes a member's monthly limit and payer. */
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

  protected async createMembership(): Promise<void> {
    await this.navigation.navigateForward('/app/manage/products');
  }
}
