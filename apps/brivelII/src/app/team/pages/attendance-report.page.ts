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
import { attendanceRows, attendedEvents, eventsWithAttendance, membersInSeason } from '../data/attendance';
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
  protected readonly season = inject(SeasonPeriodService);
  protected readonly onDevice = inject(PlatformService).isNative;

  /** The team, if the page opens beside the club's dashboard. */
  readonly contactLabel = input<ContactLabel>();
  /** The team's id, if the page has a URL of its own. */
  readonly contactLabelId = input<string | number>();

  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly allLabels = toSignal(this.labels.currentContactLabels);
  private readonly addressBook = inject(AddressBookService);
  private readonly allContacts = toSignal(this.addressBook.watchViewAddressBook());
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);
  private readonly contacts = computed(() => (this.isAddressBookComplete() ? this.allContacts() : undefined));
  protected readonly team = computed(
    () =>
      this.contactLabel() ??
      this.allLabels()?.find(({ contactLabelId }) => contactLabelId === Number(this.contactLabelId())),
  );
  /** The team's record for the chosen season, if that isn't the current one. */
  private readonly teamInSeason = signal<ContactLabel | undefined>(undefined);
  protected readonly isTeamMissing = computed(() => !!this.allLabels() && !this.team());
  protected readonly incSelection = signal(false);

  protected readonly attendanceResource = resource({
    params: shallowEqualComputed(() => {
      const [team, period] = [this.team(), this.season.period()];
      return team && period ? { team: team.contactLabelId, ...period } : undefined;
    }),
    loader: async ({ params: { team, start, end } }) => {
      const ids = this.labels.allSeasonMatchingContactLabelsIds(team);
      const events = await this.events.getClubEvents(start, end, ['Training', 'Fixture'], ids);
      if (!events) throw new Error('The events are not known');

      const past = this.eventUtils.eventSort(attendedEvents(events, true));
      // Without the invited people, everybody would seem to have been absent.
      const invited = past.length
        ? await this.events.getEventFixturesUsers(past.map(({ eventFixtureId }) => eventFixtureId))
        : new Map<number, EventUser[]>();
      return { past: eventsWithAttendance(past, invited), invited };
    },
  });
  private readonly attendanceData = computed(() =>
    this.attendanceResource.hasValue() ? this.attendanceResource.value() : undefined,
  );
  protected readonly clubEvents = computed((): EventFixture[] | undefined => {
    const data = this.attendanceData();
    return data && attendedEvents(data.past, this.incSelection());
  });
  protected readonly teamMembers = computed(() => {
    const [team, data, events] = [
      this.teamInSeason() ?? this.team(),
      this.attendanceData(),
      this.clubEvents(),
    ];
    const contacts = this.contacts();
    if (!team || !data || !events || !contacts) return undefined;

    const isNow = isInCurrentSeason(team);
    const then = () =>
      membersInSeason(contacts, team, events, data.invited, (id) => this.addressBook.getContactSync(id));
    const members = this.contactUtils.sortPlayers(
      isNow ? contacts.filter((contact) => isTeamMember(contact, team)) : then(),
      team.contactLabelId,
    );
    // People whom the club has yet to accept aren't invited, so leave them out.
    return attendanceRows(members, events, data.invited).filter(
      ({ contact, selectedTotal }) => selectedTotal || !isWaiting(contact),
    );
  });
  private readonly requirementsResource = resource({
    params: shallowEqualComputed(() => {
      const [team, contacts] = [this.team(), this.contacts()];
      return team && contacts && { team, members: contacts.filter((contact) => isTeamMember(contact, team)) };
    }),
    loader: ({ params: { team, members } }) =>
      this.teamRequirements.getRequirements([team.contactLabelId], members),
  });
  /** The memberships that the team requires. */
  protected readonly requirements = computed(() =>
    this.requirementsResource.hasValue() ? this.requirementsResource.value() : undefined,
  );
  private readonly contactsById = computed(
    () => new Map(this.contacts()?.map((contact) => [contact.userAccountId, contact])),
  );

  private readonly table = viewChild<ElementRef<HTMLElement>>('table');

  constructor() {
    void this.addressBook.waitForAllMembers();
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Load the report again when the person returns, because they may have marked attendance. If this page stands
    // beside the club's dashboard, Ionic sends the event to the page that contains both.
    fromEvent(document, 'ionViewDidEnter', { capture: true })
      .pipe(
        filter(({ target }) => (target as Element).contains(host)),
        // The first event comes when this page itself opens.
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.attendanceResource.reload());
    // Scroll to the last dates, because they matter most.
    afterRenderEffect(() => {
      const element = this.table()?.nativeElement;
      if (element && this.clubEvents()) {
        element.scrollLeft = element.scrollWidth;
      }
    });
    // Only managers may use this page. Send everybody else to the page of the team.
    effect(() => {
      const team = this.team();
      const { addressLabels } = this.user();
      if (!team || this.labels.isContactLabelManager(addressLabels, [team.contactLabelId], this.user()))
        return;
      untracked(() => void this.navigation.navigateRoot(`/app/club/team/${team.contactLabelId}`));
    });
  }

  protected readonly withCheckedMembership = withCheckedMembership;

  protected roleOf(contact: Contact): string {
    const team = this.team();
    return team ? this.roles.describeRolesInTeam(contact, team, this.contactsById()) : '';
  }

  protected async changeSeason(): Promise<void> {
    const team = this.team();
    if (!team || !(await this.season.chooseSeason())) return;
    const then = await this.season.findTeamInSeason(team);
    this.teamInSeason.set(then);
    if (!then) {
      void this.toasts.presentToast('teamPage.attendance.noTeam');
    }
  }

  protected async download(): Promise<void> {
    const [events, rows] = [this.clubEvents() ?? [], this.teamMembers() ?? []];
    const text = (key: string) => this.language.text(key);
    const words = { attended: text('teamPage.attendance.yes'), match: text('teamPage.attendance.match') };
    await this.downloads.makeCVS(
      [
        text('teamPage.stats.firstName'),
        text('teamPage.stats.lastName'),
        ...events.map(({ startDate }) => this.dates.toFormat(startDate, 'dd/MM/yy')),
        text('teamPage.attendance.total'),
        text('teamPage.attendance.percentage'),
      ],
      rows.map(({ contact, eventsData, selectedTotal, percentage }) => [
        contact.firstName,
        contact.lastName,
        ...eventsData.map((presence) => (presence ? words[presence] : '')),
        selectedTotal,
        percentage,
      ]),
      `attendance-${this.team()?.name}`,
    );
  }
}
