/*
 * Shows one monthly statement with its invoices, and lets users with the right to manage payments
 * correct the invoices, postpone the payment and resolve the dispute. Invoice changes are kept in
 * a local copy of the statement, from which the marks and permissions are computed, and the new
 * date is held beside it. Resolving sends both to the server together. Results are reported to the
 * list as pane messages, and a modal also returns the resolved statement when it closes.
 */
import { Component, computed, inject, input, linkedSignal, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { StatementHeadingPipe } from '@app/platform/pipes/statement-heading.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalScreen, ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { isCredit } from '@common/invoices';
import { sumAmounts, toMinorUnits } from '@common/money';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import {
  getInvoiceName,
  isDisputedInvoice,
  isRemovedFromStatement,
  isUncollectedInvoice,
  sortDisputed,
} from '../../accounts/data/statements';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';
import { InvoiceOptionsService } from '../data/invoice-options.service';
import { PayerInvoicesService } from '../data/payer-invoices.service';
import { postponePaymentDate } from '../invoices.screens';

/** Shows a monthly statement and its dispute. Treasurers can resolve the dispute here. */
@Component({
  selector: 'app-auto-pay-statement-review',
  imports: [
    ionic,
    ModalHeadComponent,
    ContactInvoiceComponent,
    DateTimePipe,
    MoneyPipe,
    StatementHeadingPipe,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './auto-pay-statement-review.page.html',
  styleUrl: './auto-pay-statement-review.page.css',
})
export class AutoPayStatementReviewComponent extends ModalScreen<AutoPayStatement> {
  private readonly rights = inject(RightsService).rights;
  private readonly autoPay = inject(AutoPayService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly dates = inject(DateTimeService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly products = inject(ClubProductsService);
  private readonly payerInvoices = inject(PayerInvoicesService);

  readonly statement = input.required<AutoPayStatement>();
  /** The member that the statement is for. */
  readonly contact = input<Person>();
  /** Whether the statement was opened from the list of failed payments. Disputes can't be resolved there. */
  readonly fromFailed = input<boolean>();
  /**
   * Whether this page is in a modal. Otherwise, it is beside the list of disputes, and sends its changes to this list.
   */
  readonly inModal = input<boolean>();

  protected readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly currency = computed(() => this.club().currency);
  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly seasons = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.products.getAllClubSeasons({ remembered: true }),
  });
  /**
   * Checks hasValue first, because reading the value of a failed resource can throw. While
   * loading, after an error or with a false reply, the list is empty.
   */
  protected readonly clubSeasons = computed(() => (this.seasons.hasValue() && this.seasons.value()) || []);

  /** The date on which the payment will be collected. */
  protected readonly postponeDate = linkedSignal(() => this.statement().paymentDue);
  protected readonly paymentDay = computed(() => this.formatDay(this.postponeDate()));
  /** Whether the user has chosen a new date for the payment. It is only saved when the dispute is resolved. */
  protected readonly hasNewDate = computed(
    () => this.paymentDay() !== this.formatDay(this.statement().paymentDue),
  );
  /**
   * Comparing the texts gives the right order because the year comes first and months and days are
   * padded with zeros: '09' sorts before '10', but '9' wouldn't.
   */
  protected readonly isPostponed = computed(
    () => this.paymentDay() > this.formatDay(this.statement().paymentDue),
  );

  /** The statement with the changes that the user has made on this page. */
  protected readonly editedStatement = linkedSignal(() => this.statement());
  protected readonly isDisputed = computed(() => this.editedStatement().disputed > 0);
  protected readonly isResolved = computed(() => this.editedStatement().resolved > 0);
  /**
   * All conditions must hold, so the dispute can be resolved only once, and not from the list of
   * failed payments.
   */
  protected readonly canResolve = computed(
    () => this.rights().canManagePayments && this.isDisputed() && !this.isResolved() && !this.fromFailed(),
  );
  /**
   * Editing doesn't depend on a dispute, so it is also possible for a statement from the list of
   * failed payments. It ends when the statement is resolved or paid.
   */
  protected readonly canEditInvoices = computed(
    () => this.rights().canManagePayments && !this.isResolved() && this.editedStatement().paid <= 0,
  );
  /**
   * Sorting and marks both use the edited statement, so they are worked out again after each
   * change to an invoice.
   */
  protected readonly markedInvoices = computed(() => {
    const statement = this.editedStatement();
    const invoices = sortDisputed(statement.stripeInvoices, statement);
    return invoices.map((invoice) => ({ invoice, mark: invoiceMark(invoice, statement) }));
  });
  /** The name of the invoice with its event, because a statement can contain several match fees. */
  protected readonly invoiceLabel = (invoice: Invoice): string =>
    [getInvoiceName(invoice), invoice.invoiceEvent?.title].filter(Boolean).join(', ');
  /**
   * The keys are the results of invoiceMark. A new mark needs an icon here as well, and the Record
   * type wouldn't report a missing one.
   */
  protected readonly markIcons: Record<string, string> = {
    removed: 'remove-circle-outline',
    disputed: 'alert-circle-outline',
    fine: 'checkmark-circle-outline',
  };

  private formatDay(time: number): string {
    // Drops the time of day, so two times on the same day count as the same payment date.
    return this.dates.fromMillis(time).toFormat('yyyy-MM-dd');
  }

  protected async choosePaymentDate(): Promise<void> {
    // The earliest date is the statement's own date, not the one chosen last, so a user who has
    // postponed the payment can still go back to the original day.
    const inputs = { paymentDue: this.postponeDate(), earliest: this.statement().paymentDue };
    const newDate = await this.modals.open(postponePaymentDate, inputs, bottomSheet);
    // If nothing was chosen, the previous date stays. A new date is only kept on this page for
    // now.
    if (newDate) {
      this.postponeDate.set(newDate);
    }
  }

  /** Opens a chat with the person who pays for the member. */
  protected openChatWithPayer(): void {
    const { userAccountId } = this.statement();
    const { address } = this.addressBook.getContactSync(userAccountId) ?? {};
    // Falls back to the member if the address book doesn't know them or names no separate payer.
    // The page with the list opens the chat when it gets this id.
    const autoPayerId = address?.autoPayerId || userAccountId;
    this.paneMessages.rightBarMessages.next({ action: 'openChatWith', autoPayerId });
  }

  /**
   * Closes the modal with the statement as its result, or asks the list to close the pane. Without
   * a statement, the list is told to close only and keeps its rows unchanged.
   */
  protected async closeReview(statement?: AutoPayStatement): Promise<void> {
    if (this.inModal()) {
      await this.close(statement);
    } else {
      const message = { action: 'closeRight', ...(statement && { statement }) } as const;
      this.paneMessages.rightBarMessages.next(message);
    }
  }

  protected async editInvoice(invoice: Invoice): Promise<void> {
    const result = await this.options.editInvoice(invoice);
    if (result?.invoice) {
      // The reply is laid over the invoice from the statement, so that fields which only the
      // statement's version has aren't lost.
      this.replaceInvoice({ ...invoice, ...result.invoice });
    }
  }

  protected async removeInvoice(invoice: Invoice): Promise<void> {
    const result = await this.options.deleteInvoice(invoice);
    if (result) {
      // The invoice stays in the statement with a deletion time instead of being taken out, so
      // that the page can still show it as removed.
      this.replaceInvoice({ ...invoice, deleted: Date.now() });
    }
  }

  private replaceInvoice(changedInvoice: StatementInvoice): void {
    const statement = this.editedStatement();
    const stripeInvoices = statement.stripeInvoices.map((invoice) =>
      invoice.stripeInvoiceId === changedInvoice.stripeInvoiceId ? changedInvoice : invoice,
    );
    // Only uncollected invoices count, and credits are subtracted: an invoice of 40 and a credit
    // of 15 leave 25.
    const openAmounts = stripeInvoices
      .filter(isUncollectedInvoice)
      .map((invoice) => (isCredit(invoice) ? -invoice.amount : invoice.amount));
    // A total is never negative: an invoice of 40 with a credit of 50 gives 0, not -10. The result
    // is converted because invoiceTotal is in minor units, so 25 becomes 2500.
    const invoiceTotal = toMinorUnits(Math.max(0, sumAmounts(openAmounts)));
    // Must be set before the message is sent, because the message reads the statement back from
    // this signal.
    this.editedStatement.set({ ...statement, stripeInvoices, invoiceTotal });
    // Update the total in the list of statements, which is beside this page.
    this.paneMessages.rightBarMessages.next({ action: 'resolved', statement: this.editedStatement() });
  }

  protected readonly resolveDispute = new Task(async () => {
    // Saves the date together with the resolution. The date is sent even if the user hasn't
    // changed it, and is then the original one.
    const statement = await this.autoPay.resolveStatement(this.editedStatement(), this.postponeDate());
    if (statement) {
      // Needed for the modal, where closeReview returns the statement but sends no message. Beside
      // the list, the statement arrives twice, which does no harm because the second merge sets
      // the same values.
      this.paneMessages.rightBarMessages.next({ action: 'resolved', statement });
      await this.closeReview(statement);
    } else {
      // Another treasurer may have resolved the dispute already, or the server's reply got lost.
      this.payerInvoices.refreshInvoices();
    }
  });
}

type StatementInvoice = AutoPayStatement['stripeInvoices'][number];

/**
 * Removal is checked first, so an invoice that is both disputed and removed is marked 'removed'.
 */
function invoiceMark(
  invoice: StatementInvoice,
  statement: AutoPayStatement,
): 'removed' | 'disputed' | 'fine' {
  if (isRemovedFromStatement(invoice)) return 'removed';
  return isDisputedInvoice(invoice, statement) ? 'disputed' : 'fine';
}
