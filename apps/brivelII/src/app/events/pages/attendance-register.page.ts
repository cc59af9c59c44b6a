/*
 * Runs the screen on which people are marked as present, as a modal or as a page with its own URL.
 * The inputs become event ids in a register service that belongs to this screen, and the rows,
 * sorting, marks and check-ins are read back from that service as signals. Effects react once the
 * events are found: they load the invited people, venue check-ins and payments, or leave the
 * screen if the events have been deleted. Many features hang on `singleEvent`, so tickets,
 * check-ins and the options menu stay off when several trainings are open. Leaving goes through
 * `canLeave`, which refreshes the invitations and offers to charge people without a ticket.
 */
import {
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { invoicePartFor } from '@app/payments/invoices/data/event-review';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { SettlementService } from '@app/payments/invoices/data/settlement.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { GetInitialsPipe } from '@app/shared/pipes/get-initials.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { hasCheckIn, isExistingEvent, sellsTickets } from '@common/events';
import { chargedAmount } from '@common/invoices';
import { MINUTE_MS } from '@common/time';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { AttendanceSummaryComponent } from '../components/attendance-summary.component';
import { AttendanceRegisterService, type RegisterRow } from '../data/attendance-register.service';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventPickersService } from '../data/event-pickers.service';
import { EventProductsService } from '../data/event-products.service';
import { EventRightsService } from '../data/event-rights.service';
import { lacksTicket } from '../data/invited';

/**
 * Both the number of rows at the start and the step by which it grows: 80, then 160, then 240.
 */
const ROWS_PER_BLOCK = 80;
const PAYMENT_RECHECK_DELAY_MS = 3000;
const FOCUS_DELAY_MS = 100;

/** Whether the person's name and id are hidden from the signed-in person. */
const isHiddenInvitee = ({ userAccountId }: EventUser) => userAccountId < 0;

/** A list in which a tap marks a person as present, for one event or for several trainings at the same time. */
@Component({
  selector: 'app-attendance-register',
  imports: [
    ionic,
    ModalHeadComponent,
    AttendanceSummaryComponent,
    DateTimePipe,
    EventCardComponent,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [AttendanceRegisterService, GetInitialsPipe],
  templateUrl: './attendance-register.page.html',
  styleUrl: './attendance-register.page.css',
})
export class AttendanceRegisterPage extends ModalScreen<void> {
  /**
   * The component provides this service itself, so every opened register has its own ids, search,
   * sorting and marks, and nothing carries over to the next one.
   */
  protected readonly register = inject(AttendanceRegisterService);
  private readonly events = inject(EventFixtureService);
  private readonly fees = inject(EventFeesService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly pickers = inject(EventPickersService);
  private readonly products = inject(ClubProductsService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly money = inject(MoneyService);
  private readonly loader = inject(LoaderService);
  private readonly settlement = inject(SettlementService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly navigation = inject(NavController);
  private readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly eventRights = inject(EventRightsService);
  protected readonly labels = this.eventRights.allLabels;
  /**
   * Undefined until the address book first emits, so the code below treats undefined and false
   * alike as not loaded.
   */
  private readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);

  /** The id can also come from the page's URL, because helpers get a link. */
  readonly eventFixtureId = input<string | number>();
  /**
   * Takes precedence over `eventFixtureId` when both are set.
   */
  readonly multiEvents = input<EventFixture[]>();
  /** Whether to check in the players of a match at the venue. */
  readonly isFixture = input<boolean>();

  /** Whether to show the events' cards. With several trainings, they would push the list of people down. */
  protected readonly areEventCardsShown = signal(false);
  private readonly content = viewChild(IonContent);
  private readonly countElement = viewChild<ElementRef<HTMLElement>>('count');
  /**
   * Undefined for several trainings, and also for one id whose event hasn't been found yet. With
   * ids [7] and no events, `[0]` gives undefined, so everything that builds on this signal must
   * cope with a missing event.
   */
  protected readonly singleEvent = computed(() =>
    this.register.ids().length === 1 ? this.register.registerEvents()[0] : undefined,
  );
  /** Whether the person manages the event. Helpers only mark who is present. */
  protected readonly isManager = computed(() => {
    const event = this.singleEvent();
    return !!event && this.eventRights.canManage(event);
  });
  /** Whether the invited people are hidden from this person, because they aren't part of the event. */
  protected readonly areInviteesHidden = computed(() =>
    this.register.registerEvents().some(({ eventUsersData }) => eventUsersData?.data.some(isHiddenInvitee)),
  );
  /** Whether this is a match. Its players are checked in, which can't be undone. */
  protected readonly isMatch = computed(
    () => this.isFixture() || this.singleEvent()?.eventType === 'Fixture',
  );
  protected readonly hasSignOuts = computed(() => !!this.singleEvent() && !this.isMatch());
  protected readonly isKestroLocation = computed(() => hasCheckIn(this.singleEvent() ?? {}));
  /** Whether all people in the list have a name. Before that, rows may still move while the manager taps on them. */
  protected readonly isListComplete = computed(() => {
    // Reading this signal checks the list again when more members are loaded.
    this.eventRights.members();
    const invitees = this.register
      .registerEvents()
      .flatMap(({ eventUsersData }) => eventUsersData?.data ?? []);
    // Hidden people have negative ids and count as named straight away. Otherwise, one hidden
    // person without a contact would hold the list back until all members are loaded.
    const hasName = (invitee: EventUser) =>
      isHiddenInvitee(invitee) || !!this.addressBook.getContactSync(invitee.userAccountId);
    // Once all members are loaded, a person who still has no contact no longer holds the list
    // back. Until then, every invited person needs a name.
    return this.register.isReady() && (!!this.areAllMembersLoaded() || invitees.every(hasName));
  });
  /**
   * Starts again at one block whenever the person switches between attendance and sign-outs, but
   * can still be written to, which `showMoreRows` needs. A plain computed signal couldn't do both.
   */
  protected readonly visibleRowCount = linkedSignal({
    source: this.register.isSignOuts,
    computation: () => ROWS_PER_BLOCK,
  });
  protected readonly areAllMarked = computed(() => {
    const rows = this.register.visibleRows();
    const showsSignOuts = this.register.isSignOuts();
    const isMarked = (row: RegisterRow) => (showsSignOuts ? row.isSignedOut : row.isPresent);
    // `every` is true for an empty list, so the length is checked as well. Without that, an empty
    // list would count as fully marked and `toggleAll` would try to unmark.
    return rows.length > 0 && rows.every(isMarked);
  });
  /** The people who have checked in at the venue, but aren't invited to the event. */
  private readonly uninvitedCheckIns = computed(() => {
    const invitees = this.singleEvent()?.eventUsersData?.data;
    const inviteeIds = new Set(invitees?.map(({ userAccountId }) => userAccountId));
    const checkIns = this.register.kestroData() ?? [];
    // Visitors without an account id stay in the result, because their missing id isn't among the
    // invited ones. With 4 and 9 invited, and check-ins from 4, 12 and a visitor, the result is 12
    // and the visitor.
    return checkIns.filter(({ userAccountId }) => !inviteeIds.has(userAccountId));
  });

  /**
   * The id of an event that sells places, once its people are loaded. Undefined for helpers, because they don't see the
   * payments.
   */
  private readonly ticketedEventId = computed(() => {
    const event = this.singleEvent();
    const showsPayments =
      event?.eventUsersData && sellsTickets(event) && this.eventRights.canCollectMoney(event);
    // Returns the id and not the event, so that the signal only changes when the id does. Loading
    // payments gives new event data for the same id, and the effect in the constructor must not
    // start `paymentCheck` again because of that.
    return showsPayments ? event.eventFixtureId : undefined;
  });
  /** The ids of the people who need no ticket, because they have a pass for the event. */
  protected readonly passHolderIds = resource({
    params: shallowEqualComputed(() => {
      const event = this.ticketedEventId() && !this.isMatch() ? this.singleEvent() : undefined;
      // Without params, the resource stays idle and the loader doesn't run. This is the case for
      // matches and for events without visible payments.
      if (!event) return undefined;

      const inviteeIds = event.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
      // A text key, so that new event data with the same products and people doesn't start the
      // loader again. Products p1 and p2 with the people 9 and 10 give "p1,p2 10,9". The ids are
      // sorted as text, which is enough because only a stable order matters. Sorting changes just
      // the new array from `map`, not the event.
      return [event.stripeProductIds?.join(), inviteeIds.sort().join()].join(' ');
    }),
    loader: async () => {
      // The params are only a key for changes, so the event itself is read here.
      const event = untracked(this.singleEvent);
      const inviteeIds = event?.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
      const passHolderIds = event && (await this.eventProducts.findPassHolders(event, inviteeIds));
      // If this fails, the register doesn't mark anybody as having no ticket.
      if (!passHolderIds) throw new Error('Nobody knows who has a pass');
      return passHolderIds;
    },
  });
  /** The ids of people who are present, but have neither paid nor been charged. */
  private readonly peopleWithoutTicket = computed(() => {
    // Uses `needsTicket`, which also accepts people who have only answered that they are coming.
    // The check for `isPresent` keeps those people out of the charge.
    if (!this.singleEvent()) return [];
    const rows = this.register.rows().filter((row) => row.isPresent && this.needsTicket(row));
    return rows.map(({ eventUser }) => eventUser.userAccountId);
  });

  protected readonly currentUser = this.eventRights.currentUser;
  /**
   * With `requireSync`, the club must be available as soon as the component is created, or Angular
   * throws an error. In return, the signal's type has no undefined for a club that is still
   * loading.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly showsHockeyConsent = computed(() => needsHockeyConsent(this.club(), this.currentUser()));
  /** Whether people have the memberships that their teams require. Only the teams' managers see this. */
  protected readonly membershipChecks = resource({
    params: shallowEqualComputed(() => {
      // The loader looks up contacts synchronously, so it must wait until all members are loaded.
      // Managing only some of the open trainings isn't enough to see memberships.
      const canSeeMemberships =
        this.areAllMembersLoaded() &&
        this.register.registerEvents().every((event) => this.eventRights.canManage(event));
      if (!canSeeMemberships) return undefined;

      // The set counts somebody who is in several trainings once, and sorting stops a new row
      // order from starting another check. Rows for 12, 7 and 12 give "12,7". An empty list gives
      // an empty text, which becomes undefined and keeps the resource idle.
      const memberIds = new Set(this.register.rows().map(({ eventUser }) => eventUser.userAccountId));
      return [...memberIds].sort().join() || undefined;
    }),
    loader: async ({ params: memberIds }) => {
      // Turns the key back into contacts. Ids without a contact are dropped, so the check never
      // receives undefined.
      const members = memberIds.split(',').flatMap((id) => this.addressBook.getContactSync(Number(id)) ?? []);
      const events = untracked(this.register.registerEvents);
      // Checks the members against the labels of all open events together, not event by event.
      const checkedMembers = await this.memberships.checkTeamListMemberships(members, {
        contactLabelIds: events.flatMap((event) => event.contactLabelIds),
      });
      // The season is only requested if at least one result is missing. Only an answer of exactly
      // null lets an incomplete result through.
      const isComplete = checkedMembers.every(({ checkedMembership }) => checkedMembership);
      // A club without a season requires no membership. In all other clubs, a missing result means that the check has
      // failed.
      if (!isComplete && (await this.products.getLatestClubSeason()) !== null) {
        throw new Error('Nobody knows who has paid to be a member');
      }
      return checkedMembers;
    },
  });
  /** The members by their id, with the membership that their portrait shows. */
  protected readonly membersById = computed(() => {
    // While the check is idle, running or has failed, the map still holds every row's contact,
    // only without a membership. The portraits therefore don't have to wait for the check.
    const checkedMembers = this.membershipChecks.hasValue() ? this.membershipChecks.value() : [];
    const checkedMembersById = new Map(checkedMembers.map((member) => [member.userAccountId, member]));
    return new Map(
      this.register.rows().map(({ eventUser: { userAccountId, contact } }) => {
        const checkedMembership = checkedMembersById.get(userAccountId)?.checkedMembership;
        // Copies the contact before adding the membership, so that the contact object in the row
        // stays unchanged. A row without a contact keeps its empty value.
        return [userAccountId, contact && { ...contact, checkedMembership }];
      }),
    );
  });

  protected readonly toggleAll = new Task(async () => {
    const { register } = this;
    // Decided before the question, like the rows, so that a change in the list while the question
    // is open can't turn marking into unmarking.
    const isMarking = !this.areAllMarked();
    // Read the list before the question, because it may be loaded again while the question is open, and be empty for a
    // moment.
    const rows = register.visibleRows();
    // Only marking people as present can check them in at the venue, either in a match or with
    // automatic check-in switched on. Unmarking and sign-outs therefore go ahead without a
    // question.
    const isCheckingIn =
      isMarking && !register.isSignOuts() && (this.isMatch() || register.doManagerKestro());
    if (isCheckingIn && !(await this.confirmCheckIns())) return;

    register.markAll(rows, { isMarked: isMarking });
    // `markAll` isn't awaited. The short delay gives the marks and the changed count time to reach
    // the screen before `areAllMarked` is read and the focus moves.
    setTimeout(() => this.focusCountIfAllCheckedIn(), FOCUS_DELAY_MS);
  });

  private paymentRecheckTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    super();
    // Cancels a payment check that is still waiting when the screen is destroyed. If none was
    // started, `clearTimeout` does nothing with undefined.
    inject(DestroyRef).onDestroy(() => clearTimeout(this.paymentRecheckTimer));
    void this.addressBook.waitForAllMembers();
    // Effects run after the constructor, when the inputs have their values, and again if those
    // change. The loading below depends on these ids.
    effect(() => this.register.ids.set(this.openedEventIds()));
    // Depends only on the input, so a manager's later choice in `toggleManagerKestro` stays in
    // place as long as the input doesn't change.
    effect(() => this.register.doManagerKestro.set(!!this.isFixture()));
    this.loadWhenEventsAreFound();
    this.leaveWhenEventsAreDeleted();
    this.loadCheckInsOfVenue();
    effect(() => {
      const eventFixtureId = this.ticketedEventId();
      if (eventFixtureId) {
        // `paymentCheck` reads the club before its first await. Without `untracked`, the effect
        // would also depend on that signal and repeat the whole check when the club changes.
        untracked(() => void this.paymentCheck(eventFixtureId));
      }
    });
  }

  private openedEventIds(): number[] {
    // Turns "42" from the URL into 42. A missing id becomes NaN and leads to an empty list below,
    // as 0 does.
    const eventFixtureId = Number(this.eventFixtureId());
    const events = this.multiEvents();
    if (events) return events.map((event) => event.eventFixtureId);
    return eventFixtureId ? [eventFixtureId] : [];
  }

  private loadWhenEventsAreFound(): void {
    // Stays 0 until every event is found, so the invited people are loaded for all events
    // together. With three ids, two found events give 0 and the third one gives 3, which starts
    // the loading. As a number, it doesn't change when the same events are merely updated, so that
    // doesn't load the people again.
    const foundEventCount = computed(() => {
      const eventCount = this.register.ids().length;
      const areAllFound = this.register.registerEvents().length === eventCount;
      return areAllFound ? eventCount : 0;
    });
    effect(() => {
      if (foundEventCount()) {
        untracked(() => void this.register.loadInvitees());
      }
    });
  }

  private leaveWhenEventsAreDeleted(): void {
    const areAllDeleted = computed(() => {
      const events = this.register.registerEvents();
      // An empty list means that the events haven't been found yet, not that they are deleted. If
      // only some of several trainings are deleted, the register stays open.
      return events.length > 0 && !events.some(isExistingEvent);
    });
    effect(() => {
      if (areAllDeleted()) {
        untracked(() => void this.leaveDeletedEvent());
      }
    });
  }

  private loadCheckInsOfVenue(): void {
    // Holds an id for the same reason as `ticketedEventId`: updates to the event don't request the
    // check-ins again. Matches load them even if `hasCheckIn` is false for the event.
    const checkInEventId = computed(() => {
      const hasCheckIns = this.isKestroLocation() || this.isMatch();
      return hasCheckIns ? this.singleEvent()?.eventFixtureId : undefined;
    });
    effect(() => {
      if (checkInEventId()) {
        untracked(() => void this.register.getCheckInData());
      }
    });
  }

  /**
   * Moves the keyboard's focus to the number of people, which has changed. In a match, the button to mark everybody is
   * disabled after that.
   */
  private focusCountIfAllCheckedIn(): void {
    if (this.isMatch() && this.areAllMarked()) {
      this.countElement()?.nativeElement.focus();
    }
  }

  /** Closes the register after somebody has deleted the event. */
  private async leaveDeletedEvent(): Promise<void> {
    void this.toasts.presentToast('event.deleted');
    // A modal has to be closed, while the page that was opened by its URL has nothing to close and
    // goes back to the list of events.
    if (this.isInModal) {
      await this.close();
    } else {
      await this.navigation.navigateBack('/app/events');
    }
  }

  protected toggleAttendance(row: RegisterRow): void {
    if (this.isMatch() && row.isPresent) {
      void this.toasts.presentToast('events.attendance.staysCheckedIn');
    } else {
      void this.register.toggleAttendance(row);
    }
  }

  protected showMoreRows({ target: infiniteScroll }: InfiniteScrollCustomEvent): void {
    this.visibleRowCount.update((count) => count + ROWS_PER_BLOCK);
    // Waits for the next frame before it tells Ionic that loading is complete, so that the added
    // rows can be rendered before scrolling asks for more.
    requestAnimationFrame(() => void infiniteScroll.complete());
  }

  protected async showSection(section: unknown): Promise<void> {
    const showsSignOuts = section === 'signOuts';
    // Choosing the section that is already open ends here, so the offer to charge isn't repeated.
    if (showsSignOuts === this.register.isSignOuts()) return;

    this.register.isSignOuts.set(showsSignOuts);
    if (!showsSignOuts) return;

    const hasOpenedChargePage = await this.offerToChargeTickets();
    if (hasOpenedChargePage) {
      // Only a manager who accepts the offer returns to the attendance list. After declining, or
      // if there is nothing to charge, the sign-outs stay open.
      this.register.isSignOuts.set(false);
    }
  }

  /** Offers to charge people who came without a ticket. Returns whether the manager has accepted. */
  private async offerToChargeTickets(): Promise<boolean> {
    const people = this.peopleWithoutTicket();
    const eventFixtureId = this.ticketedEventId();
    // Also ends here while the pass holders are unknown, because `needsTicket` is then false for
    // everybody and the list is empty.
    if (!people.length || !eventFixtureId) return false;

    const isAccepted = await this.alerts.confirm(
      'events.attendance.missingTickets',
      this.language.text('events.attendance.missingTicketMesssage', { noOfTickets: people.length }),
      'events.attendance.ok',
      'events.attendance.notNow',
    );
    if (!isAccepted) return false;

    await this.fees.openChargePage(eventFixtureId, { people });
    // Loads the payments again after the charge page, so that people who were charged there no
    // longer count as being without a ticket.
    await this.events.reloadPaymentData(eventFixtureId);
    return true;
  }

  protected toggleEventCards(): void {
    this.areEventCardsShown.update((isOpen) => !isOpen);
    void this.content()?.scrollToTop();
  }

  protected async sortOptions(): Promise<void> {
    const { currentSort, lastFirst } = this.register;
    // Every order other than the one by answer counts as sorted by name. Whether first or last
    // names come first is a separate setting, which applies independently of this choice.
    const isSortedByAnswer = currentSort() === 'availabilityName';
    const choice = await this.sheets.ask('events.attendance.sort.title', {
      answer: sortOption('availabilityName', isSortedByAnswer),
      name: sortOption('name', !isSortedByAnswer),
      order: sortOption(lastFirst() ? 'firstNameFirst' : 'lastNameFirst'),
    });
    if (choice === 'answer') {
      currentSort.set('availabilityName');
    }
    if (choice === 'name') {
      currentSort.set('lastNameFirstName');
    }
    if (choice === 'order') {
      lastFirst.update((isLastNameFirst) => !isLastNameFirst);
    }
  }

  protected async options(): Promise<void> {
    const event = this.singleEvent();
    if (!event) return;

    // Matches get neither of the two check-in entries, because tapping a person in a match already
    // checks them in.
    const hasCheckIns = this.isKestroLocation() && !this.isMatch();
    const choice = await this.sheets.ask(undefined, {
      add: 'events.attendance.addPlayers',
      use: hasCheckIns ? 'events.attendance.useCheckIns' : undefined,
      auto: hasCheckIns ? this.automaticCheckInOption() : undefined,
    });
    if (choice === 'add') {
      await this.addParticipants(event);
    }
    if (choice === 'use') {
      await this.setAttendanceFromCheckIns();
    }
    if (choice === 'auto') {
      await this.toggleManagerKestro();
    }
  }

  private automaticCheckInOption() {
    const title = this.language.text('events.attendance.autoCheckIn');
    const explanation = this.language.text('events.attendance.asYouMark');
    const isSwitchedOn = this.register.doManagerKestro();
    // In an Ionic action sheet, the role `selected` highlights an entry as the current choice,
    // which here shows that automatic check-in is on.
    return { text: `${title}: ${explanation}`, role: isSwitchedOn ? ('selected' as const) : undefined };
  }

  /**
   * Returns true whatever the manager answers, so the offer delays leaving but doesn't prevent it.
   * The invited people are loaded in the background, without making anybody wait.
   */
  protected override async canLeave(): Promise<boolean> {
    if (this.register.changes) {
      this.reloadInvitees();
    }
    await this.offerToChargeTickets();
    return true;
  }

  /** Loads the invited people again, so that other screens show how many were present. */
  private reloadInvitees(): void {
    for (const eventFixtureId of this.register.ids()) {
      void this.events.getInviteData(eventFixtureId, { forceReload: true });
    }
  }

  protected async goBack(): Promise<void> {
    // The page version has no modal that would call this, so it takes the same steps here before
    // it navigates. The result is ignored because it is true in every case.
    await this.canLeave();
    const eventPage = this.isMobile ? 'open' : 'open-md';
    await this.navigation.navigateBack(`/app/events/${eventPage}/${this.eventFixtureId()}`);
  }

  /** What was paid for the place, with the reason for a reduced price and guests, for example "£3.00 Junior + Ann". */
  protected paymentDetail(invitee: EventUser): string {
    const invoicePart = invitee.paidInvoice && invoicePartFor(invitee.paidInvoice, invitee.userAccountId);
    const concession = invoicePart?.invoiceProducts[0]?.concession?.concessionType ?? '';
    // Leaves out the amount while money is still owed, because it would look as if it had been
    // paid. The same person with an open invoice then shows "Junior + Ann" instead of "£3.00
    // Junior + Ann".
    const isStillOwed = !!invitee.unPaidInvoice || this.isPaidAutomatically(invitee);
    const amount =
      invoicePart && !isStillOwed ? this.money.format(chargedAmount(invoicePart), invoicePart.currency) : '';
    const guests = (invitee.paidGuests ?? []).map((name) => `+ ${name}`);
    return [amount, concession, ...guests].filter(Boolean).join(' ');
  }

  /** Whether somebody is coming or present, but has no ticket. */
  protected needsTicket({ isPresent, event, eventUser }: RegisterRow): boolean {
    // False while the passes are loading or if that has failed, so that pass holders aren't shown
    // as lacking a ticket.
    if (!this.passHolderIds.hasValue()) return false;

    const isComing = isPresent || eventUser.responseType === 'Yes';
    const hasPass = this.passHolderIds.value().has(eventUser.userAccountId);
    return isComing && !hasPass && lacksTicket(event, eventUser);
  }

  /** Whether the member's monthly payment will pay the invoice. */
  protected isPaidAutomatically({ paidInvoice, paid, status }: EventUser): boolean {
    // Having a `paidInvoice` doesn't prove that the money has arrived. Without `paid` and without
    // a `status`, the invoice still counts as owed.
    const isStillOwed = !paid && !status;
    return !!paidInvoice && isStillOwed && this.settlement.isAutoPayable(paidInvoice, this.club());
  }

  protected isCheckedIn({ eventUser }: RegisterRow): boolean {
    return this.register.checkedIn().has(eventUser.userAccountId);
  }

  private async toggleManagerKestro(): Promise<void> {
    const { doManagerKestro } = this.register;
    // Switching off takes effect at once. Switching on needs a confirmation, because marking
    // people as present then also checks them in.
    if (doManagerKestro()) {
      doManagerKestro.set(false);
      return;
    }
    const isSure = await this.alerts.confirm(
      'events.attendance.managerCheckIn',
      'events.attendance.managerCheckInText',
      'events.detail.reset.continue',
    );
    if (isSure) {
      doManagerKestro.set(true);
    }
  }

  private confirmCheckIns(): Promise<boolean> {
    const cannotBeUndone = this.language.text('events.attendance.notReversed');
    const autoIsOn = this.language.text('events.attendance.autoIsOn');
    return this.alerts.confirm(
      'events.attendance.toggleAll',
      this.isMatch() ? cannotBeUndone : markup`<strong>${autoIsOn}</strong>. ${cannotBeUndone}`,
      'events.detail.reset.continue',
    );
  }

  /** Marks everybody as present who has checked in at the venue. */
  private async setAttendanceFromCheckIns(): Promise<void> {
    const { register } = this;
    const title = 'events.attendance.kestro';
    // An empty list of check-ins counts as loaded, because only a missing one is falsy. The
    // members are needed too, since `processExtras` looks them up synchronously.
    const isLoaded = register.kestroData() && register.isReady() && this.areAllMembersLoaded();
    if (!isLoaded) {
      void this.alerts.showMessage(title, 'events.attendance.notReady');
      return;
    }

    const checkedInRows = register.rows().filter((row) => this.isCheckedIn(row));
    const inviteeCount = checkedInRows.length;
    const otherCount = this.uninvitedCheckIns().length;
    // With five invited people and two others, both actions get a label. With nobody checked in,
    // neither does, and the remaining button says Ok because there is nothing to cancel.
    const choice = await this.alerts.ask(title, this.describeCheckIns(inviteeCount, otherCount), {
      cancel: inviteeCount || otherCount ? 'Cancel' : 'Ok',
      extras: otherCount ? 'events.attendance.reviewExtras' : undefined,
      set: inviteeCount ? 'events.attendance.setFromCheckIns' : undefined,
    });
    if (choice === 'extras') {
      await this.reviewExtras();
    }
    if (choice === 'set') {
      // Mark these people as present, even if the register currently shows who has left.
      register.markAll(checkedInRows, { isSignOut: false });
    }
  }

  private describeCheckIns(inviteeCount: number, otherCount: number) {
    const invitees = this.language.text('events.attendance.checkedIn', { count: inviteeCount });
    const others = otherCount
      ? this.language.text('events.attendance.extraCheckIns', { count: otherCount })
      : '';
    return markup`${invitees}<br/><br/>${others}`;
  }

  private async reviewExtras(): Promise<void> {
    // Keeps one list for the whole dialog. The checkboxes return positions in it, so reading the
    // signal again after the answer could match them to different people.
    const checkIns = this.uninvitedCheckIns();
    const alert = await this.alerts.create({
      header: 'events.attendance.extras',
      message: 'events.attendance.extrasText',
      inputs: checkIns.map(({ name }, index) => ({ type: 'checkbox', label: name, value: index })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'events.attendance.addAll', role: 'all' },
        { text: 'events.attendance.addSelected', role: 'some' },
      ],
    });
    await alert.present();
    // Cancelling matches neither role below, so nobody is invited.
    const { role, data } = await alert.onDidDismiss<{ values?: number[] }>();
    if (role === 'all') {
      await this.processExtras(checkIns);
    }
    if (role === 'some') {
      const selectedCheckIns = checkIns.filter((_, index) => data?.values?.includes(index));
      await this.processExtras(selectedCheckIns);
    }
  }

  /** Invites the members among these people. Names the others to the manager, because only members can be invited. */
  private async processExtras(checkIns: CheckInReportRow[]): Promise<void> {
    const event = this.singleEvent();
    if (!event) return;

    // Check-ins without an account id belong to visitors. They are skipped here and named in the
    // message afterwards.
    const members = checkIns.flatMap(({ userAccountId }) =>
      userAccountId ? (this.addressBook.getContactSync(userAccountId) ?? []) : [],
    );
    await this.inviteMembers(event, members);

    const visitors = checkIns.filter(({ userAccountId }) => !userAccountId);
    if (!visitors.length) return;
    const names = visitors.map(({ name }) => name).join(', ');
    void this.alerts.showMessage(
      'events.attendance.extras',
      this.language.text('events.attendance.notRegistered', { names }),
    );
  }

  protected async addParticipants(event: EventFixture): Promise<void> {
    // Clears the search, since a filter that is still set could hide the people who are about to
    // be added.
    this.register.search.set('');
    const inviteeIds = event.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
    const chosenMembers = await this.pickers.addParticipants({
      action: 'inviteToEvent',
      allowMultiple: true,
      excludedContacts: inviteeIds,
    });
    // Leaves out people who are already invited, even if the picker returns them despite
    // `excludedContacts`. Without a choice, the result is undefined and nobody is invited.
    const newMembers = chosenMembers?.filter(({ userAccountId }) => !inviteeIds.includes(userAccountId));
    if (newMembers?.length) {
      await this.inviteMembers(event, newMembers);
    }
  }

  private async inviteMembers(event: EventFixture, members: Contact[]): Promise<void> {
    // Set before anything is sent, so that `canLeave` loads the invited people again even if
    // sending stops halfway.
    this.register.changes = true;
    const sendInvitations = () => this.pickers.addContactsOneByOne(members, event);
    await this.loader.withLoader(sendInvitations, MINUTE_MS, { offline: true });
  }

  private async paymentCheck(eventFixtureId: number): Promise<void> {
    void this.toasts.presentToast('events.attendance.paymentInfo');
    // Comes before the payments, because `isPaidAutomatically` asks the settlement service whether
    // an invoice will be paid by itself.
    await this.settlement.loadAutoPayData(this.club());
    const arePaymentsLoaded = await this.events.reloadPaymentData(eventFixtureId);
    if (!arePaymentsLoaded) return;

    void this.toasts.presentToast('events.attendance.paymentLoaded');
    if (!this.peopleWithoutTicket().length) return;

    // Check once more after a moment, because people may be paying at the entrance right now.
    this.paymentRecheckTimer = setTimeout(
      () => void this.events.reloadPaymentData(eventFixtureId),
      PAYMENT_RECHECK_DELAY_MS,
    );
  }
}

/** An entry in the menu for the order of the list. */
function sortOption(key: string, isSelected = false) {
  return { text: `events.attendance.sort.${key}`, role: isSelected ? ('selected' as const) : undefined };
}
