import { createMemberMatcher, nameContains } from '@app/contacts/data/member-picker';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { isInCurrentSeason, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventUser } from '@common/wire/events';
import type { VimblyTeamsheetPerson } from '@common/wire/vimbly';

export type InvitedMember = EventUser & { contact: Contact };
/** A person in a list: a member, or somebody who is invited to the event. */
export type Candidate = Contact | InvitedMember;

export const contactOf = (person: Candidate): Contact => ('contact' in person ? person.contact : person);

/** If fewer people are found in the user's own sections, the whole club is searched. */
const MIN_RESULTS = 5;

/** Converts a person into an entry of the team sheet, with the number and position that the club has stored. */
export function teamsheetEntryOf(person: Candidate): VimblyTeamsheetPerson {
  const contact = contactOf(person);
  const invitation = 'contact' in person ? person : undefined;
  const { firstName, lastName, userAccountId, address } = contact;
  const role = `${invitation?.roleInTeam ?? ''} ${invitation?.userType ?? ''}`;
  const isViceCaptain = role.includes('Vice');
  return {
    firstName,
    lastName,
    contact,
    userAccountId,
    isCaptain: role.includes('Captain') && !isViceCaptain,
    position: invitation?.position || address.position?.position || '',
    shirtNumber: address.position?.shirtNo || '',
  };
}

/** Searches members by name, team or id. Members from the user's own sections come first. */
export function searchPlayers(
  searchTerm: string,
  nearbyMembers: readonly Contact[],
  allMembers: readonly Contact[],
  getTeamNames: (contact: Contact) => string,
): Contact[] {
  const searchedText = searchTerm.trim();
  if (!searchedText) return [...nearbyMembers];

  const foundNearby = nearbyMembers.filter(createMemberMatcher(searchedText, getTeamNames));
  if (foundNearby.length >= MIN_RESULTS) return foundNearby;

  const foundIds = new Set(foundNearby.map(({ userAccountId }) => userAccountId));
  const searchedName = normaliseForSearch(searchedText);
  const foundElsewhere = allMembers.filter(
    (member) => !foundIds.has(member.userAccountId) && nameContains(member, searchedName),
  );
  return [...foundNearby, ...foundElsewhere];
}

/**
 * Whether a member has a role other than guardian. If teams are given, only the roles on these teams count. Members
 * without any team are included, because they may still join one.
 */
export function hasRoleBesidesGuardian({ addressLabels }: Contact, teams?: readonly ContactLabel[]): boolean {
  const memberships = addressLabels.filter(isLive);
  const otherRoles = memberships.filter(({ clubRole }) => clubRole.name !== 'Guardian');
  if (!teams) {
    const mayStillJoinTeam = !memberships.length;
    return mayStillJoinTeam || otherRoles.length > 0;
  }

  const currentTeams = teams.filter((team) => isLive(team) && isInCurrentSeason(team));
  const teamIds = new Set(currentTeams.map(({ contactLabelId }) => contactLabelId));
  return otherRoles.some(({ contactLabelId }) => teamIds.has(contactLabelId));
}

/** The people whom the user has chosen for an event, a post or a team. */
export interface AddedPlayers {
  /** A single person if only one was requested, otherwise the entries of the team sheet. */
  selected: VimblyTeamsheetPerson[] | Candidate;
  roleName?: string;
}
