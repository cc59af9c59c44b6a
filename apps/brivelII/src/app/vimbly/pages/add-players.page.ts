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
import { ModalScreen, ModalService } from '@app/shared/modal.service';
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
import { tallSheet } from '../data/looks';
import {
  type AddedPlayers,
  type Candidate,
  contactOf,
  type InvitedMember,
  isMoreThanGuardian,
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
  readonly eventFixture = input<EventFixture>();
  /** People who are invited to the event. They are shown first. */
  readonly eventUsers = input<readonly InvitedMember[]>([]);
  readonly selected = input<readonly VimblyTeamsheetPerson[]>([]);
  readonly excludedContacts = input<readonly number[]>([]);
  /** Closes the page as soon as one person is chosen. */
  readonly single = input(false);
  readonly fromTeamsheet = input(true);
  readonly addingToTeam = input<ContactLabel>();
  readonly startWithSearch = input(false);
  readonly showTeams = input(false);
  /** True if the result isn't public, so that nobody has to agree to being published. */
  readonly ignorePublication = input(false);

  private readonly chosenPeopleStrip = viewChild<ElementRef<HTMLElement>>('strip');
  protected readonly row = rowHeight(24, 44);
  protected readonly mayInvite = computed(() => this.rights().isManager);
  protected readonly canImport = inject(PlatformService).isNative;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly labels = toSignal(this.labelService.allContactLabels);

  /** Undefined while the members are loading. */
  private readonly loadedMembers = signal<{ all: Contact[]; near: Contact[] } | undefined>(undefined);
  protected readonly hasLoadFailed = signal(false);
  protected readonly isLoading = computed(() => !this.loadedMembers() && !this.hasLoadFailed());
  protected readonly teamsList = signal<readonly ContactLabel[]>([]);
  protected readonly shownTeam = signal<ContactLabel | undefined>(undefined);
  protected readonly isSearch = signal(false);
  protected readonly searchTerm = signal('');
  protected readonly showGuardians = signal(false);
  protected readonly chosenPeople = linkedSignal((): VimblyTeamsheetPerson[] => [...this.selected()]);
  private readonly chosenPeopleIds = computed(
    () => new Set(this.chosenPeople().map(({ userAccountId }) => userAccountId)),
  );

  protected readonly clubRoles = toSignal(this.roles.watchClubRoles());
  private readonly chosenRole = signal<ClubRole | undefined>(undefined);
  protected readonly currentRole = computed(
    () => this.chosenRole() ?? this.clubRoles()?.find(({ name }) => name === 'Player'),
  );
  protected readonly mayChooseRole = computed(() => !!this.addingToTeam() && this.rights().clubAdmin);

  protected readonly addTeamsToContact = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );

  protected readonly list = computed((): readonly Candidate[] => {
    const { all = [], near = [] } = this.loadedMembers() ?? {};
    const team = this.shownTeam();
    if (this.isSearch()) {
      const teamsOf = this.contactUtils.createTeamsFormatter(this.labels() ?? [], this.club().addressBookId);
      return this.withoutHiddenGuardians(searchPlayers(this.searchTerm(), near, all, teamsOf));
    }
    if (!team) {
      const invited = this.eventUsers().filter((person) => !this.isExcluded(contactOf(person)));
      return this.showGuardians()
        ? invited
        : invited.filter((person) => isMoreThanGuardian(contactOf(person)));
    }

    const onTeam = all.filter(({ addressLabels }) =>
      addressLabels.some((place) => isLive(place) && place.contactLabelId === team.contactLabelId),
    );
    return this.withoutHiddenGuardians(onTeam, [team]);
  });
  /** The first person in the list who doesn't want to be published. An explanation of the mark names them. */
  protected readonly memberRefusingPublication = computed(() =>
    this.ignorePublication() ? undefined : this.list().map(contactOf).find(refusesPublication),
  );
  protected readonly canSelectAll = computed(
    () => this.list().length > 0 && this.list().length <= MAX_SELECT_ALL,
  );

  ngOnInit(): void {
    void this.loadMembers();
    void this.setUpTeamsList();
  }

  protected contact(person: Candidate): Contact {
    return this.addTeamsToContact()(contactOf(person));
  }

  protected isChosen(person: Candidate): boolean {
    return this.chosenPeopleIds().has(person.userAccountId);
  }

  protected async checkChecked(person: Candidate): Promise<void> {
    if (this.single()) return this.close({ selected: person });
    if (this.isChosen(person)) {
      this.remove(person.userAccountId);
    } else {
      this.chosenPeople.update((chosen) => [...chosen, teamsheetEntryOf(person)]);
      const end = () => {
        const strip = this.chosenPeopleStrip()?.nativeElement;
        strip?.scrollTo({ left: strip.scrollWidth, behavior: 'smooth' });
      };
      setTimeout(end);
    }
  }

  protected remove(userAccountId: number | undefined): void {
    this.chosenPeople.update((chosen) => chosen.filter((entry) => entry.userAccountId !== userAccountId));
  }

  protected selectAll(): void {
    const others = this.list().filter((person) => !this.isChosen(person));
    this.chosenPeople.update((chosen) => [...chosen, ...others.map(teamsheetEntryOf)]);
  }

  /** Whether there is another list to return to after the search. People who don't manage a team may have none. */
  protected readonly canEndSearch = computed(
    () => !!(this.searchTerm() || this.shownTeam() || this.eventUsers().length || this.teamsList().length),
  );

  protected searchDone(): void {
    this.searchTerm.set('');
    if (!this.shownTeam() && !this.eventUsers().length) {
      this.shownTeam.set(this.teamsList()[0]);
    }
    // Without another list, keep searching the whole club.
    this.isSearch.set(!this.shownTeam() && !this.eventUsers().length);
  }

  protected async changeTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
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
    const answer = await this.modals.open(
      createPlayer,
      this.getTeamsForNewMember(this.shownTeam()),
      tallSheet,
    );
    if (!answer || !('added' in answer)) return;
    await this.selectNewMember(answer.added as Contact);
    if (this.addingToTeam()) {
      await this.addToTeamSheet();
    }
  }

  protected async getFromContacts(): Promise<void> {
    const answer = await this.modals.open(importPlayers, this.getTeamsForNewMember(), tallSheet);
    for (const member of answer?.imported ?? []) {
      await this.selectNewMember(member);
    }
  }

  protected async addToTeamSheet(): Promise<void> {
    await this.close({ selected: this.chosenPeople(), roleName: this.currentRole()?.name ?? '' });
  }

  /** The team that a new person is added to, and the other teams to choose from. */
  private getTeamsForNewMember(shown?: ContactLabel) {
    const filled = this.addingToTeam();
    const ofEvent = labelsById(this.labels() ?? []).get(this.eventFixture()?.contactLabelIds[0] ?? -1);
    return {
      contactLabel: filled ?? shown ?? ofEvent,
      teamsList: filled ? [filled, ...this.teamsList()] : this.teamsList(),
    };
  }

  private async selectNewMember(member: Contact): Promise<void> {
    this.loadedMembers.update(
      (known) => known && { all: [...known.all, member], near: [...known.near, member] },
    );
    if (!this.isChosen(member)) {
      await this.checkChecked(member);
    }
  }

  /** Loads the members. If the person has already typed a name, the results appear afterwards. */
  protected async loadMembers(): Promise<void> {
    this.hasLoadFailed.set(false);
    const labels = await firstDefinedValue(this.labelService.allContactLabels);
    const byId = labelsById(labels);
    const sections = new Set(
      (this.eventFixture()?.contactLabelIds ?? []).flatMap(
        (id) => byId.get(id)?.parentSectionContactLabelId ?? [],
      ),
    );
    const ids = [...sections].filter((id) => id > 0);
    const found = await this.members.getMembersInSections(ids, labels);
    if (!found) return this.hasLoadFailed.set(true);

    const club = this.club();
    const usable = (contacts: Contact[], mayBeNew: boolean) =>
      this.contactUtils.sortContacts(
        contacts.filter(
          (contact) =>
            !isDeletedMember(contact) &&
            !isWaiting(contact) &&
            (mayBeNew
              ? isListedAsActive(contact, club.registrationSettings?.newMembersInactive)
              : isActiveMember(contact, club)) &&
            !this.isExcluded(contact),
        ),
      );
    this.loadedMembers.set({
      all: usable(found.allMembers, true),
      near: usable(found.membersInSection, false),
    });
  }

  private async setUpTeamsList(): Promise<void> {
    const { addressLabels } = this.currentUser();
    const filled = this.addingToTeam()?.contactLabelId;
    const managed = await firstDefinedValue(
      this.labelService.getTeamsIManage(addressLabels, true, undefined, this.rights().clubAdmin),
    );
    const teams = managed.filter(
      (label) =>
        label.displayTeam && isLive(label) && isInCurrentSeason(label) && label.contactLabelId !== filled,
    );
    this.teamsList.set(teams);
    if (this.startWithSearch() || (!teams.length && !this.eventUsers().length)) {
      this.isSearch.set(true);
    } else if (!this.eventUsers().length) {
      const ofEvent = this.eventFixture()?.contactLabelIds ?? [];
      this.shownTeam.set(teams.find(({ contactLabelId }) => ofEvent.includes(contactLabelId)) ?? teams[0]);
    }
  }

  private isExcluded({ userAccountId }: Contact): boolean {
    return this.excludedContacts().includes(userAccountId);
  }

  private withoutHiddenGuardians(contacts: Contact[], labels?: ContactLabel[]): Contact[] {
    return this.showGuardians()
      ? contacts
      : contacts.filter((contact) => isMoreThanGuardian(contact, labels));
  }
}
