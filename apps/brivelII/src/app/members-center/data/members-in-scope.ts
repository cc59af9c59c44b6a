import { isLive, isWaiting, relativeIds } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

/** Decides which members are in the table. */
export interface MembersScope {
  addressBookId: number;
  /** The teams, groups and sections of this season. */
  labels: ReadonlyMap<number, ContactLabel>;
  /** The ids of the selected sections and everything below them. If it is empty, the whole club is shown. */
  sectionIds: ReadonlySet<number>;
  /** The sections whose players are left out. */
  excludedIds?: ReadonlySet<number>;
  /** For people who only manage some sections: the ids of these. They can't see any other members. */
  managedIds?: ReadonlySet<number>;
}

/** The members with a role in the selected sections, and their guardians. */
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

/**
 * Whether a member belongs to the selected sections. People who play in one section and help in another are only listed
 * where they play.
 */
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

/** Whether this role is in one of the sections, or in one of their teams. */
function isIn({ contactLabelId }: AddressLabel, ids: ReadonlySet<number>, labels: MembersScope['labels']) {
  const section = labels.get(contactLabelId)?.parentSectionContactLabelId ?? 0;
  return ids.has(section) || ids.has(contactLabelId);
}

const ownRoles = ['Player', 'Manager', 'Supporter', 'Coach', 'Captain'];

/**
 * Whether a member has their own role, such as player, coach or supporter. Most guardians are only there for their
 * child.
 */
export function hasOwnRole({ addressLabels }: Contact, { labels, sectionIds }: MembersScope): boolean {
  return livePlaces(addressLabels, labels).some(
    ({ contactLabelId, clubRole }) =>
      (clubRole.isPlayer || clubRole.isManager || ownRoles.includes(clubRole.name)) &&
      (!sectionIds.size || sectionIds.has(contactLabelId)),
  );
}

/**
 * Whether to list a member without a search. People who wait to be accepted, and in some clubs inactive members, only
 * appear in searches.
 */
export function isShown(
  member: Contact,
  { registrationSettings }: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  return !isWaiting(member) && (!registrationSettings?.newMembersInactive || member.address.inactive === -1);
}
