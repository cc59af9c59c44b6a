import {
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  numberAttribute,
  resource,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ChangeSeasonComponent } from '@app/shared/components/change-season.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent, SearchbarCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getSellableIds } from '../../products/data/ordered-options';
import { InvoiceMarkComponent } from '../components/invoice-mark.component';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import {
  type MemberPaymentsRow,
  groupByMembershipStatus,
  groupByPassStatus,
  invoiceStateOf,
} from '../data/payment-groups';
import { toSearchText } from '../data/row-search';
import { createSeasonChoice } from '../data/shown-season';
import { TeamFeesService } from '../data/team-fees.service';
import { TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';
import { membershipPurchase, passFilter, paymentDetails } from '../invoices.screens';

const MEMBERS_PER_STEP = 60;
/** If there are more members than this, the page has a search. */
const MAX_MEMBERS_WITHOUT_SEARCH = 15;

/** Lists the members of a team by whether they have a membership or a pass, still have to pay for it, or have none. */
@Component({
  selector: 'app-team-payments-holders',
  imports: [
    ionic,
    ChangeSeasonComponent,
    DateTimePipe,
    InvoiceMarkComponent,
    LoadingStateComponent,
    MoneyPipe,
    StandardHeaderComponent,
    TeamChoiceComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './team-holders.page.html',
  styles: `
    app-loading-state {
      display: block;
      margin-block-start: var(--space-3);
    }
    .sum {
      display: grid;
      justify-items: end;
    }
    small {
      font: var(--text-note);
      color: var(--ink-soft);
    }
    .required {
      display: flex;
      align-items: center;
      justify-content: space-between;
    }
  `,
})
export class TeamHoldersPage {
  private readonly alerts = inject(AlertsService);
  private readonly clubProducts = inject(ClubProductsService);
  private readonly fees = inject(TeamFeesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly sheets = inject(SheetsService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);
  private readonly rights = inject(RightsService).rights;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly feeType = input.required<'memberships' | 'passes'>();
  readonly contactLabelId = input.required({ transform: numberAttribute });
  /** The id of the member who is open beside the list. */
  readonly openMemberId = input(0);

  protected readonly isPasses = computed(() => this.feeType() === 'passes');
  private readonly productType = computed(() =>
    this.isPasses() ? ProductType.Pass : ProductType.Membership,
  );
  protected readonly seasonChoice = createSeasonChoice();
  private readonly requestedList = computed(() => {
    const season = (this.seasonChoice.season() || undefined)?.clubSeasonId;
    if (!season || !this.teamPayments.isReady()) return undefined;
    return { season, team: this.team(), isPasses: this.isPasses() };
  });
  protected readonly team = computed(() => this.teamPayments.visibleTeamId(this.contactLabelId()));
  /**
   * Whether the list also includes members without a membership or pass. For the whole club, there would be too many.
   */
  protected readonly listsEverybody = computed(() => !this.fees.isWholeClub(this.team()));
  protected readonly isSingleTeam = computed(() => this.team() !== WHOLE_CLUB);
  protected readonly currency = computed(() => this.club().currency);
  /**
   * Whether the user is a treasurer of the club or of a section. Other managers can't see concessions and types of
   * payment.
   */
  protected readonly isTreasurer = computed(() => {
    const { canManagePayments, canManageSectionPayments } = this.rights();
    return canManagePayments || canManageSectionPayments;
  });
  protected readonly canEditProducts = computed(() => this.rights().canEditProducts);

  /** The memberships or passes that the club sells in this season. */
  protected readonly products = resource({
    params: shallowEqualComputed(() => this.requestedList()),
    loader: async ({ params: { season } }) => {
      const products = await this.clubProducts.getProducts(season);
      if (!products) return products;

      const productType = this.productType();
      return products.filter(
        ({ stripeProductTypeId, deletedTimestamp }) =>
          stripeProductTypeId === productType && deletedTimestamp === -1,
      );
    },
  });
  private skipsCache = false;
  protected readonly holders = resource({
    params: shallowEqualComputed(() => this.requestedList()),
    loader: ({ params: { season, team, isPasses } }) =>
      this.fees.getMembersWithInvoices(team, isPasses ? 'pass' : 'membership', season, this.skipsCache),
  });
  /**
   * The date by which the members of the team need a membership. It is -1 if there is no date, 0 if the team requires
   * no membership, and false if a request failed.
   */
  protected readonly requiredDate = resource({
    params: shallowEqualComputed(() => (this.isPasses() ? undefined : this.requestedList())),
    loader: async ({ params: { season, team } }) => {
      const requirements = await this.clubProducts.getSeasonRequiredProducts(season);
      if (!requirements) return requirements;

      const teamRequirement = requirements.stripeProductLabels.find(
        ({ contactLabelId }) => contactLabelId === team,
      );
      return teamRequirement?.requiredDueDate || 0;
    },
  });

  private readonly selectedPassIds = computed(() => this.teamPayments.passProductFilterIds() ?? []);
  protected readonly selectedPasses = computed(() =>
    (this.products.value() || []).filter(({ stripeProductId }) =>
      this.selectedPassIds().includes(stripeProductId),
    ),
  );
  protected readonly hasSearch = computed(
    () => (this.holders.value() || []).length > MAX_MEMBERS_WITHOUT_SEARCH,
  );
  protected readonly searchText = linkedSignal({ source: this.requestedList, computation: () => '' });
  protected readonly groups = computed(() => {
    const searchText = toSearchText(this.searchText().trim());
    const foundHolders = (this.holders.value() || []).filter(({ contact }) =>
      toSearchText(fullName(contact)).includes(searchText),
    );
    // A search also finds members without a membership or pass.
    const listsEverybody = this.listsEverybody() || !!searchText;
    if (!this.isPasses()) return groupByMembershipStatus(foundHolders, listsEverybody);

    const selectedIds = new Set(this.selectedPasses().flatMap(getSellableIds));
    const isForSelectedPass = ({ invoiceProducts: [line] }: Invoice) =>
      !selectedIds.size || selectedIds.has(line?.stripeProductId ?? 0);
    const holdersOfSelected = foundHolders.map((holder) => ({
      ...holder,
      invoices: holder.invoices.filter(isForSelectedPass),
    }));
    return groupByPassStatus(holdersOfSelected, listsEverybody);
  });
  /**
   * The number of members that are shown. More are added while the user scrolls, because thousands would slow down a
   * phone.
   */
  protected readonly shownHolderCount = linkedSignal({
    source: this.requestedList,
    computation: () => MEMBERS_PER_STEP,
  });
  protected readonly holderCount = computed(() =>
    this.groups().reduce((count, { rows }) => count + rows.length, 0),
  );
  protected readonly shownGroups = computed(() => {
    let remainingRows = this.shownHolderCount();
    return this.groups().flatMap(({ group, rows }) => {
      if (remainingRows <= 0) return [];

      const shownRows = rows.slice(0, remainingRows);
      remainingRows -= shownRows.length;
      return [{ group, count: rows.length, rows: shownRows }];
    });
  });
  /** The reason why there is no list, as the last part of a translation key, or an empty text. */
  protected readonly emptyReason = computed(() => {
    if (this.seasonChoice.season() === null) return 'noSeasons';

    const products = this.products.value();
    const holders = this.holders.value();
    const sellsNone = !!products && !products.length;
    const hasNoInvoices = !!holders && holders.every(({ invoices }) => !invoices.length);
    // If the club sells no memberships or passes, it is useless to list all members as having none.
    return sellsNone && hasNoInvoices ? 'noProducts' : '';
  });
  protected readonly fullName = fullName;

  constructor() {
    // Load the list again when a payment changes on the page of a member, which can be open beside this list.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reloadHolders());
    // When users open the list of passes for the first time, ask which passes they want to see.
    effect(() => {
      const hasNeverChosen = this.isPasses() && this.teamPayments.passProductFilterIds() === undefined;
      const hasSeveralPasses = (this.products.value() || []).length > 1;
      const hasInvoices = (this.holders.value() || []).some(({ invoices }) => invoices.length);
      if (hasNeverChosen && hasSeveralPasses && hasInvoices) {
        untracked(() => void this.choosePasses());
      }
    });
  }

  /** Returns the concession of a membership, and how it was paid or that it is still due. */
  protected paymentSummary(invoices: Invoice[]): string {
    const [firstInvoice] = invoices;
    if (!firstInvoice) return '';

    const { paymentType, amountCash, invoiceProducts } = firstInvoice;
    const [line] = invoiceProducts;
    const texts = [
      line?.concession?.concessionType,
      this.language.text(
        paymentType ? `payments.types.${paymentType}` : `teamPayments.states.${invoiceStateOf(firstInvoice)}`,
      ),
    ];
    const isPaidInOneGo = invoices.length === 1 && paymentType === 'CASH';
    if (isPaidInOneGo && amountCash !== line?.costCash) {
      texts.push(this.language.text('teamPayments.cashChanged'));
    }
    return texts.filter(Boolean).join(' · ');
  }

  /** Returns the new amount of an invoice that a treasurer has changed, with the reason. */
  protected adjustmentText(invoice: Invoice, instalmentCount = 1): string {
    const { amount, amountCash = amount, currency, notes } = invoice;
    const card = this.money.format(amount, currency);
    const cash = this.money.format(amountCash, currency);
    const prices = cash === card ? card : this.language.text('teamPayments.cardOrCash', { card, cash });
    const text = `${this.language.text('payments.adjusted')}: ${prices}`;
    if (instalmentCount <= 1) return `${text}. ${notes}`;

    const firstOfSeveral = this.language.text('teamPayments.firstOf', { count: instalmentCount });
    return `${text} (${firstOfSeveral}). ${notes}`;
  }

  protected setSearchText({ detail }: SearchbarCustomEvent): void {
    this.searchText.set(detail.value ?? '');
  }

  protected async showMore({ target }: InfiniteScrollCustomEvent): Promise<void> {
    this.shownHolderCount.update((count) => count + MEMBERS_PER_STEP);
    await target.complete();
  }

  protected async choosePasses(): Promise<void> {
    const previousIds = this.selectedPassIds();
    const result = await this.modals.open(
      passFilter,
      { passProducts: this.products.value() || [], passProductFilterIds: previousIds },
      { ...bottomSheet, backdropDismiss: false },
    );
    this.teamPayments.passProductFilterIds.set(result?.selected ?? previousIds);
  }

  protected async openHolder({ contact, invoices }: MemberPaymentsRow): Promise<void> {
    // Coaches can collect payments for memberships, but not for passes.
    if (this.isPasses() && !this.isTreasurer()) {
      await this.toasts.presentToast('teamPayments.membershipsPage.onlyAdmins');
    } else if (invoices.length && this.isPasses()) {
      await this.teamPayments.openMember(this.feeType(), this.team(), contact);
    } else if (invoices.length) {
      const inputs = { contact, invoices, kind: this.feeType(), contactLabelId: this.team() };
      await this.modals.open(paymentDetails, inputs, sidePanel);
    } else if (this.isTreasurer()) {
      await this.offerToAssign(contact);
    }
  }

  /** Offers to assign a membership or pass to a member who has none, or to open all of their payments. */
  private async offerToAssign(contact: Contact): Promise<void> {
    const action = await this.sheets.ask(`teamPayments.options.${this.feeType()}`, {
      all: 'teamPayments.options.all',
      set: `teamPayments.options.set${this.feeType()}`,
    });
    if (action === 'all') {
      await this.teamPayments.openMember(this.feeType(), this.team(), contact);
    } else if (action === 'set') {
      const inputs = {
        targetUserAccountId: contact.userAccountId,
        adminView: true,
        invoices: [],
        onlyShowProductTypeId: this.productType(),
        clubSeason: this.seasonChoice.season() || undefined,
      };
      await this.modals.open(membershipPurchase, inputs, { ...sidePanel, hasPageStack: true });
    }
  }

  /** Explains the date by which members need a membership, and offers to open the page where it can be changed. */
  protected async explainDueDate(): Promise<void> {
    const readers = this.canEditProducts() ? 'Admins' : 'NonAdmins';
    const answer = await this.alerts.ask(undefined, `teamPayments.membershipsPage.dueDateExplain${readers}`, {
      go: `teamPayments.membershipsPage.${this.nextStep()}`,
      cancel: 'Ok',
    });
    if (answer) {
      await this.openNextStep();
    }
  }

  protected nextStep(): 'manageProducts' | 'contactClubAdmin' {
    return this.canEditProducts() ? 'manageProducts' : 'contactClubAdmin';
  }

  protected async openNextStep(): Promise<void> {
    const urlPrefix = this.resolution.isMobileResolution ? '' : 'md/';
    const productsPage = `/app/manage/${urlPrefix}products`;
    await this.navigation.navigateForward(
      this.canEditProducts() ? productsPage : '/app/contacts/contactAdmins',
    );
  }

  protected retryLoading(): void {
    this.seasonChoice.reloadSeasons();
    this.products.reload();
    this.reloadHolders();
  }

  private reloadHolders(): void {
    this.skipsCache = true;
    this.holders.reload();
  }
}
