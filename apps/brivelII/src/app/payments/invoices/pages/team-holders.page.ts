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
import type { Invoice } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent, SearchbarCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { soldIds } from '../../products/data/ordered-options';
import { InvoiceMarkComponent } from '../components/invoice-mark.component';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import {
  type MemberPaymentsRow,
  groupByMembershipStatus,
  groupByPassStatus,
  invoiceStateOf,
} from '../data/holders';
import { toSearchText } from '../data/row-search';
import { createSeasonChoice } from '../data/shown-season';
import { TeamFeesService } from '../data/team-fees.service';
import { TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';
import { membershipPurchase, passFilter, paymentDetails } from '../invoices.screens';

const STEP = 60;
/** With more members than this, the page shows a search. */
const LONG = 15;

/** Lists who in a team has a membership or a pass, who still has to pay for one, and who has none. */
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
  private readonly cps = inject(ClubProductsService);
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
  private readonly type = computed(() => (this.isPasses() ? ProductType.Pass : ProductType.Membership));
  protected readonly shown = createSeasonChoice();
  private readonly asked = computed(() => {
    const season = (this.shown.season() || undefined)?.clubSeasonId;
    if (!season || !this.teamPayments.isReady()) return undefined;
    return { season, team: this.team(), isPasses: this.isPasses() };
  });
  protected readonly team = computed(() => this.teamPayments.visibleTeamId(this.contactLabelId()));
  /** Whether to include members without a membership or pass. For the whole club, there would be too many. */
  private readonly listsAll = computed(() => !this.fees.isWholeClub(this.team()));
  protected readonly isTeam = computed(() => this.team() !== WHOLE_CLUB);
  protected readonly currency = computed(() => this.club().currency);
  /**
   * Whether the user is a treasurer of the club or of a section. Only they can see concessions and types of payment.
   */
  protected readonly isTreasurer = computed(() => {
    const { canManagePayments, canManageSectionPayments } = this.rights();
    return canManagePayments || canManageSectionPayments;
  });
  protected readonly mayEdit = computed(() => this.rights().canEditProducts);

  /** The memberships or passes that the club sells in this season. */
  protected readonly products = resource({
    params: shallowEqualComputed(() => this.asked()),
    loader: async ({ params: { season } }) => {
      const [all, type] = [await this.cps.getProducts(season), this.type()];
      return (
        all &&
        all.filter(
          ({ stripeProductTypeId, deletedTimestamp }) =>
            stripeProductTypeId === type && deletedTimestamp === -1,
        )
      );
    },
  });
  private isForced = false;
  protected readonly loading = resource({
    params: shallowEqualComputed(() => this.asked()),
    loader: ({ params: { season, team, isPasses } }) =>
      this.fees.getMembersWithInvoices(team, isPasses ? 'pass' : 'membership', season, this.isForced),
  });
  /**
   * The date by which the team's members need a membership: -1 if there is no date, and 0 if the team requires none.
   */
  protected readonly requiredBy = resource({
    params: shallowEqualComputed(() => (this.isPasses() ? undefined : this.asked())),
    loader: async ({ params: { season, team } }) => {
      const required = await this.cps.getSeasonRequiredProducts(season);
      const row =
        required && required.stripeProductLabels.find(({ contactLabelId }) => contactLabelId === team);
      return required && ((row && row.requiredDueDate) || 0);
    },
  });

  /** The ids of the selected passes. */
  private readonly wanted = computed(() => this.teamPayments.passProductFilterIds() ?? []);
  protected readonly chosenPasses = computed(() =>
    (this.products.value() || []).filter(({ stripeProductId }) => this.wanted().includes(stripeProductId)),
  );
  protected readonly isLong = computed(() => (this.loading.value() || []).length > LONG);
  protected readonly typed = linkedSignal({ source: this.asked, computation: () => '' });
  protected readonly groups = computed(() => {
    const typed = toSearchText(this.typed().trim());
    const holders = (this.loading.value() || []).filter(({ contact }) =>
      toSearchText(fullName(contact)).includes(typed),
    );
    // A search also finds members without a membership or pass.
    const listsAll = this.listsAll() || !!typed;
    if (!this.isPasses()) return groupByMembershipStatus(holders, listsAll);

    const wanted = new Set(this.chosenPasses().flatMap(soldIds));
    const fits = ({ invoiceProducts: [line] }: Invoice) =>
      !wanted.size || wanted.has(line?.stripeProductId ?? 0);
    const narrowed = holders.map((one) => ({ ...one, invoices: one.invoices.filter(fits) }));
    return groupByPassStatus(narrowed, listsAll);
  });
  /**
   * The number of members to show. More are added while the user scrolls, because thousands would slow down a phone.
   */
  protected readonly limit = linkedSignal({ source: this.asked, computation: () => STEP });
  protected readonly holderCount = computed(() =>
    this.groups().reduce((count, { rows }) => count + rows.length, 0),
  );
  protected readonly shownGroups = computed(() => {
    let left = this.limit();
    return this.groups().flatMap(({ group, rows }) => {
      if (left <= 0) return [];
      const part = { group, count: rows.length, rows: rows.slice(0, left) };
      left -= rows.length;
      return [part];
    });
  });
  /** The key of the message that says why the list is empty. */
  protected readonly missing = computed(() => {
    if (this.shown.season() === null) return 'noSeasons';
    const products = this.products.value();
    // If the club sells no such product, a list of members without one is useless.
    const holders = this.loading.value();
    const hasNone = !!holders && holders.every(({ invoices }) => !invoices.length);
    return products && !products.length && hasNone ? 'noProducts' : '';
  });
  protected readonly nameOf = fullName;

  constructor() {
    // A payment may also change on the page of a member, beside this list or over it.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reload());
    // On their first visit, users choose the passes that they want to see.
    effect(() => {
      const isOpen = this.isPasses() && this.teamPayments.passProductFilterIds() === undefined;
      const { length: count } = this.products.value() || [];
      const hasInvoices = (this.loading.value() || []).some(({ invoices }) => invoices.length);
      if (isOpen && count > 1 && hasInvoices) {
        untracked(() => void this.choosePasses());
      }
    });
  }

  /** The concession, and how the membership was paid. */
  protected details(invoices: Invoice[]): string {
    const [first] = invoices;
    if (!first) return '';

    const { paymentType, amountCash } = first;
    const line = first.invoiceProducts[0];
    const isOtherCash = invoices.length === 1 && paymentType === 'CASH' && amountCash !== line?.costCash;
    return [
      line?.concession?.concessionType,
      this.language.text(
        paymentType ? `payments.types.${paymentType}` : `teamPayments.states.${invoiceStateOf(first)}`,
      ),
      isOtherCash ? this.language.text('teamPayments.cashChanged') : '',
    ]
      .filter(Boolean)
      .join(' · ');
  }

  /** The amount that somebody has changed by hand, with the reason. */
  protected adjusted({ amount, amountCash = amount, currency, notes }: Invoice, count = 1): string {
    const [card, cash] = [amount, amountCash].map((one) => this.money.format(one, currency));
    const sums = cash === card ? card : this.language.text('teamPayments.cardOrCash', { card, cash });
    const more = count > 1 ? ` (${this.language.text('teamPayments.firstOf', { count })})` : '';
    return `${this.language.text('payments.adjusted')}: ${sums}${more}. ${notes}`;
  }

  protected search({ detail }: SearchbarCustomEvent): void {
    this.typed.set(detail.value ?? '');
  }

  protected async more({ target }: InfiniteScrollCustomEvent): Promise<void> {
    this.limit.update((limit) => limit + STEP);
    await target.complete();
  }

  protected async choosePasses(): Promise<void> {
    const passProducts = this.products.value() || [];
    const chosen = this.wanted();
    const result = await this.modals.open(
      passFilter,
      { passProducts, passProductFilterIds: chosen },
      { ...bottomSheet, backdropDismiss: false },
    );
    this.teamPayments.passProductFilterIds.set(result?.selected ?? chosen);
  }

  protected async open(row: MemberPaymentsRow): Promise<void> {
    // Coaches can collect payments for memberships, but not for passes.
    if (this.isPasses() && !this.isTreasurer()) {
      return this.toasts.presentToast('teamPayments.membershipsPage.onlyAdmins');
    }

    const { contact, invoices } = row;
    if (invoices.length && this.isPasses()) {
      return this.teamPayments.openMember(this.feeType(), this.team(), contact);
    }
    if (invoices.length) {
      const inputs = { contact, invoices, kind: this.feeType(), contactLabelId: this.team() };
      await this.modals.open(paymentDetails, inputs, sidePanel);
      return;
    }
    if (!this.isTreasurer()) return;

    const way = await this.sheets.ask(`teamPayments.options.${this.feeType()}`, {
      all: 'teamPayments.options.all',
      set: `teamPayments.options.set${this.feeType()}`,
    });
    if (way === 'all') {
      await this.teamPayments.openMember(this.feeType(), this.team(), contact);
    }
    if (way !== 'set') return;

    const inputs = { targetUserAccountId: contact.userAccountId, adminView: true, invoices: [] };
    await this.modals.open(
      membershipPurchase,
      { ...inputs, onlyShowProductTypeId: this.type(), clubSeason: this.shown.season() || undefined },
      { ...sidePanel, stack: true },
    );
  }

  /** Explains the due date, and how to change it. */
  protected async dueDateInfo(): Promise<void> {
    const isEditor = this.mayEdit();
    const who = isEditor ? 'Admins' : 'NonAdmins';
    const goesOn = await this.alerts.ask(undefined, `teamPayments.membershipsPage.dueDateExplain${who}`, {
      go: `teamPayments.membershipsPage.${this.nextStep()}`,
      cancel: 'Ok',
    });
    if (goesOn) {
      await this.goOn();
    }
  }

  protected nextStep(): 'manageProducts' | 'contactClubAdmin' {
    return this.mayEdit() ? 'manageProducts' : 'contactClubAdmin';
  }

  protected async goOn(): Promise<void> {
    const device = this.resolution.isMobileResolution ? '' : 'md/';
    await this.navigation.navigateForward(
      this.mayEdit() ? `/app/manage/${device}products` : '/app/contacts/contactAdmins',
    );
  }

  protected again(): void {
    this.shown.reloadSeasons();
    this.products.reload();
    this.reload();
  }

  private reload(): void {
    this.isForced = true;
    this.loading.reload();
  }
}
