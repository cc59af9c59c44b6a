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
import { ActivatedRoute, type Params, Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { StoredNotificationsService } from '@app/home/data/stored-notifications.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { onReturnToWindow } from '@app/platform/data/return-to-window';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { MobileConfirmationService } from '@app/registration/data/mobile-confirmation.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { isWaiting, relativeIds } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Notification } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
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

const PAYMENTS_DUE_TIMEOUT_MS = 5000;
const CLUB_CHANGE_TIMEOUT_MS = 10_000;

const newestInvoiceNotificationId = (notifications: readonly Notification[]): number => {
  const aboutInvoices = notifications.filter(({ stripeInvoice }) => !!stripeInvoice);
  return Math.max(0, ...aboutInvoices.map(({ interactionNotificationId }) => interactionNotificationId));
};

/** Shows a member's payments. New members pay here before they finish their registration. */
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
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly resolution = inject(ResolutionService);
  private readonly route = inject(ActivatedRoute);
  private readonly isNative = inject(PlatformService).isNative;
  protected readonly fromSearch = inject(Router).url.includes('s/payments');

  protected readonly paymentsDueList = viewChild(PaymentsDueComponent);
  private readonly membershipOptions = viewChild(MembershipOptionsComponent);
  private readonly content = viewChild(IonContent);

  protected readonly onMobile = toSignal(this.resolution.isMobileResolutionObs, { initialValue: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(this.clubs.currentClub, { initialValue: noClub });
  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly clubCode = computed(() => this.currentClub().club);

  protected readonly justRegistered = signal(this.clubRegister.getJustReg());
  protected readonly justPayments = computed(() => this.justRegistered()?.from === 'loginAndPay');
  private readonly requestedMemberId = signal(0);
  /**
   * The id of the person whose payments are shown, if it isn't the user. Parents can see their children's payments, and
   * treasurers those of all members.
   */
  protected readonly targetUserAccountId = computed(() => {
    const requestedId = this.requestedMemberId();
    const { userAccountId, dependants } = this.currentUser();
    if (!requestedId || requestedId === userAccountId) return undefined;

    const childrenIds = relativeIds(dependants, this.currentClub().addressBookId);
    const canSeePayments = childrenIds.includes(requestedId) || this.rights().canManagePayments;
    return canSeePayments ? requestedId : undefined;
  });

  protected readonly currentSection = signal<Section>('paymentsDue');
  // The lists on this page set the following values. They are reset when the user opens another club.
  protected readonly hasMembershipsDue = linkedSignal<string, number | undefined>({
    source: this.clubCode,
    computation: () => undefined,
  });
  protected readonly hasPaymentsDue = linkedSignal<string, number | undefined>({
    source: this.clubCode,
    computation: () => undefined,
  });
  /**
   * Whether to stop waiting for the payments due. Until they have loaded, the lower parts of the page are hidden,
   * because they would move while the user taps.
   */
  private readonly hasTimedOut = toSignal(timer(PAYMENTS_DUE_TIMEOUT_MS).pipe(map(() => true)), {
    initialValue: false,
  });
  protected readonly hasLoadedPaymentsDue = computed(
    () => this.hasTimedOut() || this.hasPaymentsDue() !== undefined,
  );
  protected readonly hasLoadedAllDues = computed(() => {
    const needsMemberships = !this.targetUserAccountId();
    const hasLoadedMemberships = !needsMemberships || this.hasMembershipsDue() !== undefined;
    return this.hasTimedOut() || (this.hasLoadedPaymentsDue() && hasLoadedMemberships);
  });
  protected readonly hasDeferredPayments = linkedSignal({ source: this.clubCode, computation: () => false });
  protected readonly hasMembership = linkedSignal({ source: this.clubCode, computation: () => false });
  protected readonly hasAutoPay = linkedSignal({ source: this.clubCode, computation: () => false });
  protected readonly displayDonation = linkedSignal({ source: this.clubCode, computation: () => false });
  protected readonly showAutoPayPaymentCard = toSignal(this.autoPayPayment.showNewsfeedCardObs);
  /** Whether the club collects monthly payments, and the user isn't missing a card or direct debit for them. */
  protected readonly hasAutoPayPayment = computed(() => {
    const isMethodMissing = ['isAutoPayer', 'notAutoPayer'].includes(this.showAutoPayPaymentCard() ?? '');
    return this.hasAutoPay() && !isMethodMissing;
  });
  protected readonly shownSections = computed(() =>
    sections.filter((section) => {
      if (section === 'deferred') return this.hasDeferredPayments();
      if (section === 'autoPay') return this.hasAutoPay();
      return true;
    }),
  );
  protected readonly titleKey = computed(() => {
    if (!this.justRegistered()) return 'payments.heading';
    if (this.currentSection() === 'paymentsHistory') return 'payments.history';
    return this.justPayments() ? 'payments.payYourClub' : 'payments.payToJoin';
  });

  private readonly paymentResult = toSignal(this.paymentUtils.getPaymentSuccess());
  private readonly isPageVisible = signal(false);
  /**
   * Whether the club of the link is open. Until then, the page shows no payments, because they would be those of
   * another club.
   */
  protected readonly isInClub = signal(!this.linkedClubCode());

  protected readonly productCardsComponent = lazySignal(productCards);
  protected readonly productCardsInputs = {
    promotionType: 'paymentPage',
    navToHistory: () => this.segmentChanged('paymentsHistory'),
  };

  constructor() {
    inject(StoredNotificationsService)
      .notifications.pipe(
        filter((notifications) => notifications !== undefined),
        map(newestInvoiceNotificationId),
        distinctUntilChanged(),
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.refreshLists());
    onReturnToWindow(() => this.refreshLists());
    // Check again when the user has agreed to monthly payments, which they can do in a modal over this page.
    this.clubs.currentClub
      .pipe(
        distinctUntilKeyChanged('club'),
        switchMap((club) => this.agreementChanges(club)),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.checkClubFeatures());
    effect(() => {
      if (this.paymentResult() && this.isPageVisible()) {
        untracked(() => void this.reloadPayments());
      }
    });
    effect(() => {
      const { userAccountId } = this.currentUser();
      if (this.clubCode() && userAccountId > 0) {
        untracked(() => void this.checkClubFeatures());
      }
    });
  }

  /** Emits when the user agrees to monthly payments in a club, or ends them. */
  private agreementChanges(club: ClubRecord) {
    return this.autoPay.observeAgreement(club).pipe(
      filter((agreement) => agreement !== undefined),
      skip(1),
    );
  }

  private refreshLists(): void {
    if (this.isPageVisible()) {
      void this.paymentsDueList()?.getPayments();
      void this.membershipOptions()?.refresh();
    }
  }

  ionViewWillEnter(): void {
    this.justRegistered.set(this.clubRegister.getJustReg());
    const params = this.urlParams();
    this.requestedMemberId.set(Number(params['targetUserAccountId']) || 0);
    const tab: unknown = params['tab'];
    if (tab === 'history' || this.route.snapshot.fragment === 'history') {
      this.currentSection.set('paymentsHistory');
    }
    if (tab === 'autoPay') {
      this.currentSection.set('autoPay');
    }
    this.isPageVisible.set(true);
  }

  async ionViewDidEnter(): Promise<void> {
    await this.changeClub();
    this.isInClub.set(true);
    // Load the payments again, because the club may have created invoices while the user was on another page.
    void this.paymentsDueList()?.getPayments();
  }

  /** Opens the club in the link, if the page was opened through one. */
  private async changeClub(): Promise<void> {
    const switching = this.linkedClub.switchToClub(this.linkedClubCode(), this);
    // The clubs of the user may still be loading, so wait for them, but not forever.
    await withTimeout(switching, CLUB_CHANGE_TIMEOUT_MS);
  }

  ionViewWillLeave(): void {
    this.isPageVisible.set(false);
  }

  /** Updates the page after a payment. New members continue with their registration if they owe nothing more. */
  protected async reloadPayments(): Promise<void> {
    // Resets the result, so that it isn't handled again when the user returns to this page.
    this.paymentUtils.setPaymentSuccess();
    await Promise.all([
      this.paymentsDueList()?.getPayments({ force: true }),
      this.membershipOptions()?.refresh(),
    ]);
    // The list is empty now, so scroll back to the top of the page.
    if (this.hasPaymentsDue() === 0) {
      void this.content()?.scrollToTop();
    }
    const hasPaidEverything = this.hasMembershipsDue() === 0 && !this.hasPaymentsDue();
    if (this.justRegistered() && hasPaidEverything) {
      await this.payLater();
    }
  }

  protected segmentChanged(selectedSection: unknown): void {
    const section = sections.find((knownSection) => knownSection === selectedSection);
    if (section) {
      this.currentSection.set(section);
    }
  }

  protected async openPaymentDetails(): Promise<void> {
    await this.modals.open(paymentMethods, { inModal: true }, sidePanel);
  }

  protected async goToPasses(): Promise<void> {
    const inputs = { currentClub: this.currentClub(), currentUser: this.currentUser() };
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const phoneStyle = { presentingElement, canDismiss: true };
    const modalStyle = this.resolution.isMobileResolution ? phoneStyle : sidePanel;
    await this.modals.open(membershipCards, inputs, modalStyle);
  }

  protected async openDonation(): Promise<void> {
    const products = await this.findDonations();
    await this.donations.donate({
      productChoice: { products },
      currentClub: this.currentClub(),
      currentUser: this.currentUser(),
      contactLabels: this.contactLabels() ?? [],
    });
    await this.paymentsDueList()?.getPayments({ force: true });
  }

  protected async contactAdmins(): Promise<void> {
    await this.navigation.navigateForward('/app/contacts/contactAdmins');
  }

  protected addPayment(): Promise<void> {
    return this.autoPayPayment.alertActions();
  }

  protected stopAutoPay(): Promise<void> {
    return this.autoPayPayment.stopMonthlyPayments();
  }

  /** Continues the registration of a new member. `isChoice` is true if they decided to pay later. */
  protected async payLater(isChoice = false): Promise<void> {
    if (!isChoice) {
      const options = { backdropDismiss: false };
      await this.alerts.showMessage('payments.memberships.justThankyou', undefined, 'Ok', options);
    }
    const { continueAfterPayment } = this.clubRegister;
    this.clubRegister.continueAfterPayment = undefined;
    if (continueAfterPayment) {
      await continueAfterPayment();
    } else {
      await this.continueRegistration();
    }
  }

  private async continueRegistration(): Promise<void> {
    const { address, mobiles } = this.currentUser();
    const isWaitingForClub = !!address && isWaiting({ address });
    if (isWaitingForClub) {
      this.clubRegister.clearJustReg();
      await this.navigation.navigateRoot('/club/waiting');
      return;
    }
    const { club } = this.currentClub();
    const [mobile] = mobiles ?? [];
    const hasUnverifiedMobile = !!mobile && !mobile.mobileVerified;
    if (hasUnverifiedMobile && this.isNative && !this.justPayments()) {
      await this.mobile.confirmMobileAndContinue(mobile.number, club);
      return;
    }
    const nextPage = this.justPayments() ? '/not-logged-in' : `/club/register/${club}/complete`;
    await this.account.logoutSilently();
    await this.navigation.navigateRoot(nextPage);
  }

  private findDonations() {
    const addressLabels = this.currentUser().addressLabels ?? [];
    return this.paymentUtils.getDonationProducts({ addressLabels });
  }

  /** Checks whether the club has monthly payments and accepts donations. */
  private async checkClubFeatures(): Promise<void> {
    const club = this.currentClub();
    const [hasAutoPay, donations] = await Promise.all([this.autoPay.gotAutoPay(club), this.findDonations()]);
    const hasClubChanged = this.clubCode() !== club.club;
    if (hasClubChanged) return;

    this.hasAutoPay.set(hasAutoPay);
    this.displayDonation.set(donations.length > 0);
    // If the user has changed to another club, it may not have the section that was open.
    const hasOpenSection = this.shownSections().includes(this.currentSection());
    if (this.isInClub() && !hasOpenSection) {
      this.currentSection.set('paymentsDue');
    }
    if (hasAutoPay) {
      await this.autoPay.checkUserPayment();
    }
  }

  private urlParams(): Params {
    const { params, queryParams } = this.route.snapshot;
    return { ...queryParams, ...params };
  }

  /** The code of the club in the link that has opened this page, if there is one. */
  private linkedClubCode(): string | undefined {
    return this.urlParams()['clubCode'];
  }
}
