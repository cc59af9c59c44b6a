import {
  ageOf,
  dependantIdsOf,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  isWaiting,
  lacksGuardian,
} from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';

/** A guardian who isn't on the team of their child. */
export interface MissingGuardianRole {
  guardian: Contact;
  dependant: Contact;
  contactLabel: ContactLabel;
}

/** A guardian on a team that none of their children belongs to. */
export interface UnneededGuardianRole {
  guardian: Contact;
  contactLabel: ContactLabel;
  role: AddressLabel;
  /** A team of the guardian's children, to which the guardian can be moved. */
  childTeam?: ContactLabel;
}

export interface GuardianReview {
  guardians: Contact[];
  guardiansNotLinked: MissingGuardianRole[];
  guardiansLinksNoDep: UnneededGuardianRole[];
  depWithNoGuardian: Contact[];
}

/** Finds missing and unnecessary roles of guardians in the teams of this season. */
export function reviewGuardians(
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  addressBookId: number,
): GuardianReview {
  const currentMembers = members.filter((member) => !isDeletedMember(member) && !isWaiting(member));
  const membersById = new Map(currentMembers.map((member) => [member.userAccountId, member]));
  const teams = labels.filter((label) => label.displayTeam && isLive(label) && isInCurrentSeason(label));
  const teamsById = new Map(teams.map((team) => [team.contactLabelId, team]));

  const review: GuardianReview = {
    guardians: [],
    guardiansNotLinked: [],
    guardiansLinksNoDep: [],
    depWithNoGuardian: currentMembers.filter((member) => lacksGuardian(member, addressBookId)),
  };
  for (const guardian of currentMembers) {
    const dependantIds = dependantIdsOf(guardian, addressBookId);
    const dependants = dependantIds.flatMap((id) => membersById.get(id) ?? []);
    if (!dependants.length) continue;

    review.guardians.push(guardian);
    const guardianRoles = teamRolesOf(guardian, teamsById);
    const guardianTeams = guardianRoles.map(({ team }) => team);
    const childTeams: ContactLabel[] = [];
    for (const dependant of dependants) {
      const dependantRoles = teamRolesOf(dependant, teamsById);
      childTeams.push(...dependantRoles.map(({ team }) => team));
      review.guardiansNotLinked.push(...findMissingRoles(guardian, guardianTeams, dependant, dependantRoles));
    }
    review.guardiansLinksNoDep.push(...findUnneededRoles(guardian, guardianRoles, childTeams));
  }
  return review;
}

interface TeamRole {
  team: ContactLabel;
  role: AddressLabel;
}

/** The roles of a member in the teams of this season. */
function teamRolesOf({ addressLabels }: Contact, teamsById: ReadonlyMap<number, ContactLabel>): TeamRole[] {
  return addressLabels.filter(isLive).flatMap((role) => {
    const team = teamsById.get(role.contactLabelId);
    return team ? { team, role } : [];
  });
}

function findMissingRoles(
  guardian: Contact,
  guardianTeams: readonly ContactLabel[],
  dependant: Contact,
  dependantRoles: readonly TeamRole[],
): MissingGuardianRole[] {
  // Guardians only have to be on a team if their child is one of its players and under 18.
  if (!isJunior(dependant)) return [];
  return dependantRoles
    .filter(({ team, role }) => role.clubRole.isPlayer && !guardianTeams.includes(team))
    .map(({ team }) => ({ guardian, dependant, contactLabel: team }));
}

function findUnneededRoles(
  guardian: Contact,
  guardianRoles: readonly TeamRole[],
  childTeams: readonly ContactLabel[],
): UnneededGuardianRole[] {
  // People with another role, such as a player or physio, are on the team for themselves.
  const isUnneeded = ({ team, role }: TeamRole) =>
    role.clubRole.name === 'Guardian' && !childTeams.includes(team);
  return guardianRoles
    .filter(isUnneeded)
    .map(({ team, role }) => ({ guardian, contactLabel: team, role, childTeam: childTeams[0] }));
}

function isJunior({ dob }: Contact): boolean {
  const age = ageOf(dob);
  return age === 'Unknown' || age < 18;
}
