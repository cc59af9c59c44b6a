/*
 * Lets the user pick people from one of three lists: search results, the members of a team, or the
 * people invited to an event. On opening, two loads run side by side, one for the members and one
 * for the teams, and the second also decides which list comes first. The visible list is derived
 * from signals, so switching between search, team and guardians needs no reload. Choices collect
 * in a local copy that survives a change of list. The opener receives them when the page closes,
 * either as a list with a role name or, if a single person is needed, as that person.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { isActiveMember } from '@app/contacts/data/member-picker';
import { MembersService } from '@app/contacts/data/members.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, tallSheet } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import {
  isDeletedMember,
  isInCurrentSeason,
  isListedAsActive,
  isLive,
  isWaiting,
  labelsById,
} from '@common/members';
import type { ClubRole, Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import type { VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { UnpublishedComponent } from '../components/unpublished.component';
import {
  type AddedPlayers,
  type Candidate,
  contactOf,
  hasRoleBesidesGuardian,
  type InvitedMember,
  searchPlayers,
  teamsheetEntryOf,
} from '../data/player-search';
import { refusesPublication } from '../data/published-people.service';
import { chooseRole, createPlayer, importPlayers, teamList } from '../vimbly.screens';

/** "Select all" is hidden for longer lists, so that nobody selects too many people by mistake. */
const MAX_SELECT_ALL = 20;

/** Chooses members of the club, by team or by name. */
@Component({
  selector: 'app-add-players-to-event',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    NotLoadedComponent,
    TranslatePipe,
    UnpublishedComponent,
    UserImageComponent,
  ],
  templateUrl: './add-players.page.html',
  styleUrl: './add-players.page.css',
})
export class AddPlayersPage extends ModalScreen<AddedPlayers> implements OnInit {
  private readonly labelService = inject(ContactLabelService);
  private readonly members = inject(MembersService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService).rights;
  private readonly roles = inject(ClubRolesService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly currentUser = input.required<CurrentUser>();
  /**
   * Its teams decide which sections the nearby members come from, which team is shown first and
   * which team is suggested for a new member.
   */
  readonly eventFixture = input<EventFixture>();
  /** People who are invited to the event. They are shown first. */
  readonly eventUsers = input<readonly InvitedMember[]>([]);
  /**
   * The starting choice. It is copied into chosenPeople, so the opener's own array stays as it is
   * when the user cancels.
   */
  readonly selected = input<readonly VimblyTeamsheetPerson[]>([]);
  /**
   * Holds values of userAccountId. These people are left out of the members and of the invited
   * people alike.
   */
  readonly excludedContacts = input<readonly number[]>([]);
  /** Closes the page as soon as one person is chosen. */
  readonly single = input(false);
  readonly fromTeamsheet = input(true);
  /**
   * The team that is being filled. If it is set, it is missing from the list of teams, club admins
   * may choose a role, and creating a player also confirms the choice.
   */
  readonly addingToTeam = input<ContactLabel>();
  readonly startWithSearch = input(false);
  readonly showTeams = input(false);
  /** True if the chosen people won't be published, so that it doesn't matter whether they agree to that. */
  readonly ignorePublication = input(false);

  /**
   * Undefined as long as the template doesn't render the strip, so scrolling has to allow for
   * that.
   */
  private readonly chosenPeopleStrip = viewChild<ElementRef<HTMLElement>>('strip');
  protected readonly row = rowHeight(24, 44);
  protected readonly mayInvite = computed(() => this.rights().isManager);
  protected readonly canImport = inject(PlatformService).isNative;
  /**
   * With requireSync the signal has a club from the start and its type has no undefined. Angular
   * throws an error if currentClub doesn't emit at once on subscription.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * Undefined until the labels arrive, which is why the readers fall back to an empty list.
   */
  private readonly labels = toSignal(this.labelService.allContactLabels);

  /** Undefined while the members are loading. */
  private readonly loadedMembers = signal<{ allMembers: Contact[]; nearbyMembers: Contact[] } | undefined>(
    undefined,
  );
  protected readonly hasLoadFailed = signal(false);
  /**
   * Loading, failed and loaded are told apart by two signals. After a failure loadedMembers is
   * still undefined, so the flag is needed to end the loading state.
   */
  protected readonly isLoading = computed(() => !this.loadedMembers() && !this.hasLoadFailed());
  protected readonly teamsList = signal<readonly ContactLabel[]>([]);
  protected readonly shownTeam = signal<ContactLabel | undefined>(undefined);
  protected readonly isSearch = signal(false);
  protected readonly searchTerm = signal('');
  protected readonly showGuardians = signal(false);
  /**
   * Can be changed by the user, but starts again from the input if the opener passes another
   * selection.
   */
  protected readonly chosenPeople = linkedSignal((): VimblyTeamsheetPerson[] => [...this.selected()]);
  /**
   * A set, because isChosen can run for each row and shouldn't search the whole array.
   */
  private readonly chosenPeopleIds = computed(
    () => new Set(this.chosenPeople().map(({ userAccountId }) => userAccountId)),
  );

  protected readonly clubRoles = toSignal(this.roles.watchClubRoles());
  private readonly chosenRole = signal<ClubRole | undefined>(undefined);
  /**
   * The user's own choice comes first, then the role named "Player". It is undefined while the
   * roles are loading or if no role has that name.
   */
  protected readonly currentRole = computed(
    () => this.chosenRole() ?? this.clubRoles()?.find(({ name }) => name === 'Player'),
  );
  protected readonly mayChooseRole = computed(() => !!this.addingToTeam() && this.rights().clubAdmin);

  protected readonly addTeamsToContact = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );

  /**
   * The search has priority over the team, and the team over the invited people. The shown team is
   * kept during a search, so ending the search brings its members back.
   */
  protected readonly list = computed((): readonly Candidate[] => {
    if (this.isSearch()) return this.findSearchedMembers();
    const team = this.shownTeam();
    return team ? this.getMembersOfTeam(team) : this.getInvitedPeople();
  });
  /** The first person in the list who doesn't want to be published. A note on the page names this person. */
  protected readonly memberRefusingPublication = computed(() =>
    this.ignorePublication() ? undefined : this.list().map(contactOf).find(refusesPublication),
  );
  /**
   * A list of 20 people can still be selected at once, but one of 21 can't, and neither can an
   * empty one.
   */
  protected readonly canSelectAll = computed(
    () => this.list().length > 0 && this.list().length <= MAX_SELECT_ALL,
  );

  /**
   * The inputs are read from here on, because a required input has no value yet in the
   * constructor. Neither load waits for the other, so the teams can be ready before the members.
   */
  ngOnInit(): void {
    void this.loadMembers();
    void this.setUpTeamsList();
  }

  private async setUpTeamsList(): Promise<void> {
    const { addressLabels } = this.currentUser();
    const idOfTeamToFill = this.addingToTeam()?.contactLabelId;
    const wholeTree = this.rights().clubAdmin;
    const managedLabels = await firstDefinedValue(
      this.labelService.getLabelsIManage(addressLabels, { wholeTree }),
    );
    const currentTeams = managedLabels.filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    // Members are picked from other teams to fill this one. If no team is being filled, the id is
    // undefined and no team is left out.
    const teams = currentTeams.filter(({ contactLabelId }) => contactLabelId !== idOfTeamToFill);
    this.teamsList.set(teams);
    this.chooseFirstList(teams);
  }

  /** Chooses what the page shows first: the people who are invited to the event, a team, or the search. */
  private chooseFirstList(teams: readonly ContactLabel[]): void {
    // If there are invited people and no search is wanted, nothing is set here: without a search
    // or a team, the list falls back to the invited people.
    const hasInvitedPeople = this.eventUsers().length > 0;
    const hasNothingToList = !teams.length && !hasInvitedPeople;
    if (this.startWithSearch() || hasNothingToList) {
      this.isSearch.set(true);
    } else if (!hasInvitedPeople) {
      // Prefers a team of the event over the first team. With event teams 7 and 9 and listed teams
      // 3 and 9, team 9 is shown; without a match it is team 3. The list can't be empty here,
      // because that case opens the search.
      const eventTeamIds = this.eventFixture()?.contactLabelIds ?? [];
      const eventTeam = teams.find(({ contactLabelId }) => eventTeamIds.includes(contactLabelId));
      this.shownTeam.set(eventTeam ?? teams[0]);
    }
  }

  protected contact(person: Candidate): Contact {
    return this.addTeamsToContact()(contactOf(person));
  }

  protected isChosen(person: Candidate): boolean {
    return this.chosenPeopleIds().has(person.userAccountId);
  }

  protected async checkChecked(person: Candidate): Promise<void> {
    const isOnlyOneNeeded = this.single();
    if (isOnlyOneNeeded) {
      // Here the result is the person itself, not an array of team sheet entries as in
      // addToTeamSheet.
      await this.close({ selected: person });
    } else {
      this.toggleChosen(person);
    }
  }

  private toggleChosen(person: Candidate): void {
    if (this.isChosen(person)) {
      this.remove(person.userAccountId);
    } else {
      this.chosenPeople.update((chosenPeople) => [...chosenPeople, teamsheetEntryOf(person)]);
      // The strip gets the new person when Angular renders the change. Measured right away, its
      // width would still be the old one and the scrolling would stop too early.
      setTimeout(() => this.scrollToLastChosenPerson());
    }
  }

  private scrollToLastChosenPerson(): void {
    const strip = this.chosenPeopleStrip()?.nativeElement;
    // The value is larger than the furthest possible position, and the browser limits it to the
    // right end.
    strip?.scrollTo({ left: strip.scrollWidth, behavior: 'smooth' });
  }

  protected remove(userAccountId: number | undefined): void {
    this.chosenPeople.update((people) => people.filter((person) => person.userAccountId !== userAccountId));
  }

  /**
   * Adds just the people who aren't chosen yet, so that nobody appears twice. With 20 people in
   * the list, 3 of them chosen, 17 are added behind the existing choices, including those from
   * other lists.
   */
  protected selectAll(): void {
    const unselectedPeople = this.list().filter((person) => !this.isChosen(person));
    const newEntries = unselectedPeople.map(teamsheetEntryOf);
    this.chosenPeople.update((chosenPeople) => [...chosenPeople, ...newEntries]);
  }

  /** True if there is a list to return to after the search. Users who don't manage a team may have none. */
  protected readonly canEndSearch = computed(
    () => !!(this.searchTerm() || this.shownTeam() || this.eventUsers().length || this.teamsList().length),
  );

  /**
   * Clears the term and goes back to the former list. If there was neither a team nor invited
   * people, the first team is taken, which may be undefined if the user has no teams.
   */
  protected searchDone(): void {
    this.searchTerm.set('');
    const hasInvitedPeople = this.eventUsers().length > 0;
    if (!this.shownTeam() && !hasInvitedPeople) {
      this.shownTeam.set(this.teamsList()[0]);
    }
    // If there is no list to return to, the search stays open.
    const hasOtherList = !!this.shownTeam() || hasInvitedPeople;
    this.isSearch.set(!hasOtherList);
  }

  protected async changeTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
    // Closing the window without an answer keeps the current search and team. The search is ended
    // only after an answer, because it would otherwise hide the picked team.
    if (!answer) return;
    this.isSearch.set(false);
    this.shownTeam.set(answer.pickedTeam);
  }

  protected async changeRole(event: Event): Promise<void> {
    const role = await this.modals.open(
      chooseRole,
      { roles: this.clubRoles() ?? [], current: this.currentRole() },
      { openedBy: event },
    );
    if (role) {
      this.chosenRole.set(role);
    }
  }

  protected async createPlayer(): Promise<void> {
    const teams = this.getTeamsForNewMember(this.shownTeam());
    const result = await this.modals.open(createPlayer, teams, tallSheet);
    // The window can also close without a new member, and then the choice stays unchanged.
    if (!result || !('added' in result)) return;

    // Must be finished before addToTeamSheet, which closes the page with the people chosen at that
    // moment.
    await this.selectNewMember(result.added as Contact);
    if (this.addingToTeam()) {
      await this.addToTeamSheet();
    }
  }

  /**
   * Chooses the imported members one after another. The shown team isn't passed on, so the
   * suggestion is the team to fill or else the event's team.
   */
  protected async getFromContacts(): Promise<void> {
    const answer = await this.modals.open(importPlayers, this.getTeamsForNewMember(), tallSheet);
    for (const member of answer?.imported ?? []) {
      await this.selectNewMember(member);
    }
  }

  protected async addToTeamSheet(): Promise<void> {
    await this.close({ selected: this.chosenPeople(), roleName: this.currentRole()?.name ?? '' });
  }

  /** The team to which a new member is added, and other teams that the user can choose instead. */
  private getTeamsForNewMember(shownTeam?: ContactLabel) {
    // The team to fill was removed from teamsList during the setup, so putting it in front here
    // doesn't list it twice.
    const teamToFill = this.addingToTeam();
    if (teamToFill) {
      return { contactLabel: teamToFill, teamsList: [teamToFill, ...this.teamsList()] };
    }

    const eventTeamId = this.eventFixture()?.contactLabelIds[0] ?? -1;
    const eventTeam = labelsById(this.labels() ?? []).get(eventTeamId);
    // The team on screen takes precedence over the event's first team. Both can be missing, and
    // then no team is suggested.
    return { contactLabel: shownTeam ?? eventTeam, teamsList: this.teamsList() };
  }

  private async selectNewMember(member: Contact): Promise<void> {
    this.addToLoadedMembers(member);
    // checkChecked works as a toggle, so without this test a member who is already chosen would be
    // removed again.
    if (!this.isChosen(member)) {
      await this.checkChecked(member);
    }
  }

  /**
   * Makes a new member appear in the lists without another load. New arrays and a new object are
   * needed, because a signal reports a change only if its value is a different one. While the
   * members are still loading, there is nothing to extend.
   */
  private addToLoadedMembers(member: Contact): void {
    const loadedMembers = this.loadedMembers();
    if (loadedMembers) {
      const allMembers = [...loadedMembers.allMembers, member];
      const nearbyMembers = [...loadedMembers.nearbyMembers, member];
      this.loadedMembers.set({ allMembers, nearbyMembers });
    }
  }

  /** Loads the members. If the user has already typed a name, the results appear afterwards. */
  protected async loadMembers(): Promise<void> {
    // Clears an earlier failure, so that a new attempt shows the loading state again.
    this.hasLoadFailed.set(false);
    // The labels have to be there first, because they tell to which section each team of the event
    // belongs.
    const labels = await firstDefinedValue(this.labelService.allContactLabels);
    const sectionIds = this.getSectionIdsOfEvent(labels);
    const members = await this.members.getMembersInSections(sectionIds, labels);
    if (!members) {
      this.hasLoadFailed.set(true);
      return;
    }

    const club = this.club();
    const newMembersInactive = club.registrationSettings?.newMembersInactive;
    // The two lists pass different tests: the whole club is checked against the setting for new
    // members, the sections with isActiveMember.
    const allActive = members.allMembers.filter((member) => isListedAsActive(member, newMembersInactive));
    const activeInSections = members.membersInSection.filter((member) => isActiveMember(member, club));
    this.loadedMembers.set({
      allMembers: this.getSelectableMembers(allActive),
      nearbyMembers: this.getSelectableMembers(activeInSections),
    });
  }

  /** The ids of the sections to which the event's teams belong. */
  private getSectionIdsOfEvent(labels: readonly ContactLabel[]): number[] {
    const teamsById = labelsById(labels);
    const teamIds = this.eventFixture()?.contactLabelIds ?? [];
    // Teams that are unknown or have no section become -1 and are filtered out below. If teams 5
    // and 6 belong to section 2 and team 8 is unknown, the ids 2, 2 and -1 end up as just 2.
    const sectionIds = teamIds.map((teamId) => teamsById.get(teamId)?.parentSectionContactLabelId ?? -1);
    return [...new Set(sectionIds)].filter((sectionId) => sectionId > 0);
  }

  /**
   * Both lists pass through here, so later steps don't have to test for deleted, waiting or
   * excluded members again.
   */
  private getSelectableMembers(members: Contact[]): Contact[] {
    const selectableMembers = members.filter(
      (member) => !isDeletedMember(member) && !isWaiting(member) && !this.isExcluded(member),
    );
    return this.contactUtils.sortContacts(selectableMembers);
  }

  private isExcluded({ userAccountId }: Contact): boolean {
    return this.excludedContacts().includes(userAccountId);
  }

  /**
   * Both lists are empty until the members are loaded. The signal is read here, so a term typed
   * earlier is searched again as soon as they arrive.
   */
  private findSearchedMembers(): Contact[] {
    const { allMembers = [], nearbyMembers = [] } = this.loadedMembers() ?? {};
    const getTeamNames = this.contactUtils.createTeamsFormatter(
      this.labels() ?? [],
      this.club().addressBookId,
    );
    const foundMembers = searchPlayers(this.searchTerm(), nearbyMembers, allMembers, getTeamNames);
    return this.withoutHiddenGuardians(foundMembers);
  }

  private getMembersOfTeam(team: ContactLabel): Contact[] {
    const { allMembers = [] } = this.loadedMembers() ?? {};
    // The membership itself must be live. A label for the same team that isn't live doesn't count.
    const teamMembers = allMembers.filter(({ addressLabels }) =>
      addressLabels.some(
        (membership) => isLive(membership) && membership.contactLabelId === team.contactLabelId,
      ),
    );
    return this.withoutHiddenGuardians(teamMembers, [team]);
  }

  /**
   * Uses the event's own list, not the loaded members, so exclusions and guardians have to be
   * filtered here as well.
   */
  private getInvitedPeople(): InvitedMember[] {
    const invitedPeople = this.eventUsers().filter((person) => !this.isExcluded(person.contact));
    if (this.showGuardians()) return invitedPeople;
    return invitedPeople.filter((person) => hasRoleBesidesGuardian(person.contact));
  }

  /** Leaves out members who are only guardians, unless the user wants to see them. */
  private withoutHiddenGuardians(members: Contact[], teams?: ContactLabel[]): Contact[] {
    if (this.showGuardians()) return members;
    return members.filter((member) => hasRoleBesidesGuardian(member, teams));
  }
}
