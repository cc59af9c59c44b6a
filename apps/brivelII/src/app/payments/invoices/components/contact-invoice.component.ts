import {
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import {
  amountDue,
  canWithdrawOrder,
  cashCollectorId,
  chargedAmount,
  hasSinglePrice,
  instalmentNumber,
  invoiceLines,
  isArchivedSeason,
  isCashOnly,
  isOwed,
  isPastDue,
  isPayable,
  isPayableInApp,
  isPaymentExpected,
  planTotal,
} from '@common/invoices';
import { dependantIdsOf, fullName, isLive, relativeIds } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { getProductTitle, getSelectedOption } from '../../accounts/data/statements';
import { confirmPayments } from '../../checkout/checkout.screens';
import { InvoiceMenuService } from '../data/invoice-menu.service';
import { InvoiceOptionsService } from '../data/invoice-options.service';
import { paymentStatusKey } from '../data/invoice-state';
import { JoinedTeamsService } from '../data/joined-teams.service';
import { PaymentUtilsService } from '../data/payment-utils.service';
import { memberShownOnInvoice } from '../data/shown-member';
import { invoiceDetail } from '../invoices.screens';
import { EarlierGiftsComponent } from './earlier-gifts.component';

/** The types of products whose invoices can have their own description, such as the reason for a fine. */
const typesWithDescription: number[] = [
  ProductType.Membership,
  ProductType.MatchFee,
  ProductType.Fine,
  ProductType.Donation,
];

/** An invoice as a card, for the lists of payments. */
@Component({
  selector: 'app-contact-invoice',
  imports: [
    ionic,
    DateTimePipe,
    DependantInEventComponent,
    EarlierGiftsComponent,
    EventCardComponent,
    MoneyPipe,
    SafePipe,
    ThrottleClickDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './contact-invoice.component.html',
  styleUrl: './contact-invoice.component.css',
  host: { '[attr.aria-current]': 'selectable() && selected() === invoice().stripeInvoiceId || null' },
})
export class ContactInvoiceComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly menu = inject(InvoiceMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly options = inject(InvoiceOptionsService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly sheets = inject(SheetsService);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly joinedTeams = inject(JoinedTeamsService);
  private readonly memberUpdates = toSignal(this.addressBook.viewAddressBook);

  readonly invoice = input.required<Invoice>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly clubSeasons = input<ClubSeason[]>([]);
  /** The member whose invoices are listed. Without an id, the list shows the user's own invoices. */
  readonly targetUserAccountId = input<number>();
  readonly adminView = input(false, { transform: booleanAttribute });
  readonly selectable = input(false, { transform: booleanAttribute });
  /** The id of the invoice that is selected in the list. */
  readonly selected = input(0);
  /**
   * Hides the payment button, because the invoice doesn't have to be paid yet. Members can still pay it from the menu.
   */
  readonly showSmallPay = input(false, { transform: booleanAttribute });
  /**
   * Whether a future monthly payment will include this invoice. If this input isn't set, the card finds it out from the
   * invoice.
   */
  readonly futureAutoPay = input<boolean | undefined, unknown>(undefined, { transform: booleanAttribute });
  readonly inAutoPayHistory = input(false, { transform: booleanAttribute });
  readonly inUpcoming = input(false, { transform: booleanAttribute });
  /** Whether the card is shown at the top of the checkout page. */
  readonly forConfirmPayments = input(false, { transform: booleanAttribute });
  readonly showEdit = input(false, { transform: booleanAttribute });

  // This name is safe, because no field in the card fires a native `select` event.
  // eslint-disable-next-line @angular-eslint/no-output-native
  readonly select = output<number>();
  readonly reload = output();

  protected readonly productTypes = ProductType;
  protected readonly currency = computed(() => this.currentClub().currency || 'gbp');
  protected readonly product = computed(() => this.invoice().invoiceProducts[0]);
  protected readonly productType = computed(() => this.product()?.stripeProductTypeId);
  protected readonly shownAmount = computed(() =>
    this.isPaid() ? chargedAmount(this.invoice()) : amountDue(this.invoice()),
  );
  protected readonly isCashOnly = computed(() => !this.isPaid() && isCashOnly(this.invoice()));
  protected readonly statusTextKey = computed(() => paymentStatusKey(this.invoice()));
  protected readonly season = computed(() => {
    const { season, clubSeasonId } = this.invoice();
    return season ?? this.clubSeasons().find((clubSeason) => clubSeason.clubSeasonId === clubSeasonId);
  });
  /**
   * Whether the invoice belongs to another season. The card then names the season, because memberships often have the
   * same name every year.
   */
  protected readonly isOfAnotherSeason = computed(() => {
    const { startTimestamp = 0, endTimestamp = -1, archived = -1 } = this.season() ?? {};
    const now = Date.now();
    const hasNotBegun = startTimestamp > now;
    const hasEnded = endTimestamp > 0 && endTimestamp < now;
    return hasNotBegun || hasEnded || isArchivedSeason({ archived });
  });
  protected readonly dueDateFormat = computed(() => {
    const dueYear = new Date(this.invoice().paymentDueTimestamp).getFullYear();
    const isThisYear = dueYear === new Date().getFullYear();
    return isThisYear ? 'd MMM' : 'd MMM yyyy';
  });
  /** Hides the payment button after a payment, until the list has been loaded again. */
  private readonly hasJustPaid = linkedSignal({ source: this.invoice, computation: () => false });
  protected readonly isBusy = computed(
    () =>
      this.pay.running() ||
      this.hasJustPaid() ||
      !!this.invoice().inProgress ||
      this.options.isActionRunning(this.invoice()),
  );
  protected readonly isPaid = computed(() => this.invoice().paidTimestamp > -1);
  protected readonly isRefunded = computed(() => this.invoice().refundedTimestamp > -1);
  /**
   * Whether the invoice is part of a monthly statement. Statements are collected on a fixed day, so their invoices
   * can't be overdue.
   */
  protected readonly isOnStatement = computed(() => {
    const { autoPayStatementId = 0, goCardlessStatus } = this.invoice();
    return autoPayStatementId > 0 && !goCardlessStatus;
  });
  protected readonly isOverdue = computed(
    () => isPastDue(this.invoice()) && this.canBePaidNow() && isOwed(this.invoice()),
  );
  protected readonly instalment = computed(() => {
    const count = this.product()?.instalmentCount ?? 1;
    const hasInstalments = count > 1;
    return hasInstalments ? { number: instalmentNumber(this.invoice()), count } : undefined;
  });
  protected readonly totalOfAllInstalments = computed(() =>
    sumAmounts(invoiceLines(this.invoice()).map(planTotal)),
  );
  /** The quantity and the price of one item, if the invoice is for several items at the same price. */
  protected readonly quantityAndPrice = computed(() => {
    const { firstInstalmentInvoiceId, stripeInvoiceItems: items } = this.invoice();
    const hasSeveralAtSamePrice = items.length > 1 && hasSinglePrice(this.invoice());
    if (!hasSeveralAtSamePrice) return undefined;

    const { cost = 0, instalmentCost = cost } = items[0]?.stripeInvoiceProduct ?? {};
    const isLaterInstalment = !!firstInstalmentInvoiceId;
    return { count: items.length, cost: isLaterInstalment ? instalmentCost : cost };
  });
  protected readonly title = computed(() => {
    const product = this.product();
    return product ? getProductTitle(product) : this.invoice().description;
  });
  protected readonly selectedOption = computed(() => {
    const product = this.product();
    if (!product || !hasSinglePrice(this.invoice())) return '';
    return getSelectedOption(product);
  });
  protected readonly description = computed(() => {
    const { description, notes, invoiceEvent } = this.invoice();
    const canHaveDescription = typesWithDescription.includes(this.productType() ?? 0);
    const isEventTitle = description === invoiceEvent?.title;
    // Texts such as "Sold by Ann Lee" are also the note.
    const isRepeated = description === notes || description === this.guestNames();
    if (!canHaveDescription || isEventTitle || isRepeated) return '';

    const isPartOfProductTitle = this.product()?.title.includes(description);
    return isPartOfProductTitle ? '' : description;
  });
  /** Whether the amount was changed. The card then shows who changed it. */
  protected readonly isAmended = computed(() => (this.invoice().amendedAmountTimestamp ?? -1) > 1);
  protected readonly hasDifferentCashPrice = computed(() => {
    const { amount, amountCash = amount } = this.invoice();
    return !this.isPaid() && amountCash > 0 && amountCash !== amount;
  });
  protected readonly eventContactLabels = computed(() => {
    const currentTeams = this.contactLabels().filter((team) => isLive(team));
    const eventTeamIds = this.invoice().invoiceEvent?.contactLabelIds ?? [];
    return eventTeamIds.flatMap(
      (teamId) => currentTeams.find(({ contactLabelId }) => contactLabelId === teamId) ?? [],
    );
  });

  protected readonly targetUser = computed(() => {
    const currentUser = this.currentUser();
    const targetId = this.targetUserAccountId() || 0;
    const listedMember = targetId ? this.findMember(targetId) : currentUser;
    const dependantIds = relativeIds(listedMember?.dependants, this.currentClub().addressBookId);
    const shownMemberId = memberShownOnInvoice(this.invoice(), {
      target: targetId,
      me: currentUser.userAccountId,
      hasDependants: dependantIds.length > 0,
      adminView: this.adminView(),
    });
    return this.findMember(shownMemberId);
  });
  protected readonly shownMembers = computed(() => {
    const { showRelative, guestsPaidFor } = this.invoice();
    if (guestsPaidFor?.length) return guestsPaidFor.flatMap(({ user }) => user?.contact ?? []);

    const isOwnDonation = this.productType() === ProductType.Donation && !showRelative;
    const member = this.targetUser() ?? showRelative?.contact;
    return member && !isOwnDonation ? [member] : [];
  });
  protected readonly guestNames = computed(() => {
    const { guestsPaidFor, stripeInvoiceItems } = this.invoice();
    if (guestsPaidFor?.length) return guestsPaidFor.flatMap(({ name }) => name || []).join(', ');
    return stripeInvoiceItems[0]?.notes ?? '';
  });
  protected readonly amendedBy = computed(() => {
    const editor = this.findMember(this.invoice().amendById);
    return editor ? fullName(editor) : undefined;
  });
  protected readonly createdBy = computed(() => {
    const { creatorId, userAccountId: payerId } = this.invoice();
    const isCreatedByPayer = creatorId === payerId;
    return isCreatedByPayer ? undefined : this.findMember(creatorId);
  });
  /** The person who has taken the money, if it wasn't paid online. */
  protected readonly collector = computed(() =>
    this.isPaid() ? this.findMember(cashCollectorId(this.invoice())) : undefined,
  );
  protected readonly fullName = fullName;

  /** Whether the invoice can still be paid. A deferred payment only counts if it couldn't be collected. */
  private readonly isStillPayable = computed(() => {
    const { goCardlessStatus, failNotes } = this.invoice();
    const isDeferred = goCardlessStatus === 'DEFERRED' && isPaymentExpected(this.invoice());
    const hasCollectionFailed = !!failNotes;
    return isPayable(this.invoice()) && (!isDeferred || hasCollectionFailed);
  });
  private readonly canBePaidNow = computed(
    () => this.isStillPayable() && !this.invoice().firstInvoiceNotPaid,
  );
  private readonly mustBePaidByUser = computed(
    () =>
      this.canBePaidNow() &&
      !this.isCashOnly() &&
      !this.isForAnotherMember() &&
      !this.adminView() &&
      !this.forConfirmPayments() &&
      !this.selectable(),
  );
  private readonly canPayInApp = computed(
    () => this.mustBePaidByUser() && isPayableInApp(this.invoice(), this.currentClub()),
  );
  /** Whether the member has to pay the club directly, because it has no account for payments in the app. */
  protected readonly mustPayClubDirectly = computed(() => this.mustBePaidByUser() && !this.canPayInApp());
  private readonly isForAnotherMember = computed(() => {
    const targetId = this.targetUserAccountId() || 0;
    return targetId > 0 && targetId !== this.currentUser().userAccountId;
  });
  protected readonly showsPayButton = computed(() => {
    const { overdueScanned = 0, goCardlessStatus } = this.invoice();
    const hasCollectionFailed = overdueScanned > 0 && goCardlessStatus === 'FAILED';
    const isPaidFromMenu = this.showSmallPay() && !hasCollectionFailed;
    return this.canPayInApp() && !this.inAutoPayHistory() && !isPaidFromMenu;
  });
  /**
   * Whether the member can replace this membership with another one, or change its price. This is only possible before
   * the first payment.
   */
  protected readonly canChooseAnotherMembership = computed(() => {
    const season = this.season();
    const isMembership = this.productType() === ProductType.Membership;
    const isLaterInstalment = !!this.invoice().firstInstalmentInvoiceId;
    // Members can only choose a membership of the current season. If this invoice is for an earlier one, they would owe
    // both.
    const isOfPastSeason = !!season && isArchivedSeason(season);
    const isReplaceable = isMembership && !isLaterInstalment && !isOfPastSeason;
    return isReplaceable && this.mustBePaidByUser() && !this.inUpcoming();
  });
  protected readonly showsEditButton = computed(
    () => this.isStillPayable() && (this.showEdit() || this.adminView()) && !this.selectable(),
  );
  /** Members can cancel their own unpaid orders and those of their children. */
  private readonly canDelete = computed(() => {
    const user = this.currentUser();
    const buyerIds = [user.userAccountId, ...dependantIdsOf(user, this.currentClub().addressBookId)];
    const isOwnOrder = buyerIds.some((buyerId) => canWithdrawOrder(this.invoice(), buyerId));
    return this.canBePaidNow() && !this.isForAnotherMember() && isOwnOrder;
  });
  /** Whether the card has a button that opens a menu. A tap on the card itself shows the invoice. */
  protected readonly hasMenu = computed(() => {
    if (this.adminView() || this.selectable() || this.forConfirmPayments()) return false;
    return this.canPayFromMenu() || this.canDelete();
  });
  private readonly canPayFromMenu = computed(() => this.showSmallPay() && this.canPayInApp());

  /** Treasurers can open paid invoices, for example to undo a payment that was recorded by mistake. */
  protected readonly hasTreasurerMenu = computed(
    () => this.adminView() && !this.selectable() && !this.showsEditButton() && !this.forConfirmPayments(),
  );

  /**
   * Lets the member choose teams and add products, and then pays the invoice. Further taps do nothing until this has
   * ended.
   */
  protected readonly pay = new Task(async () => {
    if (!this.canPayInApp()) return;

    const checkoutProducts = await this.loadCheckoutProducts();
    const invoice = await this.joinedTeams.addJoinedTeams(this.invoice());
    if (!invoice) return;

    if (checkoutProducts.length) {
      await this.popConfirmPayment(invoice, checkoutProducts);
      return;
    }
    const isPaid = await this.paymentUtils.payNow(invoice, { needsReload: true });
    this.hasJustPaid.set(!!isPaid);
    // The list is also loaded after a failed payment, because the invoice may have changed.
    this.reloadList();
  });

  protected async openMembershipChoice(): Promise<void> {
    const { stripeInvoiceItems, userAccountId } = this.invoice();
    const memberId = stripeInvoiceItems[0]?.userAccountId || userAccountId;
    // People who have just joined a club pay before they enter the app, on pages whose URLs don't begin with `/app`.
    const prefix = this.router.url.startsWith('/app/') ? '/app' : '';
    await this.navigation.navigateForward(`${prefix}/payments/membership/${memberId}`);
  }

  protected async infoModal(): Promise<void> {
    const inputs = { invoice: this.invoice(), currentClub: this.currentClub() };
    await this.modals.open(invoiceDetail, inputs, { cssClass: 'invoice-modal' });
  }

  /** Shows the invoice. Treasurers get a menu with everything that they can do with it. */
  protected async edit(): Promise<void> {
    if (this.selectable()) {
      this.select.emit(this.invoice().stripeInvoiceId);
      return;
    }
    const canEdit = this.adminView() || this.showEdit();
    if (!canEdit) {
      await this.infoModal();
      return;
    }
    const hasChanged = await this.menu.openMenu(this.invoice());
    if (hasChanged) {
      this.reloadList();
    }
  }

  protected async openMenu(): Promise<void> {
    const choice = await this.sheets.ask(undefined, {
      pay: this.canPayFromMenu() ? 'payments.payNow' : undefined,
      show: 'invoiceMenu.show',
      delete: this.canDelete() ? { text: 'teamPayments.delete', role: 'destructive' } : undefined,
    });
    if (choice === 'pay') {
      await this.pay.run();
    }
    if (choice === 'show') {
      await this.infoModal();
    }
    if (choice === 'delete') {
      await this.deleteInvoice();
    }
  }

  /** Loads the list again, unless that has already happened and this invoice is no longer in it. */
  private reloadList(): void {
    if (!this.destroyRef.destroyed) {
      this.reload.emit();
    }
  }

  private async deleteInvoice(): Promise<void> {
    const isDeleted = await this.options.deleteInvoice(this.invoice());
    if (isDeleted) {
      this.reloadList();
    }
  }

  private async popConfirmPayment(invoiceToPay: Invoice, checkoutProducts: Product[]): Promise<void> {
    const inputs = {
      invoiceToPay,
      checkoutProducts,
      currentUser: this.currentUser(),
      currentClub: this.currentClub(),
      contactLabels: this.contactLabels(),
      willRequireReload: true,
    };
    const modalStyle = this.resolution.isMobileResolution ? {} : sidePanel;
    const result = await this.modals.open(confirmPayments, inputs, { ...modalStyle, backdropDismiss: false });
    this.hasJustPaid.set(!!result);
    // The list is also loaded after a failed payment, because the invoice may have changed.
    this.reloadList();
  }

  /** Loads the products that the club offers together with this membership. */
  private async loadCheckoutProducts(): Promise<Product[]> {
    const { firstInstalmentInvoiceId, stripeInvoiceItems, clubSeasonId, userAccountId } = this.invoice();
    const invoiceProduct = stripeInvoiceItems[0]?.stripeInvoiceProduct;
    const isMembership = this.productType() === ProductType.Membership;
    const isLaterInstalment = !!firstInstalmentInvoiceId;
    if (!invoiceProduct || !isMembership || isLaterInstalment) return [];

    const buyer = { userAccountId, contactLabels: this.contactLabels() };
    return this.paymentUtils.checkForCheckoutProducts(invoiceProduct, clubSeasonId, buyer);
  }

  /** Finds a member. Signals that call this method are updated when the members change. */
  private findMember(userAccountId: number | undefined): Contact | undefined {
    this.memberUpdates();
    return userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
  }
}
