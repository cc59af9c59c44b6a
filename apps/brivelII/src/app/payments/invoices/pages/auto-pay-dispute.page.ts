/*
 * Collects what a member disputes and why, sends it, and then moves them to the chat about it. The
 * choice of invoices lives in the auto-pay service, because the page for choosing them is pushed
 * on the stack and writes its result there; this page reads it back as a signal. The message stays
 * local. Sending needs both a choice and a message that isn't blank, and the server's answer
 * decides whether the modal closes with the new statement, closes asking for a reload, or stays
 * open. Destroying the page empties the shared choice.
 */
import { Component, computed, DestroyRef, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StatementHeadingPipe } from '@app/platform/pipes/statement-heading.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';
import { AutoPayDisputeInvoicesComponent } from './auto-pay-dispute-invoices.page';

/** Lets a member dispute a monthly payment before it is collected. The club answers in a chat. */
@Component({
  selector: 'app-auto-pay-dispute',
  imports: [ionic, ModalHeadComponent, ContactInvoiceComponent, StatementHeadingPipe, TranslatePipe],
  template: `
    <app-modal-head [title]="statement().linked | statementHeading" />
    <ion-content>
      <p>{{ 'autoPay.dispute.intro' | translate }}</p>
      @if (selectedAnother()) {
        <p class="card">{{ 'autoPay.dispute.another' | translate }}</p>
      }
      @for (invoice of disputedInvoices(); track invoice.stripeInvoiceId) {
        <app-contact-invoice
          class="card"
          inUpcoming
          selectable
          [clubSeasons]="clubSeasons()"
          [currentClub]="currentClub()"
          [invoice]="invoice"
          [contactLabels]="contactLabels()"
          [currentUser]="currentUser()"
          [targetUserAccountId]="targetUserAccountId()"
          (select)="selectInvoice()"
        />
      }
      <ion-button fill="outline" expand="block" (click)="selectInvoice()">{{
        (hasSelection() ? 'autoPay.dispute.change' : 'autoPay.dispute.choose') | translate
      }}</ion-button>
      <ion-textarea
        labelPlacement="stacked"
        autoGrow
        [rows]="4"
        [maxlength]="1000"
        [label]="'autoPay.dispute.message' | translate"
        [value]="statementMessage()"
        (ionInput)="statementMessage.set($event.detail.value ?? '')"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!hasSelection() || !statementMessage().trim() || send.running()"
          (click)="send.run()"
          >{{ (send.running() ? 'autoPay.saving' : 'autoPay.dispute.send') | translate }}</ion-button
        >
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AutoPayDisputeComponent extends ModalScreen<AutoPayStatement | 'reload'> {
  private readonly autoPay = inject(AutoPayService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly stack = inject(IonNav);
  private readonly toasts = inject(ToastService);

  readonly statement = input.required<AutoPayStatement>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly clubSeasons = input<ClubSeason[]>([]);
  readonly targetUserAccountId = input<number>();

  /**
   * Follows the choice held by the service, so a change made on the pushed page shows up here
   * without a callback. The empty initial value covers the time before the observable first emits.
   */
  private readonly disputeIds = toSignal(this.autoPay.autoPayDisputeIdsObs, { initialValue: [] });
  protected readonly selectedAnother = computed(() => this.disputeIds()[0] === 'another');
  /**
   * Turns ids into invoices of this statement. For ['another'] no id matches, so the list is empty
   * and the template shows the text for another reason in its place.
   */
  protected readonly disputedInvoices = computed(() =>
    this.statement().stripeInvoices.filter(({ stripeInvoiceId }) =>
      this.disputeIds().some((id) => id === stripeInvoiceId),
    ),
  );
  /**
   * Counts the raw ids, not the matched invoices, because ['another'] is a valid choice with no
   * invoice behind it.
   */
  protected readonly hasSelection = computed(() => this.disputeIds().length > 0);
  /**
   * Holds the text as typed. Spaces at the ends are trimmed for the button's check and again on
   * sending, so a message of only spaces leaves the button disabled.
   */
  protected readonly statementMessage = signal('');

  /**
   * Run as a task so that the button can be disabled and show the saving text while `running()` is
   * true, which prevents a second tap from sending the dispute twice.
   */
  protected readonly send = new Task(async () => {
    // Sends only ids that belong to this statement. A dispute for another reason goes out with an
    // empty list, which leaves the message to explain it.
    const ids = this.disputedInvoices().map(({ stripeInvoiceId }) => stripeInvoiceId);
    const { autoPayStatementId } = this.statement();
    const answer = await this.autoPay.sendDispute(autoPayStatementId, this.statementMessage().trim(), ids);
    // Without an answer the modal stays open, with the message and the choice kept for another
    // try.
    if (!answer) return;

    const { autoPayStatement, conversationId, debug } = answer;
    // Both values are needed: the statement is the result for whoever opened the modal, and the
    // conversation id is where the member goes next. The modal is closed first, so the chat opens
    // after it has gone.
    if (autoPayStatement && conversationId) {
      await this.close(autoPayStatement);
      await this.chatOpener.openConversation(conversationId);
    } else if (debug) {
      // No updated statement is available in this case, so the opener gets 'reload' in its place
      // and has to handle both kinds of result.
      await this.close('reload');
    } else {
      void this.toasts.presentToast('autoPay.dispute.notSent');
    }
  });

  constructor() {
    super();
    // The choice outlives this component because the service holds it. Clearing it on destroy
    // covers sending as well as closing without sending; otherwise the next dispute could start
    // with ids from this statement.
    inject(DestroyRef).onDestroy(() => this.autoPay.updateDisputeIds([]));
  }

  /**
   * Reached from the button and from a tap on an invoice already chosen. The signals are read
   * here, so the pushed page gets plain values as they are at this moment. Passing the current ids
   * lets it start with the earlier choice ticked.
   */
  protected async selectInvoice(): Promise<void> {
    await this.stack.push(AutoPayDisputeInvoicesComponent, {
      statement: this.statement(),
      currentClub: this.currentClub(),
      currentUser: this.currentUser(),
      contactLabels: this.contactLabels(),
      clubSeasons: this.clubSeasons(),
      targetUserAccountId: this.targetUserAccountId(),
      initialDisputeIds: this.disputeIds(),
    });
  }
}
