/*
 * Shows a message in which a member disputes a statement, and lets the reader open that statement
 * for review. The message supplies the explanation and the ids, while the statement is loaded
 * through a resource that depends on those ids. The invoice lines and the review button appear
 * once a statement is there; without one, only the explanation remains. A review writes its
 * results back into the same resource, so the display follows without a separate copy of the
 * statement.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { getInvoiceName } from '@app/payments/accounts/data/statements';
import { autoPayStatementReview } from '@app/payments/invoices/invoices.screens';
import { LoaderService } from '@app/platform/data/loader.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { TranslatePipe } from '@ngx-translate/core';
import { plainText } from '../data/message-text';
import { disputedStatementId } from '../data/message-view';

/** Shows which parts of a statement a member disputes, and why. */
@Component({
  selector: 'app-dispute-message',
  imports: [ionic, TranslatePipe],
  template: `
    @if (statement(); as known) {
      @for (invoice of disputeInvoices(); track invoice.stripeInvoiceId) {
        <p class="line"><ion-icon name="checkmark-circle-outline" />{{ nameOf(invoice) }}</p>
      }
      <!-- The dispute may name no invoices, or invoices that have been replaced since. -->
      @if (!known.disputeData?.stripeInvoiceIds?.length) {
        <p class="line">
          <ion-icon name="checkmark-circle-outline" />{{ 'chatView.dispute.another' | translate }}
        </p>
      }
    }
    <p>
      {{ statementResource.isLoading() ? ('chatView.dispute.loading' | translate) : memberExplanation() }}
    </p>
    @if (statement()) {
      <button type="button" (click)="review.run()">
        {{ 'chatView.dispute.review' | translate }}<ion-icon name="arrow-forward" />
      </button>
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-1);
      padding-block-end: var(--space-1);
    }
    .line,
    button {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font-weight: 600;
    }
    button {
      justify-content: space-between;
      min-block-size: var(--touch);
      border-block-start: 1px solid currentColor;
    }
    ion-icon {
      flex: none;
    }
  `,
})
export class DisputeMessageComponent {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);

  readonly conversation = input.required<Conversation>();
  readonly message = input.required<ConversationMessage>();

  /** The disputed statement. Undefined for people who may not see the member's payments. */
  protected readonly statementResource = resource({
    params: shallowEqualComputed(() => ({
      id: disputedStatementId(this.message()),
      member: this.message().userAccountId,
    })),
    // A failed request counts as "no statement", so the message still shows its explanation. The
    // loader reads the message itself, but only a change of `params` makes it run again.
    loader: () => this.findStatement().catch(() => undefined),
  });
  /**
   * Undefined while loading as well as when nothing was found, which is why the template asks
   * `isLoading()` separately.
   */
  protected readonly statement = computed(() => this.statementResource.value());
  protected readonly memberExplanation = computed(() => plainText(this.message().message));
  /**
   * Keeps the order of the statement's invoices and drops ids that match none of them: with
   * invoices A, B and C and a dispute about B and D, only B is listed. The list is empty if there
   * is no statement or no dispute data.
   */
  protected readonly disputeInvoices = computed(() => {
    const { stripeInvoices = [], disputeData } = this.statement() ?? {};
    return stripeInvoices.filter(({ stripeInvoiceId }) =>
      disputeData?.stripeInvoiceIds.includes(stripeInvoiceId),
    );
  });
  /**
   * Templates can only reach members of the class, so the imported function needs a field.
   */
  protected readonly nameOf = getInvoiceName;

  /**
   * Unlike the resource's loader, this request doesn't catch errors: a failure ends the task
   * before anything is set, and the statement shown so far stays.
   */
  protected readonly review = new Task(async () => {
    // Loads the statement again, as somebody else may have settled the dispute in the meantime.
    const statement = await this.loader.withLoader(() => this.findStatement());
    // Also set when it is undefined: if the statement is no longer among the disputed ones, its
    // lines and the button disappear, and no panel opens.
    this.statementResource.set(statement);
    if (!statement) return;

    const contact = this.addressBook.getLoadedContact(statement.userAccountId);
    const inputs = { statement, contact, inModal: true };
    const changedStatement = await this.modals.open(autoPayStatementReview, inputs, sidePanel);
    // Closing the panel without a result leaves the freshly loaded statement in place.
    if (changedStatement) {
      // Shows the outcome without another request. The changed statement doesn't pass through the
      // filter for disputed ones, so it stays visible even if the review has settled it.
      this.statementResource.set(changedStatement);
    }
  });

  /**
   * Fetches the disputed statements for the account of the message and picks the one with the
   * message's statement id. Undefined means that this statement isn't among them.
   */
  private async findStatement(): Promise<AutoPayStatement | undefined> {
    const message = this.message();
    const statementId = disputedStatementId(message);
    const statements = await this.autoPay.getFamilyStatements(message.userAccountId, { onlyDisputed: true });
    return statements.find(({ autoPayStatementId }) => autoPayStatementId === statementId);
  }
}
