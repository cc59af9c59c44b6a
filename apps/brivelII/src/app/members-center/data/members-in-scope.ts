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
  const currentMembers = members.filter(({ address }) => address.deleted === -1);
  const membersById = new Map(currentMembers.map((member) => [member.userAccountId, member]));
  // Children are checked again for each of their guardians, so the results are cached.
  const cachedResults = new Map<Contact, boolean>();
  const isInScope = (member: Contact) => {
    const cachedResult = cachedResults.get(member);
    if (cachedResult !== undefined) return cachedResult;

    const result = isInManagedSection(member, scope) && belongsToSelectedSections(member, scope);
    cachedResults.set(member, result);
    return result;
  };
  const hasDependantInScope = ({ dependants }: Contact) =>
    relativeIds(dependants, scope.addressBookId).some((id) => {
      const dependant = membersById.get(id);
      return !!dependant && isInScope(dependant);
    });
  return currentMembers.filter((member) => isInScope(member) || hasDependantInScope(member));
}

/** Whether the signed-in person may see a member. */
function isInManagedSection({ addressLabels }: Contact, { labels, managedIds }: MembersScope): boolean {
  if (!managedIds) return true;
  return currentRoles(addressLabels, labels).some((role) => isRoleInSections(role, managedIds, labels));
}

/**
 * Whether a member belongs to the selected sections. People who play in one section and help in another are only listed
 * where they play.
 */
function belongsToSelectedSections(
  member: Contact,
  { labels, sectionIds, excludedIds }: MembersScope,
): boolean {
  const roles = currentRoles(member.addressLabels, labels);
  const playerRoles = roles.filter(({ clubRole }) => clubRole.isPlayer);
  const isExcluded =
    !!excludedIds?.size && playerRoles.some((role) => isRoleInSections(role, excludedIds, labels));
  if (isExcluded) return false;

  const isWholeClubSelected = !sectionIds.size;
  if (isWholeClubSelected) return roles.length > 0;

  const isInSelectedSection = (role: AddressLabel) => isRoleInSections(role, sectionIds, labels);
  const playsElsewhere = !playerRoles.every(isInSelectedSection);
  const rolesThatCount = playsElsewhere ? playerRoles : roles;
  return rolesThatCount.some(isInSelectedSection);
}

/** The roles that a member has in this season. */
const currentRoles = (roles: readonly AddressLabel[], labels: MembersScope['labels']) =>
  roles.filter((role) => isLive(role) && labels.has(role.contactLabelId));

/** Whether this role is in one of the sections, or in one of their teams. */
function isRoleInSections(
  { contactLabelId }: AddressLabel,
  sectionIds: ReadonlySet<number>,
  labels: MembersScope['labels'],
): boolean {
  const parentSectionId = labels.get(contactLabelId)?.parentSectionContactLabelId ?? 0;
  return sectionIds.has(parentSectionId) || sectionIds.has(contactLabelId);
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
  return currentRoles(addressLabels, labels).some(({ contactLabelId, clubRole }) => {
    const isIndependent = clubRole.isPlayer || clubRole.isManager || independentRoles.includes(clubRole.name);
    const isSelected = !sectionIds.size || sectionIds.has(contactLabelId);
    return isIndependent && isSelected;
  });
}

/**
 * Whether to list a member without a search. People who wait to be accepted, and in some clubs inactive members, only
 * appear in searches.
 */
export function isListedByDefault(
  member: Contact,
  { registrationSettings }: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  const hidesInactiveMembers = !!registrationSettings?.newMembersInactive;
  const isActive = member.address.inactive === -1;
  return !isWaiting(member) && (isActive || !hidesInactiveMembers);
}
