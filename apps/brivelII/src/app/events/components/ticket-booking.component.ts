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
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { PaymentPlanService } from '@app/shared/data/payment-plan.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isCancelled } from '@common/events';
import { canWithdrawOrder, chargedAmount } from '@common/invoices';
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
  coveredPeople,
  type CoveredPerson,
  type FamilyTicket,
  numberGuests,
  passesOnSale,
  remainingPlaces,
  ticketsCovering,
  type TicketState,
} from '../data/event-tickets';

let lastGuestKey = 0;
/** The search starts at this length, because shorter names have too many matches. */
const MIN_SEARCH_LENGTH = 3;
/**
 * How long the suggestions stay after the field has lost the focus. A tap on a suggestion takes the focus away first.
 */
const SUGGESTION_TAP_MS = 1000;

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
  private readonly cps = inject(ClubProductsService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly invoiceOptions = inject(InvoiceOptionsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly plans = inject(PaymentPlanService);
  private readonly pus = inject(PaymentUtilsService);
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

  protected readonly chargedAmount = chargedAmount;
  protected readonly canWithdrawOrder = canWithdrawOrder;
  protected readonly optionName = getOptionName;
  protected readonly isConcession = isConcession;
  /** The id of the invoice that is being paid at the moment. */
  protected readonly payingInvoiceId = signal(0);
  private readonly chosenProductId = signal<number | undefined>(undefined);
  protected readonly ticketProduct = computed<Product | undefined>(() => {
    const { ticketProducts } = this.state();
    const chosen = ticketProducts.find(({ stripeProductId }) => stripeProductId === this.chosenProductId());
    return chosen ?? (ticketProducts.length === 1 ? ticketProducts[0] : undefined);
  });
  protected readonly allowsGuests = computed(() => !!this.event().publishOptions?.allowGuests);
  /**
   * The people and guests who can be booked. If places are limited and only one person needs a ticket, they are
   * selected automatically.
   */
  protected readonly rows = linkedSignal<{ people: number[]; product?: Product }, BookingRow[]>({
    source: () => ({ people: this.peopleWithoutPlace(), product: this.ticketProduct() }),
    computation: ({ people, product }, before) => {
      if (!product) return [];
      const { usersPaid, outstandingInvoices } = this.state();
      const hasNone = !usersPaid.length && !outstandingInvoices.length;
      const isSame = before?.source.product?.stripeProductId === product.stripeProductId;
      return bookingRows(
        people,
        product,
        isSame ? before.value : [],
        hasNone && (this.freePlaces() ?? 0) > 0,
      );
    },
  });
  protected readonly passesOnSale = passesOnSale;
  protected readonly freePlacesAfterBooking = computed(() =>
    remainingPlaces(this.event(), this.state().paidCount, this.rows()),
  );
  protected readonly isFull = computed(() => remainingPlaces(this.event(), this.state().paidCount) === 0);
  /** The number of free places. Places that are only selected in the form still count as free. */
  protected readonly freePlaces = computed(() => remainingPlaces(this.event(), this.state().paidCount));
  protected readonly cancelled = computed(() => isCancelled(this.event()));
  protected readonly hasEnded = computed(() => this.eventUtils.hasEnded(this.event()) || this.cancelled());
  protected readonly selectedRows = computed(() => this.rows().filter((row) => row.includeInSubtotal));
  protected readonly subTotal = computed(() =>
    sumAmounts(this.selectedRows().map(({ ticketProduct }) => ticketProduct.cost)),
  );
  protected readonly currency = computed(
    () => this.state().ticketProducts[0]?.currency ?? this.cps.getCurrentClub().currency,
  );
  protected readonly acceptingPayments = this.cps.isAcceptingPayments();

  /** A text about the later payments, if the tickets are paid in instalments. */
  protected readonly instalmentText = computed(() => {
    const product = this.ticketProduct();
    const prices = this.selectedRows().map(({ ticketProduct }) => ticketProduct);
    if (!product || !prices.length) return '';

    const later = prices.map(({ instalmentCost = product.instalmentCost }) => instalmentCost);
    const terms = getPaymentTerms(product, { cost: this.subTotal(), instalmentCost: sumAmounts(later) });
    return this.plans.describeInstalments(terms, this.currency(), true);
  });

  private readonly members = toSignal(this.addressBook.viewAddressBook);
  protected readonly editedRowKey = signal(0);
  protected readonly filteredContacts = computed<Contact[]>(() => {
    const row = this.rows().find(({ key }) => key === this.editedRowKey());
    const name = normaliseForSearch(row?.name.trim() ?? '');
    if (name.length < MIN_SEARCH_LENGTH || row?.userAccountId) return [];
    const taken = new Set([
      this.currentUser().userAccountId,
      ...this.rows().map((one) => one.userAccountId),
      ...this.state().usersPaid.flatMap(({ covered }) => covered.map((one) => one.userAccountId)),
      ...this.state().outstandingInvoices.flatMap((invoice) =>
        coveredPeople(invoice).map((one) => one.userAccountId),
      ),
    ]);
    return (this.members() ?? [])
      .filter(
        ({ firstName, lastName, userAccountId }) =>
          !taken.has(userAccountId) &&
          [fullName({ firstName, lastName }), `${firstName}${lastName}`].some((full) =>
            normaliseForSearch(full).includes(name),
          ),
      )
      .slice(0, 5);
  });

  /** Only one booking or payment can run at a time. */
  protected readonly bookingTask = new Task(async (job: () => Promise<void>) => job());

  constructor() {
    let ticked: number[] = [];
    effect(() => {
      const people = this.peopleWithoutPlace();
      const gone = ticked.filter((id) => !people.includes(id));
      ticked = this.selectedRows().flatMap(({ guestIndex, userAccountId }) =>
        guestIndex ? [] : userAccountId,
      );
      if (gone.length) {
        untracked(() => this.announceAlreadyBooked(gone));
      }
    });
  }

  protected contactOf(id: number): Contact | undefined {
    return this.addressBook.getContactSync(id);
  }

  protected nameOf({ userAccountId, name }: CoveredPerson): string {
    const member = userAccountId > 0 ? this.contactOf(userAccountId) : undefined;
    return member ? fullName(member) : name || this.language.text('events.tickets.guest');
  }

  protected namesOn(invoice: Invoice): string {
    return coveredPeople(invoice)
      .map((person) => this.nameOf(person))
      .join(', ');
  }

  protected concessionOn({ invoiceProducts }: Invoice): string {
    return invoiceProducts.flatMap(({ concession }) => concession?.concessionType ?? []).join(', ');
  }

  protected setProduct({ stripeProductId }: Product): void {
    this.chosenProductId.set(stripeProductId);
  }

  protected toProductChoice(): void {
    this.chosenProductId.set(undefined);
  }

  protected addToInvoice(row: BookingRow, { detail, target }: CheckboxCustomEvent): void {
    if (detail.checked && !row.includeInSubtotal && this.freePlacesAfterBooking() === 0) {
      // The browser has already ticked the checkbox, so remove the tick.
      target.checked = false;
      return this.announceFull();
    }
    this.updateRow(row, { includeInSubtotal: detail.checked });
  }

  protected addGuest(): void {
    const ticketProduct = this.ticketProduct();
    if (!ticketProduct) return;
    if (this.freePlacesAfterBooking() === 0) return this.announceFull();
    const guest = { key: --lastGuestKey, userAccountId: 0, name: '', guestIndex: 1, ticketProduct };
    this.setRows([...this.rows(), { ...guest, includeInSubtotal: true }]);
  }

  protected removeGuest({ key }: BookingRow): void {
    this.setRows(this.rows().filter((row) => row.key !== key));
  }

  protected typingName(row: BookingRow, name: string | null | undefined): void {
    this.editedRowKey.set(row.key);
    this.updateRow(row, { name: name ?? '' });
  }

  protected blurName({ key }: BookingRow): void {
    setTimeout(() => {
      const isThere = document.activeElement?.closest(`[data-guest="${key}"]`);
      if (!isThere && this.editedRowKey() === key) {
        this.editedRowKey.set(0);
      }
    }, SUGGESTION_TAP_MS);
  }

  protected contactSelected({ userAccountId }: Contact): void {
    const row = this.rows().find(({ key }) => key === this.editedRowKey());
    if (row) {
      this.updateRow(row, { userAccountId, name: '' });
    }
    this.editedRowKey.set(0);
  }

  /** Lets the person choose a full or reduced price, or remove the ticket. */
  protected async unPaidUserOptions(row: BookingRow): Promise<void> {
    const all = getPriceOptions(this.ticketProduct());
    const options = all.length > 1 ? all : [];
    const label = (price: Price) =>
      `${isConcession(price) ? getOptionName(price) : price.title} ${this.money.format(price.cost, this.currency())}`;
    const header = `events.tickets.${options.length ? 'changeConcession' : 'editTicket'}`;
    const chosen = await this.sheets.choose<Price | 'remove'>(
      this.language.text(header, { contact: this.nameOf(row) }),
      [
        ...options.map((price) => ({ label: label(price), value: price })),
        { label: 'events.tickets.remove', value: 'remove', role: 'destructive' },
      ],
    );
    if (chosen !== 'remove') return chosen && this.updateRow(row, { ticketProduct: chosen });
    if (row.guestIndex) {
      this.removeGuest(row);
    } else {
      this.updateRow(row, { includeInSubtotal: false });
    }
  }

  protected async bookNow(): Promise<void> {
    const rows = this.selectedRows();
    const { title, startDate, eventFixtureId } = this.event();
    const product = this.ticketProduct();
    if (!product || !rows.length) return;
    if (!(await this.pus.confirmOrder({ ...product, cost: this.subTotal() }))) return;

    const held = await this.findTicketsOf(rows.map(({ userAccountId }) => userAccountId));
    if (!held) return;
    if (held.length) {
      // Somebody else has already booked for some of these people. Remove the guests among them here. Family members
      // disappear when the tickets are loaded again.
      const served = held.flatMap(({ covered }) => covered.map((one) => one.userAccountId));
      const guests = rows.filter((row) => row.guestIndex && served.includes(row.userAccountId));
      if (guests.length) {
        this.announceAlreadyBooked(guests.map((guest) => guest.userAccountId));
      }
      this.setRows(this.rows().filter(({ key }) => !guests.some((guest) => guest.key === key)));
      return this.changed.emit();
    }

    const description = `${title} ${this.dates.toFormat(startDate, 'cccc d LLLL')}`;
    const invoices = await this.clubInvoices.createInvoices({
      targetUserAccountId: this.currentUser().userAccountId,
      eventFixtureId,
      description,
      paymentDueDate: -1,
      invoiceItems: rows.map(({ userAccountId, name, ticketProduct }) => ({
        stripeInvoiceProductId: ticketProduct.currentStripeInvoiceProductId,
        userAccountId,
        notes: userAccountId ? description : name.trim() || this.language.text('events.tickets.guest'),
      })),
    });
    const [invoice] = invoices || [];
    if (invoice) {
      this.clearSelection();
      if (this.pus.canBePaidInApp(product)) {
        await this.payInvoice(invoice);
      }
      // Scroll to the new booking, which is at the top even if it isn't paid yet.
      this.host.scrollIntoView({ block: 'start', behavior: 'smooth' });
    }
    // The booking may have failed because the price has changed, so load the price again.
    if (!invoices) {
      await this.cps.reloadProduct(product);
    }
    this.changed.emit();
  }

  /** Pays an unpaid order. If somebody on it already has a ticket, asks first whether to buy another one. */
  protected async payUnpaidInvoiceNow(invoice: Invoice): Promise<void> {
    const ids = coveredPeople(invoice).map(({ userAccountId }) => userAccountId);
    const doubles = await this.findTicketsOf(ids);
    if (!doubles) return;

    if (doubles.length) {
      const found = doubles.flatMap(({ invoice: paid }) => [
        markup`<br/><strong>${paid.invoiceProducts[0]?.title ?? ''}</strong>`,
        ...coveredPeople(paid).map((person) => markup`<br/>${this.coveredName(person)}`),
      ]);
      const message = found.reduce(
        (all, line) => markup`${all}${line}`,
        markup`${this.language.text('events.tickets.paidExists')}`,
      );
      if (!(await this.alerts.confirm('events.tickets.paidHeader', message, 'events.tickets.buyMore')))
        return;
    }
    if (!(await this.confirmPayment(invoice))) return;

    await this.payInvoice(invoice);
    this.clearSelection();
    this.changed.emit();
  }

  private async payInvoice(invoice: Invoice): Promise<void> {
    this.payingInvoiceId.set(invoice.stripeInvoiceId);
    await this.pus.payNow(invoice, true).finally(() => this.payingInvoiceId.set(0));
  }

  private coveredName({ userAccountId, name }: CoveredPerson): string {
    const member = userAccountId > 0 ? this.contactOf(userAccountId) : undefined;
    const unknown = userAccountId > 0 ? 'unmatched' : 'unnamed';
    return member ? fullName(member) : name || this.language.text(`events.tickets.${unknown}`);
  }

  private confirmPayment(invoice: Invoice): Promise<boolean> {
    const covered = coveredPeople(invoice);
    const isMine = covered.length === 1 && covered[0]?.userAccountId === this.currentUser().userAccountId;
    const names = covered.map((one) => this.contactOf(one.userAccountId)?.firstName ?? one.name);
    const { title, startDate } = this.event();
    const message = this.language.text(`events.tickets.${isMine ? 'bookYourPlace' : 'bookOthersPlace'}`, {
      contactFirstName: names.filter(Boolean).join(', '),
      title,
      startDate: this.dates.toFormat(startDate, 'cccc d LLLL'),
      fmtAmount: this.money.format(invoice.amount, invoice.currency),
    });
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
  private async findTicketsOf(people: number[]): Promise<FamilyTicket[] | false> {
    const invoices = await this.clubInvoices.allEventFixtureInvoices(this.event().eventFixtureId);
    const members = people.filter((id) => id > 0);
    return invoices && ticketsCovering(invoices, members);
  }

  private clearSelection(): void {
    this.rows.update((rows) =>
      rows.filter(({ guestIndex }) => !guestIndex).map((row) => ({ ...row, includeInSubtotal: false })),
    );
  }

  private updateRow({ key }: BookingRow, changes: Partial<BookingRow>): void {
    const changed = { ...changes, isOwnTick: false };
    this.rows.update((rows) => rows.map((row) => (row.key === key ? { ...row, ...changed } : row)));
  }

  private setRows(rows: BookingRow[]): void {
    const guests = this.state()
      .usersPaid.flatMap(({ covered }) => covered)
      .filter(({ userAccountId }) => !userAccountId);
    this.rows.set(numberGuests(rows, guests.length));
  }

  private announceAlreadyBooked(people: number[]): void {
    const names = people.map((userAccountId) => this.nameOf({ userAccountId, name: '' })).join(', ');
    void this.toasts.presentToast(this.language.text('events.tickets.served', { names }));
  }

  private announceFull(): void {
    void this.toasts.presentToast('events.tickets.noSpaces');
  }
}
