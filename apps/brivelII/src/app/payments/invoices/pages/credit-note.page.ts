/*
 * Builds a credit in one of two forms: a reference to an existing invoice, or a new amount for a
 * receiver. The section signal selects the form, and both the completeness check and the creation
 * of the credit branch on it. The saving task checks the form, passes the credit to the save
 * function from the inputs, and closes the form only if that reports success.
 */
import { Component, computed, inject, input, linkedSignal, type Signal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { LateAnswerComponent } from '@app/shared/components/late-answer.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayStatementsComponent } from '../components/payment-history.component';
import type { Credit, Save } from '../invoices.screens';

/** The minimum length of the note that explains a credit. Treasurers may need the reason later. */
const MIN_NOTE_LENGTH = 4;

/** Reduces what a member owes, either with the money from another payment or with a new credit. */
@Component({
  selector: 'app-credit-note',
  imports: [
    ionic,
    ModalHeadComponent,
    AutoPayStatementsComponent,
    EventCardComponent,
    LateAnswerComponent,
    NumberInputComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './credit-note.page.html',
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
    .note {
      margin-block-end: var(--space-3);
    }
  `,
})
export class CreditNoteModalComponent extends FormScreen<Credit> {
  private readonly everybody = inject(EverybodyService);
  private readonly modals = inject(ModalService);

  /** The invoice that gets the credit. Without it, the credit reduces the member's next monthly payment. */
  readonly invoice = input<Invoice>();
  readonly user = input<Contact>();
  readonly currentUser = input.required<CurrentUser>();
  readonly event = input<EventFixture>();
  readonly fromAdmin = input<boolean>();
  /**
   * The input holds a signal, so it is read twice: once for the input and once for the text. The
   * text can therefore change while the form is open.
   */
  readonly amountDueText = input<Signal<string>>();
  /**
   * The opener supplies the function that stores the credit. Its result decides whether the form
   * closes.
   */
  readonly save = input.required<Save<Credit>>();

  /**
   * With requireSync, the club must be emitted on subscription, or Angular throws an error. In
   * return, the signal has no undefined state before the first value.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels, {
    initialValue: [],
  });
  /**
   * An empty string means that the user still has to pick a form. Without an invoice that step is
   * skipped, and the form starts with a new credit.
   */
  protected readonly section = linkedSignal<'' | 'fromPrevious' | 'creditNote'>(() =>
    this.invoice() ? '' : 'creditNote',
  );
  /** The member who gets a new credit. */
  protected readonly selectedUser = linkedSignal(() => this.user());
  /**
   * -1 means that no invoice is selected, as isComplete accepts only ids above 0.
   */
  protected readonly selectedStripeInvoiceId = signal(-1);
  protected readonly amount = signal(0);
  /** Whether the member has paid the amount of the credit in cash. Otherwise, it is a gift from the club. */
  protected readonly isPaidInCash = signal(false);
  protected readonly notes = signal('');

  protected readonly isComplete = computed(() => {
    // Spaces at the ends don't count: ' ok ' has 2 characters and is too short, while 'gift' has 4
    // and is enough.
    const isExplained = this.notes().trim().length >= MIN_NOTE_LENGTH;
    // An invoice is enough to identify the receiver. Without one, a member must be selected.
    const hasReceiver = !!(this.invoice() || this.selectedUser());
    const hasNewCredit = this.amount() > 0 && hasReceiver;
    const hasSelectedInvoice = this.selectedStripeInvoiceId() > 0;
    return isExplained && (this.section() === 'creditNote' ? hasNewCredit : hasSelectedInvoice);
  });

  protected back(): void {
    this.section.set('');
    // While the section is empty, isComplete looks at the selected invoice, so an old selection
    // would leave the form complete. The amount and the note are kept.
    this.selectedStripeInvoiceId.set(-1);
  }

  protected async showOptions(): Promise<void> {
    const members = await this.everybody.loadAllMembers();
    const selection = await this.modals.open(selectContact, { members, title: 'teamPayments.selectMember' });
    // Without a result the current member stays, whereas 'none' clears the member.
    if (selection) {
      this.selectedUser.set(selection === 'none' ? undefined : selection);
    }
  }

  protected readonly saving = new Task(async () => {
    if (!this.isComplete()) return;

    const credit = this.createCredit();
    // The first call reads the input, the second runs the function it holds.
    const isSaved = await this.save()(credit);
    // If saving didn't succeed, the form stays open with everything the user entered.
    if (isSaved) {
      await this.close(credit);
    }
  });

  private createCredit(): Credit {
    const notes = this.notes().trim();
    if (this.section() !== 'creditNote') {
      return { stripeInvoiceId: this.selectedStripeInvoiceId(), notes };
    }
    // A credit of 20 has a clubIncome of 20 if it was paid in cash, and undefined if it is a gift.
    return {
      amount: this.amount(),
      notes,
      contact: this.selectedUser(),
      clubIncome: this.isPaidInCash() ? this.amount() : undefined,
    };
  }

  /** Whether closing the form would lose changes. Once they are being sent, they are safe. */
  protected readonly hasChanges = () => {
    // An amount of 0 and a note of only spaces count as not filled in.
    const isFilledIn = !!this.amount() || !!this.notes().trim();
    // The task closes the form itself while it is still running, so at that moment this is false.
    return isFilledIn && !this.saving.running();
  };
}
