/*
 * Shows the check-ins at one venue, at all venues or for one event, and lets managers edit venue
 * codes, print posters and save reports. The data flows through signals: the venues give the
 * selected location, which forms one query with the applied period, while an event's id forms a
 * query by itself. The loaded rows are then marked and sorted for the list, the dialogs and the
 * downloads. A new query loads other rows and sets the list back to its first page. A timer, a
 * refresh and a return to the page fetch the rows again for the same query.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventPickersService } from '@app/events/data/event-pickers.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { KestroCheckInsService } from '@app/events/data/kestro-check-ins.service';
import { contactDetail } from '@app/member/member.screens';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { tryGoBack } from '@app/shared/data/go-back';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { fullName, isLive } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { EventVenue } from '@common/wire/events';
import type { InfiniteScrollCustomEvent, RefresherCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, interval, map, merge, timer } from 'rxjs';
import {
  checkInSigns,
  checkInSummary,
  chooseReport,
  incorrectCheckIns,
  locationEditor,
} from '../check-in.screens';
import { CheckInRowComponent } from '../components/check-in-row.component';
import { KestroLogoComponent } from '../components/kestro-logo.component';
import {
  createMarketingTable,
  createReportName,
  createTrackTraceTable,
  findUniquePeople,
  type ReportKind,
} from '../data/check-in-report';
import { VenuePosterService } from '../data/venue-poster.service';

/** The number of rows that are added to the list when the person scrolls to its end. */
const ROWS_PER_PAGE = 60;
/** The members of a large club take some time to load. */
const MEMBERS_TIMEOUT_MS = 20_000;
const RELOAD_INTERVAL_MS = MINUTE_MS;
/** The id of the entry that stands for all venues. */
const ALL_VENUES_ID = -1;

/**
 * The check-in for managers, with the posters and a list of check-ins. With an event's id, it only shows that event.
 */
@Component({
  selector: 'app-manage-kestro',
  imports: [ionic, CheckInRowComponent, DateTimePipe, KestroLogoComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './manage-kestro.page.html',
  styleUrl: './manage-kestro.page.css',
})
export class ManageKestroPage {
  private readonly rights = inject(RightsService).rights;
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly events = inject(EventFixtureService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly kestro = inject(KestroCheckInsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly centre = inject(PaymentCenterService);
  private readonly pickers = inject(EventPickersService);
  private readonly posters = inject(VenuePosterService);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /** The event's id. It is a text if it comes from the page's URL. */
  readonly eventFixtureId = input<number | string>();

  protected readonly onDevice = inject(PlatformService).isNative;
  /**
   * With requireSync, toSignal throws if the stream has no value at once. In return, the signal's
   * type has no undefined.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  /**
   * Without requireSync this can be undefined at first, and so can the labels below. Their readers
   * use an empty list until then.
   */
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  private readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  protected readonly kestroOnly = computed(() => this.rights().kestroOnly);
  /** Whether the person can manage the venues, and not only see the check-ins. */
  protected readonly canManage = computed(() => this.rights().clubAdmin || this.kestroOnly());
  protected readonly showEhParticipation = computed(() =>
    needsHockeyConsent(this.currentClub(), this.currentUser()),
  );

  /**
   * 0 means that there is no event. A missing id gives NaN, which also becomes 0, while the text
   * "42" from the URL becomes 42.
   */
  protected readonly eventId = computed(() => Number(this.eventFixtureId()) || 0);

  /**
   * The result can also be false, which isUnavailable takes as a failed load.
   */
  private readonly venues = resource({
    params: shallowEqualComputed(() => this.currentClub().club),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /**
   * Undefined means that the venues aren't known, and an empty array that none of them has a code.
   * The two signals below rely on this difference.
   */
  private readonly venuesWithCode = computed(() => {
    const venues = this.venues.hasValue() ? this.venues.value() : undefined;
    return venues ? venues.filter(({ kestroUrl }) => kestroUrl) : undefined;
  });
  /** If no venue has a code any more, whether there are earlier check-ins. The page then still lists them. */
  private readonly hadCheckIns = resource({
    params: shallowEqualComputed(() => {
      const hasNoCodes = this.venuesWithCode()?.length === 0;
      // A resource with undefined params stays idle, so this request is only made for a club
      // without codes.
      return hasNoCodes ? this.currentClub().club : undefined;
    }),
    loader: async () => {
      const checkIns = await this.kestro.getAllCheckIns();
      // If the request fails, show the list, because it has its own error message.
      return !checkIns || checkIns.length > 0;
    },
  });
  /** The venues to choose from, with an entry for all of them. Undefined until they are loaded, and if that fails. */
  protected readonly kestroLocations = computed((): EventVenue[] | undefined => {
    const venues = this.venuesWithCode();
    // Without codes, the answer of hadCheckIns decides between an entry and an empty list, so this
    // waits for it.
    if (!venues || (!venues.length && this.hadCheckIns.isLoading())) return undefined;

    // This entry has no kestroUrl, so checkInQuery sends an empty code for it.
    const allVenues: EventVenue = {
      addressId: ALL_VENUES_ID,
      addressBookId: this.currentClub().addressBookId,
      venueName: this.language.text('manageClub.kestro.allLocations'),
    };
    if (!venues.length) return this.hadCheckIns.value() ? [allVenues] : [];
    // The first entry is selected at the beginning.
    return venues.length === 1 ? [...venues, allVenues] : [allVenues, ...venues];
  });
  protected readonly currentLocation = linkedSignal<EventVenue[] | undefined, EventVenue | undefined>({
    source: this.kestroLocations,
    // The selection is found again by its id, because loaded venues are new objects. If the
    // selected venue has gone from the list, the first entry takes its place.
    computation: (locations, previous) =>
      locations?.find(({ addressId }) => addressId === previous?.value?.addressId) ?? locations?.[0],
  });
  /** The chosen venue. Undefined if all venues are chosen. */
  protected readonly venue = computed(() => {
    const location = this.currentLocation();
    const isOneVenue = !!location && location.addressId !== ALL_VENUES_ID;
    // For an event this is undefined too, whatever location is selected, so print() has no venue
    // to print there.
    return isOneVenue && !this.eventId() ? location : undefined;
  });

  protected readonly event = resource({
    params: () => this.eventId() || undefined,
    loader: async ({ params }) => {
      // The result of the second request isn't used here, but the event only gets its value after
      // both have finished. The invitations are read from that moment on.
      const [event] = await Promise.all([
        this.events.getEventFixture(params),
        this.events.getInviteData(params),
      ]);
      return event || undefined;
    },
  });
  /** Whether the event or the venues couldn't be loaded. */
  protected readonly isUnavailable = computed(() => {
    if (this.eventId()) return !this.event.isLoading() && !this.event.value();
    // Only false counts as a failure. Undefined can also mean that nothing has arrived yet.
    return !this.venues.isLoading() && this.venues.value() === false;
  });
  /** The names of the event's teams. */
  protected readonly teams = computed(() => {
    const labels = (this.contactLabels() ?? []).filter(isLive);
    const namesById = new Map(labels.map(({ contactLabelId, name }) => [contactLabelId, name]));
    const teamIds = this.event.value()?.contactLabelIds ?? [];
    // A team without a live label gives an empty array, which flatMap drops, so the text has no
    // stray commas.
    return teamIds.flatMap((id) => namesById.get(id) ?? []).join(', ');
  });

  /**
   * Together with today this makes eight days: if today is the 17th, the list starts on the 10th.
   * The start doesn't move along when a new day begins.
   */
  protected readonly startDate = signal(
    this.dates.fromMillis(this.dates.startOfToday()).minus({ days: 7 }).toMillis(),
  );
  /** The last day of the period. This is always today, unless the person has chosen another day. */
  protected readonly endDate = linkedSignal<number, number>({
    source: this.dates.startOfToday,
    // Here previous.source is the former today. If the value still equals it, no other day was
    // chosen and the end moves on to the new day. Otherwise the chosen day stays.
    computation: (today, previous) =>
      previous && previous.value !== previous.source ? previous.value : today,
  });
  /**
   * The period of the shown check-ins. When the person selects other dates, the list only changes after they apply
   * them.
   */
  protected readonly appliedPeriod = linkedSignal<number, { start: number; end: number }>({
    source: this.dates.startOfToday,
    computation: (today, previous) => {
      const hasChosenEnd = !!previous && previous.value.end !== previous.source;
      if (hasChosenEnd) return previous.value;
      // The start is taken from startDate only the first time. After that the applied start is
      // kept, so a newly picked date has to wait for applyDates().
      return { start: previous?.value.start ?? this.startDate(), end: today };
    },
  });
  /** Whether the person has chosen dates that aren't applied yet. */
  protected readonly dateChanges = computed(() => {
    const { start, end } = this.appliedPeriod();
    return start !== this.startDate() || end !== this.endDate();
  });

  /** What to request from the server: the check-ins for an event, or those at a venue in the chosen period. */
  private readonly checkInQuery = shallowEqualComputed(
    (): Parameters<KestroCheckInsService['getCheckInData']> | undefined => {
      const location = this.currentLocation();
      const eventId = this.eventId();
      // The period plays no part for an event, so the code is empty and both times are -1.
      if (eventId) return ['', -1, -1, eventId];

      const { start, end } = this.appliedPeriod();
      // The end is kept as the start of a day. Without this step, a period up to the 17th would
      // stop at midnight, before any of that day's check-ins.
      const endOfLastDay = this.dates.fromMillis(end).endOf('day').toMillis();
      // Undefined while there is no location, which keeps the resource below idle.
      return location && [location.kestroUrl ?? '', start, endOfLastDay];
    },
  );
  private readonly loadedCheckIns = resource({
    params: this.checkInQuery,
    loader: ({ params }) => this.kestro.getCheckInData(...params),
  });
  /**
   * This is false again during a new attempt, because isLoading is also true while a resource
   * reloads.
   */
  protected readonly hasFailed = computed(
    () => !this.loadedCheckIns.isLoading() && this.loadedCheckIns.value() === false,
  );
  /** The invited people. The list is empty until the event has loaded. */
  private readonly invitations = computed(() =>
    this.event.value() ? this.eventUserMap.getEventUserMap(this.eventId()) : [],
  );
  /** Whether the person may see who is invited. Other people only see how many there are. */
  private readonly canSeeInvited = computed(() =>
    this.invitations().every(({ userAccountId }) => userAccountId > 0),
  );
  /** The check-ins, with the latest first. For an event, invited people are marked. */
  protected readonly checkInData = computed(() => {
    // Undefined tells "nothing loaded" apart from "no check-ins". The timer relies on it to see
    // whether there is a list to update.
    const checkIns = this.loadedCheckIns.hasValue() ? this.loadedCheckIns.value() : undefined;
    if (!checkIns) return undefined;

    // A single invitation with an id of 0 or less makes canSeeInvited false. The ids can't be
    // relied on then, so nobody is marked.
    const invitations = this.canSeeInvited() ? this.invitations() : [];
    const invitedIds = new Set(invitations.map(({ userAccountId }) => userAccountId));
    // The names come from the address book. Until it has loaded, a visitor can't be recognised,
    // and the marks are worked out again once it has.
    const invitedMembers = this.members()?.filter(({ userAccountId }) => invitedIds.has(userAccountId)) ?? [];
    const invitedNames = new Set(invitedMembers.map((member) => normaliseForSearch(fullName(member))));
    // Visitors check in without an account, so they can only be recognised by their name.
    const isInvited = ({ userAccountId, name }: CheckInReportRow) =>
      userAccountId ? invitedIds.has(userAccountId) : invitedNames.has(normaliseForSearch(name));
    // The sort changes an array in place, so it has to work on the copy made by map and not on the
    // resource's own rows.
    return checkIns
      .map((checkIn) => ({ ...checkIn, checked: isInvited(checkIn) }))
      .sort((checkIn, other) => other.checkInTime - checkIn.checkInTime);
  });
  /** The people who have checked in to the event without an invitation. */
  protected readonly uninvited = computed(() => {
    const checkIns = this.checkInData() ?? [];
    // Until the invitations are known, everybody would look uninvited.
    const areInvitationsLoaded = !!this.event.value() && this.eventUserMap.areInviteesLoaded(this.eventId());
    // If the invited people are hidden, no row is marked, and without this test the whole list
    // would be returned.
    if (!areInvitationsLoaded || !this.canSeeInvited()) return [];
    // For a loaded event without any invitations, canSeeInvited is true, because every() holds for
    // an empty list. All check-ins are then returned.
    return checkIns.filter(({ checked }) => !checked);
  });
  /** The number of rows that are shown. */
  protected readonly rowLimit = linkedSignal({
    source: this.checkInQuery,
    // Another venue, period or event starts at 60 rows again. The timer's reload doesn't change
    // the query, so the rows that the person has scrolled to stay.
    computation: () => ROWS_PER_PAGE,
  });

  protected readonly qrdata = computed(() => {
    const venue = this.venue();
    return venue ? this.posters.checkInUrl(venue) : 'Initial QR code data string';
  });
  /**
   * This code is for the venue as the page knows it. For a poster, print() makes its own code from
   * a newly loaded venue.
   */
  protected readonly qrCode = resource({
    params: () => this.qrdata(),
    loader: ({ params }) => this.posters.createQrCode(params),
  });

  /**
   * Ionic also calls ionViewWillEnter on the first visit, when the resources load by themselves.
   * This flag prevents a second load.
   */
  private wasVisited = false;
  /**
   * Ionic can keep a page alive beneath the one opened on top of it. The timer then goes on and
   * needs this flag to skip its requests.
   */
  private isVisible = false;

  constructor() {
    // takeUntilDestroyed() without an argument only works in an injection context, such as this
    // constructor. It stops the timer together with the page.
    interval(RELOAD_INTERVAL_MS)
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.reloadVisibleCheckIns());
  }

  protected readonly printing = new Task(async (what: 'poster' | 'code') => {
    try {
      await this.loader.withLoader(() => this.print(what));
    } catch (error) {
      // These errors carry their own message and are left to the Task. All others, such as the one
      // for a venue without a code, end in the toast below.
      if (error instanceof UserFacingError) throw error;
      console.warn('The poster could not be made', error);
      void this.toasts.presentToast('manageClub.kestro.noPoster');
    }
  });

  ionViewWillEnter(): void {
    this.userActions.record('viewedKestro');
    // More people may have checked in since the last visit.
    if (this.wasVisited) {
      this.refresh();
    }
    this.wasVisited = true;
    this.isVisible = true;
  }

  ionViewWillLeave(): void {
    this.isVisible = false;
  }

  /** Loads the check-ins again from time to time, because people keep arriving. */
  private async reloadVisibleCheckIns(): Promise<void> {
    const query = this.checkInQuery();
    // No request is made while the page is covered, the app is in the background or no list has
    // loaded.
    const isListOpen = this.isVisible && !document.hidden && !!this.checkInData();
    if (!query || !isListOpen) return;

    const checkIns = await this.kestro.reloadCheckIns(...query);
    // The person may have chosen another venue or period during the request. The rows then belong
    // to the old query and are dropped.
    const isSameQuery = query === this.checkInQuery();
    // A failed reload leaves the old rows in place. An empty array is truthy and does replace
    // them.
    if (checkIns && isSameQuery) {
      // Setting the value doesn't start the loader, so isLoading stays false and the list is
      // simply worked out anew.
      this.loadedCheckIns.set(checkIns);
    }
  }

  protected async back(): Promise<void> {
    if (!this.eventId()) {
      await this.navigation.navigateBack('/app/manage');
      return;
    }

    const hasGoneBack = await tryGoBack(this.router, this.navigation);
    // Without a page to go back to, an event leads to the check-in page for all venues.
    if (!hasGoneBack) {
      await this.navigation.navigateBack('/app/manage/kestro');
    }
  }

  protected async openTutorial(): Promise<void> {
    await this.tutorials.openTutorial('kestro', '');
  }

  /** Loads everything again. The list and the chosen venue stay until then. */
  protected refresh(event?: RefresherCustomEvent): void {
    const eventId = this.eventId();
    if (eventId) {
      // This has to come before the reload below, which could otherwise be answered from the
      // cache.
      this.kestro.expireCachedCheckIns(eventId);
    }
    // A reload keeps the resource's last value while it runs, whereas new params would clear it.
    this.venues.reload();
    // Without an event this resource is idle, and reload() does nothing.
    this.event.reload();
    this.loadedCheckIns.reload();
    this.kestro.setRefreshTrigger(Date.now());
    // The refresher closes at once and doesn't wait for the requests.
    void event?.target.complete();
  }

  protected showMore(event: InfiniteScrollCustomEvent): void {
    // The rows are already loaded, so this only shows more of them: 60, then 120, then 180.
    this.rowLimit.update((limit) => limit + ROWS_PER_PAGE);
    void event.target.complete();
  }

  protected async changeLocation(): Promise<void> {
    const venues = this.kestroLocations() ?? [];
    const choices = venues.map((venue) => ({ label: venue.venueName, value: venue }));
    const chosenVenue = await this.sheets.choose('manageClub.kestro.changeLocation', choices);
    if (chosenVenue) {
      // This changes the query, which loads the rows for the chosen venue.
      this.currentLocation.set(chosenVenue);
    }
  }

  protected async openDatePicker(field: 'startDate' | 'endDate'): Promise<void> {
    const selection = await this.pickers.selectDates(this[field]());
    if (!selection?.date) return;

    // Days are compared by their exact time in endDate and dateChanges, so each has to be the
    // start of a day, like today's.
    const day = this.dates.fromMillis(selection.date).startOf('day').toMillis();
    this[field].set(day);
    // The period must not end before it begins.
    if (this.endDate() < this.startDate()) {
      // The day picked last wins. With the 10th to the 17th, choosing the 20th as the start sets
      // both to the 20th, and choosing the 5th as the end sets both to the 5th.
      this.startDate.set(day);
      this.endDate.set(day);
    }
  }

  protected applyDates(): void {
    // Only now does checkInQuery see the picked dates. An end other than today is kept when the
    // next day begins.
    this.appliedPeriod.set({ start: this.startDate(), end: this.endDate() });
  }

  protected async showUser({ userAccountId }: CheckInReportRow): Promise<void> {
    // Visitors have no account, so there is no contact to show.
    if (!userAccountId) return;

    const modalOptions = { ...sidePanel, hasPageStack: true };
    await this.modals.open(contactDetail, { contactId: userAccountId }, modalOptions);
  }

  protected async showEvent(eventFixtureId: number): Promise<void> {
    await this.navigation.navigateForward(`/app/manage/kestro/${eventFixtureId}`);
  }

  /** Explains the icons beside the check-ins. */
  protected async showKey(event: Event): Promise<void> {
    const inputs = { showEhParticipation: this.showEhParticipation() };
    await this.modals.open(checkInSigns, inputs, { ...bottomSheet, openedBy: event });
  }

  protected async showUninvited(): Promise<void> {
    const inputs = { rows: this.uninvited(), showDownload: this.canManage() };
    const wantsDownload = await this.modals.open(incorrectCheckIns, inputs, sidePanel);
    if (wantsDownload) {
      // The list is read again after the panel closes, so the file can include people who checked
      // in while it was open.
      await this.downloadTrackTrace(this.uninvited());
    }
  }

  protected async createCheckInLocation(): Promise<void> {
    await this.editVenue();
  }

  protected async editVenue(venue?: EventVenue): Promise<void> {
    const savedVenue = await this.modals.open(locationEditor, { location: venue });
    if (!savedVenue) return;

    // The saved venue is put into the list here, without another request. The list may be false or
    // undefined if it never loaded.
    this.venues.update((venues) => {
      const otherVenues = (venues || []).filter(({ addressId }) => addressId !== savedVenue.addressId);
      // The code now belongs to the saved venue only.
      const updatedVenues = otherVenues.map((otherVenue) => {
        // A venue loses its code if the saved venue now has the same one, or if it is the venue
        // that was opened for editing and another was saved. When the code "north" moves from
        // venue 5 to venue 8, venue 5 gets an empty code and leaves the choices.
        const hasLostCode =
          otherVenue.kestroUrl === savedVenue.kestroUrl || otherVenue.addressId === venue?.addressId;
        return hasLostCode ? { ...otherVenue, kestroUrl: '' } : otherVenue;
      });
      return [...updatedVenues, savedVenue];
    });
    // After a removal the venue has no code and is no longer among the choices, so the selection
    // is left to currentLocation.
    if (savedVenue.kestroUrl) {
      this.currentLocation.set(savedVenue);
    }
  }

  /** Loads the venue before printing, because a colleague may have changed its code, and a poster is used for years. */
  private async print(what: 'poster' | 'code'): Promise<void> {
    const club = this.currentClub();
    // Read before the request, so that choosing another venue meanwhile doesn't change what is
    // printed.
    const selectedVenue = this.venue();
    const venues = await this.events.getEventFixtureAddresses();
    if (!venues || !selectedVenue) return;

    // The page takes over the loaded venues as well, so a changed code also shows there.
    this.venues.set(venues);
    const venue = venues.find(({ addressId }) => addressId === selectedVenue.addressId);
    // This error is caught in printing, which shows a toast. No poster is made with the code that
    // the page still had.
    if (!venue?.kestroUrl) throw new Error('The venue has no code any more');

    const qrCode = await this.posters.createQrCode(this.posters.checkInUrl(venue));
    if (what === 'poster') {
      await this.posters.savePoster(club, venue, qrCode);
    } else {
      await this.posters.saveQrCode(club, venue, qrCode);
    }
  }

  /** Shows how many people have checked in. The person can then write to them or download a list. */
  protected async trackTrace(): Promise<void> {
    // The groups are made once, before the dialog opens. The numbers in it therefore match the
    // people who are written to or downloaded, even if the timer loads more rows meanwhile.
    const { members, visitors, everyone } = findUniquePeople(this.checkInData() ?? []);
    const choice = await this.modals.open(checkInSummary, {
      totalUsers: everyone.length,
      usersWithBrivel: members.length,
      userWithoutBrivel: visitors.length,
    });
    if (choice?.type === 'notify') {
      await this.writeToMembers(members);
    } else if (choice?.type === 'downloadAll') {
      await this.downloadTrackTrace(everyone, 'UniqueCheckIns');
      this.showCount('downloadedAll', everyone.length);
    } else if (choice) {
      // Any other choice is for the visitors alone. If the dialog is closed without a choice,
      // nothing happens.
      await this.downloadTrackTrace(visitors, 'NonBrivel');
      this.showCount('downloadedVisitors', visitors.length);
    }
  }

  protected async download(): Promise<void> {
    const inputs = { currentClub: this.currentClub(), currentUser: this.currentUser() };
    const report = await this.modals.open(chooseReport, inputs, bottomSheet);
    if (report === 'marketing') {
      await this.saveTable(createMarketingTable(this.checkInData() ?? [], this.dates), 'marketingLeads');
    } else if (report) {
      // The plain track and trace report has no kind.
      const kind = report === 'trackTraceEH' ? 'forEH' : undefined;
      await this.downloadTrackTrace(this.checkInData(), kind);
    }
  }

  /** Opens a message to the members who have checked in. */
  private async writeToMembers(checkIns: readonly CheckInReportRow[]): Promise<void> {
    // The stream gives undefined until the members are there, and those values are skipped.
    const loadedMembers = this.centre.getMembers().pipe(filter((members) => members !== undefined));
    const timeout = timer(MEMBERS_TIMEOUT_MS).pipe(map(() => undefined));
    // The first of the two wins: the members, or undefined after 20 seconds. An empty list of
    // members also counts as loaded. Afterwards firstValueFrom unsubscribes from both, which also
    // stops the timer.
    const members = await this.loader.withLoader(() => firstValueFrom(merge(loadedMembers, timeout)));
    if (!members) {
      await this.toasts.presentToast('manageClub.ngb.noMembers');
      return;
    }

    const membersById = new Map(members.map((member) => [member.userAccountId, member]));
    // People who aren't among the loaded members are left out, so the number in the toast can be
    // lower than the one in the dialog.
    const receivers = checkIns.flatMap(({ userAccountId }) => membersById.get(userAccountId) ?? []);
    this.showCount('notified', receivers.length);
    // The chat screens are only loaded when somebody writes a message.
    const { broadcastComposer } = await import('@app/chats/chats.screens');
    await this.modals.open(
      broadcastComposer,
      { sendType: 'broadcast', showChoice: true, isModal: true, recipientUserAccounts: receivers },
      sidePanel,
    );
  }

  private async downloadTrackTrace(
    checkIns: readonly CheckInReportRow[] = this.checkInData() ?? [],
    kind?: ReportKind,
  ): Promise<void> {
    const text = (key: string) => this.language.text(`manageClub.kestro.${key}`);
    // The event's own address comes first. For an event venue() is undefined, so an event without
    // an address gives no venue name.
    const venue = this.event.value()?.locationAddress ?? this.venue();
    const table = createTrackTraceTable(
      checkIns,
      { club: this.currentClub().club, venueName: venue?.venueName, kind },
      this.dates,
      { noEvent: text('noEvent'), noTime: text('noTime'), noLocation: text('noLocation') },
    );
    // "NonBrivel" gives a name that begins with "NonBriveltrackTrace", while "forEH" leaves the
    // prefix at "trackTrace".
    const namePrefix = kind && kind !== 'forEH' ? kind : '';
    await this.saveTable(table, `${namePrefix}trackTrace`);
  }

  private async saveTable(
    { columns, rows }: { columns: string[]; rows: string[][] },
    namePrefix: string,
  ): Promise<void> {
    // Without rows the person gets a message instead of an empty file.
    if (!rows.length) {
      void this.alerts.showMessage('manageClub.kestro.noRecords', 'manageClub.kestro.checkSearch');
      return;
    }

    const event = this.event.value();
    // An event's file has its start day at both ends. Otherwise the applied period is used and not
    // the picked dates, because the rows belong to the applied one.
    const { start, end } = event ? { start: event.startDate, end: event.startDate } : this.appliedPeriod();
    const venueName = event?.locationAddress?.venueName ?? this.currentLocation()?.venueName ?? '';
    const formatDay = (time: number) => this.dates.toFormat(time, 'd MMM yy');
    const fileName = createReportName(namePrefix, venueName, formatDay(start), formatDay(end));
    // The tables name their columns by key, so a new column needs a text under the same key.
    const titles = columns.map((column) => this.language.text(`manageClub.kestro.columns.${column}`));
    await this.downloads.makeCVS(titles, rows, fileName);
  }

  /** Shows a message that contains a number of people. */
  private showCount(key: string, count: number): void {
    void this.toasts.presentToast(this.language.text(`manageClub.kestro.${key}`, { count }));
  }
}
