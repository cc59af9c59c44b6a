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
import { invoicePartFor } from '../data/event-review';
import { EventRightsService } from '../data/event-rights.service';
import { lacksTicket } from '../data/invited';

const BLOCK = 80;
const SECOND_LOOK = 3000;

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
  protected readonly register = inject(AttendanceRegisterService);
  private readonly events = inject(EventFixtureService);
  private readonly fees = inject(EventFeesService);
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
  private readonly isBookWhole = toSignal(this.addressBook.full2022AddressBookReady);

  /** The id can also come from the address, because helpers get a link. */
  readonly eventFixtureId = input<string | number>();
  readonly multiEvents = input<EventFixture[]>();
  /** Whether to check in the players of a match at the venue. */
  readonly isFixture = input<boolean>();

  /** Whether to show the events' cards. With several trainings, they would push the list of people down. */
  protected readonly showsCards = signal(false);
  private readonly content = viewChild(IonContent);
  private readonly count = viewChild<ElementRef<HTMLElement>>('count');
  protected readonly only = computed(() =>
    this.register.ids().length === 1 ? this.register.registerEvents()[0] : undefined,
  );
  /** Whether the person manages the event. Helpers only mark who is present. */
  protected readonly isManager = computed(() => {
    const event = this.only();
    return !!event && this.eventRights.canManage(event);
  });
  /** Whether the invited people are hidden from this person, because they aren't part of the event. */
  protected readonly isWithheld = computed(() =>
    this.register
      .registerEvents()
      .some(({ eventUsersData }) => eventUsersData?.data.some(({ userAccountId }) => userAccountId < 0)),
  );
  /** Whether this is a match. Its players are checked in, which can't be undone. */
  protected readonly isMatch = computed(() => this.isFixture() || this.only()?.eventType === 'Fixture');
  protected readonly hasSignOuts = computed(() => !!this.only() && !this.isMatch());
  protected readonly isKestroLocation = computed(() => hasCheckIn(this.only() ?? {}));
  /**
   * Whether the list is complete. Until everybody's name is loaded, new rows could still move the others under the
   * thumb.
   */
  protected readonly isListed = computed(() => {
    this.eventRights.members();
    const people = this.register.registerEvents().flatMap(({ eventUsersData }) => eventUsersData?.data ?? []);
    const isNamed = ({ userAccountId: id }: EventUser) => id < 0 || !!this.addressBook.getContactSync(id);
    return this.register.isReady() && (!!this.isBookWhole() || people.every(isNamed));
  });
  protected readonly limit = linkedSignal({ source: this.register.isSignOuts, computation: () => BLOCK });
  protected readonly isAllMarked = computed(() => {
    const rows = this.register.visibleRows();
    const isOut = this.register.isSignOuts();
    return rows.length > 0 && rows.every((row) => (isOut ? row.isSignedOut : row.isPresent));
  });
  private readonly extras = computed(() => {
    const invited = new Set(this.only()?.eventUsersData?.data.map(({ userAccountId }) => userAccountId));
    return (this.register.kestroData() ?? []).filter(({ userAccountId }) => !invited.has(userAccountId));
  });

  /**
   * The id of an event that sells places, once its people are loaded. Undefined for helpers, who don't see who has
   * paid.
   */
  private readonly ticketed = computed(() => {
    const event = this.only();
    const isTold = event?.eventUsersData && sellsTickets(event) && this.eventRights.canCollectMoney(event);
    return isTold ? event.eventFixtureId : undefined;
  });
  /** The people who need no ticket, because they have a pass for the event. */
  protected readonly passes = resource({
    params: shallowEqualComputed(() => {
      const event = this.ticketed() && !this.isMatch() ? this.only() : undefined;
      const people = event?.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
      return event ? [event.stripeProductIds?.join(), people.sort().join()].join(' ') : undefined;
    }),
    loader: async () => {
      const event = untracked(this.only);
      const people = event?.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
      const holders = event && (await this.fees.findPassHolders(event, people));
      // After an error, nobody is marked as having no ticket.
      if (!holders) throw new Error('Nobody knows who has a pass');
      return holders;
    },
  });
  /** The people who are present, but have neither paid nor been charged. */
  private readonly withoutTicket = computed(() =>
    this.only()
      ? this.register
          .rows()
          .filter((row) => row.isPresent && this.hasNoTicket(row))
          .map(({ eventUser }) => eventUser.userAccountId)
      : [],
  );

  protected readonly currentUser = this.eventRights.currentUser;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly asksConsent = computed(() => needsHockeyConsent(this.club(), this.currentUser()));
  /** Whether people have the memberships that their teams require. Only the teams' managers see this. */
  protected readonly checked = resource({
    params: shallowEqualComputed(() => {
      const isAsked =
        this.isBookWhole() &&
        this.register.registerEvents().every((event) => this.eventRights.canManage(event));
      const ids = isAsked ? this.register.rows().map(({ eventUser }) => eventUser.userAccountId) : [];
      return [...new Set(ids)].sort().join() || undefined;
    }),
    loader: async ({ params }) => {
      const people = params.split(',').flatMap((id) => this.addressBook.getContactSync(Number(id)) ?? []);
      const contactLabelIds = untracked(this.register.registerEvents).flatMap(
        (event) => event.contactLabelIds,
      );
      const checked = await this.memberships.checkTeamListMemberships(people, { contactLabelIds });
      const isKnown = checked.every(({ checkedMembership }) => checkedMembership);
      // If the club has no season, it requires nothing. Otherwise this is an error, or everybody would seem to have
      // paid.
      if (!isKnown && (await this.products.getLatestClubSeason()) !== null) {
        throw new Error('Nobody knows who has paid to be a member');
      }
      return checked;
    },
  });
  /** The people by their id, with what their portrait shows. */
  protected readonly people = computed(() => {
    const checked = new Map(
      (this.checked.hasValue() ? this.checked.value() : []).map((member) => [member.userAccountId, member]),
    );
    return new Map(
      this.register.rows().map(({ eventUser: { userAccountId: id, contact } }) => {
        const checkedMembership = checked.get(id)?.checkedMembership;
        return [id, contact && { ...contact, checkedMembership }];
      }),
    );
  });

  protected readonly toggleAll = new Task(async () => {
    const { doManagerKestro, isSignOuts, markAll, visibleRows } = this.register;
    const isMarked = !this.isAllMarked();
    // Read the list now: while the person answers the question, it may be loaded again and be empty for a moment.
    const rows = visibleRows();
    const checksIn = (this.isMatch() || doManagerKestro()) && isMarked && !isSignOuts();
    if (checksIn && !(await this.confirmCheckIns())) return;

    markAll.call(this.register, rows, isMarked);
    // In a match, the button is now disabled. So move the keyboard's focus to the number of people, which has changed.
    setTimeout(() => {
      if (this.isMatch() && this.isAllMarked()) {
        this.count()?.nativeElement.focus();
      }
    }, 100);
  });

  private secondLook?: ReturnType<typeof setTimeout>;

  constructor() {
    super();
    inject(DestroyRef).onDestroy(() => clearTimeout(this.secondLook));
    void this.addressBook.waitForAllMembers();
    effect(() => {
      const id = Number(this.eventFixtureId());
      const ids = this.multiEvents()?.map(({ eventFixtureId }) => eventFixtureId) ?? (id ? [id] : []);
      this.register.ids.set(ids);
    });
    effect(() => this.register.doManagerKestro.set(!!this.isFixture()));
    const found = computed(
      () =>
        this.register.registerEvents().length === this.register.ids().length && this.register.ids().length,
    );
    effect(() => {
      if (found()) {
        untracked(() => void this.register.load());
      }
    });
    const isGone = computed(
      () => !!this.register.registerEvents().length && !this.register.registerEvents().some(isExistingEvent),
    );
    effect(() => {
      if (isGone()) {
        untracked(() => void this.leaveDeleted());
      }
    });
    const place = computed(() => (this.isKestroLocation() || this.isMatch()) && this.only()?.eventFixtureId);
    effect(() => {
      if (place()) {
        untracked(() => void this.register.getCheckInData());
      }
    });
    effect(() => {
      const eventFixtureId = this.ticketed();
      if (eventFixtureId) {
        untracked(() => void this.paymentCheck(eventFixtureId));
      }
    });
  }

  /** Closes the register after somebody has deleted the event. */
  private async leaveDeleted(): Promise<void> {
    void this.toasts.presentToast('event.deleted');
    if (this.isInModal) {
      await this.close();
    } else {
      await this.navigation.navigateBack('/app/events');
    }
  }

  protected toggle(row: RegisterRow): void {
    if (this.isMatch() && row.isPresent) {
      void this.toasts.presentToast('events.attendance.staysCheckedIn');
    } else {
      void this.register.toggleAttendance(row);
    }
  }

  protected showMore({ target }: InfiniteScrollCustomEvent): void {
    this.limit.update((count) => count + BLOCK);
    requestAnimationFrame(() => void target.complete());
  }

  protected async segmentChanged(section: unknown): Promise<void> {
    const isSignOuts = section === 'signOuts';
    if (isSignOuts === this.register.isSignOuts()) return;
    this.register.isSignOuts.set(isSignOuts);
    if (isSignOuts && (await this.assignsTickets())) {
      this.register.isSignOuts.set(false);
    }
  }

  /** Offers to charge people who came without a ticket. Returns false if that wasn't done. */
  private async assignsTickets(): Promise<boolean> {
    const people = this.withoutTicket();
    const eventFixtureId = this.ticketed();
    if (!people.length || !eventFixtureId) return false;

    const isSure = await this.alerts.confirm(
      'events.attendance.missingTickets',
      this.language.text('events.attendance.missingTicketMesssage', { noOfTickets: people.length }),
      'events.attendance.ok',
      'events.attendance.notNow',
    );
    if (!isSure) return false;

    await this.fees.openChargePage(eventFixtureId, { people });
    await this.events.checkPaymentData({ eventFixtureId }, true);
    return true;
  }

  protected toggleCards(): void {
    this.showsCards.update((isOpen) => !isOpen);
    void this.content()?.scrollToTop();
  }

  protected async sortOptions(): Promise<void> {
    const { currentSort, lastFirst } = this.register;
    const option = (key: string, isCurrent = false) => ({
      text: `events.attendance.sort.${key}`,
      role: isCurrent ? ('selected' as const) : undefined,
    });
    const isByAnswer = currentSort() === 'availabilityName';
    const way = await this.sheets.ask('events.attendance.sort.title', {
      answer: option('availabilityName', isByAnswer),
      name: option('name', !isByAnswer),
      order: option(lastFirst() ? 'firstNameFirst' : 'lastNameFirst'),
    });
    if (way === 'answer') {
      currentSort.set('availabilityName');
    }
    if (way === 'name') {
      currentSort.set('lastNameFirstName');
    }
    if (way === 'order') {
      lastFirst.update((isFirst) => !isFirst);
    }
  }

  protected async options(): Promise<void> {
    const event = this.only();
    if (!event) return;

    const text = (key: string) => this.language.text(`events.attendance.${key}`);
    const hasCheckIns = this.isKestroLocation() && !this.isMatch();
    const way = await this.sheets.ask(undefined, {
      add: 'events.attendance.addPlayers',
      use: hasCheckIns ? 'events.attendance.useCheckIns' : undefined,
      auto: hasCheckIns
        ? {
            text: `${text('autoCheckIn')}: ${text('asYouMark')}`,
            role: this.register.doManagerKestro() ? 'selected' : undefined,
          }
        : undefined,
    });
    if (way === 'add') {
      await this.addParticipants(event);
    }
    if (way === 'use') {
      await this.setAttendanceFromCheckIns();
    }
    if (way === 'auto') {
      await this.toggleManagerKestro();
    }
  }

  protected override async canLeave(): Promise<boolean> {
    // Load the invited people again, so that other screens show the new counts.
    if (this.register.changes) {
      for (const id of this.register.ids()) {
        void this.events.getInviteData(id, true);
      }
    }
    await this.assignsTickets();
    return true;
  }

  protected async goBack(): Promise<void> {
    await this.canLeave();
    await this.navigation.navigateBack(
      `/app/events/open${this.isMobile ? '' : '-md'}/${this.eventFixtureId()}`,
    );
  }

  /** What was paid for the place, with the reason for a reduced price, for example "£3.00 Junior". */
  protected detailOf(user: EventUser): string {
    const paid = user.paidInvoice && invoicePartFor(user.paidInvoice, user.userAccountId);
    const concession = paid?.invoiceProducts[0]?.concession?.concessionType ?? '';
    const isOpen = !!user.unPaidInvoice || this.isAutoPaid(user);
    const amount = paid && !isOpen ? this.money.format(chargedAmount(paid), paid.currency) : '';
    return `${amount} ${concession}`.trim();
  }

  /** Whether somebody is coming or present, but has no ticket. */
  protected hasNoTicket({ isPresent, event, eventUser }: RegisterRow): boolean {
    const passHolders = this.passes.hasValue() ? this.passes.value() : undefined;
    return (
      (isPresent || eventUser.responseType === 'Yes') &&
      lacksTicket(event, eventUser) &&
      passHolders?.has(eventUser.userAccountId) === false
    );
  }

  /** Whether the member's monthly payment will pay the invoice. */
  protected isAutoPaid({ paidInvoice, paid, status }: EventUser): boolean {
    return !!paidInvoice && !paid && !status && this.settlement.isAutoPayable(paidInvoice, this.club());
  }

  protected isCheckedIn({ eventUser }: RegisterRow): boolean {
    return this.register.checkedIn().has(eventUser.userAccountId);
  }

  private async toggleManagerKestro(): Promise<void> {
    const { doManagerKestro } = this.register;
    const isWanted =
      doManagerKestro() ||
      (await this.alerts.confirm(
        'events.attendance.managerCheckIn',
        'events.attendance.managerCheckInText',
        'events.detail.reset.continue',
      ));
    if (isWanted) {
      doManagerKestro.update((isOn) => !isOn);
    }
  }

  private confirmCheckIns(): Promise<boolean> {
    const text = (key: string) => this.language.text(`events.attendance.${key}`);
    return this.alerts.confirm(
      'events.attendance.toggleAll',
      this.isMatch()
        ? text('notReversed')
        : markup`<strong>${text('autoIsOn')}</strong>. ${text('notReversed')}`,
      'events.detail.reset.continue',
    );
  }

  /** Marks everybody as present who has checked in at the venue. */
  private async setAttendanceFromCheckIns(): Promise<void> {
    const { register } = this;
    const title = 'events.attendance.kestro';
    if (!register.kestroData() || !register.isReady() || !this.isBookWhole()) {
      return void this.alerts.showMessage(title, 'events.attendance.notReady');
    }

    const here = register.rows().filter((row) => this.isCheckedIn(row));
    const [count, extra] = [here.length, this.extras().length];
    const [first, second] = [
      this.language.text('events.attendance.checkedIn', { count }),
      extra ? this.language.text('events.attendance.extraCheckIns', { count: extra }) : '',
    ];
    const way = await this.alerts.ask(title, markup`${first}<br/><br/>${second}`, {
      cancel: count || extra ? 'Cancel' : 'Ok',
      extras: extra ? 'events.attendance.reviewExtras' : undefined,
      set: count ? 'events.attendance.setFromCheckIns' : undefined,
    });
    if (way === 'extras') {
      await this.reviewExtras();
    }
    // Mark them as present even if the register currently shows sign-outs.
    if (way === 'set') {
      register.markAll(here, true, false);
    }
  }

  private async reviewExtras(): Promise<void> {
    const extras = this.extras();
    const alert = await this.alerts.create({
      header: 'events.attendance.extras',
      message: 'events.attendance.extrasText',
      inputs: extras.map(({ name }, value) => ({ type: 'checkbox', label: name, value })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'events.attendance.addAll', role: 'all' },
        { text: 'events.attendance.addSelected', role: 'some' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number[] }>();
    if (role === 'all') {
      await this.processExtras(extras);
    }
    if (role === 'some') {
      await this.processExtras(extras.filter((_, place) => data?.values?.includes(place)));
    }
  }

  /** Adds members to the event, and names the people who can't be added because they are no members. */
  private async processExtras(extras: CheckInReportRow[]): Promise<void> {
    const event = this.only();
    if (!event) return;

    const known = extras.flatMap(({ userAccountId }) =>
      userAccountId ? (this.addressBook.getContactSync(userAccountId) ?? []) : [],
    );
    await this.add(event, known);
    const names = extras.filter(({ userAccountId }) => !userAccountId).map(({ name }) => name);
    if (!names.length) return;
    void this.alerts.showMessage(
      'events.attendance.extras',
      this.language.text('events.attendance.notRegistered', { names: names.join(', ') }),
    );
  }

  protected async addParticipants(event: EventFixture): Promise<void> {
    this.register.search.set('');
    const excludedContacts = event.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
    const picked = await this.pickers.addParticipants({
      action: 'inviteToEvent',
      allowMultiple: true,
      excludedContacts,
    });
    const added = picked?.filter(({ userAccountId }) => !excludedContacts.includes(userAccountId));
    if (added?.length) {
      await this.add(event, added);
    }
  }

  private async add(event: EventFixture, contacts: Contact[]): Promise<void> {
    this.register.changes = true;
    const inviting = () => this.pickers.addContactsOneByOne(contacts, event);
    await this.loader.withLoader(inviting, MINUTE_MS, { offline: true });
  }

  private async paymentCheck(eventFixtureId: number): Promise<void> {
    void this.toasts.presentToast('events.attendance.paymentInfo');
    await this.settlement.loadAutoPayData(this.club());
    if (!(await this.events.checkPaymentData({ eventFixtureId }, true))) return;

    void this.toasts.presentToast('events.attendance.paymentLoaded');
    // Somebody may just be paying at the entrance.
    if (!this.withoutTicket().length) return;

    const again = () => void this.events.checkPaymentData({ eventFixtureId }, true);
    this.secondLook = setTimeout(again, SECOND_LOOK);
  }
}
