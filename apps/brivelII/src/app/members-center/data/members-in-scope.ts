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
  /** The ids of sections whose players aren't shown. */
  excludedIds?: ReadonlySet<number>;
  /**
   * The ids of the sections that the signed-in person manages. Undefined for administrators, who can see all members.
   */
  managedIds?: ReadonlySet<number>;
}

/** The members with a role in the selected sections, and their guardians. */
export function membersInScope(members: readonly Contact[], scope: MembersScope): Contact[] {
  const candidates = members.filter(({ address }) => address.deleted === -1);
  const byId = new Map(candidates.map((member) => [member.userAccountId, member]));
  const known = new Map<Contact, boolean>();
  const belongs = (member: Contact) => {
    const before = known.get(member);
    if (before !== undefined) return before;
    const answer = isInManagedSection(member, scope) && belongsToSelectedSections(member, scope);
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

function isInManagedSection({ addressLabels }: Contact, { labels, managedIds }: MembersScope): boolean {
  return (
    !managedIds ||
    currentRoles(addressLabels, labels).some((place) => isRoleInSections(place, managedIds, labels))
  );
}

/**
 * Whether a member belongs to the selected sections. People who play in one section and help in another are only listed
 * where they play.
 */
function belongsToSelectedSections(
  member: Contact,
  { labels, sectionIds, excludedIds }: MembersScope,
): boolean {
  const places = currentRoles(member.addressLabels, labels);
  const plays = places.filter(({ clubRole }) => clubRole.isPlayer);
  if (excludedIds?.size && plays.some((place) => isRoleInSections(place, excludedIds, labels))) return false;
  if (!sectionIds.size) return places.length > 0;

  const playsElsewhere = plays.some((place) => !isRoleInSections(place, sectionIds, labels));
  return places.some(
    (place) => isRoleInSections(place, sectionIds, labels) && (place.clubRole.isPlayer || !playsElsewhere),
  );
}

const currentRoles = (places: readonly AddressLabel[], labels: MembersScope['labels']) =>
  places.filter((place) => isLive(place) && labels.has(place.contactLabelId));

/** Whether this role is in one of the sections, or in one of their teams. */
function isRoleInSections(
  { contactLabelId }: AddressLabel,
  ids: ReadonlySet<number>,
  labels: MembersScope['labels'],
) {
  const section = labels.get(contactLabelId)?.parentSectionContactLabelId ?? 0;
  return ids.has(section) || ids.has(contactLabelId);
}

const independentRoles = ['Player', 'Manager', 'Supporter', 'Coach', 'Captain'];

/**
 * Whether a member is in the club for themselves, for example as a player, coach or supporter, and not only as the
 * guardian of a child.
 */
export function hasIndependentRole(
  { addressLabels }: Contact,
  { labels, sectionIds }: MembersScope,
): boolean {
  return currentRoles(addressLabels, labels).some(
    ({ contactLabelId, clubRole }) =>
      (clubRole.isPlayer || clubRole.isManager || independentRoles.includes(clubRole.name)) &&
      (!sectionIds.size || sectionIds.has(contactLabelId)),
  );
}

/**
 * Whether to list a member without a search. People who wait to be accepted, and in some clubs inactive members, only
 * appear in searches.
 */
export function isListedByDefault(
  member: Contact,
  { registrationSettings }: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  return !isWaiting(member) && (!registrationSettings?.newMembersInactive || member.address.inactive === -1);
}
