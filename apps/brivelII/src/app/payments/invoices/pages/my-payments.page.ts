import { NgComponentOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { NotificationService } from '@app/newsfeed/data/notification.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { onReturnToWindow } from '@app/platform/data/return-to-window';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { MobileConfirmationService } from '@app/sign-up/data/mobile-confirmation.service';
import { isWaiting, relativeIds } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Notification } from '@common/wire/newsfeed';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { distinctUntilChanged, distinctUntilKeyChanged, filter, map, skip, switchMap, timer } from 'rxjs';
import { AutoPayPaymentService } from '../../accounts/data/auto-pay-payment.service';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { paymentMethods } from '../../checkout/checkout.screens';
import { productCards } from '../../products/products.screens';
import { MembershipOptionsComponent } from '../components/membership-options.component';
import { AutoPayStatementsComponent } from '../components/payment-history.component';
import { PaymentsDueComponent } from '../components/payments-due.component';
import { DonationsService } from '../data/donations.service';
import { PaymentUtilsService } from '../data/payment-utils.service';
import { membershipCards } from '../invoices.screens';

const sections = ['paymentsDue', 'deferred', 'autoPay', 'paymentsHistory'] as const;
type Section = (typeof sections)[number];

const PATIENCE = 5000;

const newestBill = (news: readonly Notification[]): number =>
  Math.max(0, ...news.map((one) => (one.stripeInvoice ? one.interactionNotificationId : 0)));

/** The payments of a member. Somebody who has just joined a club pays here before they continue. */
@Component({
  selector: 'app-my-payments',
  imports: [
    ionic,
    AutoPayStatementsComponent,
    MembershipOptionsComponent,
    NgComponentOutlet,
    PaymentsDueComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './my-payments.page.html',
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    .method {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class MyPaymentsPage {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly autoPayPayment = inject(AutoPayPaymentService);
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;
  private readonly clubs = inject(ClubService);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly mobile = inject(MobileConfirmationService);
  private readonly donations = inject(DonationsService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly payments = inject(PaymentUtilsService);
  private readonly register = inject(ClubRegisterService);
  private readonly resolution = inject(ResolutionService);
  private readonly route = inject(ActivatedRoute);
  private readonly isNative = inject(PlatformService).isNative;
  protected readonly fromSearch = inject(Router).url.includes('s/payments');

  protected readonly due = viewChild(PaymentsDueComponent);
  private readonly options = viewChild(MembershipOptionsComponent);
  private readonly content = viewChild(IonContent);

  protected readonly onMobile = toSignal(this.resolution.isMobileResolutionObs, { initialValue: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(this.clubs.currentClub, { initialValue: noClub });
  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly club = computed(() => this.currentClub().club);

  protected readonly justRegistered = signal(this.register.getJustReg());
  protected readonly justPayments = computed(() => this.justRegistered()?.from === 'loginAndPay');
  private readonly asked = signal(0);
  /** The other person whose payments are shown: the user's child or, for treasurers, any member. */
  protected readonly targetUserAccountId = computed(() => {
    const asked = this.asked();
    const { userAccountId, dependants } = this.currentUser();
    if (!asked || asked === userAccountId) return undefined;
    const isChild = relativeIds(dependants, this.currentClub().addressBookId).includes(asked);
    return isChild || this.rights().canManagePayments ? asked : undefined;
  });

  protected readonly currentSection = signal<Section>('paymentsDue');
  // These values come from the lists on this page. They are reset when the user opens another club.
  protected readonly hasMembershipsDue = linkedSignal<string, number | undefined>({
    source: this.club,
    computation: () => undefined,
  });
  protected readonly hasPaymentsDue = linkedSignal<string, number | undefined>({
    source: this.club,
    computation: () => undefined,
  });
  /**
   * The lower parts of the page wait for the payments due, because these would move them while the user taps. After a
   * while, they are shown anyway.
   */
  private readonly isLate = toSignal(timer(PATIENCE).pipe(map(() => true)), { initialValue: false });
  protected readonly knowsDue = computed(() => this.isLate() || this.hasPaymentsDue() !== undefined);
  protected readonly knowsAll = computed(
    () =>
      this.isLate() ||
      (this.knowsDue() && (!!this.targetUserAccountId() || this.hasMembershipsDue() !== undefined)),
  );
  protected readonly hasDeferredPayments = linkedSignal({ source: this.club, computation: () => false });
  protected readonly hasMembership = linkedSignal({ source: this.club, computation: () => false });
  protected readonly hasAutoPay = linkedSignal({ source: this.club, computation: () => false });
  protected readonly displayDonation = linkedSignal({ source: this.club, computation: () => false });
  protected readonly showAutoPayPaymentCard = toSignal(this.autoPayPayment.showNewsfeedCardObs);
  protected readonly hasAutoPayPayment = computed(
    () => this.hasAutoPay() && !['isAutoPayer', 'notAutoPayer'].includes(this.showAutoPayPaymentCard() ?? ''),
  );
  protected readonly shownSections = computed(() =>
    sections.filter(
      (section) =>
        (section !== 'deferred' || this.hasDeferredPayments()) &&
        (section !== 'autoPay' || this.hasAutoPay()),
    ),
  );
  protected readonly title = computed(() => {
    if (!this.justRegistered()) return 'payments.heading';
    if (this.currentSection() === 'paymentsHistory') return 'payments.history';
    return this.justPayments() ? 'payments.payYourClub' : 'payments.payToJoin';
  });

  private readonly result = toSignal(this.payments.getPaymentSuccess());
  private readonly isShown = signal(false);
  /** Whether the right club is open. A link can lead to another club, so nothing is shown before that. */
  protected readonly isInClub = signal(!this.wantedClub());

  /** The club's products. */
  protected readonly cards = lazySignal(productCards);
  protected readonly cardInputs = {
    promotionType: 'paymentPage',
    navToHistory: () => this.segmentChanged('paymentsHistory'),
  };

  constructor() {
    // Loads the lists again, because the club may have created new invoices.
    const refresh = () => {
      if (!this.isShown()) return;
      void this.due()?.getPayments();
      void this.options()?.refresh();
    };
    inject(NotificationService)
      .watchNotifications()
      .pipe(
        filter((news) => news !== undefined),
        map(newestBill),
        distinctUntilChanged(),
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe(refresh);
    onReturnToWindow(refresh);
    // The user may agree to monthly payments in a modal over this page.
    this.clubs.currentClub
      .pipe(
        distinctUntilKeyChanged('club'),
        switchMap((club) =>
          this.autoPay.agreement(club).pipe(
            filter((known) => known !== undefined),
            skip(1),
          ),
        ),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.checkClub());
    effect(() => {
      if (this.result() && this.isShown()) {
        untracked(() => void this.reloadPayments());
      }
    });
    effect(() => {
      const { userAccountId } = this.currentUser();
      if (this.club() && userAccountId > 0) {
        untracked(() => void this.checkClub());
      }
    });
  }

  ionViewWillEnter(): void {
    this.justRegistered.set(this.register.getJustReg());
    const { params, fragment, queryParams } = this.route.snapshot;
    this.asked.set(Number({ ...queryParams, ...params }['targetUserAccountId']) || 0);
    const tab: unknown = { ...queryParams, ...params }['tab'];
    if (fragment === 'history' || tab === 'history') {
      this.currentSection.set('paymentsHistory');
    }
    if (tab === 'autoPay') {
      this.currentSection.set('autoPay');
    }
    this.isShown.set(true);
  }

  async ionViewDidEnter(): Promise<void> {
    await this.changeClub();
    this.isInClub.set(true);
    // The club may have created invoices while the user was on another page.
    void this.due()?.getPayments();
  }

  ionViewWillLeave(): void {
    this.isShown.set(false);
  }

  /** Updates the page after a payment. If somebody has just joined and nothing is left to pay, they continue. */
  protected async reloadPayments(): Promise<void> {
    // Resets the result, so that it isn't handled again when the user returns to this page.
    this.payments.setPaymentSuccess();
    await Promise.all([this.due()?.getPayments(true), this.options()?.refresh()]);
    // The list is empty now, so the page scrolls back to its beginning.
    if (this.hasPaymentsDue() === 0) {
      void this.content()?.scrollToTop();
    }
    if (this.justRegistered() && this.hasMembershipsDue() === 0 && !this.hasPaymentsDue()) {
      await this.payLater();
    }
  }

  protected segmentChanged(section: unknown): void {
    const chosen = sections.find((known) => known === section);
    if (chosen) {
      this.currentSection.set(chosen);
    }
  }

  protected async openPaymentDetails(): Promise<void> {
    await this.modals.open(paymentMethods, { inModal: true }, sidePanel);
  }

  protected async goToPasses(): Promise<void> {
    const inputs = { currentClub: this.currentClub(), currentUser: this.currentUser() };
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const look = this.resolution.isMobileResolution ? { presentingElement, canDismiss: true } : sidePanel;
    await this.modals.open(membershipCards, inputs, look);
  }

  protected async openDonation(): Promise<void> {
    await this.donations.donate({
      productChoice: { products: await this.findDonations() },
      currentClub: this.currentClub(),
      currentUser: this.currentUser(),
      contactLabels: this.contactLabels() ?? [],
    });
    await this.due()?.getPayments(true);
  }

  protected async openHelp(): Promise<void> {
    await this.navigation.navigateForward('/app/contacts/contactAdmins');
  }

  protected addPayment(): Promise<void> {
    return this.autoPayPayment.alertActions();
  }

  protected stopAutoPay(): Promise<void> {
    return this.autoPayPayment.stop();
  }

  /** Ends the registration. `isChoice` means that the user decided to pay later. */
  protected async payLater(isChoice = false): Promise<void> {
    if (!isChoice) {
      const manner = { backdropDismiss: false };
      await this.alerts.showMessage('payments.memberships.justThankyou', undefined, 'Ok', manner);
    }
    const { afterPaying } = this.register;
    this.register.afterPaying = undefined;
    if (afterPaying) return afterPaying();

    const { address } = this.currentUser();
    if (address && isWaiting({ address })) {
      this.register.clearJustReg();
      await this.navigation.navigateRoot('/club/waiting');
      return;
    }

    const { club } = this.currentClub();
    const [mobile] = this.currentUser().mobiles ?? [];
    if (!this.justPayments() && this.isNative && mobile && !mobile.mobileVerified) {
      return this.mobile.confirmMobileAndContinue(mobile.number, club);
    }

    const next = this.justPayments() ? '/not-logged-in' : `/club/register/${club}/complete`;
    await this.account.logout(true, false);
    await this.navigation.navigateRoot(next);
  }

  private findDonations() {
    return this.payments.getDonationProducts({ addressLabels: this.currentUser().addressLabels ?? [] });
  }

  private async checkClub(): Promise<void> {
    const club = this.currentClub();
    const [hasAutoPay, donations] = await Promise.all([this.autoPay.gotAutoPay(club), this.findDonations()]);
    if (this.club() !== club.club) return;

    this.hasAutoPay.set(hasAutoPay);
    this.displayDonation.set(donations.length > 0);
    // The other club may not have the section that was open.
    const isThere = this.shownSections().includes(this.currentSection());
    if (this.isInClub() && !isThere) {
      this.currentSection.set('paymentsDue');
    }
    if (hasAutoPay) {
      await this.autoPay.checkUserPayment();
    }
  }

  private wantedClub(): string | undefined {
    const { params, queryParams } = this.route.snapshot;
    return { ...queryParams, ...params }['clubCode'];
  }

  /** Opens the club that a link leads to. */
  private async changeClub(): Promise<void> {
    // The list of the user's clubs may still be loading.
    await withTimeout(this.linkedClub.switchToClub(this.wantedClub(), this), 10_000);
  }
}
