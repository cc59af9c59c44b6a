/*
 * Sells one product in three ways: a buyer orders it, a buyer puts it into a basket, or a seller
 * charges it to a member or a whole team. The chosen option, amount and quantity are signals, and
 * the price in the questions and the content of the invoices are both derived from them. Buying
 * and assigning each check canOrder and ask for confirmation before they create an invoice. The
 * modal closes with a basket line, with a place to go to, or without a result. If a single order
 * fails, it stays open and loads the product again.
 */
import { Component, computed, inject, input, linkedSignal, model, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { type Instalments, PaymentPlanService } from '@app/shared/data/payment-plan.service';
import { ProgressService } from '@app/shared/data/progress.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { planTotal } from '@common/invoices';
import { fullName, isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CreateInvoicesRequest, Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { TeamPaymentsService } from '../../invoices/data/team-payments.service';
import { UnpaidOrdersService } from '../../invoices/data/unpaid-orders.service';
import { LongTextComponent } from '../components/long-text.component';
import { ProductGalleryComponent } from '../components/product-gallery.component';
import { ClubProductsService } from '../data/club-products.service';
import { isActiveConcession } from '../data/concession-rows';
import { isOnAnyTeam } from '../data/offered-products';
import { getOptionName, getPaymentTerms, getPriceOptions } from '../data/ordered-options';
import type { BasketLine, PurchaseResult } from '../products.screens';

/** Shows a product, to buy it, to put it into the basket, or to sell it to a member. */
@Component({
  selector: 'app-product-purchase-modal',
  imports: [
    ionic,
    ModalHeadComponent,
    LongTextComponent,
    MoneyPipe,
    NumberInputComponent,
    PaymentStringPipe,
    ProductGalleryComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './product-purchase.page.html',
  styleUrl: './product-purchase.page.css',
})
export class ProductPurchaseModalComponent extends ModalScreen<PurchaseResult> {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly everybody = inject(EverybodyService);
  private readonly products = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly navigation = inject(NavController);
  private readonly plans = inject(PaymentPlanService);
  private readonly progress = inject(ProgressService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(RightsService).rights;
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);
  /**
   * Until the account is known, noUser fills the gap, so the reads below need no check for
   * undefined.
   */
  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /**
   * A model and not an input, because reloadProduct writes the latest product into it.
   */
  readonly product = model.required<Product>();
  /**
   * If set, buying only hands a basket line to the opener and creates no invoice.
   */
  readonly forCheckout = input<boolean>();
  readonly assignProduct = input<boolean>();
  /** Shows the product as a preview, in which it can't be bought. */
  readonly productPreview = input<boolean>();

  /**
   * Whatever isn't a donation counts as merchandise here, memberships included. The kind decides
   * the seller's wording, whether to ask if the product was received, and which list of orders is
   * offered at the end.
   */
  protected readonly productKind = computed(() =>
    this.product().stripeProductTypeId === ProductType.Donation ? 'donation' : 'merchandise',
  );
  protected readonly getOptionName = getOptionName;
  protected readonly quantity = signal(1);
  protected readonly options = computed(() => getPriceOptions(this.product()));
  /**
   * If all concessions are inactive, this is false and the product itself is selected from the
   * start.
   */
  protected readonly hasOptions = computed(() =>
    this.product().concessionaryProducts.some(isActiveConcession),
  );
  /**
   * The id of the selected price, or -1 if the user still has to choose. If the selected price is no longer offered,
   * they choose again.
   */
  protected readonly selectedProductId = linkedSignal<Price[], number>({
    source: this.options,
    // Runs again when the options change, for example after reloadProduct. If 12 was selected and
    // is still offered, it stays. Otherwise the result is -1 with active concessions, or the
    // product's own id without them. On the first run there is no earlier value, so nothing
    // matches.
    computation: (options, before) =>
      options.find(({ stripeProductId }) => stripeProductId === before?.value)?.stripeProductId ??
      (this.hasOptions() ? -1 : this.product().stripeProductId),
  });
  /**
   * While the selection is -1 no option matches, and the product itself stands in, so a title and
   * a price can be shown before the user has chosen.
   */
  private readonly selectedOption = computed<Price>(
    () =>
      this.options().find(({ stripeProductId }) => stripeProductId === this.selectedProductId()) ??
      this.product(),
  );
  /** If a donation has no price, the buyer enters an amount. */
  protected readonly buyerChoosesAmount = computed(
    () => this.productKind() === 'donation' && !this.selectedOption().cost,
  );
  protected readonly enteredAmount = signal(0);
  /**
   * Puts the entered amount into a copy as its cost, so the payment terms, the total and the
   * basket line need no special case for donations. The option itself isn't changed.
   */
  protected readonly productInBasket = computed<Price>(() =>
    this.buyerChoosesAmount()
      ? { ...this.selectedOption(), cost: this.enteredAmount() }
      : this.selectedOption(),
  );
  /**
   * Turns "Club hoodie Fixed" into "Club hoodie". removeTypeName is a const below the class, which
   * works because a computed value only runs when it is read, after the module has loaded.
   */
  protected readonly title = computed(() => removeTypeName(this.productInBasket().title));
  protected readonly paymentTerms = computed(() =>
    getPaymentTerms(this.product(), this.productInBasket(), this.quantity()),
  );
  /** The price with all instalments. */
  protected readonly totalCost = computed(() => planTotal(this.paymentTerms()));
  /**
   * An empty prompt falls back to the general text as well, because || is used and not ??.
   */
  protected readonly optionPlaceholder = computed(
    () => this.product().displayOptions?.selectionPrompt || this.language.text('productEditor.pleaseSelect'),
  );
  /**
   * Not more than one of assignee and assignedTeam is meant to be set, so each of the two pick
   * methods clears the other signal. assignNow looks at the team first.
   */
  protected readonly assignee = signal<Contact | undefined>(undefined);
  /** The team whose players are all asked for a donation, such as £5 each for new balls. */
  protected readonly assignedTeam = signal<{ team: ContactLabel; members: Contact[] } | undefined>(undefined);
  protected readonly canAssignTeam = computed(() => this.teamPayments.teamsIManage().length > 0);
  /**
   * For a donation without a price, an amount of 0 blocks the order and 5 allows it. buyNow and
   * assignNow check this themselves and don't rely on the state of a button.
   */
  protected readonly canOrder = computed(
    () =>
      this.selectedProductId() !== -1 &&
      !this.productPreview() &&
      !(this.buyerChoosesAmount() && !this.enteredAmount()),
  );

  protected readonly buy = new Task(() => this.buyNow());
  protected readonly assign = new Task(() => this.assignNow());

  protected updateQuantity(difference: number): void {
    // From 1, a difference of -1 gives max(0, 1) = 1. The lower limit matters because
    // createInvoiceRequest adds one item for each piece, and a quantity of 0 would give a request
    // without items.
    this.quantity.update((quantity) => Math.max(quantity + difference, 1));
  }

  protected async pickAssignee(): Promise<void> {
    const allMembers = await this.everybody.loadAllMembers();
    // The team is cleared before the contacts open, so it is gone even if the user then cancels.
    this.assignedTeam.set(undefined);
    const canChargeEverybody = this.rights().canManagePayments;
    // Coaches can only charge members of their own teams.
    const teamIds = canChargeEverybody ? undefined : this.teamPayments.chargeableLabelIds();
    const members = teamIds ? allMembers.filter((member) => isOnAnyTeam(member, teamIds)) : allMembers;
    const selectedMember = await this.modals.open(selectContact, { members });
    // The picker can also return the text 'none', which isn't a contact. Then, and after a cancel,
    // the earlier assignee stays.
    if (selectedMember && selectedMember !== 'none') {
      this.assignee.set(selectedMember);
    }
  }

  protected async pickTeam(): Promise<void> {
    const choices = this.teamPayments.teamsIManage().map((team) => ({ label: team.name, value: team }));
    const team = await this.sheets.choose('productPurchase.team.choose', choices);
    // A cancelled choice leaves both the member and the team as they were.
    if (!team) return;

    const allMembers = await this.everybody.loadAllMembers();
    // One and the same label must pass all three tests. Somebody who plays in another team but
    // only coaches this one is not asked for a donation.
    const isPlayer = ({ addressLabels }: Contact) =>
      addressLabels.some(
        (place) => isLive(place) && place.contactLabelId === team.contactLabelId && place.clubRole.isPlayer,
      );
    this.assignee.set(undefined);
    this.assignedTeam.set({ team, members: allMembers.filter(isPlayer) });
  }

  private async buyNow(): Promise<void> {
    if (!this.canOrder()) return;

    const { currentStripeInvoiceProductId, cost } = this.productInBasket();
    // Built before the question is asked, so it holds the quantity and price at the moment the
    // user pressed the button. The amount isn't multiplied by the quantity, which is a field of
    // its own.
    const basketLine: BasketLine = {
      productId: currentStripeInvoiceProductId,
      quantity: this.quantity(),
      amount: cost,
    };
    // Decided once and passed on, so the hint in the question and the way the order is placed
    // agree.
    const canBePaidInApp = this.paymentUtils.canBePaidInApp(this.product());
    const isConfirmed = await this.confirmPurchase(canBePaidInApp);
    if (!isConfirmed) return;

    if (this.forCheckout()) {
      await this.close(basketLine);
    } else {
      await this.orderProduct(canBePaidInApp);
    }
  }

  private confirmPurchase(canBePaidInApp: boolean): Promise<boolean> {
    const textKey = this.forCheckout() ? 'productPurchase.basket' : 'productPurchase.buy';
    const price = this.formatPrice(this.paymentTerms());
    // The product and the price are shown in bold, so the question is split where they belong.
    const question = this.language.text(`${textKey}.ask`, {
      quantity: this.quantity(),
      product: '|',
      price: '|',
    });
    // A text such as "Buy 2 × | for |?" splits into "Buy 2 × ", " for " and "?". The product fills
    // the first gap and the price the second, so a translation must name them in this order. The
    // defaults keep "undefined" out of the question if a translation has fewer gaps.
    const [beforeProduct = '', beforePrice = '', afterPrice = ''] = question.split('|');
    // For the basket the hint is left out, because no order is placed at this point.
    const isPaidDirectly = !this.forCheckout() && !canBePaidInApp;
    const paymentHint = isPaidDirectly ? `. ${this.language.text('payNow.directText')}` : '';
    return this.alerts.confirm(
      `${textKey}.header`,
      markup`${beforeProduct}<strong>${this.getOptionTitle()}</strong>${beforePrice}<strong>${price}</strong>${afterPrice}${paymentHint}`,
      `${textKey}.yes`,
    );
  }

  private async orderProduct(canBePaidInApp: boolean): Promise<void> {
    const { firstName, lastName, userAccountId } = this.currentUser();
    const buyerName = fullName({ firstName, lastName });
    const request = await this.createInvoiceRequest(userAccountId, 'purchasedBy', buyerName);
    // Both ways give a list of invoices or nothing, so the failure is handled once for both. Only
    // the first way is followed by a payment in the app.
    const invoices = canBePaidInApp
      ? await this.unpaidOrders.placeOrder(request, this.productInBasket())
      : await this.invoices.createInvoices(request);
    if (!invoices) {
      await this.reloadProduct();
      return;
    }

    // The payment starts with the first invoice of the list. If the list is empty there is nothing
    // to pay or show, and the method ends.
    const [invoice] = invoices;
    if (!invoice) return;

    if (canBePaidInApp) {
      await this.payInvoice(invoice);
    } else {
      await this.close({ navTo: 'payments' });
    }
  }

  private async payInvoice(invoice: Invoice): Promise<void> {
    const isPaid = await this.paymentUtils.payNow(invoice, { needsReload: true });
    if (isPaid) {
      await this.close({ navTo: 'payments#history' });
      return;
    }

    // The invoice already exists when the payment doesn't go through, so the user may cancel the
    // order. If they keep it, the modal closes with the payments as the place to go, where the
    // result would otherwise be empty.
    const isOrderCancelled = await this.unpaidOrders.offerToCancelOrders(invoice);
    if (isOrderCancelled) {
      // No order is left, so there is no result. A product group that opened this modal therefore
      // stays open.
      await this.close();
    } else {
      await this.close({ navTo: 'payments' });
    }
  }

  /** Asks every player of a team for a donation. */
  private async assignToTeam(team: ContactLabel, members: Contact[]): Promise<void> {
    const values = { count: members.length, team: team.name, ...this.describeOrder() };
    const question = this.language.text('productPurchase.team.ask', values);
    const isConfirmed = await this.alerts.confirm(
      'productPurchase.assign.header',
      question,
      'productPurchase.assign.yes',
    );
    if (!isConfirmed) return;

    const sellerName = fullName(this.currentUser());
    // Starts with everybody and loses a member with each success. Members are compared by
    // identity, so the callback has to get the same objects that are in this set.
    const remainingMembers = new Set(members);
    // The finally block also runs if a request throws, so members who have been charged leave the
    // selection in any case. With 12 players and 2 failures, those 2 stay selected and a second
    // try asks only them.
    try {
      await this.progress.runWithProgress('productPurchase.team.sending', members, async (member) => {
        const request = await this.createInvoiceRequest(
          member.userAccountId,
          this.sellerTextKey(),
          sellerName,
        );
        // The notification is requested here explicitly. The order for a single member leaves this
        // flag out.
        const invoices = await this.invoices.createInvoices({ ...request, sendNotification: true });
        // A request that gives no invoices raises no error here. The member just stays in the set.
        if (invoices) {
          remainingMembers.delete(member);
        }
      });
    } finally {
      // If the user tries again, nobody is asked twice.
      this.assignedTeam.set({ team, members: [...remainingMembers] });
    }
    // As long as somebody is left, the modal stays open for another try.
    if (remainingMembers.size) return;

    await this.close();
    await this.offerToShowOrders();
  }

  private async assignNow(): Promise<void> {
    const assignedTeam = this.assignedTeam();
    // The team has its own path, with one question for everybody and none about whether the
    // product was received.
    if (assignedTeam && this.canOrder()) {
      await this.assignToTeam(assignedTeam.team, assignedTeam.members);
      return;
    }

    const assignee = this.assignee();
    if (!assignee || !this.canOrder()) return;

    const isConfirmed = await this.confirmAssignment(assignee);
    if (!isConfirmed) return;

    const isMerchandise = this.productKind() === 'merchandise';
    // There is nothing to hand over for a donation, so the question is skipped and the answer is
    // false.
    const hasReceived = isMerchandise ? await this.askWhetherReceived(assignee.firstName) : false;
    // Undefined means that the user cancelled, and false means "not yet received". Testing for a
    // falsy value would also stop orders that still have to be handed over.
    const isCancelled = hasReceived === undefined;
    if (isCancelled) return;

    const seller = this.currentUser();
    const request = await this.createInvoiceRequest(
      assignee.userAccountId,
      this.sellerTextKey(),
      fullName(seller),
    );
    const invoices = await this.invoices.createInvoices(request);
    if (!invoices) {
      await this.reloadProduct();
      return;
    }

    // If the product hasn't been received, the list is empty and the loop below does nothing. The
    // step comes after the order because it needs the ids of the new invoices.
    const fulfilledInvoices = hasReceived ? invoices : [];
    for (const { stripeInvoiceId } of fulfilledInvoices) {
      await this.invoices.markAsFulfilled(stripeInvoiceId, seller.userAccountId);
    }
    // The modal closes before the question about the orders, so it doesn't cover the list if the
    // user opens it.
    await this.close();
    await this.offerToShowOrders();
  }

  private confirmAssignment({ firstName, lastName }: Contact): Promise<boolean> {
    const name = fullName({ firstName, lastName });
    return this.alerts.confirm(
      'productPurchase.assign.header',
      this.language.text('productPurchase.assign.ask', { name, ...this.describeOrder() }),
      'productPurchase.assign.yes',
    );
  }

  /** The quantity and name of the product, such as "2 × Club hoodie", and the price of one. */
  private describeOrder(): { product: string; price: string } {
    const quantityText = this.quantity() > 1 ? `${this.quantity()} × ` : '';
    // No quantity is passed to getPaymentTerms here, which gives the price of one piece.
    // confirmPurchase uses paymentTerms instead, which includes the quantity.
    return {
      product: quantityText + this.getOptionTitle(),
      price: this.formatPrice(getPaymentTerms(this.product(), this.productInBasket())),
    };
  }

  /** Loads the product again after an order has failed, because its price may have changed. */
  private async reloadProduct(): Promise<void> {
    const latestProduct = await this.products.reloadProduct(this.product());
    if (latestProduct) {
      // A new product recalculates the options, and selectedProductId then keeps or resets the
      // choice. If the reload gives nothing, the old product stays.
      this.product.set(latestProduct);
    }
  }

  private sellerTextKey(): 'soldBy' | 'suggestedBy' {
    return this.productKind() === 'donation' ? 'suggestedBy' : 'soldBy';
  }

  private async createInvoiceRequest(
    userAccountId: number,
    descriptionKey: 'purchasedBy' | 'soldBy' | 'suggestedBy',
    name: string,
  ): Promise<CreateInvoicesRequest> {
    const club = this.clubs.getCurrentClub();
    const descriptionText = `payments.memberships.${descriptionKey}`;
    // Used twice below: as the description of the whole request and as the note on each item.
    const description = await this.language.textForMembers(club, descriptionText, { name });
    // The id comes from the selected option and not from the product, so a concession is charged
    // as that concession.
    const invoiceItem: CreateInvoicesRequest['invoiceItems'][number] = {
      stripeInvoiceProductId: this.productInBasket().currentStripeInvoiceProductId,
      userAccountId,
      notes: description,
    };
    // The amount is only sent when the buyer has entered it. Otherwise the item names the invoice
    // product and carries no price.
    if (this.buyerChoosesAmount()) {
      invoiceItem.amount = this.enteredAmount();
    }
    // The quantity is expressed by repeating the item: for 3 pieces the list holds the same object
    // three times. A later change to one entry would therefore change them all.
    return {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description,
      paymentDueDate: -1,
      invoiceItems: Array.from({ length: this.quantity() }, () => invoiceItem),
    };
  }

  /** Asks whether the member has already received the product. Returns undefined if the user cancels. */
  private async askWhetherReceived(memberName: string): Promise<boolean | undefined> {
    const question = this.language.text('productPurchase.received.ask', { name: memberName });
    const answer = await this.alerts.ask('productPurchase.received.header', question, {
      cancel: 'Cancel',
      no: 'productPurchase.no',
      yes: 'productPurchase.yes',
    });
    // The answer 'yes' gives true and 'no' gives false. An empty answer becomes undefined, which
    // assignNow treats as a cancel.
    return answer ? answer === 'yes' : undefined;
  }

  private async offerToShowOrders(): Promise<void> {
    const { url } = this.router;
    // This text is both a part of the route opened below and the word searched for in the current
    // address, so the two uses must stay the same.
    const listName = this.productKind() === 'donation' ? 'donation' : 'fixed';
    // Looks for parts of the address so that it fits the mobile and the desktop route:
    // "/app/teamPayments/md/donation/-1" contains both words. If the list is already open, a toast
    // is enough and no navigation is needed.
    const isListOpen = url.includes('teamPayments') && url.includes(listName);
    if (isListOpen) {
      await this.toasts.presentToast('productPurchase.orders.made');
      return;
    }

    const shouldOpenList = await this.alerts.confirm(
      'productPurchase.orders.header',
      'productPurchase.orders.ask',
      'productPurchase.yes',
      'productPurchase.no',
    );
    if (shouldOpenList) {
      const isMobile = this.resolution.isMobileResolution;
      const paymentsUrl = isMobile ? '/app/teamPayments' : '/app/teamPayments/md';
      await this.navigation.navigateForward(`${paymentsUrl}/${listName}/-1`);
    }
  }

  private getOptionTitle(): string {
    const option = this.productInBasket();
    const productTitle = removeTypeName(this.product().title);
    const isConcession = option.stripeProductId !== this.product().stripeProductId;
    const hasOwnName = this.hasOptions() && !!option.displayName;
    // If the option is called "Junior", the result is "Club hoodie (Junior)". The product's own
    // price gets brackets only if there are concessions to tell it apart from and it has a display
    // name. In the other cases the plain title is enough.
    return isConcession || hasOwnName ? `${productTitle} (${getOptionName(option)})` : this.title();
  }

  /** The price as a text, including any later instalments. */
  private formatPrice(terms: Instalments): string {
    const { currency } = this.product();
    const firstPayment = this.money.format(terms.cost, currency);
    // The text for later instalments is appended directly to the first payment, so it has to bring
    // its own separator.
    const laterInstalments = this.plans.describeInstalments(terms, currency, { listDates: true });
    return firstPayment + laterInstalments;
  }
}

/** Removes the type "Fixed" from the end of a title. */
const removeTypeName = (title: string): string => title.replace(/ Fixed$/, '');
