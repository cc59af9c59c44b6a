import { Component, computed, inject, input, resource, signal } from '@angular/core';
import type { AdminSource } from '@app/member/data/member-view.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { DeferredService } from '@app/payments/accounts/data/deferred.service';
import { paymentMethods } from '@app/payments/checkout/checkout.screens';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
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
import { PaymentLinksService } from '../data/payment-links.service';
import { donationFine, paymentTools } from '../invoices.screens';
import { AutoPayStatementsComponent } from './payment-history.component';
import { PaymentsDueComponent } from './payments-due.component';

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
  private readonly cps = inject(ClubProductsService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly deferred = inject(DeferredService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(PaymentLinksService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  readonly userAccountId = input.required<number>();
  readonly userAccount = input.required<Contact>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input<ContactLabel[]>();
  readonly adminSource = input<AdminSource>();
  readonly invoices = input<Invoice[]>();

  protected readonly currentSection = signal<PaymentsSection>('paymentsDue');
  protected readonly hasDeferredPayments = signal(false);
  private readonly autoPayCheck = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub(), member: this.userAccount() })),
    loader: async ({ params: { club, member } }) =>
      (await this.autoPay.checkClubAutoPay(club)) && this.autoPay.isPaidMonthly(member),
  });
  protected readonly userHasAutoPay = computed(
    () => this.autoPayCheck.hasValue() && this.autoPayCheck.value(),
  );
  protected readonly sections = computed<PaymentsSection[]>(() => [
    'paymentsDue',
    ...(this.hasDeferredPayments() ? (['deferredPayments'] as const) : []),
    ...(this.userHasAutoPay() ? (['autoPay'] as const) : []),
    'paymentsHistory',
  ]);
  protected readonly availableTools = computed(() => {
    const isFromCentre = this.adminSource() === 'paymentsCenter';
    if (!this.rights().clubAdmin) return [];
    return [
      'chase' as const,
      ...(isFromCentre && (this.currentClub().goCardlessAccountId ?? 0) > 0 ? (['methods'] as const) : []),
      ...(isFromCentre && this.userHasAutoPay() ? (['credit'] as const) : []),
      'fine' as const,
    ];
  });

  protected segmentChanged(section: unknown): void {
    this.currentSection.set(section as PaymentsSection);
  }

  protected assignMembership(): void {
    this.paneMessages.rightBarMessages.next({
      action: 'assignMembership',
      userAccountId: this.userAccountId(),
    });
  }

  protected async openTools(event: Event): Promise<void> {
    const choice = await this.modals.open(
      paymentTools,
      { tools: this.availableTools() },
      { openedBy: event },
    );
    if (choice === 'chase') {
      await this.sendPaymentLink();
    }
    if (choice === 'methods') {
      await this.openPaymentDetails();
    }
    if (choice === 'credit') {
      await this.assignCreditNote();
    }
    if (choice === 'fine') {
      await this.assignFine();
    }
  }

  /** Emails a link with which the member can pay, even if they don't use the app. */
  private async sendPaymentLink(): Promise<void> {
    const member = this.userAccount();
    const due = await this.clubInvoices.getPaymentsDue(member.userAccountId, true);
    if (!due) return;

    const isDue = (invoice: Invoice) =>
      isOwed(invoice) &&
      invoice.paymentDueTimestamp <= Date.now() &&
      !this.deferred.isDeferredByMember(invoice, this.currentClub());
    if (!due.some(isDue)) return this.toasts.presentToast('payments.nothingDue');

    const question = this.language.text('contactPayments.chaseAsk', { name: member.firstName });
    if (!(await this.alerts.confirm('contactPayments.tool.chase', question, 'contactPayments.send'))) return;

    const sent = await this.links.sendPaymentLink(member);
    if (sent === undefined) {
      void this.toasts.presentToast('contactPayments.noEmail');
    } else if (sent) {
      void this.toasts.presentToast('contactPayments.sent');
    }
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
    if (!(await this.options.giveCredit(this.userAccount(), this.currentUser()))) return;
    void this.toasts.presentToast('contactPayments.credited');
    this.currentSection.set('paymentsDue');
  }

  private async assignFine(): Promise<void> {
    const all = await this.cps.getCurrentClubSeasonProducts();
    if (!all) return;
    const products = all.filter(
      ({ stripeProductTypeId, deletedTimestamp }) =>
        stripeProductTypeId === ProductType.Fine && deletedTimestamp === -1,
    );
    if (!products.length) return void this.toasts.presentToast('contactPayments.noFines');
    await this.modals.open(donationFine, { products, eventUser: this.userAccount() }, sidePanel);
  }
}
