/*
 * Builds a table of who was present at a team's past trainings and matches in a period, and can
 * export it. The team comes from an input or from the id in the URL. Team and period drive a
 * resource that loads the events and invitations; computed values then narrow the events, pick the
 * members and count their attendance, so the match switch needs no new request. A change of season
 * goes through the period service, and a return to the page loads the attendance again. An effect
 * sends people who don't manage the team to another page.
 */
import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import {
  TeamRequirementsService,
  withCheckedMembership,
} from '@app/payments/invoices/data/team-requirements.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { RequiredTeamProductsComponent } from '@app/shared/components/required-team-products.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isInCurrentSeason, isWaiting } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, fromEvent, skip } from 'rxjs';
import {
  createAttendanceRows,
  eventsWithAttendance,
  findPastEvents,
  membersInSeason,
} from '../data/attendance';
import { SeasonPeriodService } from '../data/season-period.service';
import { isTeamMember } from '../data/team-people';

/** How often each member of a team was present in a season. */
@Component({
  selector: 'app-attendance-report',
  imports: [
    ionic,
    DateTimePipe,
    LoadingStateComponent,
    RequiredTeamProductsComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './attendance-report.page.html',
  styleUrl: './attendance-report.page.css',
  providers: [SeasonPeriodService],
})
export class AttendanceReportComponent {
  private readonly roles = inject(RoleNamesService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly toasts = inject(ToastService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  /**
   * Comes from this component's own providers, so each open report has a period of its own.
   */
  protected readonly season = inject(SeasonPeriodService);
  protected readonly onDevice = inject(PlatformService).isNative;

  /** The team. Only set if the page opens beside the club's dashboard. */
  readonly contactLabel = input<ContactLabel>();
  /** The team's id from the URL. Only set if the page has a URL. */
  readonly contactLabelId = input<string | number>();

  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly allLabels = toSignal(this.labels.currentContactLabels);
  private readonly addressBook = inject(AddressBookService);
  private readonly allContacts = toSignal(this.addressBook.watchViewAddressBook());
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);
  /**
   * Stays undefined until the address book is complete. With a partial list, members could be
   * missing from the table without any sign of it.
   */
  private readonly contacts = computed(() => (this.isAddressBookComplete() ? this.allContacts() : undefined));
  protected readonly team = computed(() => {
    // An id from the URL is a string, so '12' becomes 12 before the comparison. Without an id,
    // Number gives NaN, which equals no label's id. A label that was passed in wins over the
    // search.
    const teamId = Number(this.contactLabelId());
    return this.contactLabel() ?? this.allLabels()?.find(({ contactLabelId }) => contactLabelId === teamId);
  });
  /** The team as it was in the chosen season. Undefined for the current season. */
  private readonly teamInSeason = signal<ContactLabel | undefined>(undefined);
  /**
   * False while the labels are still loading, so that a team isn't reported as missing too early.
   */
  protected readonly isTeamMissing = computed(() => !!this.allLabels() && !this.team());
  /**
   * Whether matches count besides trainings. This acts on clubEvents and not on the loader, which
   * fetches both kinds in any case.
   */
  protected readonly incSelection = signal(false);

  protected readonly attendanceResource = resource({
    params: shallowEqualComputed(() => {
      // Without a team or a period, the params are undefined, which keeps the resource idle. Of
      // the team, only the id goes in, so a new label object with the same id leaves the values
      // equal.
      const team = this.team();
      const period = this.season.period();
      return team && period ? { teamId: team.contactLabelId, ...period } : undefined;
    }),
    loader: ({ params: { teamId, start, end } }) => this.loadAttendance(teamId, start, end),
  });

  private async loadAttendance(teamId: number, start: number, end: number) {
    // The events are requested for all the ids that the label service matches to this team, not
    // just for the one in use now.
    const idsInAllSeasons = this.labels.allSeasonMatchingContactLabelsIds(teamId);
    const events = await this.events.getClubEvents(start, end, ['Training', 'Fixture'], idsInAllSeasons);
    // Throwing puts the resource in its error state, so a failed request can't pass for a season
    // without events.
    if (!events) throw new Error('The events are not known');

    const pastEvents = this.eventUtils.eventSort(findPastEvents(events, { includesMatches: true }));
    const eventIds = pastEvents.map(({ eventFixtureId }) => eventFixtureId);
    // Without this data, everybody would seem to have been absent. So if loading fails, the page shows an error.
    const invitedByEvent = eventIds.length
      ? await this.events.getEventFixturesUsers(eventIds)
      : new Map<number, EventUser[]>();
    return { pastEvents: eventsWithAttendance(pastEvents, invitedByEvent), invitedByEvent };
  }
  /**
   * Checks hasValue() first, because reading value() of a failed resource can throw. The computed
   * values below therefore see undefined both while loading and after a failure.
   */
  private readonly attendanceData = computed(() =>
    this.attendanceResource.hasValue() ? this.attendanceResource.value() : undefined,
  );
  protected readonly clubEvents = computed((): EventFixture[] | undefined => {
    const data = this.attendanceData();
    // Undefined means that nothing is loaded, while an empty array means that there were no events
    // to count.
    return data && findPastEvents(data.pastEvents, { includesMatches: this.incSelection() });
  });
  protected readonly teamMembers = computed(() => {
    const team = this.teamInSeason() ?? this.team();
    const data = this.attendanceData();
    const events = this.clubEvents();
    const contacts = this.contacts();
    if (!team || !data || !events || !contacts) return undefined;

    const findContact = (id: number) => this.addressBook.getContactSync(id);
    // For the current season, membership is read from the contacts as they are now. For another
    // season that would give today's members, so the events and invitations of that season are
    // taken into account as well.
    const members = isInCurrentSeason(team)
      ? contacts.filter((contact) => isTeamMember(contact, team))
      : membersInSeason(contacts, team, events, data.invitedByEvent, findContact);
    const sortedMembers = this.contactUtils.sortPlayers(members, team.contactLabelId);
    // Counts against the events that are shown, so the totals follow the match switch.
    const rows = createAttendanceRows(sortedMembers, events, data.invitedByEvent);
    // People who are waiting to be accepted aren't invited to events. Leave them out, unless they were present.
    return rows.filter(({ contact, selectedTotal }) => selectedTotal > 0 || !isWaiting(contact));
  });
  private readonly requirementsResource = resource({
    params: shallowEqualComputed(() => {
      // Uses team() and not teamInSeason(), so the requirements stay those of the present team,
      // whichever season is chosen.
      const team = this.team();
      const contacts = this.contacts();
      if (!team || !contacts) return undefined;

      return { team, members: contacts.filter((contact) => isTeamMember(contact, team)) };
    }),
    loader: ({ params: { team, members } }) =>
      this.teamRequirements.getRequirements([team.contactLabelId], members),
  });
  /** The memberships that the team requires. */
  protected readonly requirements = computed(() =>
    this.requirementsResource.hasValue() ? this.requirementsResource.value() : undefined,
  );
  /**
   * An index by account id that the calls of roleOf share. It is empty while the contacts are
   * loading.
   */
  private readonly contactsById = computed(
    () => new Map(this.contacts()?.map((contact) => [contact.userAccountId, contact])),
  );

  private readonly table = viewChild<ElementRef<HTMLElement>>('table');

  /**
   * The effects need an injection context, and so do inject() and takeUntilDestroyed() in
   * reloadOnReturn. These calls therefore have to stay in the constructor and can't move to a
   * later hook.
   */
  constructor() {
    void this.addressBook.waitForAllMembers();
    this.reloadOnReturn();
    // Scroll to the latest dates, which are at the end of the table.
    afterRenderEffect(() => {
      const tableElement = this.table()?.nativeElement;
      // Reading clubEvents() also makes it a dependency, so the table scrolls to the end again
      // when matches are switched on or off.
      if (tableElement && this.clubEvents()) {
        tableElement.scrollLeft = tableElement.scrollWidth;
      }
    });
    effect(() => this.redirectIfNotManager());
  }

  /** When the person returns to this page, loads the report again. They may have marked who was present at an event. */
  private reloadOnReturn(): void {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Listening on the document in the capture phase catches the event on its way down to the
    // page, even if it doesn't bubble.
    fromEvent(document, 'ionViewDidEnter', { capture: true })
      .pipe(
        // Ionic sends this event to the page that is opened. If the report is beside the club's dashboard, this is the
        // page that contains the report.
        filter(({ target }) => (target as Element).contains(host)),
        // Ignore the first event, because the data is already being loaded when the page opens.
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.attendanceResource.reload());
  }

  /** Only managers may use this page. Sends everybody else to the page of the team. */
  private redirectIfNotManager(): void {
    const team = this.team();
    const user = this.user();
    // The labels may still be loading. The effect runs again once the team is known, so nobody is
    // redirected too early.
    if (!team) return;

    const isManager = this.labels.isContactLabelManager(user.addressLabels, [team.contactLabelId], user);
    if (!isManager) {
      // Signals that are read during the navigation must not become dependencies of the effect,
      // hence untracked. navigateRoot starts a new stack, so going back doesn't lead to the report
      // again.
      untracked(() => void this.navigation.navigateRoot(`/app/club/team/${team.contactLabelId}`));
    }
  }

  /**
   * A template can reach only members of its class, so the imported function is exposed here.
   */
  protected readonly withCheckedMembership = withCheckedMembership;

  protected roleOf(contact: Contact): string {
    const team = this.team();
    return team ? this.roles.describeRolesInTeam(contact, team, this.contactsById()) : '';
  }

  protected async changeSeason(): Promise<void> {
    const team = this.team();
    if (!team) return;

    const isChanged = await this.season.chooseSeason();
    if (!isChanged) return;

    const teamInSeason = await this.season.findTeamInSeason(team);
    // This is also set when no team was found: undefined removes the team of the season that was
    // chosen before, and teamMembers falls back to team().
    this.teamInSeason.set(teamInSeason);
    if (!teamInSeason) {
      void this.toasts.presentToast('teamPage.attendance.noTeam');
    }
  }

  /**
   * Exports what the table holds at the moment, so the match switch affects the file too. While
   * the data is missing, the file gets headings but no rows of members.
   */
  protected async download(): Promise<void> {
    const events = this.clubEvents() ?? [];
    const rows = this.teamMembers() ?? [];
    const text = (key: string) => this.language.text(key);
    // Headings and cells must keep the same order: two names, one column per event, then total and
    // percentage. With 3 events, that makes 7 columns. It also needs eventsData to hold one entry
    // per event, in the order of clubEvents.
    const headings = [
      text('teamPage.stats.firstName'),
      text('teamPage.stats.lastName'),
      ...events.map(({ startDate }) => this.dates.toFormat(startDate, 'dd/MM/yy')),
      text('teamPage.attendance.total'),
      text('teamPage.attendance.percentage'),
    ];
    const attendedText = text('teamPage.attendance.yes');
    // The keys must match the presence values in eventsData. A falsy presence isn't looked up
    // here.
    const presenceTexts = { attended: attendedText, match: text('teamPage.attendance.match') };
    const cells = rows.map(({ contact, eventsData, selectedTotal, percentage }) => [
      contact.firstName,
      contact.lastName,
      ...eventsData.map((presence) => (presence ? presenceTexts[presence] : '')),
      selectedTotal,
      percentage,
    ]);
    await this.downloads.makeCVS(headings, cells, `attendance-${this.team()?.name}`);
  }
}
