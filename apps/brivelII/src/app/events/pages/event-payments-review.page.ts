import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { broadcastComposer } from '@app/chats/chats.screens';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { InvoiceMenuService } from '@app/payments/invoices/data/invoice-menu.service';
import { InvoiceOptionsService } from '@app/payments/invoices/data/invoice-options.service';
import { paymentStatusKey } from '@app/payments/invoices/data/invoice-state';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { ticketsByTeamScreen } from '@app/payments/invoices/invoices.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { tryGoBack } from '@app/shared/data/go-back';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { chargedAmount, invoiceTitle } from '@common/invoices';
import type { Loadable } from '@common/loadable';
import { fullName, isDeletedMember } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventPickersService } from '../data/event-pickers.service';
import {
  paidButNotInvited,
  type PaymentReviewRow,
  paymentReviewRows,
  paymentReviewTotals,
  type ReviewSection,
  spacesSold,
  treasurerSummary,
} from '../data/event-review';
import { EventRightsService } from '../data/event-rights.service';
import { EventUserMapService } from '../data/event-user-map.service';

const BLOCK = 60;
const ways = [
  'cashCollected',
  'stripeCollected',
  'goCardlessCollected',
  'bacsCollected',
  'posCollected',
] as const;
const sections: ReviewSection[] = ['paid', 'refunded', 'moved', 'pending', 'owing'];

/** Shows what people have paid for an event and who still owes money, with the tools for that. */
@Component({
  selector: 'app-event-payments-review',
  imports: [
    ionic,
    ModalHeadComponent,
    NgTemplateOutlet,
    EventCardComponent,
    LoadingStateComponent,
    MoneyPipe,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './event-payments-review.page.html',
  styleUrl: './event-payments-review.page.css',
})
export class EventPaymentsReviewPage extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly invited = inject(EventUserMapService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly menu = inject(InvoiceMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly offlineCheck = inject(OfflineCheckService);
  protected readonly options = inject(InvoiceOptionsService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly router = inject(Router);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);
  private readonly pickers = inject(EventPickersService);

  // These are texts if they come from the address.
  readonly eventFixtureId = input.required<number | string>();
  readonly contactLabelId = input<number | string>();
  /** "matchFee", "training" or "social". If it is missing, the type of the event counts. */
  readonly feeType = input<string>();
  readonly inModal = input<boolean>();
  readonly inPaymentsCenter = input<boolean>();

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** Whether all members are loaded. On a new device, this takes some seconds longer than the invoices. */
  protected readonly isBookWhole = toSignal(this.addressBook.full2022AddressBookReady);

  protected readonly sections = sections;
  protected readonly ways = ways;
  protected readonly event = signal<EventFixture | undefined>(undefined);
  protected readonly summary = signal<Loadable<EventInvoiceSummary>>(undefined);
  protected readonly usingAutoPay = signal(false);
  protected readonly showOffline = signal(false);
  protected readonly currentSection = signal<ReviewSection>('owing');

  private readonly id = computed(() => Number(this.eventFixtureId()));
  protected readonly kind = computed(() => {
    const type = this.event()?.eventType;
    // The fee type in the address may not match the event.
    if (type) return type === 'Fixture' ? 'matchFee' : type.toLowerCase();
    const given = this.feeType();
    return given && given !== 'fixture' ? given : 'matchFee';
  });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  protected readonly isTreasurer = computed(() => this.rights().canManagePayments);

  private readonly find = (userAccountId: number) => this.addressBook.getContactSync(userAccountId);
  protected readonly rows = computed(() => {
    const summary = this.summary();
    // Update the rows when the members are loaded, which may be after the invoices.
    this.members();
    const isTakenMonthly = (invoice: Invoice, payer: Contact) =>
      this.usingAutoPay() && this.autoPay.isInvoiceAutoPayAble(this.club(), invoice, payer);
    return summary ? paymentReviewRows(summary, this.find, isTakenMonthly) : [];
  });
  private readonly payers = computed(() =>
    [...new Set(this.rows().flatMap(({ contact }) => contact?.userAccountId ?? []))].sort().join(),
  );
  private readonly checked = resource({
    params: shallowEqualComputed(() => this.payers() || undefined),
    loader: ({ params }) =>
      this.memberships.checkTeamListMemberships(
        params.split(',').flatMap((id) => this.find(Number(id)) ?? []),
      ),
  });
  /** The membership that each person has bought for this season. */
  protected readonly joinedAs = computed(() => {
    const members = this.checked.hasValue() ? this.checked.value() : [];
    return new Map(
      members.map(({ userAccountId, checkedMembership }) => [userAccountId, checkedMembership?.productTitle]),
    );
  });
  protected readonly totals = computed(() => paymentReviewTotals(this.rows()));
  protected readonly treasurer = computed(() =>
    this.isTreasurer() && this.summary() ? treasurerSummary(this.rows(), this.find) : undefined,
  );
  protected readonly sold = computed(() => spacesSold(this.summary() || undefined, this.event()));
  protected readonly shown = computed(() =>
    this.rows().filter(({ eventStatus }) => eventStatus === this.currentSection()),
  );
  protected readonly ticketCount = computed(() =>
    this.shown().reduce((count, { invoice }) => count + invoice.stripeInvoiceItems.length, 0),
  );
  protected readonly limit = linkedSignal({ source: this.currentSection, computation: () => BLOCK });
  protected readonly canReviewTeams = computed(() => {
    const event = this.event();
    if (!event || event.eventType === 'Fixture') return false;
    // Treasurers only see the other invited people if they are invited themselves.
    const knowsInvited = this.eventRights.canManage(event) || !!event.eventUserStatus;
    return event.contactLabelIds.length > 0 && knowsInvited;
  });
  private hasLookedForMissing = false;

  /** Closes the review. The table beside it then shows its own tools again. */
  protected readonly closeReview = () =>
    this.paneMessages.rightBarMessages.next({ action: 'clearSelection' });

  constructor() {
    super();
    // This also emits after a refusal, because somebody else may have taken the money.
    this.invoices.debouncedInvoiceChanges.pipe(takeUntilDestroyed()).subscribe(() => void this.refresh());
    effect(() => {
      const [id, { club }] = [this.id(), this.club()];
      if (id > 0 && club) {
        untracked(() => void this.setUpView());
      }
    });
    effect(() => {
      const rows = this.rows();
      if (rows.length && this.members() && this.event()) {
        untracked(() => void this.checkMissingPeopleInEvent());
      }
    });
  }

  protected async setUpView(refresh = false): Promise<void> {
    const [id, club] = [this.id(), this.club()];
    const { offline } = await this.offlineCheck.checkNow();
    this.showOffline.set(offline);
    if (offline) return;

    // After an error, show again that the invoices are loading.
    this.summary.update((known) => known || undefined);
    const [event, summaries, usesAutoPay] = await Promise.all([
      this.events.getEventFixture(id),
      this.invoices.getEventInvoiceSummary(id, refresh),
      this.autoPay.checkClubAutoPay(club),
    ]);
    if (id !== this.id() || club.club !== this.club().club) return;

    this.usingAutoPay.set(usesAutoPay);
    if (event) {
      this.event.set(event);
    }
    const [summary] = summaries || [];
    if (!summary) return this.summary.update((known) => known ?? false);
    if (!summary.owingInvoices.length && !summary.paidInvoices.length) return this.leaveEmpty();
    this.summary.set(summary);
  }

  protected header(row: PaymentReviewRow, before: PaymentReviewRow | undefined): string {
    if (row.isFine && !before?.isFine) return 'fines';
    return row.isPass && !before?.isPass ? 'passes' : '';
  }

  protected isGone({ contact }: PaymentReviewRow): boolean {
    return !!contact && isDeletedMember(contact);
  }

  protected asked({ invoice }: PaymentReviewRow): number {
    return chargedAmount(invoice);
  }

  /** The state of a payment, or the way in which it was made. */
  protected status({ invoice }: PaymentReviewRow): string | undefined {
    const { paidTimestamp, paymentType } = invoice;
    return paidTimestamp > -1 && paymentType ? `payments.types.${paymentType}` : paymentStatusKey(invoice);
  }

  protected showMore(event: InfiniteScrollCustomEvent): void {
    this.limit.update((limit) => limit + BLOCK);
    void event.target.complete();
  }

  protected async showUserInvoiceOptions({ invoice, contact }: PaymentReviewRow): Promise<void> {
    const done = await this.menu.openMenu({ ...invoice, contact });
    // This may have been the last invoice.
    if (done?.action === 'deleted') {
      await this.setUpView(true);
    }
  }

  private async refresh(): Promise<void> {
    const id = this.id();
    const [summary] = (await this.invoices.getEventInvoiceSummary(id, true)) || [];
    if (summary && id === this.id()) {
      this.summary.set(summary);
    }
  }

  protected startChat({ userAccountId }: Contact): Promise<void> {
    return this.chatOpener.findAndOpenStandardChat(userAccountId, true);
  }

  /** Writes to everybody in the current section. */
  protected async message(): Promise<void> {
    const section = this.currentSection();
    const people = new Map(
      this.shown().flatMap(({ contact }) => (contact ? [[contact.userAccountId, contact] as const] : [])),
    );
    const recipientUserAccounts = [...people.values()];
    const count = recipientUserAccounts.length;
    void this.toasts.presentToast(this.language.text(`teamPayments.messageAll.${section}`, { count }));
    const inputs = { sendType: 'broadcast', showChoice: false, isModal: true } as const;
    await this.modals.open(broadcastComposer, { ...inputs, recipientUserAccounts }, sidePanel);
  }

  protected async download(): Promise<void> {
    const text = (key: string) => this.language.text(`teamPayments.review.columns.${key}`);
    const columns = ['name', 'product', 'reference', 'status', 'method', 'amount', 'paid', 'for', 'notes'];
    const day = (time: number) => (time > 0 ? this.dates.toFormat(time, 'dd/MM/yyyy') : '');
    const rows = this.rows().map((row) => {
      const { contact, invoice, eventStatus, guestsPaidFor, paidWithAutoPay } = row;
      return [
        contact ? fullName(contact) : this.language.text('teamPayments.review.unknown'),
        invoiceTitle(invoice),
        invoice.reference,
        this.language.text(`teamPayments.review.${paidWithAutoPay ? 'autoPay' : eventStatus}`),
        invoice.paymentType ? this.language.text(`payments.types.${invoice.paymentType}`) : '',
        chargedAmount(invoice).toFixed(2),
        day(invoice.paidTimestamp),
        guestsPaidFor.map(({ user, name }) => (user ? fullName(user) : name)).join(', '),
        invoice.notes ?? '',
      ];
    });
    await this.downloads.makeCVS(columns.map(text), rows, `payments_${this.id()}`);
  }

  /** Shows the tickets of each team. */
  protected async reviewByTeam(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const known = event.eventUsersData;
    if (!known || known.lastUpdated < Date.now() - MINUTE_MS) {
      void this.toasts.presentToast('teamPayments.review.loadingPeople');
      await this.loader.withLoader(() => this.events.getInviteData(event.eventFixtureId, true));
    }
    const invited = this.peopleOf(event);
    if (!invited.length) return this.toasts.presentToast('teamPayments.review.noPeople');
    await this.modals.open(ticketsByTeamScreen, { event, invited, rows: this.rows() }, sidePanel);
  }

  protected async leave(): Promise<void> {
    if (this.inModal()) return this.close();
    if (this.inPaymentsCenter()) return this.closeReview();
    if (await this.stack?.canGoBack()) return void (await this.stack?.pop());
    // If the page was opened by its address, there is no previous page.
    if (!(await tryGoBack(this.router, this.navigation))) {
      await this.navigation.navigateRoot('/app/events');
    }
  }

  private async leaveEmpty(): Promise<void> {
    await this.alerts.showMessage(
      'No Invoices Found',
      'There are no outstanding or paid invoices connected to this event.',
    );
    await this.leave();
  }

  private peopleOf({ eventFixtureId, eventUsersData }: EventFixture) {
    const known = this.invited.getEventUserMap(eventFixtureId);
    return known.length ? known : (eventUsersData?.data ?? []);
  }

  /** Offers once to invite people again who have paid, but aren't on the event's list any more. */
  private async checkMissingPeopleInEvent(): Promise<void> {
    const event = this.event();
    // Only managers see the invited people.
    if (!event || !this.eventRights.canManage(event) || this.hasLookedForMissing) return;

    this.hasLookedForMissing = true;
    // On a new device, the members are loaded some seconds after the event.
    await Promise.all([
      this.addressBook.waitForAllMembers(),
      this.events.getInviteData(event.eventFixtureId),
    ]);
    const invited = this.peopleOf(event);
    // Try again later if the invited people couldn't be loaded.
    if (!invited.length) {
      this.hasLookedForMissing = false;
    }
    const people = invited.length ? paidButNotInvited(this.rows(), invited, this.find) : [];
    const isHere = () => event.eventFixtureId === this.event()?.eventFixtureId;
    if (!people.length || (await this.alerts.getTop()) || !isHere()) return;

    const chosen = await this.alerts.chooseSeveral(
      'Missing Users',
      'The following people have paid for this event but are no longer linked to it. Re-link them to the event to see them in the list.',
      people.map((one) => ({ label: fullName(one), value: one, checked: true })),
      'Re-link',
      { cancelText: 'Not now', backdropDismiss: false },
    );
    if (!chosen?.length) return;
    await this.loader.withLoader(async () => {
      await this.pickers.addContactsOneByOne(chosen, event);
      await this.events.getEventFixturesUsers([event.eventFixtureId]);
    });
  }
}
