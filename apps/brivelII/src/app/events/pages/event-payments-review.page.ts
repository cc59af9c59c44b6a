/*
 * Loads the invoices of one event and turns them into rows, from which the totals, the sections,
 * the messages and the download are all derived. `setUpView` fills the signals `event`, `summary`
 * and `usingAutoPay`, and the computed values follow, so a method that changes data only has to
 * update these signals. One effect starts the loading when the event or the club changes, and
 * another looks for people who have paid but aren't invited any more. Loading takes time, so the
 * methods compare the event again after waiting, before they show a result.
 */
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
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import {
  paidButNotInvited,
  type PaymentReviewRow,
  paymentReviewRows,
  paymentReviewTotals,
  type ReviewSection,
  spacesSold,
  treasurerSummary,
} from '@app/payments/invoices/data/event-review';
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
import { isCancelled } from '@common/events';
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
import { EventRightsService } from '../data/event-rights.service';
import { EventUserMapService } from '../data/event-user-map.service';

/**
 * The list grows by this number: 60 rows at first, then 120, then 180.
 */
const ROWS_PER_BLOCK = 60;
const paymentMethods = [
  'cashCollected',
  'stripeCollected',
  'goCardlessCollected',
  'bacsCollected',
  'posCollected',
] as const;
/**
 * The values that `currentSection` can take. `sectionRows` compares them with the `eventStatus` of
 * each row, so both have to use the same words.
 */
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
  /**
   * Optional, because the page can also be opened without an `IonNav` around it. It is null then,
   * and `goBack` goes on to its next way out.
   */
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);
  private readonly pickers = inject(EventPickersService);

  // These ids are texts if they come from the page's URL.
  readonly eventFixtureId = input.required<number | string>();
  readonly contactLabelId = input<number | string>();
  /** "matchFee", "training" or "social". If it is missing, the type of the event counts. */
  readonly feeType = input<string>();
  /**
   * Decides how `goBack` leaves: it closes the modal, and none of the other ways is tried.
   */
  readonly inModal = input<boolean>();
  /**
   * If this is set and the review isn't in a modal, `goBack` clears the table's selection instead
   * of navigating.
   */
  readonly inPaymentsCenter = input<boolean>();

  /**
   * `requireSync` needs a stream that has a value at once, and throws otherwise. In return, the
   * code can read `club()` without a check for undefined.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** Whether all members are loaded. On a new device, this takes some seconds longer than the invoices. */
  protected readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);

  protected readonly sections = sections;
  protected readonly paymentMethods = paymentMethods;
  protected readonly event = signal<EventFixture | undefined>(undefined);
  /**
   * Has three states: undefined while the invoices are loading, false if they couldn't be loaded,
   * and otherwise the invoices. Code that needs the invoices has to handle both empty states.
   */
  protected readonly summary = signal<Loadable<EventInvoiceSummary>>(undefined);
  protected readonly usingAutoPay = signal(false);
  protected readonly showOffline = signal(false);
  /**
   * A separate computed value, so that `currentSection` starts again only when the cancelled state
   * really changes. If `currentSection` read the event itself, each reload of the event would
   * throw away the section that the person has chosen.
   */
  private readonly isEventCancelled = computed(() => {
    const event = this.event();
    return !!event && isCancelled(event);
  });
  /** Nobody owes anything for a cancelled event, but people may be waiting for their money back. */
  protected readonly currentSection = linkedSignal<ReviewSection>(() =>
    this.isEventCancelled() ? 'paid' : 'owing',
  );

  /**
   * Turns a text from the URL into a number, for example "42" into 42. A text that isn't a number
   * gives NaN, which fails the check `> 0` in the constructor, so nothing is loaded.
   */
  private readonly eventId = computed(() => Number(this.eventFixtureId()));
  /**
   * The event "Fixture" gives "matchFee", and "Training" gives "training". Until the event is
   * loaded, the input decides, and a missing value or "fixture" also gives "matchFee".
   */
  protected readonly feeKind = computed(() => {
    const eventType = this.event()?.eventType;
    // The type of the event counts, because the `feeType` in the page's URL may not match the event.
    if (eventType) return eventType === 'Fixture' ? 'matchFee' : eventType.toLowerCase();

    const feeType = this.feeType();
    return !feeType || feeType === 'fixture' ? 'matchFee' : feeType;
  });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  protected readonly isTreasurer = computed(() => this.rights().canManagePayments);

  private readonly findMember = (userAccountId: number) => this.addressBook.getContactSync(userAccountId);
  /**
   * The base of nearly everything on this page. It is an empty list while the invoices are loading
   * or after an error, so the values derived from it need no check of their own.
   */
  protected readonly rows = computed(() => {
    const summary = this.summary();
    // Reading this signal updates the rows when the members are loaded, which may be after the invoices.
    this.members();
    // Reads `usingAutoPay` first, so no invoice counts as taken monthly if the club doesn't use
    // it.
    const isTakenMonthly = (invoice: Invoice, payer: Contact) =>
      this.usingAutoPay() && this.autoPay.isInvoiceAutoPayAble(this.club(), invoice, payer);
    return summary ? paymentReviewRows(summary, this.findMember, isTakenMonthly) : [];
  });
  /**
   * One text instead of a list, because signals compare texts by value. A reload that brings new
   * rows for the same people gives the same text, and the memberships aren't checked again. The
   * ids are sorted only to make the order stable: 9 and 10 give "10,9", because the default sort
   * compares them as texts.
   */
  private readonly payerIds = computed(() => {
    const payerIds = new Set(this.rows().flatMap(({ contact }) => contact?.userAccountId ?? []));
    return [...payerIds].sort().join();
  });
  /**
   * Checks the memberships of the payers whenever the group of payers changes. Without payers the
   * text is empty and becomes undefined, and a resource with undefined params doesn't run its
   * loader.
   */
  private readonly membershipChecks = resource({
    params: shallowEqualComputed(() => this.payerIds() || undefined),
    loader: ({ params: payerIds }) => {
      // Takes the text from `payerIds` apart again. Ids without a known member are dropped.
      const payers = payerIds.split(',').flatMap((id) => this.findMember(Number(id)) ?? []);
      return this.memberships.checkTeamListMemberships(payers);
    },
  });
  /** The membership that each person has bought for this season. */
  protected readonly membershipTitles = computed(() => {
    // There is no value before the first result or after an error. The map is empty then, and the
    // rows simply have no membership title.
    const members = this.membershipChecks.hasValue() ? this.membershipChecks.value() : [];
    return new Map(
      members.map(({ userAccountId, checkedMembership }) => [userAccountId, checkedMembership?.productTitle]),
    );
  });
  protected readonly totals = computed(() => paymentReviewTotals(this.rows()));
  /**
   * Stays undefined for people who can't manage payments, and also until there are invoices to add
   * up.
   */
  protected readonly treasurerTotals = computed(() =>
    this.isTreasurer() && this.summary() ? treasurerSummary(this.rows(), this.findMember) : undefined,
  );
  /**
   * Turns the false of a failed load into undefined, so that `spacesSold` has to know only one
   * empty state.
   */
  protected readonly soldSpaces = computed(() => spacesSold(this.summary() || undefined, this.event()));
  protected readonly sectionRows = computed(() =>
    this.rows().filter(({ eventStatus }) => eventStatus === this.currentSection()),
  );
  /**
   * Counts the items on the invoices, not the invoices: two rows with 2 and 3 items give 5.
   */
  protected readonly ticketCount = computed(() =>
    this.sectionRows().reduce((count, { invoice }) => count + invoice.stripeInvoiceItems.length, 0),
  );
  /**
   * Goes back to the first block whenever another section is chosen, even if the person had
   * scrolled far down in the previous one.
   */
  protected readonly visibleRowCount = linkedSignal({
    source: this.currentSection,
    computation: () => ROWS_PER_BLOCK,
  });
  protected readonly canReviewTeams = computed(() => {
    const event = this.event();
    if (!event || event.eventType === 'Fixture') return false;

    // Treasurers only see the other invited people if they are invited themselves.
    const canSeeInvitees = this.eventRights.canManage(event) || !!event.eventUserStatus;
    return event.contactLabelIds.length > 0 && canSeeInvitees;
  });
  /**
   * Shared by all runs of `checkMissingPeopleInEvent`, which the effect below may start many
   * times. It is a plain field, because nothing on the page has to react to it.
   */
  private hasCheckedMissingPeople = false;

  /** Closes the review beside a table of payments. The table then shows its own tools again. */
  protected readonly closeReview = () =>
    this.paneMessages.rightBarMessages.next({ action: 'clearSelection' });

  constructor() {
    super();
    // Load the invoices also after the server has refused a payment, because somebody else may have taken the money.
    this.invoices.debouncedInvoiceChanges
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.reloadInvoices());
    // Runs again when the event's id or the club changes. `untracked` keeps the signals that
    // `setUpView` reads before its first wait from becoming further triggers.
    effect(() => {
      const hasEvent = this.eventId() > 0;
      const isClubOpen = !!this.club().club;
      if (hasEvent && isClubOpen) {
        untracked(() => void this.setUpView());
      }
    });
    // Waits until there are rows, members and an event, whichever comes last. It also runs after
    // later changes to them, which gives a failed check another chance.
    effect(() => {
      const hasRows = this.rows().length > 0;
      if (hasRows && this.members() && this.event()) {
        untracked(() => void this.checkMissingPeopleInEvent());
      }
    });
  }

  /**
   * Loads all that the page needs. `forceReload` is passed on to the invoice service, and is used
   * after an invoice was deleted. If the device is offline, the method stops before it touches the
   * invoices that are already shown.
   */
  protected async setUpView(forceReload = false): Promise<void> {
    // The id and the club are kept from the start, so that they can be compared with the current
    // ones after the loading.
    const eventId = this.eventId();
    const club = this.club();
    const { offline } = await this.offlineCheck.checkNow();
    this.showOffline.set(offline);
    if (offline) return;

    // After an error, show again that the invoices are loading.
    this.summary.update((summary) => summary || undefined);
    const [event, summaries, usesAutoPay] = await Promise.all([
      this.events.getEventFixture(eventId),
      this.invoices.getEventInvoiceSummary(eventId, forceReload),
      this.autoPay.checkClubAutoPay(club),
    ]);
    // The person may have switched to another event or club in the meantime. Without this check, a
    // slow answer could overwrite the newer data.
    const isStillOpen = eventId === this.eventId() && club.club === this.club().club;
    if (!isStillOpen) return;

    this.usingAutoPay.set(usesAutoPay);
    // If the event couldn't be loaded, the previous one stays.
    if (event) {
      this.event.set(event);
    }
    // The service returns a list, of which the page uses only the first entry. A failed request
    // gives an empty list here, and so no summary.
    const [summary] = summaries || [];
    if (!summary) {
      // Keep the invoices that are already shown.
      this.summary.update((previousSummary) => previousSummary ?? false);
    } else if (summary.owingInvoices.length || summary.paidInvoices.length) {
      // One invoice in either list is enough to stay on the page.
      this.summary.set(summary);
    } else {
      await this.leaveWithoutInvoices();
    }
  }

  /**
   * Tells the person why the page closes, and goes back only after the message call has finished.
   */
  private async leaveWithoutInvoices(): Promise<void> {
    await this.alerts.showMessage(
      'No Invoices Found',
      'There are no outstanding or paid invoices connected to this event.',
    );
    await this.goBack();
  }

  /** The heading above a row, if this is the first fine or the first pass in the list. */
  protected sectionHeading(row: PaymentReviewRow, previousRow: PaymentReviewRow | undefined): string {
    // Compares each row with the one before it, so fines and passes have to stand together in the
    // list. A normal row, two fines and a pass give "", "fines", "" and "passes". The first row
    // has no previous row, and gets its heading at once.
    const isFirstFine = row.isFine && !previousRow?.isFine;
    if (isFirstFine) return 'fines';

    const isFirstPass = row.isPass && !previousRow?.isPass;
    return isFirstPass ? 'passes' : '';
  }

  protected hasLeftClub({ contact }: PaymentReviewRow): boolean {
    // A row without a known contact doesn't count as somebody who has left.
    return !!contact && isDeletedMember(contact);
  }

  protected chargedAmountOf({ invoice }: PaymentReviewRow): number {
    return chargedAmount(invoice);
  }

  /** The state of a payment, or the way in which it was made. */
  protected paymentStatus({ invoice }: PaymentReviewRow): string | undefined {
    // Any timestamp above -1 counts as paid. If a paid invoice has no payment type, the general
    // status is shown instead.
    const isPaid = invoice.paidTimestamp > -1;
    if (isPaid && invoice.paymentType) return `payments.types.${invoice.paymentType}`;
    return paymentStatusKey(invoice);
  }

  protected showMoreRows({ target: infiniteScroll }: InfiniteScrollCustomEvent): void {
    this.visibleRowCount.update((count) => count + ROWS_PER_BLOCK);
    // Tells the scroll element that the new rows are there. Without this, it would keep showing
    // that it is loading and wouldn't ask for the next block.
    void infiniteScroll.complete();
  }

  protected async showUserInvoiceOptions({ invoice, contact }: PaymentReviewRow): Promise<void> {
    const result = await this.menu.openMenu({ ...invoice, contact });
    // If this was the last invoice, the review closes.
    if (result?.action === 'deleted') {
      await this.setUpView(true);
    }
  }

  /**
   * A lighter update than `setUpView`: it replaces only the invoices. If the request fails, or the
   * person has moved on to another event, what is shown stays as it is.
   */
  private async reloadInvoices(): Promise<void> {
    const eventId = this.eventId();
    const summaries = await this.invoices.getLatestEventInvoiceSummary(eventId);
    const [summary] = summaries || [];
    const isStillOpen = eventId === this.eventId();
    if (summary && isStillOpen) {
      this.summary.set(summary);
    }
  }

  protected startChat({ userAccountId }: Contact): Promise<void> {
    return this.chatOpener.closeModalsAndOpenChat(userAccountId);
  }

  /** Writes to everybody in the current section. */
  protected async message(): Promise<void> {
    const payers = this.sectionRows().flatMap(({ contact }) => contact ?? []);
    // Somebody with several invoices should get the message once. Three rows of two people give
    // two recipients, and the toast shows that number too. Rows without a known contact were
    // already left out.
    const payersById = new Map(payers.map((payer) => [payer.userAccountId, payer]));
    const recipients = [...payersById.values()];
    void this.toasts.presentToast(
      this.language.text(`teamPayments.messageAll.${this.currentSection()}`, { count: recipients.length }),
    );
    // Loads the chat screens only when somebody writes a message, so they don't slow down the
    // opening of the review.
    const { broadcastComposer } = await import('@app/chats/chats.screens');
    await this.modals.open(
      broadcastComposer,
      { sendType: 'broadcast', showChoice: false, isModal: true, recipientUserAccounts: recipients },
      sidePanel,
    );
  }

  protected async download(): Promise<void> {
    // The order has to match the cells from `downloadCells`, because nothing else connects a
    // heading with its column.
    const columns = ['name', 'product', 'reference', 'status', 'method', 'amount', 'paid', 'for', 'notes'];
    const headings = columns.map((column) => this.language.text(`teamPayments.review.columns.${column}`));
    // Takes the rows of all sections, not only those of the section that is shown.
    const rows = this.rows().map((row) => this.downloadCells(row));
    await this.downloads.makeCVS(headings, rows, `payments_${this.eventId()}`);
  }

  /** Returns the cells of one row in the downloaded table. */
  private downloadCells(row: PaymentReviewRow) {
    const { contact, invoice, guestsPaidFor } = row;
    const payerName = contact ? fullName(contact) : this.language.text('teamPayments.review.unknown');
    // A payment made with auto-pay is named as such, whatever section its row belongs to.
    const status = row.paidWithAutoPay ? 'autoPay' : row.eventStatus;
    const method = invoice.paymentType ? this.language.text(`payments.types.${invoice.paymentType}`) : '';
    // An invoice without a positive timestamp gets an empty cell, because 0 would be printed as a
    // date in 1970.
    const isPaid = invoice.paidTimestamp > 0;
    // Guests with an account appear with their full name, the others with the name stored for
    // them.
    const guestNames = guestsPaidFor.map(({ user, name }) => (user ? fullName(user) : name));
    return [
      payerName,
      invoiceTitle(invoice),
      invoice.reference,
      this.language.text(`teamPayments.review.${status}`),
      method,
      chargedAmount(invoice).toFixed(2),
      isPaid ? this.dates.toFormat(invoice.paidTimestamp, 'dd/MM/yyyy') : '',
      guestNames.join(', '),
      invoice.notes ?? '',
    ];
  }

  /** Shows the tickets of each team. */
  protected async reviewByTeam(): Promise<void> {
    const event = this.event();
    if (!event) return;

    // A list that was loaded 30 seconds ago is used again, while one from 90 seconds ago, or a
    // missing one, is loaded first.
    const storedInvitees = event.eventUsersData;
    const areInviteesOld = !storedInvitees || storedInvitees.lastUpdated < Date.now() - MINUTE_MS;
    if (areInviteesOld) {
      void this.toasts.presentToast('teamPayments.review.loadingPeople');
      await this.loader.withLoader(() =>
        this.events.getInviteData(event.eventFixtureId, { forceReload: true }),
      );
    }
    // Read only after the loading, so that it can find the new people.
    const invitees = this.inviteesOf(event);
    if (!invitees.length) return this.toasts.presentToast('teamPayments.review.noPeople');
    await this.modals.open(ticketsByTeamScreen, { event, invited: invitees, rows: this.rows() }, sidePanel);
  }

  /**
   * Tries the ways out from the closest to the most general: the modal, the table of payments, the
   * navigation stack, the previous page, and at last the list of events. The order matters,
   * because a step further down would leave more than this review.
   */
  protected async goBack(): Promise<void> {
    if (this.inModal()) return this.close();
    if (this.inPaymentsCenter()) return this.closeReview();
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }
    // If the person opened this page by its URL, there is no previous page.
    const hasGoneBack = await tryGoBack(this.router, this.navigation);
    if (!hasGoneBack) {
      await this.navigation.navigateRoot('/app/events');
    }
  }

  /**
   * Prefers the invited people from the shared map, and falls back to the list stored with the
   * event. The result is empty if neither has anybody, which callers take as "not loaded".
   */
  private inviteesOf({ eventFixtureId, eventUsersData }: EventFixture) {
    const invitees = this.invited.getEventUserMap(eventFixtureId);
    return invitees.length ? invitees : (eventUsersData?.data ?? []);
  }

  /** Offers once to invite people again who have paid, but aren't on the event's list any more. */
  private async checkMissingPeopleInEvent(): Promise<void> {
    const event = this.event();
    // Only managers see the invited people.
    if (!event || !this.eventRights.canManage(event) || this.hasCheckedMissingPeople) return;

    // Set before the waiting starts, because the effect may run again during it and would
    // otherwise ask the same question twice.
    this.hasCheckedMissingPeople = true;
    // On a new device, the members are loaded some seconds after the event.
    await Promise.all([
      this.addressBook.waitForAllMembers(),
      this.events.getInviteData(event.eventFixtureId),
    ]);
    const invitees = this.inviteesOf(event);
    if (!invitees.length) {
      // The invited people couldn't be loaded, so try again later.
      this.hasCheckedMissingPeople = false;
      return;
    }
    // Needs the complete list of invited people. With an empty list, everybody who has paid would
    // look missing, which is why the method returns above.
    const missingPeople = paidButNotInvited(this.rows(), invitees, this.findMember);
    if (missingPeople.length) {
      await this.offerToInviteAgain(missingPeople, event);
    }
  }

  private async offerToInviteAgain(people: Contact[], event: EventFixture): Promise<void> {
    // The check for missing people can take a while. If another alert has opened by then, or the
    // page shows another event, the question is dropped.
    const openAlert = await this.alerts.getTop();
    const isStillOpen = event.eventFixtureId === this.event()?.eventFixtureId;
    if (openAlert || !isStillOpen) return;

    // Everybody is ticked at first, so the person only has to untick those who should stay off the
    // list. A tap beside the alert doesn't close it, so the answer is a deliberate one.
    const chosenPeople = await this.alerts.chooseSeveral(
      'Missing Users',
      'The following people have paid for this event but are no longer linked to it. Re-link them to the event to see them in the list.',
      people.map((person) => ({ label: fullName(person), value: person, checked: true })),
      'Re-link',
      { cancelText: 'Not now', backdropDismiss: false },
    );
    // Covers both a cancelled alert and one where nobody was left ticked.
    if (!chosenPeople?.length) return;

    await this.loader.withLoader(async () => {
      // The people are added before the event's users are loaded again, because the new list
      // should already contain them.
      await this.pickers.addContactsOneByOne(chosenPeople, event);
      await this.events.getEventFixturesUsers([event.eventFixtureId]);
    });
  }
}
