/*
 * Shows a member's payments with their total, and lets the user mark an order as paid, as
 * fulfilled or both. The invoices from the input are copied into a signal of the modal's own, from
 * which the totals and states are derived, so a saved payment can be shown before the modal
 * closes. A private flag remembers whether something was saved and becomes the closing result on
 * the ways out that may follow a partial success. Actions that lead to another screen close the
 * modal first.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { AutoPayBadgeComponent } from '@app/shared/components/auto-pay-badge.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { cashCollectorId, chargedAmount, isCredit } from '@common/invoices';
import { fullName, isDeletedMember } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { getInvoiceName } from '../../accounts/data/statements';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { type InvoiceActionResult, InvoiceOptionsService } from '../data/invoice-options.service';
import { OpenPlanService } from '../data/open-plan.service';
import { TeamFeesService } from '../data/team-fees.service';
import { feeKinds, TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';

/** Shows some payments of a member, or an order. Closes with true if the user has changed something. */
@Component({
  selector: 'app-payment-details',
  imports: [
    ionic,
    ModalHeadComponent,
    AutoPayBadgeComponent,
    ContactInvoiceComponent,
    DateTimePipe,
    MoneyPipe,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './payment-details.page.html',
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
    .sum {
      font: var(--kit-score);
    }
  `,
})
export class PaymentDetailsComponent extends ModalScreen<boolean> {
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly fees = inject(TeamFeesService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly plans = inject(OpenPlanService);
  private readonly sheets = inject(SheetsService);
  private readonly teamPayments = inject(TeamPaymentsService);

  readonly contact = input.required<Contact>();
  readonly invoices = input.required<Invoice[]>();
  /** The type of payments, such as "individuals" or "fine". For an order, it is "fixed". */
  readonly kind = input.required<string>();
  /** The id of the team whose list was open before. */
  readonly contactLabelId = input(WHOLE_CLUB);

  /**
   * The initial values spare the code below a check for undefined before the first account or club
   * arrives. The contact labels have no such value, so they can be undefined at first.
   */
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);

  /**
   * Follows the input, but can be overwritten: confirm stores the updated order here when only
   * part of its work succeeded. A new input value replaces that local version.
   */
  protected readonly shownInvoices = linkedSignal(() => this.invoices());
  /**
   * Credits never count. With charged amounts of 20 and 30, no part payments and the 30 refunded,
   * the total is 20; if both are refunded, it is 50, so that the total still shows what was
   * charged.
   */
  protected readonly total = computed(() => {
    const invoices = this.shownInvoices().filter((invoice) => !isCredit(invoice));
    // Leave out refunded invoices, unless all of them are refunded.
    const keptInvoices = invoices.filter(({ refundedTimestamp }) => refundedTimestamp === -1);
    const countedInvoices = keptInvoices.length ? keptInvoices : invoices;
    // A part payment is added on top of the charged amount, and a missing one counts as 0.
    return sumAmounts(countedInvoices.flatMap((invoice) => [chargedAmount(invoice), invoice.partPaid ?? 0]));
  });
  /** The part that is collected with the monthly payment. */
  protected readonly autoPay = computed(() => this.fees.sumOpenAmounts(this.shownInvoices(), 'all').autoPay);
  /**
   * Only the first invoice is used as the order. For other kinds, or an empty list, this is
   * undefined and confirm does nothing.
   */
  protected readonly order = computed(() => (this.kind() === 'fixed' ? this.shownInvoices()[0] : undefined));
  /**
   * An unpaid invoice has a paidTimestamp of -1. One such invoice makes this false; an empty list
   * gives true.
   */
  protected readonly isPaid = computed(() =>
    this.shownInvoices().every(({ paidTimestamp }) => paidTimestamp > -1),
  );
  /**
   * A missing fulfilledById and an id of 0 both count as not fulfilled.
   */
  protected readonly isAlreadyFulfilled = computed(() => (this.order()?.fulfilledById ?? 0) > 0);
  /**
   * This and isFulfilled hold what the user wants to record, not what is saved. Confirm reads
   * them, whereas isPaid and isAlreadyFulfilled come from the invoice itself.
   */
  protected readonly markAsPaid = signal(false);
  protected readonly isFulfilled = signal(false);
  protected readonly orderTitle = getInvoiceName;
  protected readonly fullName = fullName;
  protected readonly isFormerMember = isDeletedMember;
  /** Whether a former member still has instalments that can be cancelled. */
  protected readonly hasOpenInstalments = computed(
    () => isDeletedMember(this.contact()) && this.plans.upcomingInstalments(this.shownInvoices()).length > 0,
  );
  /**
   * Set as soon as a request has succeeded, not when the modal closes. If the payment is saved but
   * the fulfilment fails, leaving through openMember or sendMessage still reports the change.
   */
  private isChanged = false;

  /**
   * Saves in two steps, payment first and then fulfilment, and closes only if each requested step
   * succeeded. A failed or cancelled payment ends it before the fulfilment is sent, and the modal
   * stays open for another try.
   */
  protected readonly confirm = new Task(async () => {
    const order = this.order();
    if (!order) return;

    let currentOrder = order;
    // The order is already paid if the user tries again after only the second request has failed.
    const isUnpaid = order.paidTimestamp === -1;
    if (this.markAsPaid() && isUnpaid) {
      // The order is passed on as a copy that carries the contact from the input.
      const payment = await this.recordPayment({ ...order, contact: this.contact() });
      if (!payment) return;

      this.isChanged = true;
      // If the result contains no invoice, a local copy with the current time stands in. Its
      // timestamp is no longer -1, which is what makes a second attempt skip the payment.
      currentOrder = payment.invoice ?? { ...order, paidTimestamp: Date.now() };
    }
    if (this.isFulfilled()) {
      const { userAccountId } = this.currentUser();
      const isSaved = await this.clubInvoices.markAsFulfilled(order.stripeInvoiceId, userAccountId);
      if (!isSaved) {
        // Keeps the result of the first step while the modal stays open. Without this, order()
        // would still be unpaid, and trying again would record the payment twice.
        this.shownInvoices.set([currentOrder]);
        return;
      }
      this.isChanged = true;
    }
    await this.close(true);
  });

  protected readonly cashCollectorId = cashCollectorId;

  /**
   * Records that the order was paid. Asks whether this was in cash or by bank transfer, because the club's accounts
   * distinguish them.
   */
  private async recordPayment(order: Invoice): Promise<InvoiceActionResult | undefined> {
    const method = await this.sheets.ask('teamPayments.cashTaken', {
      cash: 'invoiceMenu.cash',
      bacs: 'invoiceMenu.bacs',
    });
    if (method === 'cash') return this.options.paidCash(order, this.currentUser());
    if (method === 'bacs') return this.options.paidByBacs(order, this.currentUser());
    // Any other answer records nothing. Confirm treats undefined as a stop, just as it does when
    // one of the two calls above returns it.
    return undefined;
  }

  /**
   * Accepts a missing id, which becomes 0, and skips the address book for it, so an invoice
   * without such a member gives undefined.
   */
  protected memberById(id = 0): Contact | undefined {
    return id > 0 ? this.addressBook.getContactSync(id) : undefined;
  }

  /** Opens the member with all of their payments. */
  protected async openMember(): Promise<void> {
    await this.close(this.isChanged);
    // The kind is a plain string, so it is looked up among the known fee kinds to get a value that
    // openMember accepts. A kind that is not among them opens the member under "individuals".
    const feeKind = feeKinds.find((knownKind) => knownKind === this.kind()) ?? 'individuals';
    await this.teamPayments.openMember(feeKind, this.contactLabelId(), this.contact());
  }

  /** Opens a chat with a suggested message: a reminder for a fine, or a thank-you for a donation. */
  protected async sendMessage(): Promise<void> {
    const { userAccountId, firstName } = this.contact();
    // The kind is part of the translation key: "fine" gives "teamPayments.fineMessage". A kind for
    // which this is offered therefore needs a text under that name.
    const suggestedText = this.language.text(`teamPayments.${this.kind()}Message`, { name: firstName });
    await this.close(this.isChanged);
    await this.chatOpener.openChatWithMessage(userAccountId, suggestedText);
  }

  /**
   * The modal closes with true only if instalments were really cancelled. Otherwise it stays open
   * with the same invoices.
   */
  protected async cancelInstalments(): Promise<void> {
    const isCancelled = await this.plans.offerToCancelInstalments(this.contact(), this.shownInvoices());
    if (isCancelled) {
      await this.closeAfterChange();
    }
  }

  /**
   * Sets the flag before closing, so the result is true even if nothing was recorded as changed
   * earlier.
   */
  protected async closeAfterChange(): Promise<void> {
    this.isChanged = true;
    await this.close(this.isChanged);
  }
}
