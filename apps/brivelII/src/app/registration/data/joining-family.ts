import { computed, signal } from '@angular/core';
import type { RegistrationLabel, RegistrationPerson } from '@common/wire/registration';
import { CONTACT_FIELDS, hasSameName, isJunior, isSamePerson } from './prove-person.service';

export type FamilyRole = 'players' | 'guardians';

/** The index with which `editUser()` adds a new person. */
export const NEW_PERSON = -1;

/** The place of a person in the list of players or guardians. */
export interface EditedPerson {
  type: FamilyRole;
  index: number;
}

/** The people who have been entered in a registration, and what is still missing. */
export class JoiningFamily {
  /** Whether the person who registers is the guardian of the players. */
  readonly isGuardian = signal(false);
  /**
   * Whether a player or a guardian is being added to a family that is already in the club. Undefined in other
   * registrations.
   */
  readonly addedRole = signal<FamilyRole | undefined>(undefined);
  readonly players = signal<RegistrationPerson[]>([]);
  readonly guardians = signal<RegistrationPerson[]>([]);

  /** Whether a player has chosen a group in which even adults have to name a guardian. */
  readonly needGuardianFromGroup = computed(() => {
    const groupsWithGuardians = this.labels().filter(({ requiresGuardian }) => requiresGuardian);
    const groupIds = new Set(groupsWithGuardians.map(({ contactLabelId }) => contactLabelId));
    return this.players().some((player) => player.registrationLabelIds.some((id) => groupIds.has(id)));
  });
  readonly needGuardians = computed(() => {
    const hasGuardian = this.guardians().length > 0;
    return !hasGuardian && (this.needGuardianFromGroup() || this.players().some(isJunior));
  });
  /** The adult players who can be the guardian of the other players. */
  readonly possibleGuardians = computed(() => {
    const isGuardianMissing = !this.addedRole() && this.needGuardians();
    const hasSeveralPlayers = this.players().length > 1;
    if (!isGuardianMissing || !hasSeveralPlayers) return [];

    return this.players().filter((player) => !isJunior(player));
  });
  /** The players who still have to choose a group. */
  readonly playersWithoutGroup = computed(() => {
    const selectableIds = this.selectableGroupIds();
    if (this.addedRole() === 'guardians' || !selectableIds.size) return [];

    return this.players().filter(({ registrationLabelIds }) => {
      const isGroupGone = registrationLabelIds.some((id) => !selectableIds.has(id));
      return !registrationLabelIds.length || isGroupGone;
    });
  });

  constructor(
    /** The groups that accept new members. */
    readonly labels: () => RegistrationLabel[],
  ) {}

  /**
   * Finds an adult player who has the same name as a guardian. One of them is the person who was just entered, and the
   * other was entered earlier.
   */
  findGuardianAmongPlayers(
    role: FamilyRole,
    person: RegistrationPerson,
  ): { player: RegistrationPerson; guardian: RegistrationPerson } | undefined {
    const pairs =
      role === 'players'
        ? this.guardians().map((guardian) => ({ player: person, guardian }))
        : this.players().map((player) => ({ player, guardian: person }));
    return pairs.find(({ player, guardian }) => {
      const hasContactDetails = CONTACT_FIELDS.some((field) => player[field]);
      return !isJunior(player) && !hasContactDetails && hasSameName(player, guardian);
    });
  }

  /** Copies missing contact details from a guardian to their own entry as a player. */
  copyContactDetailsToPlayer(guardian: RegistrationPerson): void {
    const completePlayer = (player: RegistrationPerson): RegistrationPerson => {
      if (isJunior(player) || !isSamePerson(player, guardian)) return player;

      const completedPlayer = { ...player };
      if (!player.email) {
        completedPlayer.email = guardian.email;
      }
      if (!player.mobileNumber) {
        completedPlayer.mobileNumber = guardian.mobileNumber;
        completedPlayer.mobileObj = guardian.mobileObj;
      }
      return completedPlayer;
    };
    this.players.update((players) => players.map(completePlayer));
  }

  /** Whether a person can be edited. People who are already in the club can't. */
  canEdit(role: FamilyRole, index: number): boolean {
    const addedRole = this.addedRole();
    if (addedRole === 'guardians') return role === 'guardians';
    if (addedRole === 'players') return role === 'players' || index > 0;
    return true;
  }

  canRemove(role: FamilyRole, index: number): boolean {
    return this.canEdit(role, index) && !this.isRegistrant({ type: role, index });
  }

  removePerson(role: FamilyRole, index: number): void {
    this[role].update((people) => people.filter((_, otherIndex) => otherIndex !== index));
  }

  isRegistrant({ type: role, index }: EditedPerson): boolean {
    const registrantRole: FamilyRole = this.isGuardian() ? 'guardians' : 'players';
    return !this.addedRole() && index === 0 && role === registrantRole;
  }

  selectableGroupIds(): Set<number> {
    return new Set(this.labels().map(({ contactLabelId }) => contactLabelId));
  }

  replacePerson(previousEntry: RegistrationPerson, newEntry: RegistrationPerson): void {
    for (const people of [this.players, this.guardians]) {
      people.update((entries) => entries.map((entry) => (entry === previousEntry ? newEntry : entry)));
    }
  }

  /** Everybody in the registration, beginning with the person who registers. */
  everybody(): RegistrationPerson[] {
    return this.isGuardian()
      ? [...this.guardians(), ...this.players()]
      : [...this.players(), ...this.guardians()];
  }
}
