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
import { withTimesOnStartDay } from '@app/events/data/event-times';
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
import { usesMatchReports } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import { wait } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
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
import { isOnlyGuardian, isTeamMember, rolesInTeam } from '../data/team-people';
import { hasPhoto, TeamPhotoService } from '../data/team-photo.service';
import { hasRecentNews, teamReports } from '../data/team-reports';
import { attendanceReport, teamMembers, teamStats } from '../team.screens';

type Section = 'compStats' | 'reports' | 'messaging' | 'members';

const REFRESH_SPINNER_MS = 3000;

/** How often the page loads its events and results again. */
const RELOAD_INTERVAL_MS = 30 * MINUTE_MS;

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
  private readonly hasAppleCalendar = inject(PlatformService).hasAppleCalendar;
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly stackPages = inject(TeamPagesService);
  private readonly browser = inject(SafariViewControllerService);

  /** The team's id from the URL. Only set if the page has a URL. */
  readonly contactLabelId = input<string | number>();
  /** The team. Only set if the page opens beside the club's dashboard. */
  readonly contactLabel = input<ContactLabel>();
  readonly currentClub = input<ClubRecord>();
  readonly inModal = input(false, { transform: booleanAttribute });

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly openClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly club = computed(() => this.currentClub() ?? this.openClub());
  protected readonly allLabels = toSignal(this.labels.currentContactLabels);
  private readonly addressBook = inject(AddressBookService);
  protected readonly contacts = toSignal(this.addressBook.watchViewAddressBook());
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);

  /** Whether this page is the tab for the only team of a small club. A tab has no previous page. */
  protected readonly noBack = computed(() => !this.contactLabelId() && !this.contactLabel());
  /** The team with its latest data. Undefined while it is loading, or if the team was deleted. */
  protected readonly label = computed(() => {
    const allLabels = this.allLabels();
    const currentLabels = allLabels?.filter((label) => isLive(label) && isInCurrentSeason(label)) ?? [];
    if (this.noBack()) return findMainTeam(currentLabels);

    const givenLabel = this.contactLabel();
    const id = Number(this.contactLabelId() ?? givenLabel?.contactLabelId);
    if (!allLabels) return givenLabel;

    return currentLabels.find(({ contactLabelId }) => contactLabelId === id);
  });
  protected readonly title = computed(() => escapeMarkup(this.label()?.name ?? ''));
  /** The name of the team's section, such as "Juniors". */
  protected readonly sectionName = computed(() => {
    const sectionId = this.label()?.parentContactLabelId;
    const section = this.allLabels()?.find(({ contactLabelId }) => contactLabelId === sectionId);
    return section?.name ?? this.club().title;
  });
  private readonly statsBox = viewChild(TeamStatsBoxComponent);
  private readonly strivoBox = viewChild(StrivoBoxComponent);
  protected readonly managerOptions = signal(true);
  protected readonly photo = computed(() => {
    const label = this.label();
    return label && hasPhoto(label) ? toMediaUrl(String(label.imageUrl)) : '';
  });

  protected readonly isManager = computed(() => {
    const label = this.label();
    const user = this.currentUser();
    return !!label && this.labels.isContactLabelManager(user.addressLabels, [label.contactLabelId], user);
  });
  /**
   * Whether this is a section with teams. Its page has no attendance report and no fitness league, because each team
   * has its own.
   */
  protected readonly isSection = computed(() => {
    const label = this.label();
    if (!label || label.displayTeam) return false;

    const isTeamOfSection = (other: ContactLabel) =>
      other.parentContactLabelId === label.contactLabelId && isLive(other) && isInCurrentSeason(other);
    return !!this.allLabels()?.some(isTeamOfSection);
  });
  /**
   * Whether the person is waiting for the club to accept them. Until then, the page shows them no events and members.
   */
  protected readonly isWaiting = computed(() => isWaiting(this.currentUser()));
  protected readonly isInTeam = computed(() => {
    const label = this.label();
    return !!label && rolesInTeam(this.currentUser(), label).length > 0;
  });
  /**
   * Whether the person can subscribe to the team's calendar. Only members of the team and their families can, because
   * the calendar says where children will be.
   */
  protected readonly canSubscribe = computed(() => {
    const label = this.label();
    if (!label?.displayTeam || this.isWaiting()) return false;
    if (this.isManager() || this.isInTeam()) return true;

    const childIds = relativeIds(this.currentUser().dependants, this.club().addressBookId);
    const isChildInTeam = (contact: Contact) =>
      childIds.includes(contact.userAccountId) && rolesInTeam(contact, label).length > 0;
    return !!this.contacts()?.some(isChildInTeam);
  });
  protected readonly isGuardian = computed(() => {
    const label = this.label();
    return !!label && isOnlyGuardian(this.currentUser(), label);
  });
  /** Whether members can see who is in the group. In a closed group, they only see its managers. */
  protected readonly isOpenGroup = computed(() => this.label()?.displayCommunications !== false);
  protected readonly members = computed(() => {
    const label = this.label();
    if (!label || !this.isAddressBookComplete()) return undefined;

    return this.contacts()?.filter((contact) => isTeamMember(contact, label));
  });
  private readonly listedMembers = toSignal(inject(ContactsListService).members);
  /** The number of members, without people who are waiting to be accepted. */
  protected readonly memberCount = computed(() => {
    const label = this.label();
    if (!label || !this.isAddressBookComplete()) return undefined;

    const listedMembers = this.listedMembers()?.filter((contact) => isTeamMember(contact, label));
    return listedMembers?.length;
  });

  private readonly reportsResource = resource({
    params: shallowEqualComputed(() => {
      const label = this.label();
      return label && usesMatchReports(this.club()) ? { id: label.contactLabelId } : undefined;
    }),
    loader: async ({ params: { id } }) => {
      const reports = await this.pages.findSitesPages({ contactLabelIds: [id], template: 'News article' });
      return reports || [];
    },
  });
  protected readonly reports = computed(() => {
    const label = this.label();
    if (!label || !this.reportsResource.hasValue()) return [];

    return teamReports(this.reportsResource.value(), label, this.currentUser());
  });

  /**
   * Whether to show events and results. Everybody can see those of a team. Those of a group are only for its members
   * and managers.
   */
  private readonly showsEvents = computed(() => {
    const isTeam = !!this.label()?.displayTeam;
    return isTeam || this.isInTeam() || (this.isManager() && !this.isSection());
  });
  protected readonly sections = computed((): Section[] => {
    const sections: Section[] = [];
    if (this.showsEvents()) {
      sections.push('compStats');
    }
    if (this.reports().length) {
      sections.push('reports');
    }
    sections.push('messaging');
    const canSeeMembers = this.isManager() || (this.isOpenGroup() && this.isInTeam());
    if (canSeeMembers) {
      sections.push('members');
    }
    return sections;
  });
  private readonly chosenSection = signal<Section | undefined>(undefined);
  /** The part of the page that is open. Until the person chooses one, this is the news if there is a recent article. */
  protected readonly currentSection = computed((): Section => {
    const chosenSection = this.chosenSection();
    if (chosenSection) return chosenSection;
    if (hasRecentNews(this.reports())) return 'reports';

    return this.showsEvents() ? 'compStats' : 'messaging';
  });

  protected readonly memberList = lazySignal(groupMembers);
  protected readonly upcomingEventsComponent = lazySignal(upcomingEvents);
  /** The team's next matches, for people who aren't in the team. False if the server refuses the request. */
  protected readonly comingMatches = resource({
    params: shallowEqualComputed(() => {
      const label = this.label();
      const isOtherTeam = !!label?.displayTeam && !this.isInTeam();
      return isOtherTeam ? { id: label.contactLabelId } : undefined;
    }),
    loader: ({ params: { id } }) => this.loadComingMatches(id),
  });
  private readonly calendarEvents = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  /** The team's next matches in their latest version. */
  private readonly clubEvents = computed(() => {
    const matches = this.comingMatches.hasValue() && this.comingMatches.value();
    if (!matches) return undefined;

    const currentMatches = matches.map((match) => this.calendarEvents()?.get(match.eventFixtureId) ?? match);
    const matchesWithTimes = currentMatches.map((match) => withTimesOnStartDay(match, this.dates));
    return this.eventUtils.eventSort(matchesWithTimes);
  });
  protected readonly upcomingEventsInputs = computed(() => {
    const label = this.label();
    const contactLabelId = label?.contactLabelId;
    if (this.isInTeam()) return { contactLabelId, daysAhead: 28, noCap: true };

    const clubEvents = this.clubEvents();
    return label?.displayTeam && clubEvents ? { contactLabelId, clubEvents } : undefined;
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
    inject(SiteNewsService)
      .articleChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reportsResource.reload());
    this.reloadRegularly();
    this.resetSectionForOtherTeam();
  }

  /**
   * Loads the results again every half hour, because the page may stay open for days. People who aren't in the team
   * don't get new results automatically.
   */
  private reloadRegularly(): void {
    let previousInterval = 0;
    effect(() => {
      const currentInterval = Math.floor(this.dates.now() / RELOAD_INTERVAL_MS);
      const isFirstTime = previousInterval === 0;
      if (!isFirstTime && currentInterval !== previousInterval) {
        untracked(() => this.reloadData());
      }
      previousInterval = currentInterval;
    });
  }

  private resetSectionForOtherTeam(): void {
    let previousTeamId = 0;
    effect(() => {
      const teamId = this.label()?.contactLabelId ?? 0;
      const isOtherTeam = previousTeamId !== 0 && teamId !== previousTeamId;
      if (isOtherTeam) {
        this.chosenSection.set(undefined);
      }
      previousTeamId = teamId;
    });
  }

  protected chooseSection(section: unknown): void {
    this.chosenSection.set(section as Section);
  }

  protected async editPhoto(label: ContactLabel, fileInput: HTMLInputElement): Promise<void> {
    const dataUrl = await this.photos.editPhoto(label, fileInput);
    if (!dataUrl) return;

    const labels = this.allLabels() ?? [];
    const canPost = this.newsfeedUtils.postPermission(labels, this.currentUser(), this.club());
    if (!canPost) return;

    const wantsToPost = await this.alerts.confirm(
      'teamPage.shareOnNewsfeed',
      'teamPage.shareOnNewsfeedMsg',
      'Yes',
      'No',
    );
    if (!wantsToPost) return;

    const post = {
      postContactLabel: label,
      dataUrl,
      prefilledText: this.language.text('teamPage.updatedTeamPic', { name: label.name }),
      allowTextEdit: false,
      allowPhotoAdd: false,
    };
    await this.modals.open(newPost, post, { cssClass: 'inset-growing-modal' });
  }

  protected async showMembers(label: ContactLabel): Promise<void> {
    const inputs = { contactLabel: label, isManager: this.isManager(), allContacts: this.contacts() ?? [] };
    const choice = await this.modals.open(teamMembers, inputs, { ...sidePanel, hasPageStack: true });
    if (choice === 'addMembers') {
      await this.addMembersToTeam();
    }
  }

  /** Asks whether to add a member of the club, or to invite somebody new. */
  protected async addOptions(label: ContactLabel): Promise<void> {
    const choice = await this.sheets.ask(label.name, {
      members: { text: 'teamPage.addPlayers', icon: 'people-outline' },
      invite: { text: 'teamPage.invite', icon: 'person-add-outline' },
    });
    if (choice === 'members') {
      await this.addMembersToTeam();
    }
    if (choice === 'invite') {
      await this.adding.showOptions(label);
    }
  }

  protected async addMembersToTeam(): Promise<void> {
    const label = this.label();
    if (!label) return;

    const currentMembers = this.members() ?? [];
    const inputs = {
      currentUser: this.currentUser(),
      addingToTeam: label,
      fromTeamsheet: false,
      ignorePublication: true,
      showTeams: true,
      startWithSearch: true,
      excludedContacts: currentMembers.map(({ userAccountId }) => userAccountId),
    };
    const result = await this.modals.open(addPlayers, inputs, sidePanel);
    const selectedPeople = Array.isArray(result?.selected) ? result.selected : [];
    const contacts = selectedPeople.flatMap(({ contact }) => contact ?? []);
    if (contacts.length) {
      await this.groups.addMembers(contacts, label.contactLabelId, result?.roleName);
    }
  }

  protected async openStats(contactLabel: ContactLabel, chosen: ChosenStats): Promise<void> {
    const inputs = { contactLabel, currentClub: this.club(), chosen };
    // If this page is in a modal, open the figures in another modal. Beside the club's dashboard, this modal would
    // cover them.
    if (!this.inModal()) {
      const isOpenBesideDashboard = await this.stackPages.pushOnClubPage(teamStats, inputs);
      if (isOpenBesideDashboard) return;
    }
    await this.modals.open(teamStats, inputs, { cssClass: 'modal-wide' });
  }

  protected async openAttendanceReport(contactLabel: ContactLabel): Promise<void> {
    if (!this.inModal()) {
      const isOpenBesideDashboard = await this.stackPages.pushOnClubPage(attendanceReport, { contactLabel });
      if (isOpenBesideDashboard) return;
    }
    await this.navigation.navigateForward(`/app/club/attendance/${contactLabel.contactLabelId}`);
  }

  /** Opens the tool that makes graphics for social media. */
  protected async makeGraphic(team: ContactLabel): Promise<void> {
    await this.pageOpener.open({ funcName: 'makeGraphic', funcData: { team } });
  }

  /** Subscribes the device's calendar to the team's events. */
  protected async subscribeToCalendar({ contactLabelId }: ContactLabel): Promise<void> {
    const isConfirmed = await this.alerts.confirm(
      'teamPage.follow.title',
      'teamPage.follow.text',
      'teamPage.follow.sync',
    );
    if (!isConfirmed) return;

    const calendar = await this.labelUtils.getTeamCalendar({ contactLabelId });
    if (!calendar) return;

    if (this.hasAppleCalendar) {
      await this.browser.subscribeToCalendar(calendar.url);
      return;
    }

    // Other devices only download a file, and their calendar copies it once.
    await this.browser.openUrl(calendar.url);
    void this.toasts.presentToastWithOptions('teamPage.follow.open');
  }

  protected async doRefresh({ target }: RefresherCustomEvent): Promise<void> {
    this.labels.getLatestContactLabels();
    this.reportsResource.reload();
    this.reloadData();
    await wait(REFRESH_SPINNER_MS);
    await target.complete();
  }

  private reloadData(): void {
    this.comingMatches.reload();
    this.statsBox()?.reload();
    this.strivoBox()?.reload();
  }

  /** Loads the matches from the Saturday before last week until the end of the third week from now. */
  private loadComingMatches(contactLabelId: number) {
    const now = this.dates.getLocal();
    const saturdayBeforeLastWeek = now.startOf('week').minus({ days: 9 });
    const endOfThirdWeek = now.plus({ weeks: 3 }).endOf('week');
    return this.events.getClubEvents(
      saturdayBeforeLastWeek.toMillis(),
      endOfThirdWeek.toMillis(),
      ['Fixture'],
      [contactLabelId],
    );
  }
}

/** Returns the only team of a small club. If the club has no team, returns its management or another group. */
function findMainTeam(labels: readonly ContactLabel[]): ContactLabel | undefined {
  const team = labels.find(({ displayTeam }) => displayTeam);
  const management = labels.find(({ displayManagement }) => displayManagement);
  return team ?? management ?? labels[0];
}
