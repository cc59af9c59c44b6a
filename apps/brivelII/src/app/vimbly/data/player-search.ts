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

/** If there are fewer results than this, the whole club is searched. */
const MIN_RESULTS = 5;

/** Converts a person into an entry of the team sheet, with the number and position that the club has stored. */
export function teamsheetEntryOf(person: Candidate): VimblyTeamsheetPerson {
  const contact = contactOf(person);
  const invited = 'contact' in person ? person : undefined;
  const { firstName, lastName, userAccountId, address } = contact;
  const role = `${invited?.roleInTeam ?? ''} ${invited?.userType ?? ''}`;
  return {
    firstName,
    lastName,
    contact,
    userAccountId,
    isCaptain: role.includes('Captain') && !role.includes('Vice'),
    position: invited?.position || address.position?.position || '',
    shirtNumber: address.position?.shirtNo || '',
  };
}

/** Searches by name, team or id. People from other sections come last. */
export function searchPlayers(
  term: string,
  nearbyMembers: readonly Contact[],
  allMembers: readonly Contact[],
  getTeamNames: (contact: Contact) => string,
): Contact[] {
  const wanted = term.trim();
  if (!wanted) return [...nearbyMembers];

  const found = nearbyMembers.filter(createMemberMatcher(wanted, getTeamNames));
  if (found.length >= MIN_RESULTS) return found;

  const known = new Set(found.map(({ userAccountId }) => userAccountId));
  return [
    ...found,
    ...allMembers.filter(
      (contact) => !known.has(contact.userAccountId) && nameContains(contact, normaliseForSearch(wanted)),
    ),
  ];
}

/**
 * Whether a member has a role other than guardian, on the given teams or on any. Members without a team are included,
 * because they may still join one.
 */
export function isMoreThanGuardian({ addressLabels }: Contact, labels?: readonly ContactLabel[]): boolean {
  const ids =
    labels && new Set(labels.filter((l) => isLive(l) && isInCurrentSeason(l)).map((l) => l.contactLabelId));
  const places = addressLabels.filter(isLive);
  if (!ids && !places.length) return true;
  return places.some(
    ({ clubRole, contactLabelId }) => clubRole.name !== 'Guardian' && (!ids || ids.has(contactLabelId)),
  );
}

export interface AddedPlayers {
  /** A single person if only one was requested, otherwise the entries of the team sheet. */
  selected: VimblyTeamsheetPerson[] | Candidate;
  roleName?: string;
}
