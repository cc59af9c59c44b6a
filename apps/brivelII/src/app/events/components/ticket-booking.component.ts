/*
 * Shows a family's tickets for an event, books further ones and pays open orders. The ticket state
 * and the people without a place come in as inputs. From them and the chosen product, `rows` is
 * derived, the editable form on which totals, free places and suggestions depend. Booking confirms
 * the price, looks for tickets bought in the meantime, creates the invoices and then pays if the
 * product allows it. The component doesn't change the ticket state itself: it emits `changed`, and
 * new inputs then rebuild the form.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { InvoiceOptionsService } from '@app/payments/invoices/data/invoice-options.service';
import { PaymentUtilsService } from '@app/payments/invoices/data/payment-utils.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import {
  getOptionName,
  getPaymentTerms,
  getPriceOptions,
  isConcession,
} from '@app/payments/products/data/ordered-options';
import { deferredExplainer } from '@app/payments/products/products.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { PaymentPlanService } from '@app/shared/data/payment-plan.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isCancelled } from '@common/events';
import { canWithdrawOrder, chargedAmount, coveredPeople, type CoveredPerson } from '@common/invoices';
import { fullName } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import type { CurrentUser } from '@common/wire/session';
import type { CheckboxCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import {
  type BookingRow,
  bookingRows,
  type FamilyTicket,
  numberGuests,
  passesOnSale,
  remainingPlaces,
  ticketsCovering,
  type TicketState,
} from '../data/event-tickets';

/**
 * Counts down, so guests get the keys -1, -2 and so on. A key is never 0, because `editedRowKey`
 * uses 0 for "no row". The counter is shared by all instances of the component, so no two guests
 * get the same key.
 */
let lastGuestKey = 0;
/** The search starts at this length, because shorter names have too many matches. */
const MIN_SEARCH_LENGTH = 3;
/**
 * How long the suggestions stay after the field has lost the focus. A tap on a suggestion takes the focus away first.
 */
const SUGGESTION_TAP_MS = 1000;

const MAX_SUGGESTIONS = 5;

/** The tickets that a family has for an event, and a form to book more. */
@Component({
  selector: 'app-ticket-booking',
  imports: [ionic, MoneyPipe, NgTemplateOutlet, TranslatePipe, UserImageComponent],
  templateUrl: './ticket-booking.component.html',
  styleUrl: './ticket-booking.component.css',
})
export class TicketBookingComponent {
  private readonly alerts = inject(AlertsService);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly addressBook = inject(AddressBookService);
  private readonly products = inject(ClubProductsService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly invoiceOptions = inject(InvoiceOptionsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly plans = inject(PaymentPlanService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  readonly event = input.required<EventFixture>();
  readonly currentUser = input.required<CurrentUser>();
  readonly state = input.required<TicketState>();
  /** The family members without a place. */
  readonly peopleWithoutPlace = input.required<number[]>();
  /** Emits when somebody has booked or paid. */
  readonly changed = output();

  /**
   * A template can only reach members of its class, so the imported functions that it calls are
   * repeated as fields.
   */
  protected readonly chargedAmount = chargedAmount;
  protected readonly canWithdrawOrder = canWithdrawOrder;
  protected readonly optionName = getOptionName;
  protected readonly isConcession = isConcession;
  /** The id of the invoice that is being paid at the moment. */
  protected readonly payingInvoiceId = signal(0);
  /**
   * Holds the id and not the product, so that `ticketProduct` finds the current object, with its
   * current price, after the state was loaded again.
   */
  private readonly chosenProductId = signal<number | undefined>(undefined);
  /**
   * Undefined means that there is nothing to book yet: either no product exists, or there are
   * several and none is chosen. A chosen id that has disappeared from the state counts as no
   * choice.
   */
  protected readonly ticketProduct = computed<Product | undefined>(() => {
    const { ticketProducts } = this.state();
    const chosenProductId = this.chosenProductId();
    const chosenProduct = ticketProducts.find(({ stripeProductId }) => stripeProductId === chosenProductId);
    if (chosenProduct) return chosenProduct;

    // A single product needs no choice.
    return ticketProducts.length === 1 ? ticketProducts[0] : undefined;
  });
  protected readonly hasTicketsOrOrders = computed(() => {
    const { usersPaid, outstandingInvoices, unpaidOrdersOfOthers } = this.state();
    return [usersPaid, outstandingInvoices, unpaidOrdersOfOthers].some((list) => list.length > 0);
  });
  protected readonly allowsGuests = computed(() => !!this.event().publishOptions?.allowGuests);
  /**
   * The people and guests who can be booked. If places are limited and only one person needs a ticket, they are
   * selected automatically.
   */
  protected readonly rows = linkedSignal<{ people: number[]; product?: Product }, BookingRow[]>({
    // This makes a new object each time, so the rows are computed again whenever the people or the
    // product change, even if the product has the same id but a new price.
    source: () => ({ people: this.peopleWithoutPlace(), product: this.ticketProduct() }),
    computation: ({ people, product }, previous) => {
      if (!product) return [];

      // Earlier rows are only carried over for the same product, because each row holds a price of
      // its product. On the first run `previous` is undefined, so the form starts without earlier
      // rows.
      const isSameProduct = previous?.source.product?.stripeProductId === product.stripeProductId;
      const previousRows = isSameProduct ? previous.value : [];
      // This must read `freePlaces` and not `freePlacesAfterBooking`, which depends on `rows` and
      // would make the signal depend on itself. Without a number of free places, the comparison is
      // 0 > 0, so nobody is selected automatically.
      const selectsSinglePerson = !this.hasTicketsOrOrders() && (this.freePlaces() ?? 0) > 0;
      return bookingRows(people, product, previousRows, selectsSinglePerson);
    },
  });
  protected readonly passesOnSale = passesOnSale;
  /**
   * Unlike `freePlaces`, this takes the rows of the form into account. Use it to decide whether
   * one more person can be added.
   */
  protected readonly freePlacesAfterBooking = computed(() =>
    remainingPlaces(this.event(), this.state().paidCount, this.rows()),
  );
  protected readonly isFull = computed(() => this.freePlaces() === 0);
  /** The number of free places. Places that are only selected in the form still count as free. */
  protected readonly freePlaces = computed(() => remainingPlaces(this.event(), this.state().paidCount));
  protected readonly cancelled = computed(() => isCancelled(this.event()));
  /**
   * Also true for a cancelled event, so check `cancelled` first where the two must be told apart.
   */
  protected readonly hasEnded = computed(() => this.eventUtils.hasEnded(this.event()) || this.cancelled());
  /**
   * The subtotal, the instalments and the booking all start from this list, so the amount shown
   * and the tickets ordered come from the same rows.
   */
  protected readonly selectedRows = computed(() => this.rows().filter((row) => row.includeInSubtotal));
  /** The reduced prices, which parents would otherwise only find after a tap on the full one. */
  protected readonly reducedPrices = computed(() =>
    getPriceOptions(this.ticketProduct())
      .filter(isConcession)
      .map((price) => `${this.money.format(price.cost, this.currency())} (${getOptionName(price)})`)
      .join(', '),
  );
  protected readonly subTotal = computed(() =>
    sumAmounts(this.selectedRows().map(({ ticketProduct }) => ticketProduct.cost)),
  );
  protected readonly currency = computed(
    () => this.state().ticketProducts[0]?.currency ?? this.products.getCurrentClub().currency,
  );
  protected readonly acceptingPayments = this.products.isAcceptingPayments();

  /** A text about the later payments, if the tickets are paid in instalments. */
  protected readonly instalmentText = computed(() => {
    const product = this.ticketProduct();
    const prices = this.selectedRows().map(({ ticketProduct }) => ticketProduct);
    if (!product || !prices.length) return '';

    // The default applies only to prices whose `instalmentCost` is undefined; a price with 0 keeps
    // its 0. If the product has 50 and the two selected prices have 30 and undefined, the list is
    // 30 and 50.
    const instalmentCosts = prices.map(({ instalmentCost = product.instalmentCost }) => instalmentCost);
    // The terms are worked out from the sums of all selected tickets, so the text describes the
    // whole order and not a single ticket.
    const totals = { cost: this.subTotal(), instalmentCost: sumAmounts(instalmentCosts) };
    return this.plans.describeInstalments(getPaymentTerms(product, totals), this.currency(), {
      listDates: true,
    });
  });

  /**
   * Undefined until the address book emits for the first time. Until then, there are no
   * suggestions.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /**
   * The key of the guest whose name is being typed, or 0 if there is none. It decides for which
   * row suggestions are shown.
   */
  protected readonly editedRowKey = signal(0);
  protected readonly filteredContacts = computed<Contact[]>(() => {
    const row = this.rows().find(({ key }) => key === this.editedRowKey());
    const typedName = normaliseForSearch(row?.name.trim() ?? '');
    // This also covers the case that no row is being edited, because the name is then empty. A row
    // with an account already stands for a member and needs no more suggestions.
    if (typedName.length < MIN_SEARCH_LENGTH || row?.userAccountId) return [];

    const bookedIds = this.bookedIds();
    const members = this.members() ?? [];
    const suggestions = members.filter(
      (member) => !bookedIds.has(member.userAccountId) && matchesName(member, typedName),
    );
    return suggestions.slice(0, MAX_SUGGESTIONS);
  });

  /**
   * The people whom the form doesn't suggest as guests: the signed-in person, and everybody who already has a ticket or
   * is in the form.
   */
  private bookedIds(): Set<number> {
    // `filteredContacts` calls this method while it is computed, so the signals read here also
    // update the suggestions.
    const { usersPaid, outstandingInvoices } = this.state();
    const coveredByTickets = usersPaid.flatMap(({ covered }) => covered);
    const coveredByOrders = outstandingInvoices.flatMap(coveredPeople);
    // `rows` includes family members who aren't ticked, so they aren't suggested as guests either.
    // Guests without an account only add the id 0.
    const people = [this.currentUser(), ...this.rows(), ...coveredByTickets, ...coveredByOrders];
    return new Set(people.map(({ userAccountId }) => userAccountId));
  }

  /** Only one booking or payment can run at a time. */
  protected readonly bookingTask = new Task(async (job: () => Promise<void>) => job());

  constructor() {
    // A plain variable and not a signal, so that writing it inside the effect doesn't run the
    // effect again. It is needed because `rows` has already dropped a booked person by the time
    // the effect runs.
    let previouslySelectedIds: number[] = [];
    effect(() => {
      const people = this.peopleWithoutPlace();
      // If somebody isn't in `people` any more, another person has booked for them in the meantime.
      const alreadyBookedIds = previouslySelectedIds.filter((id) => !people.includes(id));
      // Guests are left out because they never appear in `peopleWithoutPlace` as guests of this
      // form, so their absence there says nothing.
      const selectedMembers = this.selectedRows().filter(({ guestIndex }) => !guestIndex);
      // For example, 7 and 9 were ticked and the new people are only 9. Then 7 is announced as
      // already booked, and the remembered list becomes 9 if that row is still ticked.
      previouslySelectedIds = selectedMembers.map(({ userAccountId }) => userAccountId);
      if (alreadyBookedIds.length) {
        // Without `untracked`, signals that are read while the message is put together would also
        // trigger this effect.
        untracked(() => this.announceAlreadyBooked(alreadyBookedIds));
      }
    });
  }

  protected contactOf(id: number): Contact | undefined {
    return this.addressBook.getContactSync(id);
  }

  /**
   * The name in the address book comes first, then the typed name, then the general word for a
   * guest. Ids of 0 are not looked up.
   */
  protected nameOf({ userAccountId, name }: CoveredPerson): string {
    const member = userAccountId > 0 ? this.contactOf(userAccountId) : undefined;
    if (member) return fullName(member);

    return name || this.language.text('events.tickets.guest');
  }

  protected namesOn(invoice: Invoice): string {
    const names = coveredPeople(invoice).map((person) => this.nameOf(person));
    return names.join(', ');
  }

  protected concessionOn({ invoiceProducts }: Invoice): string {
    // Products without a concession add nothing to the list. Equal concessions are repeated, once
    // for each product.
    const concessionTypes = invoiceProducts.flatMap(({ concession }) => concession?.concessionType ?? []);
    return concessionTypes.join(', ');
  }

  protected setProduct({ stripeProductId }: Product): void {
    // Another product makes `rows` start afresh, so guests and ticks entered for the earlier
    // product are lost.
    this.chosenProductId.set(stripeProductId);
  }

  protected toProductChoice(): void {
    // With a single product this changes nothing, because `ticketProduct` then falls back to that
    // product.
    this.chosenProductId.set(undefined);
  }

  protected addToInvoice(row: BookingRow, { detail, target }: CheckboxCustomEvent): void {
    // A row that is already selected is part of the count, so only a new tick may be refused.
    // Removing a tick is possible even when the event is full.
    const isNewlySelected = detail.checked && !row.includeInSubtotal;
    if (isNewlySelected && this.freePlacesAfterBooking() === 0) {
      // The browser has already ticked the checkbox, so remove the tick.
      target.checked = false;
      this.announceFull();
      return;
    }
    this.updateRow(row, { includeInSubtotal: detail.checked });
  }

  protected addGuest(): void {
    const ticketProduct = this.ticketProduct();
    if (!ticketProduct) return;

    if (this.freePlacesAfterBooking() === 0) {
      this.announceFull();
      return;
    }
    lastGuestKey--;
    // A guest starts without an account, at the product's own price. The `guestIndex` of 1 only
    // marks the row as a guest; `setRows` gives the final numbers.
    const guest = {
      key: lastGuestKey,
      userAccountId: 0,
      name: '',
      guestIndex: 1,
      ticketProduct,
      includeInSubtotal: true,
    };
    this.setRows([...this.rows(), guest]);
  }

  protected removeGuest({ key }: BookingRow): void {
    // This goes through `setRows` so that the remaining guests are numbered again without a gap.
    this.setRows(this.rows().filter((row) => row.key !== key));
  }

  protected typingName(row: BookingRow, name: string | null | undefined): void {
    this.editedRowKey.set(row.key);
    this.updateRow(row, { name: name ?? '' });
  }

  protected blurName({ key }: BookingRow): void {
    setTimeout(() => {
      // The focus may have come back to the same guest during the delay. In that case the
      // suggestions stay.
      const isStillFocused = !!document.activeElement?.closest(`[data-guest="${key}"]`);
      // If the person leaves guest -1 and types in guest -2 within the delay, the key is already
      // -2. Resetting it would close the suggestions of the wrong row.
      const isStillEdited = this.editedRowKey() === key;
      if (isStillEdited && !isStillFocused) {
        this.editedRowKey.set(0);
      }
    }, SUGGESTION_TAP_MS);
  }

  protected contactSelected({ userAccountId }: Contact): void {
    const row = this.rows().find(({ key }) => key === this.editedRowKey());
    if (row) {
      // The typed text is dropped because the name now comes from the address book. The row keeps
      // its `guestIndex`, so it is still treated as a guest.
      this.updateRow(row, { userAccountId, name: '' });
    }
    this.editedRowKey.set(0);
  }

  /** Lets the person choose a full or reduced price, or remove the ticket. */
  protected async unPaidUserOptions(row: BookingRow): Promise<void> {
    const prices = getPriceOptions(this.ticketProduct());
    // With just one price there is nothing to switch to, so the sheet only offers to remove the
    // ticket.
    const hasReducedPrices = prices.length > 1;
    const priceChoices = prices.map((price) => ({ label: this.priceLabel(price), value: price }));
    const removeChoice = { label: 'events.tickets.remove', value: 'remove', role: 'destructive' } as const;
    const headerKey = `events.tickets.${hasReducedPrices ? 'changeConcession' : 'editTicket'}`;
    const choice = await this.sheets.choose<Price | 'remove'>(
      this.language.text(headerKey, { contact: this.nameOf(row) }),
      hasReducedPrices ? [...priceChoices, removeChoice] : [removeChoice],
    );
    if (!choice) return;

    if (choice !== 'remove') {
      this.updateRow(row, { ticketProduct: choice });
    } else if (row.guestIndex) {
      this.removeGuest(row);
    } else {
      // Family members stay in the form without a tick, so that they can be selected again. Guests
      // are removed completely.
      this.updateRow(row, { includeInSubtotal: false });
    }
  }

  private priceLabel(price: Price): string {
    const name = isConcession(price) ? getOptionName(price) : price.title;
    return `${name} ${this.money.format(price.cost, this.currency())}`;
  }

  protected async bookNow(): Promise<void> {
    // The rows, event and product are read before the first `await`, so the order consists of what
    // the person saw when confirming, even if the inputs change meanwhile.
    const rows = this.selectedRows();
    const event = this.event();
    const product = this.ticketProduct();
    if (!product || !rows.length) return;

    // The confirmation gets a copy of the product with the total as its cost, because several
    // tickets may be ordered at once.
    const isConfirmed = await this.paymentUtils.confirmOrder({ ...product, cost: this.subTotal() });
    if (!isConfirmed) return;

    // Somebody else in the family may have booked while the form or the confirmation was open, so
    // the tickets are loaded again just before the invoices are created.
    const existingTickets = await this.findTicketsOf(rows.map(({ userAccountId }) => userAccountId));
    if (!existingTickets) return;
    // One existing ticket stops the whole booking, also for the other people. The person sees the
    // updated form and can then book for those who remain.
    if (existingTickets.length) {
      this.removeBookedGuests(rows, existingTickets);
      this.changed.emit();
      return;
    }

    const invoices = await this.createInvoices(rows, event);
    // A failure gives false, which can't be destructured as an array, so it is replaced by an
    // empty one.
    const [invoice] = invoices || [];
    if (invoice) {
      await this.finishBooking(invoice, product);
    }
    if (!invoices) {
      // The booking may have failed because the price has changed, so load the price again.
      await this.products.reloadProduct(product);
    }
    // Emitted after a failure too, so that the page can load the current state.
    this.changed.emit();
  }

  /**
   * Removes guests for whom somebody else has already booked. Family members disappear from the form when the tickets
   * are loaded again.
   */
  private removeBookedGuests(rows: BookingRow[], existingTickets: FamilyTicket[]): void {
    const bookedPeople = existingTickets.flatMap(({ covered }) => covered);
    const bookedIds = bookedPeople.map(({ userAccountId }) => userAccountId);
    const bookedGuests = rows.filter((row) => row.guestIndex && bookedIds.includes(row.userAccountId));
    if (bookedGuests.length) {
      this.announceAlreadyBooked(bookedGuests.map(({ userAccountId }) => userAccountId));
    }
    const bookedKeys = bookedGuests.map(({ key }) => key);
    // This filters the current rows by key and not the list passed in, which only holds the rows
    // selected when the booking began.
    this.setRows(this.rows().filter(({ key }) => !bookedKeys.includes(key)));
  }

  private async createInvoices(rows: BookingRow[], event: EventFixture): Promise<Invoice[] | false> {
    const club = this.clubs.getCurrentClub();
    // Gives a day such as "Saturday 7 March", so the description reads "Summer party Saturday 7
    // March".
    const day = this.dates.toFormatForMembers(club, event.startDate, 'cccc d LLLL');
    const description = `${event.title} ${day}`;
    const guestName = await this.language.textForMembers(club, 'events.tickets.guest');
    // All tickets are billed to the signed-in person, with one item per row. A person with an
    // account gets the description as a note; a guest gets the typed name, or the general word if
    // the name is blank.
    return this.clubInvoices.createInvoices({
      targetUserAccountId: this.currentUser().userAccountId,
      eventFixtureId: event.eventFixtureId,
      description,
      paymentDueDate: -1,
      invoiceItems: rows.map(({ userAccountId, name, ticketProduct }) => ({
        stripeInvoiceProductId: ticketProduct.currentStripeInvoiceProductId,
        userAccountId,
        notes: userAccountId ? description : name.trim() || guestName,
      })),
    });
  }

  private async finishBooking(invoice: Invoice, product: Product): Promise<void> {
    // Clear the form before `changed` is emitted. Otherwise the effect in the constructor could
    // take the people just booked for people whom somebody else has booked.
    this.clearSelection();
    if (this.paymentUtils.canBePaidInApp(product)) {
      await this.payInvoice(invoice);
    }
    // Scroll to the new booking, which is at the top even if it isn't paid yet.
    this.host.scrollIntoView({ block: 'start', behavior: 'smooth' });
  }

  /** Pays an unpaid order. If somebody on it already has a ticket, asks first whether to buy another one. */
  protected async payUnpaidInvoiceNow(invoice: Invoice): Promise<void> {
    const personIds = coveredPeople(invoice).map(({ userAccountId }) => userAccountId);
    const existingTickets = await this.findTicketsOf(personIds);
    // If the tickets couldn't be loaded, nothing is paid, because a second ticket might go
    // unnoticed.
    if (!existingTickets) return;
    if (existingTickets.length && !(await this.confirmSecondTicket(existingTickets))) return;
    if (!(await this.confirmPayment(invoice))) return;

    await this.payInvoice(invoice);
    this.clearSelection();
    this.changed.emit();
  }

  /** Lists the tickets that were already paid, and asks whether to buy another one. */
  private confirmSecondTicket(existingTickets: FamilyTicket[]): Promise<boolean> {
    let message = markup`${this.language.text('events.tickets.paidExists')}`;
    for (const { invoice } of existingTickets) {
      message = markup`${message}<br/><strong>${invoice.invoiceProducts[0]?.title ?? ''}</strong>`;
      for (const person of coveredPeople(invoice)) {
        message = markup`${message}<br/>${this.coveredName(person)}`;
      }
    }
    return this.alerts.confirm('events.tickets.paidHeader', message, 'events.tickets.buyMore');
  }

  private async payInvoice(invoice: Invoice): Promise<void> {
    this.payingInvoiceId.set(invoice.stripeInvoiceId);
    try {
      await this.paymentUtils.payNow(invoice, { needsReload: true });
    } finally {
      // Runs after a failed payment as well, so the invoice doesn't remain marked as being paid.
      // The error still reaches the caller.
      this.payingInvoiceId.set(0);
    }
  }

  /**
   * Differs from `nameOf` when no name is known: here, an account that isn't in the address book
   * and a guest without a name get different texts.
   */
  private coveredName({ userAccountId, name }: CoveredPerson): string {
    const isMember = userAccountId > 0;
    const member = isMember ? this.contactOf(userAccountId) : undefined;
    if (member) return fullName(member);

    return name || this.language.text(`events.tickets.${isMember ? 'unmatched' : 'unnamed'}`);
  }

  private confirmPayment(invoice: Invoice): Promise<boolean> {
    const people = coveredPeople(invoice);
    // An invoice that covers the signed-in person and anybody else uses the wording for others.
    const isOnlyForMe = people.length === 1 && people[0]?.userAccountId === this.currentUser().userAccountId;
    const firstNames = people.map(
      ({ userAccountId, name }) => this.contactOf(userAccountId)?.firstName ?? name,
    );
    const { title, startDate } = this.event();
    const textKey = `events.tickets.${isOnlyForMe ? 'bookYourPlace' : 'bookOthersPlace'}`;
    const message = this.language.text(textKey, {
      contactFirstName: firstNames.filter(Boolean).join(', '),
      title,
      startDate: this.dates.toFormat(startDate, 'cccc d LLLL'),
      fmtAmount: this.money.format(invoice.amount, invoice.currency),
    });
    // A tap beside the alert doesn't close it, so the person has to choose one of the buttons.
    return this.alerts.confirm(undefined, message, 'Ok', 'Cancel', { backdropDismiss: false });
  }

  protected async notAccepting(): Promise<void> {
    void this.alerts.showMessage('events.tickets.noAccounts', 'events.tickets.notAccepting');
  }

  protected async deleteUnPaidInvoice(invoice: Invoice): Promise<void> {
    await this.invoiceOptions.deleteInvoice(invoice);
    this.clearSelection();
    this.changed.emit();
  }

  protected async explainDeferred(): Promise<void> {
    await this.modals.open(deferredExplainer, { forceUserView: true });
  }

  protected statusKey({ status }: FamilyTicket): string {
    return `events.tickets.status.${status}`;
  }

  /** Loads the tickets that these people have now. If this fails, shows an error and returns false. */
  private async findTicketsOf(personIds: number[]): Promise<FamilyTicket[] | false> {
    const invoices = await this.clubInvoices.allEventFixtureInvoices(this.event().eventFixtureId);
    if (!invoices) return false;

    // Guests without an account share the id 0 and can't be told apart, so no existing tickets are
    // searched for them.
    const memberIds = personIds.filter((id) => id > 0);
    return ticketsCovering(invoices, memberIds);
  }

  /** Removes the guests from the form, and unticks all family members. */
  private clearSelection(): void {
    this.rows.update((rows) => {
      // No guests are left after this, so the rows need no numbering and are updated without
      // `setRows`.
      const memberRows = rows.filter(({ guestIndex }) => !guestIndex);
      return memberRows.map((row) => ({ ...row, includeInSubtotal: false }));
    });
  }

  private updateRow({ key }: BookingRow, changes: Partial<BookingRow>): void {
    this.rows.update((rows) =>
      rows.map((row) => {
        // Rows are matched by key, so an outdated row object from the template still finds its
        // current version. Every edit also sets `isOwnTick` to false, whichever field it changes.
        const isChanged = row.key === key;
        return isChanged ? { ...row, ...changes, isOwnTick: false } : row;
      }),
    );
  }

  /** Sets the rows, and numbers the guests after those who already have a ticket. */
  private setRows(rows: BookingRow[]): void {
    const coveredByTickets = this.state().usersPaid.flatMap(({ covered }) => covered);
    // Only guests without an account count here. With two of them on paid tickets, the numbering
    // of the form starts after 2.
    const guestsWithTicket = coveredByTickets.filter(({ userAccountId }) => !userAccountId);
    this.rows.set(numberGuests(rows, guestsWithTicket.length));
  }

  private announceAlreadyBooked(personIds: number[]): void {
    // The empty name makes `nameOf` use the general word for a guest if the id isn't in the
    // address book.
    const names = personIds.map((userAccountId) => this.nameOf({ userAccountId, name: '' }));
    const message = this.language.text('events.tickets.served', { names: names.join(', ') });
    void this.toasts.presentToast(message);
  }

  private announceFull(): void {
    void this.toasts.presentToast('events.tickets.noSpaces');
  }
}

function matchesName({ firstName, lastName }: Contact, typedName: string): boolean {
  // The spelling without a space lets "AnnaSmith" find Anna Smith. The typed name must already be
  // normalised, and it may match in the middle of a name.
  const spellings = [fullName({ firstName, lastName }), `${firstName}${lastName}`];
  return spellings.some((spelling) => normaliseForSearch(spelling).includes(typedName));
}
