import { isLive, isWaiting, relativeIds } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

/** Of whom the table of all members speaks. */
export interface MembersScope {
  addressBookId: number;
  /** The club's labels of this season. */
  labels: ReadonlyMap<number, ContactLabel>;
  /** The chosen sections and all below them; none stands for the whole club. */
  sectionIds: ReadonlySet<number>;
  /** Whose players are left out. */
  excludedIds?: ReadonlySet<number>;
  /** For who runs sections but not the club: those sections. They see nobody else. */
  managedIds?: ReadonlySet<number>;
}

/** Who has a place in the chosen sections, and who answers for them. */
export function inScope(members: readonly Contact[], scope: MembersScope): Contact[] {
  const candidates = members.filter(({ address }) => address.deleted === -1);
  const byId = new Map(candidates.map((member) => [member.userAccountId, member]));
  const known = new Map<Contact, boolean>();
  const belongs = (member: Contact) => {
    const before = known.get(member);
    if (before !== undefined) return before;
    const answer = isManaged(member, scope) && hasPlace(member, scope);
    known.set(member, answer);
    return answer;
  };
  return candidates.filter(
    (member) =>
      belongs(member) ||
      relativeIds(member.dependants, scope.addressBookId).some((id) => {
        const dependant = byId.get(id);
        return !!dependant && belongs(dependant);
      }),
  );
}

function isManaged({ addressLabels }: Contact, { labels, managedIds }: MembersScope): boolean {
  return !managedIds || livePlaces(addressLabels, labels).some((place) => isIn(place, managedIds, labels));
}

/** Somebody who plays in one section and helps in another is found where they play. */
function hasPlace(member: Contact, { labels, sectionIds, excludedIds }: MembersScope): boolean {
  const places = livePlaces(member.addressLabels, labels);
  const plays = places.filter(({ clubRole }) => clubRole.isPlayer);
  if (excludedIds?.size && plays.some((place) => isIn(place, excludedIds, labels))) return false;
  if (!sectionIds.size) return places.length > 0;

  const playsElsewhere = plays.some((place) => !isIn(place, sectionIds, labels));
  return places.some(
    (place) => isIn(place, sectionIds, labels) && (place.clubRole.isPlayer || !playsElsewhere),
  );
}

const livePlaces = (places: readonly AddressLabel[], labels: MembersScope['labels']) =>
  places.filter((place) => isLive(place) && labels.has(place.contactLabelId));

/** On a team of a section, or on the section itself. */
function isIn({ contactLabelId }: AddressLabel, ids: ReadonlySet<number>, labels: MembersScope['labels']) {
  const section = labels.get(contactLabelId)?.parentSectionContactLabelId ?? 0;
  return ids.has(section) || ids.has(contactLabelId);
}

const ownRoles = ['Player', 'Manager', 'Supporter', 'Coach', 'Captain'];

/** Whether a member plays, coaches or supports there, whatever the club calls that; most guardians don't. */
export function hasOwnRole({ addressLabels }: Contact, { labels, sectionIds }: MembersScope): boolean {
  return livePlaces(addressLabels, labels).some(
    ({ contactLabelId, clubRole }) =>
      (clubRole.isPlayer || clubRole.isManager || ownRoles.includes(clubRole.name)) &&
      (!sectionIds.size || sectionIds.has(contactLabelId)),
  );
}

/** Who waits to be let in, or isn't active yet, is found by a search only. */
export function isShown(
  member: Contact,
  { registrationSettings }: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  return !isWaiting(member) && (!registrationSettings?.newMembersInactive || member.address.inactive === -1);
}
