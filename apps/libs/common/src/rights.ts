import {
  ageOf,
  isInCurrentSeason,
  isLive,
  isSectionTreasurer,
  labelsById,
  managerLabelIds,
  withDescendantLabels,
} from './members';
import type {
  AddressLabel,
  ClubAccess,
  ClubAccesses,
  Contact,
  ContactAddress,
  ContactLabel,
} from './wire/contacts';
import type { ClubRecord } from './wire/session';

// Who may do what in a club. Screens, guards and the server all use these functions. No other code reads
// `clubAccesses.access`.

/** The data of a member that decides about their rights in a club. */
export interface Person extends Partial<Pick<Contact, 'voucherAdministrator'>> {
  address?: Partial<Pick<ContactAddress, 'clubAccesses' | 'isWebmaster'>> | null;
  addressLabels?: AddressLabel[];
}

/** Whether an officer has this entry in their access. Some entries give a right, and others take one away. */
const hasAccess = (person: Person, access: ClubAccess): boolean =>
  !!person.address?.clubAccesses?.access?.[access];

const isAdministrator = (person: Person): boolean => !!person.voucherAdministrator;

export const isTreasurer = (person: Person): boolean => hasAccess(person, 'isTreasurer');

/** Treasurers can manage payments. Administrators can, too, unless the club has excluded them from that. */
export function canManagePayments(person: Person): boolean {
  const isExcluded = hasAccess(person, 'noPayments');
  return !isExcluded && (isAdministrator(person) || isTreasurer(person));
}

/** Whether somebody can manage the payments of their section. */
export function canManageSectionPayments(person: Person, labels: ReadonlyMap<number, ContactLabel>): boolean {
  const isExcluded = hasAccess(person, 'noPayments');
  const { addressLabels = [] } = person;
  return !isExcluded && isSectionTreasurer({ addressLabels }, labels);
}

/** Whether somebody can change what the club sells, and which accounts receive the money. */
export const canEditProducts = (person: Person): boolean =>
  isAdministrator(person) && !hasAccess(person, 'noPayments');

export const canManageAllEvents = (person: Person): boolean =>
  isAdministrator(person) || hasAccess(person, 'clubFixtures');

/** Whether somebody sees the matches of all teams in their calendar. */
export const canSeeAllFixtures = (person: Person): boolean =>
  canManageAllEvents(person) || hasAccess(person, 'clubFixturesReadOnly');

export const canEditWebsite = (person: Person): boolean =>
  isAdministrator(person) || !!person.address?.isWebmaster;

/** Whether somebody can manage the club's library of pictures and videos. */
export const canManageMedia = (person: Person): boolean =>
  isAdministrator(person) || hasAccess(person, 'socialMedia');

/** Whether somebody can see the personal data of all members, such as their phone numbers. */
export const canSeeAllDetails = (person: Person): boolean =>
  isAdministrator(person) && !hasAccess(person, 'noUserDetails');

/** Whether somebody can change the club's name, teams, seasons and officers. */
export const canSetUpClub = (person: Person): boolean =>
  isAdministrator(person) && !hasAccess(person, 'noClubAdmin');

const isSafeguardingOfficer = (person: Person): boolean =>
  person.address?.clubAccesses?.roleRef === 'safeGuarding';

/**
 * Whether somebody can decide who is in the club and on its teams. Treasurers and communications officers can't, although
 * they are administrators, too.
 */
export const canManageMembers = (person: Person): boolean =>
  canSetUpClub(person) || (isAdministrator(person) && isSafeguardingOfficer(person));

/** Whether somebody can change the personal data of all members, such as their guardians and allergies. */
export const canEditAllDetails = (person: Person): boolean =>
  canManageMembers(person) && canSeeAllDetails(person);

/** Whether the club has asked somebody to look after the check-in at its venues. */
export const canManageCheckIn = (person: Person): boolean => hasAccess(person, 'kestroOnly');

/**
 * Whether somebody has a post or a special right in the club. Officers belong to the club even without a team or a child.
 */
export function isOfficer(person: Person): boolean {
  const { title, access = {} } = person.address?.clubAccesses ?? {};
  const hasSpecialRight = Object.values(access).some((isGranted) => !!isGranted);
  return isAdministrator(person) || !!person.address?.isWebmaster || !!title || hasSpecialRight;
}

/**
 * What everybody can see of an officer: their post, and whether they are only an administrator for certain things, such
 * as a treasurer. Their other rights are private.
 */
export function publicClubAccesses({ title, roleRef, access }: ClubAccesses): ClubAccesses {
  const visible: ClubAccesses = { title, roleRef };
  if (access?.noClubAdmin) {
    visible.access = { noClubAdmin: true };
  }
  return visible;
}

const CHILD_MAX_AGE = 18;

/** The values of `postPermission` in a club's `newsfeedSettings`. */
const POST_PERMISSION = { managersAndCommittees: 1, committees: 2, administrators: 4 };

/** Whether somebody can write in the newsfeed. The club decides which adults can. Children never can. */
export function canPostNews(
  person: Person & Partial<Pick<Contact, 'dob'>>,
  labels: readonly ContactLabel[],
  club: Pick<ClubRecord, 'newsfeedSettings'>,
): boolean {
  const age = ageOf(person.dob);
  if (typeof age === 'number' && age <= CHILD_MAX_AGE) return false;

  const permission = club.newsfeedSettings?.postPermission;
  if (!permission) return true;
  if (isAdministrator(person)) return Object.values(POST_PERMISSION).includes(permission);

  const places = person.addressLabels?.filter(isLive) ?? [];
  const placeIds = new Set(places.map((place) => place.contactLabelId));
  const ownLabels = labels.filter(
    (label) => placeIds.has(label.contactLabelId) && isLive(label) && isInCurrentSeason(label),
  );
  const isOnCommittee = ownLabels.some((label) => label.displayManagement);
  if (permission === POST_PERMISSION.committees) return isOnCommittee;

  const managedIds = managerLabelIds(places);
  const isManager = ownLabels.some((label) => managedIds.has(label.contactLabelId));
  return permission === POST_PERMISSION.managersAndCommittees && (isManager || isOnCommittee);
}

/** A member's roles and rights in one club. */
export interface Rights {
  clubAdmin: boolean;
  isTreasurer: boolean;
  isSectionTreasurer: boolean;
  isSafeguarding: boolean;
  isWebmaster: boolean;
  /** True for somebody who only looks after the check-in at the club's venues. */
  kestroOnly: boolean;
  /** True for somebody who looks after the events of all teams. */
  clubFixtures: boolean;
  /** True for somebody who looks after at least one team or group. */
  isTeamManager: boolean;
  /** True for somebody who looks after a team or group, and for administrators and support users. */
  isManager: boolean;
  /** True for somebody who looks after a section of the club. */
  sectionManager: boolean;
  /** True for somebody who looks after a part of a section, but not after a whole one. */
  subSectionManager: boolean;

  /** These exclude an administrator from some of the tools. */
  noPayments: boolean;
  noClubAdmin: boolean;
  noTeamAdmin: boolean;

  canManagePayments: boolean;
  canManageSectionPayments: boolean;
  canEditProducts: boolean;
  canManageAllEvents: boolean;
  canEditWebsite: boolean;
  canManageMedia: boolean;
  canSeeAllDetails: boolean;
  canEditAllDetails: boolean;
  canManageMembers: boolean;
  canSetUpClub: boolean;
  /** Whether somebody can select the players of the teams that they look after. */
  canPickTeams: boolean;
}

/** Somebody with one of these rights has something to administer. */
export const administrationRights = [
  'clubAdmin',
  'isTreasurer',
  'kestroOnly',
  'isSectionTreasurer',
  'isTeamManager',
] as const satisfies (keyof Rights)[];

/** The rights of a member. `labels` are the club's labels of the current season. */
export function rightsOf(
  person: Person & { isSupportUser?: boolean },
  labels: readonly ContactLabel[],
): Rights {
  const byId = labelsById(labels);
  const managed = managedLabels(person.addressLabels, labels);
  const sectionManager = managed.some(
    ({ displayAddressBook, parentContactLabelId }) => displayAddressBook || parentContactLabelId < 1,
  );
  return {
    clubAdmin: isAdministrator(person),
    isTreasurer: isTreasurer(person),
    isSectionTreasurer: isSectionTreasurer({ addressLabels: person.addressLabels ?? [] }, byId),
    isSafeguarding: isSafeguardingOfficer(person),
    isWebmaster: !!person.address?.isWebmaster,
    kestroOnly: hasAccess(person, 'kestroOnly'),
    clubFixtures: hasAccess(person, 'clubFixtures'),
    isTeamManager: managed.length > 0,
    isManager: managed.length > 0 || isAdministrator(person) || !!person.isSupportUser,
    sectionManager,
    subSectionManager: !sectionManager && managed.some(({ displaySubSection }) => displaySubSection),

    noPayments: hasAccess(person, 'noPayments'),
    noClubAdmin: hasAccess(person, 'noClubAdmin'),
    noTeamAdmin: hasAccess(person, 'noTeamAdmin'),

    canManagePayments: canManagePayments(person),
    canManageSectionPayments: canManageSectionPayments(person, byId),
    canEditProducts: canEditProducts(person),
    canManageAllEvents: canManageAllEvents(person),
    canEditWebsite: canEditWebsite(person),
    canManageMedia: canManageMedia(person),
    canSeeAllDetails: canSeeAllDetails(person),
    canEditAllDetails: canEditAllDetails(person),
    canManageMembers: canManageMembers(person),
    canSetUpClub: canSetUpClub(person),
    canPickTeams: !hasAccess(person, 'noTeamAdmin') && (isAdministrator(person) || managed.length > 0),
  };
}

/** The labels that a member manages, and all labels below them. */
function managedLabels(places: AddressLabel[] | undefined, labels: readonly ContactLabel[]): ContactLabel[] {
  const directlyManaged = managerLabelIds(places);
  if (!directlyManaged.size) return [];

  const managed = withDescendantLabels(directlyManaged, labelsById(labels));
  return labels.filter(
    (label) => managed.has(label.contactLabelId) && isLive(label) && isInCurrentSeason(label),
  );
}
