import { computed, inject, linkedSignal, resource, signal, type Signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Contact, ContactLabel, SquadEntry } from '@common/wire/contacts';
import { SquadHtmlService } from '../render/squad-html.service';
import { organiseSquad } from '../website.screens';
import { TeamMembersService } from './team-members.service';
import { createSquad, loadSquadPeople, squadInfo, type SquadPerson } from './team-squad';

/** The members of a team, its squad, and those who don't want to be on the website. */
type TeamPeople = ReturnType<typeof createSquad> & { people: ReadonlyMap<number, Contact> };

/**
 * Three versions of the squad: before this person's changes, with them, and as somebody else may have saved it since.
 */
export interface SquadVersions {
  before?: SquadEntry[];
  mine?: SquadEntry[];
  theirs: SquadEntry[];
}

/** The squad of a team on the website, with the changes that the webmaster hasn't saved yet. */
export class SquadDraft {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly teamMembersService = inject(TeamMembersService);
  private readonly modals = inject(ModalService);
  private readonly squadHtml = inject(SquadHtmlService);

  private readonly team: Signal<ContactLabel | undefined>;
  private readonly onChange: () => void;

  private readonly savedSquadEntries = computed(() => this.team()?.sitesData?.squadData?.squadInfo ?? []);
  /**
   * The ids of the team and its squad as a text, so that the members are only loaded again if one of the ids changes.
   */
  private readonly memberIds = computed(() => {
    const team = this.team();
    if (!team) return undefined;
    const squadIds = this.savedSquadEntries().flatMap(({ userAccountId }) => userAccountId ?? []);
    const sortedIds = squadIds.sort((id, otherId) => id - otherId);
    return [team.contactLabelId, ...sortedIds].join();
  });
  readonly teamMembers = resource({
    params: this.memberIds,
    loader: () => this.teamMembersService.loadMembers(this.teamId(), this.savedSquadEntries()),
  });
  private readonly teamPeople = computed((): TeamPeople | undefined => {
    const people = this.teamMembers.hasValue() ? this.teamMembers.value() : undefined;
    if (!people) return undefined;
    return { people, ...createSquad(people.values(), this.teamId()) };
  });
  /** The squad before the person's changes, which is needed to merge other people's changes. */
  private readonly squadBeforeChanges = signal<SquadEntry[] | undefined>(undefined);
  /** The saved squad, with the data of its members. If it is empty, all members of the team are in the squad. */
  private readonly savedSquad = computed((): SquadPerson[] | undefined => {
    const teamPeople = this.teamPeople();
    if (!teamPeople) return undefined;
    const savedSquad = loadSquadPeople(this.savedSquadEntries(), teamPeople.people);
    return savedSquad.length ? savedSquad : teamPeople.squad;
  });
  /** The squad with the person's changes. */
  readonly teamData = linkedSignal<SquadPerson[] | undefined, SquadPerson[] | undefined>({
    source: this.savedSquad,
    computation: (savedSquad, previous) =>
      previous?.value && this.squadBeforeChanges() ? previous.value : savedSquad,
  });
  readonly excludedTeamData = computed((): SquadPerson[] => {
    const excludedMembers = this.teamPeople()?.excluded ?? [];
    const heading = { subtitle: this.language.text('website.squad.excluded') };
    return excludedMembers.length ? [heading, ...excludedMembers] : [];
  });
  /** Members of the team who aren't in the squad, because they joined later or were removed from it. */
  readonly membersOutsideSquad = computed((): SquadPerson[] => {
    const squad = this.teamData();
    if (!squad) return [];
    const squadIds = new Set(squad.map(({ userAccountId }) => userAccountId));
    const allMembers = this.teamPeople()?.squad ?? [];
    return allMembers.filter(({ userAccountId }) => !squadIds.has(userAccountId));
  });
  readonly noMembersFound = computed(() => {
    const isSquadEmpty = this.teamData()?.length === 0;
    return isSquadEmpty && !this.excludedTeamData().length;
  });
  readonly teamDataHTML = resource({
    params: this.teamData,
    loader: ({ params }) => this.squadHtml.buildTeamDataHtml(params),
  });
  readonly excludedTeamDataHTML = resource({
    params: this.excludedTeamData,
    loader: ({ params }) => this.squadHtml.buildTeamDataHtml(params),
  });

  constructor(team: Signal<ContactLabel | undefined>, onChange: () => void) {
    this.team = team;
    this.onChange = onChange;
  }

  private teamId(): number {
    return this.team()?.contactLabelId ?? -1;
  }

  /** Discards the changes. */
  reset(): void {
    this.markAsSaved();
    this.teamData.set(this.savedSquad());
  }

  markAsSaved(): void {
    this.squadBeforeChanges.set(undefined);
  }

  getSquadVersions(): SquadVersions {
    const squad = this.teamData();
    return {
      before: this.squadBeforeChanges(),
      mine: squad?.length ? squadInfo(squad) : undefined,
      theirs: this.getSavedSquadEntries(),
    };
  }

  async organiseSquad(): Promise<void> {
    const inputs = { teamData: this.teamData() ?? [] };
    const modalStyle = { ...sidePanel, id: 'organise-squad', backdropDismiss: false };
    const squadBefore = this.getSavedSquadEntries();
    const organisedSquad = await this.modals.open(organiseSquad, inputs, modalStyle);
    if (organisedSquad) {
      this.changeSquad(organisedSquad, squadBefore);
    }
  }

  /** Adds all remaining members after a confirmation, because families may not want their children to be shown. */
  async addAllToSquad(): Promise<void> {
    const isSure = await this.alerts.confirm(
      'website.squad.addAll',
      'website.squad.addAllMore',
      'website.squad.add',
    );
    if (isSure) {
      this.addToSquad(this.membersOutsideSquad());
    }
  }

  addToSquad(members: readonly SquadPerson[]): void {
    const currentSquad = this.teamData() ?? [];
    this.changeSquad([...currentSquad, ...members], this.getSavedSquadEntries());
  }

  /** The saved squad, or the default squad with all members of the team. */
  private getSavedSquadEntries(): SquadEntry[] {
    const savedEntries = this.savedSquadEntries();
    const defaultSquad = this.savedSquad() ?? [];
    return savedEntries.length ? savedEntries : squadInfo(defaultSquad);
  }

  private changeSquad(newSquad: SquadPerson[], squadBefore: SquadEntry[]): void {
    // Keep the version before the first change.
    this.squadBeforeChanges.update((firstVersion) => firstVersion ?? squadBefore);
    this.onChange();
    this.teamData.set(newSquad);
  }

  async resetConfirm(): Promise<void> {
    const isSure = await this.alerts.confirm(
      'website.squad.reset',
      'website.squad.resetMore',
      'website.reset',
    );
    if (isSure) {
      await this.resetSquadData.run();
    }
  }

  /** Replaces the squad with all current members of the team, sorted by name. */
  readonly resetSquadData = new Task(async () => {
    const squadBefore = this.getSavedSquadEntries();
    const members = await this.teamMembersService.loadMembers(this.teamId(), this.savedSquadEntries());
    this.teamMembers.set(members);
    const { squad } = createSquad(members.values(), this.teamId());
    this.changeSquad(squad, squadBefore);
  });
}
