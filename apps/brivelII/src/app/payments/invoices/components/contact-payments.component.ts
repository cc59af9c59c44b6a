/*
 * Shows one member's payments in sections and gives club administrators a menu of tools. The open
 * section decides which child component is rendered, and the list of payments due reports back
 * whether there are deferred payments. That report and a check of automatic payment together
 * decide which sections exist. The tools depend on the user's rights, on where the pane was
 * opened, on the club and on the same automatic payment check. The menu answers with the name of
 * one tool, and the method for that tool then runs its own loading, questions and messages.
 */
import { Component, computed, inject, input, resource, signal } from '@angular/core';
import type { AdminSource } from '@app/area-slots';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { DeferredService } from '@app/payments/accounts/data/deferred.service';
import { paymentMethods } from '@app/payments/checkout/checkout.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isOwed } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { InvoiceOptionsService } from '../data/invoice-options.service';
import { PayerInvoicesService } from '../data/payer-invoices.service';
import { PaymentLinksService } from '../data/payment-links.service';
import { donationFine, type PaymentTool, paymentTools } from '../invoices.screens';
import { AutoPayStatementsComponent } from './payment-history.component';
import { PaymentsDueComponent } from './payments-due.component';

/**
 * These names are also the ends of the translation keys under `contactPayments.sections.`, so a
 * new section needs a text there.
 */
type PaymentsSection = 'paymentsDue' | 'deferredPayments' | 'autoPay' | 'paymentsHistory';

/** The payments of a member: what they owe and what they have paid. Administrators can also assign fees and credits. */
@Component({
  selector: 'app-payments-in-contact',
  imports: [ionic, AutoPayStatementsComponent, PaymentsDueComponent, TranslatePipe],
  template: `
    <div class="head">
      @if (adminSource() === 'paymentsCenter' && !invoices()?.length) {
        <ion-button size="small" (click)="assignMembership()">{{
          'contactPayments.assign' | translate
        }}</ion-button>
      } @else {
        <h2>{{ 'contactPayments.title' | translate }}</h2>
      }
      @if (availableTools().length) {
        <ion-button fill="outline" size="small" (click)="openTools($event)">{{
          'contactPayments.tools' | translate
        }}</ion-button>
      }
    </div>
    <ion-segment [value]="currentSection()" (ionChange)="segmentChanged($event.detail.value)">
      @for (section of sections(); track section) {
        <ion-segment-button [value]="section">{{
          'contactPayments.sections.' + section | translate
        }}</ion-segment-button>
      }
    </ion-segment>
    @if (currentSection() === 'paymentsDue') {
      <app-payments-due
        adminView
        [targetUserAccountId]="userAccountId()"
        [currentUser]="currentUser()"
        [currentClub]="currentClub()"
        [contactLabels]="contactLabels()"
        [hasAutoPayPayment]="userHasAutoPay()"
        (checkDeferredPayments)="hasDeferredPayments.set($event)"
        (goToHistory)="segmentChanged($event)"
      />
    } @else {
      <app-payment-history
        adminView
        [targetUserAccountId]="userAccountId()"
        [currentUser]="currentUser()"
        [currentClub]="currentClub()"
        [contactLabels]="contactLabels()"
        [isDeferredPayments]="currentSection() === 'deferredPayments'"
        [inAutoPaySection]="currentSection() === 'autoPay'"
        [hasAutoPayPayment]="userHasAutoPay()"
      />
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
  `,
})
export class ContactPaymentsComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly products = inject(ClubProductsService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly deferred = inject(DeferredService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(PaymentLinksService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  /**
   * The child lists, the pane message and the payment details panel use this id, while the link,
   * the credit and the fine use `userAccount`. Both inputs must therefore describe the same
   * person.
   */
  readonly userAccountId = input.required<number>();
  readonly userAccount = input.required<Contact>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input<ContactLabel[]>();
  /**
   * The value `paymentsCenter` makes the assign button possible and is a condition for the tools
   * `methods` and `credit`.
   */
  readonly adminSource = input<AdminSource>();
  /**
   * Read only to choose between the assign button and the title. A missing list counts as an empty
   * one.
   */
  readonly invoices = input<Invoice[]>();

  /**
   * Starts with the payments due because that list is what reports deferred payments. Until it has
   * been rendered, the section for deferred payments can't appear.
   */
  protected readonly currentSection = signal<PaymentsSection>('paymentsDue');
  /**
   * Written only by the output of the payments due list, so it keeps its last value while another
   * section is open. The deferred section therefore stays in the bar after the user has switched
   * to it.
   */
  protected readonly hasDeferredPayments = signal(false);
  private readonly autoPayCheck = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub(), member: this.userAccount() })),
    loader: async ({ params: { club, member } }) => {
      // The member is only checked if the club has automatic payment at all.
      const hasClubAutoPay = await this.autoPay.checkClubAutoPay(club);
      return hasClubAutoPay && this.autoPay.isPaidMonthly(member);
    },
  });
  /**
   * False while the check runs and after it has failed. The call of `hasValue` comes first because
   * reading the value of a failed resource can throw an error.
   */
  protected readonly userHasAutoPay = computed(
    () => this.autoPayCheck.hasValue() && this.autoPayCheck.value(),
  );
  /**
   * Keeps a fixed order, with the payments due first and the history last. With automatic payment
   * but no deferred payments, the result is `paymentsDue`, `autoPay`, `paymentsHistory`.
   */
  protected readonly sections = computed(() => {
    const sections: PaymentsSection[] = ['paymentsDue'];
    if (this.hasDeferredPayments()) {
      sections.push('deferredPayments');
    }
    if (this.userHasAutoPay()) {
      sections.push('autoPay');
    }
    sections.push('paymentsHistory');
    return sections;
  });
  /**
   * An empty list also hides the button that opens the menu. In the payments center, a club with a
   * debit account and a member with automatic payment give `chase`, `methods`, `credit`, `fine`.
   * Anywhere else, an administrator gets `chase` and `fine`.
   */
  protected readonly availableTools = computed(() => {
    if (!this.rights().clubAdmin) return [];

    const isInPaymentsCenter = this.adminSource() === 'paymentsCenter';
    // A missing account id becomes 0, so null, undefined and 0 all mean that the club has no debit
    // account.
    const hasDebitAccount = (this.currentClub().goCardlessAccountId ?? 0) > 0;
    const tools: PaymentTool[] = ['chase'];
    if (isInPaymentsCenter && hasDebitAccount) {
      tools.push('methods');
    }
    if (isInPaymentsCenter && this.userHasAutoPay()) {
      tools.push('credit');
    }
    tools.push('fine');
    return tools;
  });

  /**
   * Takes an unknown value because it receives events from the segment as well as from the
   * payments due list. The cast checks nothing, and the template renders the history component for
   * anything other than `paymentsDue`.
   */
  protected segmentChanged(section: unknown): void {
    this.currentSection.set(section as PaymentsSection);
  }

  /**
   * Only publishes a message with the member's id. The assignment itself is up to whoever
   * subscribes to these messages.
   */
  protected assignMembership(): void {
    this.paneMessages.rightBarMessages.next({
      action: 'assignMembership',
      userAccountId: this.userAccountId(),
    });
  }

  /**
   * At most one branch runs, because the menu gives back a single tool. Any other result, such as
   * none, does nothing.
   */
  protected async openTools(event: Event): Promise<void> {
    const inputs = { tools: this.availableTools() };
    const tool = await this.modals.open(paymentTools, inputs, { openedBy: event });
    if (tool === 'chase') {
      await this.sendPaymentLink();
    }
    if (tool === 'methods') {
      await this.openPaymentDetails();
    }
    if (tool === 'credit') {
      await this.assignCreditNote();
    }
    if (tool === 'fine') {
      await this.assignFine();
    }
  }

  /** Emails a link with which the member can pay, even if they don't use the app. */
  private async sendPaymentLink(): Promise<void> {
    // Read once before the first wait, so that the check, the question and the email concern the
    // same person even if the input changes meanwhile.
    const member = this.userAccount();
    const invoices = await this.payerInvoices.getPaymentsDue(member.userAccountId, true);
    // Without a list, the method ends silently. An empty list goes on and leads to the message
    // that nothing is due.
    if (!invoices) return;

    const hasPaymentDue = invoices.some((invoice) => this.isDueNow(invoice));
    if (!hasPaymentDue) {
      await this.toasts.presentToast('payments.nothingDue');
      return;
    }

    const question = this.language.text('contactPayments.chaseAsk', { name: member.firstName });
    const isSure = await this.alerts.confirm('contactPayments.tool.chase', question, 'contactPayments.send');
    if (!isSure) return;

    const isSent = await this.links.sendPaymentLink(member);
    // The reply has three cases: undefined means that there is no email address, a true value
    // means sent, and false shows no message here.
    const hasNoEmail = isSent === undefined;
    if (hasNoEmail) {
      void this.toasts.presentToast('contactPayments.noEmail');
    } else if (isSent) {
      void this.toasts.presentToast('contactPayments.sent');
    }
  }

  /**
   * An invoice due at this very millisecond counts, one due tomorrow doesn't. An owed invoice
   * whose date has passed is still left out if the member has deferred it.
   */
  private isDueNow(invoice: Invoice): boolean {
    const isDateReached = invoice.paymentDueTimestamp <= Date.now();
    return isOwed(invoice) && isDateReached && !this.deferred.isDeferredByMember(invoice, this.currentClub());
  }

  private async openPaymentDetails(): Promise<void> {
    await this.modals.open(
      paymentMethods,
      { inModal: true, targetUserAccountId: this.userAccountId() },
      sidePanel,
    );
  }

  /**
   * Gives the member a credit for any future payment. A credit for one invoice is given in the menu of that invoice.
   */
  private async assignCreditNote(): Promise<void> {
    const isGiven = await this.options.giveCredit(this.userAccount(), this.currentUser());
    // Without a credit, the open section stays and no message appears.
    if (!isGiven) return;

    void this.toasts.presentToast('contactPayments.credited');
    this.currentSection.set('paymentsDue');
  }

  private async assignFine(): Promise<void> {
    // A missing product list ends the method silently, whereas a loaded list without fines is
    // answered with a message.
    const products = await this.products.getCurrentClubSeasonProducts();
    if (!products) return;

    // The value -1 in `deletedTimestamp` marks a product that hasn't been deleted, so a fine with
    // a real time there is dropped.
    const fines = products.filter(
      ({ stripeProductTypeId, deletedTimestamp }) =>
        stripeProductTypeId === ProductType.Fine && deletedTimestamp === -1,
    );
    if (fines.length) {
      await this.modals.open(donationFine, { products: fines, eventUser: this.userAccount() }, sidePanel);
    } else {
      void this.toasts.presentToast('contactPayments.noFines');
    }
  }
}
