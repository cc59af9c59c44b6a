import { NgComponentOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { reportsOn } from '@app/club/data/news';
import { TeamPagesService } from '@app/club/data/team-pages.service';
import { groupMembers } from '@app/contacts/contacts.screens';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { GroupMembersService } from '@app/contacts/data/group-members.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { upcomingEvents } from '@app/events/events.screens';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { NewsfeedUtilsService } from '@app/newsfeed/data/newsfeed-utils.service';
import { newPost } from '@app/newsfeed/newsfeed.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { addPlayers } from '@app/vimbly/vimbly.screens';
import { SiteNewsService } from '@app/website/data/site-news.service';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { isInCurrentSeason, isLive, isWaiting, relativeIds } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { RefresherCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { StrivoBoxComponent } from '../components/strivo-box.component';
import { TeamCompetitionsComponent } from '../components/team-competitions.component';
import { TeamMessagingComponent } from '../components/team-messaging.component';
import { TeamReportsComponent } from '../components/team-reports.component';
import { TeamStatsBoxComponent } from '../components/team-stats-box.component';
import type { ChosenStats } from '../data/season-stats';
import { isMember, isOnlyGuardian, placesOn } from '../data/team-people';
import { hasPhoto, TeamPhotoService } from '../data/team-photo.service';
import { isNews, teamReports } from '../data/team-reports';
import { attendanceReport, teamMembers, teamStats } from '../team.screens';

type Section = 'compStats' | 'reports' | 'messaging' | 'members';

const PULLED = 3000;
/** After half an hour, the page is loaded again. */
const FRESH = 30 * MINUTE_MS;

/** The page of a team, group or section, with its events, results, news, managers and members. */
@Component({
  selector: 'app-team',
  imports: [
    ionic,
    NotLoadedComponent,
    ContactLabelIconComponent,
    NgComponentOutlet,
    StandardHeaderComponent,
    StrivoBoxComponent,
    TeamCompetitionsComponent,
    TeamMessagingComponent,
    TeamReportsComponent,
    TeamStatsBoxComponent,
    TranslatePipe,
  ],
  templateUrl: './team.page.html',
  styleUrl: './team.page.css',
})
export class TeamPage extends LinkedModalScreen {
  private readonly adding = inject(AddContactService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly labels = inject(ContactLabelService);
  private readonly labelUtils = inject(ContactLabelUtilsService);
  private readonly groups = inject(GroupMembersService);
  private readonly photos = inject(TeamPhotoService);
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly pages = inject(SitesPagesService);
  private readonly dates = inject(DateTimeService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly newsfeedUtils = inject(NewsfeedUtilsService);
  private readonly navigation = inject(NavController);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly stackPages = inject(TeamPagesService);
  private readonly browser = inject(SafariViewControllerService);

  /** The team's id, if the page is opened by its address. */
  readonly contactLabelId = input<string | number>();
  /** The team, if the page is opened on the club's stack. */
  readonly contactLabel = input<ContactLabel>();
  readonly currentClub = input<ClubRecord>();
  readonly inModal = input(false, { transform: booleanAttribute });

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly presentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly club = computed(() => this.currentClub() ?? this.presentClub());
  protected readonly allLabels = toSignal(this.labels.currentContactLabels);
  private readonly addressBook = inject(AddressBookService);
  protected readonly contacts = toSignal(this.addressBook.watchViewAddressBook());
  private readonly isWhole = toSignal(this.addressBook.full2022AddressBookReady);

  /** Whether this is the tab of a club with one team, which has no previous page. */
  protected readonly noBack = computed(() => !this.contactLabelId() && !this.contactLabel());
  /** The latest record of the team. Undefined while it is loading, and if the team doesn't exist any more. */
  protected readonly label = computed(() => {
    const given = this.contactLabel();
    const id = Number(this.contactLabelId() ?? given?.contactLabelId ?? 0);
    const live = this.allLabels()?.filter((label) => isLive(label) && isInCurrentSeason(label)) ?? [];
    if (!this.noBack()) {
      const found = live.find(({ contactLabelId }) => contactLabelId === id);
      return found ?? (this.allLabels() ? undefined : given);
    }
    return (
      live.find(({ displayTeam }) => displayTeam) ??
      live.find(({ displayManagement }) => displayManagement) ??
      live[0]
    );
  });
  protected readonly title = computed(() => escapeMarkup(this.label()?.name ?? ''));
  /** The name of the team's section, such as "Juniors". */
  protected readonly sectionName = computed(() => {
    const above = this.label()?.parentContactLabelId;
    return (
      this.allLabels()?.find(({ contactLabelId }) => contactLabelId === above)?.name ?? this.club().title
    );
  });
  private readonly statsBox = viewChild(TeamStatsBoxComponent);
  private readonly strivoBox = viewChild(StrivoBoxComponent);
  protected readonly managerOptions = signal(true);
  protected readonly photo = computed(() => {
    const label = this.label();
    return label && hasPhoto(label) ? toMediaUrl(String(label.imageUrl)) : '';
  });

  protected readonly isManager = computed(() => {
    const [label, user] = [this.label(), this.currentUser()];
    return !!label && this.labels.isContactLabelManager(user.addressLabels, [label.contactLabelId], user);
  });
  /**
   * Whether this is a section with teams. It has no attendance report and no league, because its teams have their own.
   */
  protected readonly isSection = computed(() => {
    const label = this.label();
    const isBelow = (other: ContactLabel) =>
      other.parentContactLabelId === label?.contactLabelId && isLive(other) && isInCurrentSeason(other);
    return !!label && !label.displayTeam && !!this.allLabels()?.some(isBelow);
  });
  /** Whether the club has yet to accept the person, and therefore shows them no events and members. */
  protected readonly isWaiting = computed(() => isWaiting(this.currentUser()));
  protected readonly isInside = computed(() => {
    const label = this.label();
    return !!label && placesOn(this.currentUser(), label).length > 0;
  });
  /**
   * Whether the person can subscribe to the team's calendar. It says where children will be, so it is only for members
   * of the team and their families.
   */
  protected readonly canFollow = computed(() => {
    const label = this.label();
    if (!label?.displayTeam || this.isWaiting()) return false;
    if (this.isManager() || this.isInside()) return true;
    const family = new Set(relativeIds(this.currentUser().dependants, this.club().addressBookId));
    return !!this.contacts()?.some(
      (contact) => family.has(contact.userAccountId) && placesOn(contact, label).length > 0,
    );
  });
  protected readonly isGuardian = computed(() => {
    const label = this.label();
    return !!label && isOnlyGuardian(this.currentUser(), label);
  });
  /** Whether members can see who is in the group. In a closed group, they only see its managers. */
  protected readonly isOpen = computed(() => this.label()?.displayCommunications !== false);
  protected readonly members = computed(() => {
    const label = this.label();
    return label && this.isWhole()
      ? this.contacts()?.filter((contact) => isMember(contact, label))
      : undefined;
  });
  private readonly listed = toSignal(inject(ContactsListService).members);
  /** The number of members, without people whom the club has yet to accept. */
  protected readonly memberCount = computed(() => {
    const label = this.label();
    return label && this.isWhole()
      ? this.listed()?.filter((contact) => isMember(contact, label)).length
      : undefined;
  });

  private readonly found = resource({
    params: shallowEqualComputed(() => {
      const label = this.label();
      return label && reportsOn(this.club()) ? { id: label.contactLabelId } : undefined;
    }),
    loader: async ({ params: { id } }) =>
      (await this.pages.findSitesPages({ contactLabelIds: [id], template: 'News article' })) || [],
  });
  protected readonly reports = computed(() => {
    const label = this.label();
    return label && this.found.hasValue() ? teamReports(this.found.value(), label, this.currentUser()) : [];
  });

  /**
   * Whether to show events and results. Outside a group, people only see its managers. The same goes for sections,
   * because their teams have their own pages.
   */
  private readonly hasPlans = computed(
    () => !!this.label()?.displayTeam || this.isInside() || (this.isManager() && !this.isSection()),
  );
  protected readonly sections = computed((): Section[] => [
    ...(this.hasPlans() ? (['compStats'] as const) : []),
    ...(this.reports().length ? (['reports'] as const) : []),
    'messaging',
    ...((this.isOpen() && this.isInside()) || this.isManager() ? (['members'] as const) : []),
  ]);
  private readonly chosen = signal<Section | undefined>(undefined);
  /** If there is news from this week, it is shown first. */
  protected readonly currentSection = computed(
    () => this.chosen() ?? (isNews(this.reports()) ? 'reports' : this.hasPlans() ? 'compStats' : 'messaging'),
  );

  protected readonly memberList = lazySignal(groupMembers);
  protected readonly strip = lazySignal(upcomingEvents);
  /** The team's next matches, for people outside it. False if the server refuses. */
  protected readonly nextWeeks = resource({
    params: shallowEqualComputed(() => {
      const label = this.label();
      const isStranger = !!label?.displayTeam && !this.isInside();
      return isStranger ? { id: label.contactLabelId } : undefined;
    }),
    loader: ({ params: { id } }) => this.loadNextWeeks(id),
  });
  private readonly known = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  /** The team's next matches, with everything that has changed since they were loaded. */
  private readonly clubEvents = computed(() => {
    const events = this.nextWeeks.hasValue() && this.nextWeeks.value();
    if (!events) return undefined;
    const latest = events.map((event) => this.known()?.get(event.eventFixtureId) ?? event);
    return this.eventUtils.eventSort(latest.map((event) => this.eventUtils.fixTimes(event, true)));
  });
  protected readonly stripInputs = computed(() => {
    const contactLabelId = this.label()?.contactLabelId;
    if (this.isInside()) return { contactLabelId, daysAhead: 28, noCap: true };
    const clubEvents = this.clubEvents();
    return this.label()?.displayTeam && clubEvents ? { contactLabelId, clubEvents } : undefined;
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
    inject(SiteNewsService)
      .changed.pipe(takeUntilDestroyed())
      .subscribe(() => this.found.reload());
    // People outside the team aren't told of its results, and the page may stay open for days.
    let loaded = 0;
    effect(() => {
      const time = Math.floor(this.dates.now() / FRESH);
      if (loaded && time !== loaded) {
        untracked(() => this.lookAgain());
      }
      loaded = time;
    });
    let shown = 0;
    effect(() => {
      const id = this.label()?.contactLabelId ?? 0;
      if (shown && id !== shown) {
        this.chosen.set(undefined);
      }
      shown = id;
    });
  }

  protected choose(section: unknown): void {
    this.chosen.set(section as Section);
  }

  protected async editPhoto(label: ContactLabel, fileInput: HTMLInputElement): Promise<void> {
    const dataUrl = await this.photos.editPhoto(label, fileInput);
    if (!dataUrl) return;
    if (!this.newsfeedUtils.postPermission(this.allLabels() ?? [], this.currentUser(), this.club())) return;

    const [title, text] = ['teamPage.shareOnNewsfeed', 'teamPage.shareOnNewsfeedMsg'];
    if (!(await this.alerts.confirm(title, text, 'Yes', 'No'))) return;

    const prefilledText = this.language.text('teamPage.updatedTeamPic', { name: label.name });
    const post = {
      postContactLabel: label,
      dataUrl,
      prefilledText,
      allowTextEdit: false,
      allowPhotoAdd: false,
    };
    await this.modals.open(newPost, post, { cssClass: 'inset-growing-modal' });
  }

  protected async showMembers(label: ContactLabel): Promise<void> {
    const inputs = { contactLabel: label, isManager: this.isManager(), allContacts: this.contacts() ?? [] };
    if (await this.modals.open(teamMembers, inputs, { ...sidePanel, hasPageStack: true })) {
      await this.addMembersToTeam();
    }
  }

  /** Asks whether to add a member of the club, or to invite somebody new. */
  protected async addOptions(label: ContactLabel): Promise<void> {
    const way = await this.sheets.ask(label.name, {
      members: { text: 'teamPage.addPlayers', icon: 'people-outline' },
      invite: { text: 'teamPage.invite', icon: 'person-add-outline' },
    });
    if (way === 'members') {
      await this.addMembersToTeam();
    }
    if (way === 'invite') {
      await this.adding.showOptions(label);
    }
  }

  protected async addMembersToTeam(): Promise<void> {
    const label = this.label();
    if (!label) return;

    const picked = await this.modals.open(
      addPlayers,
      {
        currentUser: this.currentUser(),
        addingToTeam: label,
        fromTeamsheet: false,
        ignorePublication: true,
        showTeams: true,
        startWithSearch: true,
        excludedContacts: (this.members() ?? []).map(({ userAccountId }) => userAccountId),
      },
      sidePanel,
    );
    const selected = Array.isArray(picked?.selected) ? picked.selected : [];
    const contacts = selected.flatMap(({ contact }) => contact ?? []);
    if (contacts.length) {
      await this.groups.addMembers(contacts, label.contactLabelId, picked?.roleName);
    }
  }

  protected async openStats(contactLabel: ContactLabel, chosen: ChosenStats): Promise<void> {
    const inputs = { contactLabel, currentClub: this.club(), chosen };
    // In a modal, don't use the club's stack, because its pages would change behind the modal.
    if (this.inModal() || !(await this.stackPages.push(teamStats, inputs))) {
      await this.modals.open(teamStats, inputs, { cssClass: 'modal-wide' });
    }
  }

  protected async openAttendanceReport(contactLabel: ContactLabel): Promise<void> {
    if (!this.inModal() && (await this.stackPages.push(attendanceReport, { contactLabel }))) return;
    await this.navigation.navigateForward(`/app/club/attendance/${contactLabel.contactLabelId}`);
  }

  /** Opens the tool that makes graphics for social media. */
  protected async makeGraphic(team: ContactLabel): Promise<void> {
    await this.pageOpener.open({ funcName: 'makeGraphic', funcData: { team } });
  }

  /** Subscribes the device's calendar to the team's events. */
  protected async follow({ contactLabelId }: ContactLabel): Promise<void> {
    if (!(await this.alerts.confirm('teamPage.follow.title', 'teamPage.follow.text', 'teamPage.follow.sync')))
      return;
    const calendar = await this.labelUtils.getTeamCalendar({ contactLabelId });
    if (!calendar) return;
    await this.browser.openUrl(calendar.url);
    // A phone asks whether to subscribe. A computer only saves the file, so say what to do with it.
    if (!this.isNative) {
      void this.toasts.presentToast('teamPage.follow.open');
    }
  }

  protected async doRefresh({ target }: RefresherCustomEvent): Promise<void> {
    this.labels.getLatestContactLabels();
    this.found.reload();
    this.lookAgain();
    await wait(PULLED);
    await target.complete();
  }

  private lookAgain(): void {
    this.nextWeeks.reload();
    this.statsBox()?.lookAgain();
    this.strivoBox()?.lookAgain();
  }

  /** Loads the matches from the Saturday before last week until the end of the third week from now. */
  private loadNextWeeks(contactLabelId: number) {
    const now = this.dates.getLocal();
    const start = now.startOf('week').minus({ days: 9 }).toMillis();
    const end = now.plus({ weeks: 3 }).endOf('week').toMillis();
    return this.events.getClubEvents(start, end, ['Fixture'], [contactLabelId]);
  }
}
