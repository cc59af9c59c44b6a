import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { broadcastComposer } from '@app/chats/chats.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventPickersService } from '@app/events/data/event-pickers.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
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
  marketingTable,
  peopleOf,
  type ReportKind,
  reportName,
  trackTraceTable,
} from '../data/check-in-report';
import { KestroCheckInsService } from '../data/kestro-check-ins.service';
import { VenuePosterService } from '../data/venue-poster.service';

const BLOCK = 60;
/** The members of a large club take some time to load. */
const PATIENCE = 20_000;
const BETWEEN_LOOKS = MINUTE_MS;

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
  private readonly fms = inject(TutorialOpenerService);
  private readonly invited = inject(EventUserMapService);
  private readonly kestro = inject(KestroCheckInsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pcs = inject(PaymentCenterService);
  private readonly pickers = inject(EventPickersService);
  private readonly posters = inject(VenuePosterService);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /** The id is a text if it comes from the address. */
  readonly eventFixtureId = input<number | string>();

  protected readonly onDevice = inject(PlatformService).isNative;
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  private readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  protected readonly kestroOnly = computed(() => this.rights().kestroOnly);
  /** Whether the person can manage the venues, and not only see the check-ins. */
  protected readonly mayManage = computed(() => this.rights().clubAdmin || this.kestroOnly());
  protected readonly showEhParticipation = computed(() =>
    needsHockeyConsent(this.currentClub(), this.currentUser()),
  );

  protected readonly eventId = computed(() => Number(this.eventFixtureId()) || 0);

  private readonly venues = resource({
    params: shallowEqualComputed(() => this.currentClub().club),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  private readonly coded = computed(() => {
    const venues = this.venues.hasValue() && this.venues.value();
    return venues ? venues.filter(({ kestroUrl }) => kestroUrl) : undefined;
  });
  /** Whether the club has any check-ins although no venue has a code any more. The list is then still shown. */
  private readonly hadCheckIns = resource({
    params: shallowEqualComputed(() => (this.coded()?.length === 0 ? this.currentClub().club : undefined)),
    loader: async () => {
      const found = await this.kestro.getCheckInData('', -1, -1);
      // If this fails, show the list, because it has its own error message.
      return !found || found.length > 0;
    },
  });
  /** The venues to choose from, with an entry for all of them. Undefined until they are loaded, and if that fails. */
  protected readonly kestroLocations = computed((): EventVenue[] | undefined => {
    const locations = this.coded();
    if (!locations || (!locations.length && this.hadCheckIns.isLoading())) return undefined;

    const all: EventVenue = {
      addressId: -1,
      addressBookId: this.currentClub().addressBookId,
      venueName: this.language.text('manageClub.kestro.allLocations'),
    };
    if (!locations.length) return this.hadCheckIns.value() ? [all] : [];
    if (locations.length < 2) return [...locations, all];
    return [all, ...locations];
  });
  protected readonly currentLocation = linkedSignal<EventVenue[] | undefined, EventVenue | undefined>({
    source: this.kestroLocations,
    computation: (locations, previous) =>
      locations?.find(({ addressId }) => addressId === previous?.value?.addressId) ?? locations?.[0],
  });
  /** The chosen venue. Undefined if all venues are chosen. */
  protected readonly venue = computed(() => {
    const location = this.currentLocation();
    return location && location.addressId !== -1 && !this.eventId() ? location : undefined;
  });

  protected readonly event = resource({
    params: () => this.eventId() || undefined,
    loader: async ({ params }) => {
      const [event] = await Promise.all([
        this.events.getEventFixture(params),
        this.events.getInviteData(params),
      ]);
      return event || undefined;
    },
  });
  /** Whether the event or the venues couldn't be loaded. */
  protected readonly isLost = computed(() =>
    this.eventId()
      ? !this.event.isLoading() && !this.event.value()
      : !this.venues.isLoading() && this.venues.value() === false,
  );
  protected readonly teams = computed(() => {
    const labels = (this.contactLabels() ?? []).filter(isLive);
    const ids = this.event.value()?.contactLabelIds ?? [];
    return ids
      .flatMap((id) => labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? [])
      .join(', ');
  });

  protected readonly startDate = signal(
    this.dates.fromMillis(this.dates.startOfToday()).minus({ days: 7 }).toMillis(),
  );
  /** The last day of the period. It moves on to today each day, unless the person has chosen another one. */
  protected readonly endDate = linkedSignal<number, number>({
    source: this.dates.startOfToday,
    computation: (today, previous) =>
      previous && previous.value !== previous.source ? previous.value : today,
  });
  /** The period of the shown check-ins. Other dates only count once the person has applied them. */
  protected readonly applied = linkedSignal<number, { start: number; end: number }>({
    source: this.dates.startOfToday,
    computation: (today, previous) =>
      previous && previous.value.end !== previous.source
        ? previous.value
        : { start: previous?.value.start ?? this.startDate(), end: today },
  });
  protected readonly dateChanges = computed(
    () => this.applied().start !== this.startDate() || this.applied().end !== this.endDate(),
  );

  private readonly asked = shallowEqualComputed(
    (): Parameters<KestroCheckInsService['getCheckInData']> | undefined => {
      const [location, eventId] = [this.currentLocation(), this.eventId()];
      if (eventId) return ['', -1, -1, eventId];
      const { start, end } = this.applied();
      return location && [location.kestroUrl ?? '', start, this.endOf(end)];
    },
  );
  private readonly loaded = resource({
    params: this.asked,
    loader: ({ params }) => this.kestro.getCheckInData(...params),
  });
  protected readonly failed = computed(() => !this.loaded.isLoading() && this.loaded.value() === false);
  /** The invited people. Reading `event` updates them as soon as they are loaded. */
  private readonly places = computed(() =>
    this.event.value() ? this.invited.getEventUserMap(this.eventId()) : [],
  );
  /** Whether the person may see the invited people. Others only see how many there are. */
  private readonly isTold = computed(() => this.places().every(({ userAccountId }) => userAccountId > 0));
  /** The check-ins, with the latest first. For an event, invited people are marked. */
  protected readonly checkInData = computed(() => {
    const rows = this.loaded.hasValue() && this.loaded.value();
    if (!rows) return undefined;

    const ids = new Set(this.isTold() ? this.places().map(({ userAccountId }) => userAccountId) : []);
    // Visitors check in without an account, so they can only be recognised by their name.
    const invited = this.members()?.filter(({ userAccountId }) => ids.has(userAccountId)) ?? [];
    const names = new Set(invited.map((member) => normaliseForSearch(fullName(member))));
    const isInvited = ({ userAccountId, name }: CheckInReportRow) =>
      userAccountId ? ids.has(userAccountId) : names.has(normaliseForSearch(name));
    return rows
      .map((row) => ({ ...row, checked: isInvited(row) }))
      .sort((one, other) => other.checkInTime - one.checkInTime);
  });
  protected readonly uninvited = computed(() => {
    const rows = this.checkInData() ?? [];
    const isKnown = !!this.event.value() && this.invited.hasUsers(this.eventId());
    return isKnown && this.isTold() ? rows.filter(({ checked }) => !checked) : [];
  });
  protected readonly limit = linkedSignal({ source: this.asked, computation: () => BLOCK });

  protected readonly qrdata = computed(() => {
    const venue = this.venue();
    return venue ? this.posters.link(venue) : 'Initial QR code data string';
  });
  protected readonly code = resource({
    params: () => this.qrdata(),
    loader: ({ params }) => this.posters.drawCode(params),
  });

  private wasOpen = false;
  private isShown = false;

  constructor() {
    interval(BETWEEN_LOOKS)
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.lookAgain());
  }

  protected readonly printing = new Task(async (what: 'poster' | 'code') => {
    try {
      await this.loader.withLoader(() => this.print(what));
    } catch (error) {
      if (error instanceof UserFacingError) throw error;
      console.warn('The poster could not be made', error);
      void this.toasts.presentToast('manageClub.kestro.noPoster');
    }
  });

  ionViewWillEnter(): void {
    this.userActions.record('viewedKestro');
    // More people may have checked in since the last visit.
    if (this.wasOpen) {
      this.refresh();
    }
    this.wasOpen = this.isShown = true;
  }

  ionViewWillLeave(): void {
    this.isShown = false;
  }

  /** Loads the check-ins again from time to time, because people keep arriving. */
  private async lookAgain(): Promise<void> {
    const asked = this.asked();
    if (!asked || !this.isShown || document.hidden || !this.checkInData()) return;
    const rows = await this.kestro.lookAgain(...asked);
    if (rows && asked === this.asked()) {
      this.loaded.set(rows);
    }
  }

  protected async back(): Promise<void> {
    if (!this.eventId()) return void (await this.navigation.navigateBack('/app/manage'));
    if (await tryGoBack(this.router, this.navigation)) return;
    await this.navigation.navigateBack('/app/manage/kestro');
  }

  protected async openTutorial(): Promise<void> {
    await this.fms.openTutorial('kestro', '');
  }

  /** Loads everything again. The list and the chosen venue stay until then. */
  protected refresh(event?: RefresherCustomEvent): void {
    if (this.eventId()) {
      this.kestro.forget(this.eventId());
    }
    for (const part of [this.venues, this.event, this.loaded]) {
      part.reload();
    }
    this.kestro.setRefreshTrigger(Date.now());
    void event?.target.complete();
  }

  protected showMore(event: InfiniteScrollCustomEvent): void {
    this.limit.update((limit) => limit + BLOCK);
    void event.target.complete();
  }

  protected async changeLocation(): Promise<void> {
    const locations = this.kestroLocations() ?? [];
    const chosen = await this.sheets.choose(
      'manageClub.kestro.changeLocation',
      locations.map((location) => ({ label: location.venueName, value: location })),
    );
    if (chosen) {
      this.currentLocation.set(chosen);
    }
  }

  protected async openDatePicker(which: 'startDate' | 'endDate'): Promise<void> {
    const { date } = (await this.pickers.selectDates(this[which]())) ?? {};
    if (!date) return;
    const day = this.dates.fromMillis(date).startOf('day').toMillis();
    this[which].set(day);
    // The period must not end before it begins.
    if (this.endDate() < this.startDate()) {
      (which === 'startDate' ? this.endDate : this.startDate).set(day);
    }
  }

  protected applyDates(): void {
    this.applied.set({ start: this.startDate(), end: this.endDate() });
  }

  protected async showUser({ userAccountId }: CheckInReportRow): Promise<void> {
    if (userAccountId) {
      await this.modals.open(
        contactDetail,
        { contactId: userAccountId },
        { ...sidePanel, hasPageStack: true },
      );
    }
  }

  protected async showEvent(eventFixtureId: number): Promise<void> {
    await this.navigation.navigateForward(`/app/manage/kestro/${eventFixtureId}`);
  }

  protected async showKey(event: Event): Promise<void> {
    await this.modals.open(
      checkInSigns,
      { showEhParticipation: this.showEhParticipation() },
      { ...bottomSheet, openedBy: event },
    );
  }

  protected async showUninvited(): Promise<void> {
    const inputs = { rows: this.uninvited(), showDownload: this.mayManage() };
    if (await this.modals.open(incorrectCheckIns, inputs, sidePanel)) {
      await this.downloadTrackTrace(this.uninvited());
    }
  }

  protected async createCheckInLocation(): Promise<void> {
    await this.edit(undefined);
  }

  protected async edit(location: EventVenue | undefined): Promise<void> {
    const saved = await this.modals.open(locationEditor, { location });
    if (!saved) return;
    this.venues.update((venues) => {
      const others = (venues || []).filter(({ addressId }) => addressId !== saved.addressId);
      // The code now belongs to this venue only.
      return [
        ...others.map((one) =>
          one.kestroUrl === saved.kestroUrl || one.addressId === location?.addressId
            ? { ...one, kestroUrl: '' }
            : one,
        ),
        saved,
      ];
    });
    if (saved.kestroUrl) {
      this.currentLocation.set(saved);
    }
  }

  /** Loads the venue before printing, because a colleague may have changed its code, and a poster is used for years. */
  private async print(what: 'poster' | 'code'): Promise<void> {
    const [club, shown] = [this.currentClub(), this.venue()];
    const venues = await this.events.getEventFixtureAddresses();
    if (!venues || !shown) return;

    this.venues.set(venues);
    const venue = venues.find(({ addressId }) => addressId === shown.addressId);
    if (!venue?.kestroUrl) throw new Error('The venue has no code any more');

    const code = await this.posters.drawCode(this.posters.link(venue));
    if (what === 'poster') {
      await this.posters.savePoster(club, venue, code);
    } else {
      await this.posters.saveCode(club, venue, code);
    }
  }

  protected async trackTrace(): Promise<void> {
    const { members, visitors, everyone } = peopleOf(this.checkInData() ?? []);
    const result = await this.modals.open(checkInSummary, {
      totalUsers: everyone.length,
      usersWithBrivel: members.length,
      userWithoutBrivel: visitors.length,
    });
    if (result?.type === 'notify') return this.notify(members);
    if (!result) return;

    const isAll = result.type === 'downloadAll';
    const rows = isAll ? everyone : visitors;
    await this.downloadTrackTrace(rows, isAll ? 'UniqueCheckIns' : 'NonBrivel');
    this.say(isAll ? 'downloadedAll' : 'downloadedVisitors', rows.length);
  }

  protected async download(): Promise<void> {
    const inputs = { currentClub: this.currentClub(), currentUser: this.currentUser() };
    const kind = await this.modals.open(chooseReport, inputs, bottomSheet);
    if (kind === 'marketing') {
      await this.downloadMarketing();
    } else if (kind) {
      await this.downloadTrackTrace(undefined, kind === 'trackTraceEH' ? 'forEH' : undefined);
    }
  }

  private async notify(members: readonly CheckInReportRow[]): Promise<void> {
    const known = this.pcs.getMembers().pipe(filter((all) => all !== undefined));
    const all = await this.loader.withLoader(() =>
      firstValueFrom(merge(known, timer(PATIENCE).pipe(map(() => undefined)))),
    );
    if (!all) return this.toasts.presentToast('manageClub.ngb.noMembers');

    const byId = new Map(all.map((member) => [member.userAccountId, member]));
    const recipientUserAccounts = members.flatMap(({ userAccountId }) => byId.get(userAccountId) ?? []);
    this.say('notified', recipientUserAccounts.length);
    const inputs = { sendType: 'broadcast', showChoice: true, isModal: true } as const;
    await this.modals.open(broadcastComposer, { ...inputs, recipientUserAccounts }, sidePanel);
  }

  private async downloadTrackTrace(
    rows: readonly CheckInReportRow[] = this.checkInData() ?? [],
    kind?: ReportKind,
  ): Promise<void> {
    const text = (key: string) => this.language.text(`manageClub.kestro.${key}`);
    const place = this.event.value()?.locationAddress ?? this.venue();
    const table = trackTraceTable(
      rows,
      { club: this.currentClub().club, venueName: place?.venueName, kind },
      this.dates,
      { noEvent: text('noEvent'), noTime: text('noTime'), noLocation: text('noLocation') },
    );
    const prefix = kind && kind !== 'forEH' ? kind : '';
    await this.saveTable(table, `${prefix}trackTrace`);
  }

  private async downloadMarketing(): Promise<void> {
    await this.saveTable(marketingTable(this.checkInData() ?? [], this.dates), 'marketingLeads');
  }

  private async saveTable(
    { columns, rows }: { columns: string[]; rows: string[][] },
    start: string,
  ): Promise<void> {
    if (!rows.length) {
      return void this.alerts.showMessage('manageClub.kestro.noRecords', 'manageClub.kestro.checkSearch');
    }

    const day = (time: number) => this.dates.toFormat(time, 'd MMM yy');
    const event = this.event.value();
    const [from, to] = event
      ? [event.startDate, event.startDate]
      : [this.applied().start, this.applied().end];
    const venueName = event?.locationAddress?.venueName ?? this.currentLocation()?.venueName ?? '';
    const header = columns.map((column) => this.language.text(`manageClub.kestro.columns.${column}`));
    await this.downloads.makeCVS(header, rows, reportName(start, venueName, day(from), day(to)));
  }

  private say(key: string, count: number): void {
    void this.toasts.presentToast(this.language.text(`manageClub.kestro.${key}`, { count }));
  }

  private endOf(day: number): number {
    return this.dates.fromMillis(day).endOf('day').toMillis();
  }
}
