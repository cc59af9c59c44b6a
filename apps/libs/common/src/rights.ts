import {
  ageOf,
  isInCurrentSeason,
  isLive,
  isSectionTreasurer,
  labelsById,
  managerLabelIds,
  withDescendantLabels,
} from './members';
import type { AddressLabel, ClubAccess, Contact, ContactAddress, ContactLabel } from './wire/contacts';
import type { ClubRecord } from './wire/session';

// Who may do what in a club. Screens, guards and the server ask here, and nobody else reads `clubAccesses.access`.

/** A member, as far as their rights in one club depend on it. */
export interface Person extends Partial<Pick<Contact, 'voucherAdministrator'>> {
  address?: Partial<Pick<ContactAddress, 'clubAccesses' | 'isWebmaster'>> | null;
  addressLabels?: AddressLabel[];
}

/** What an officer's post gives or takes. */
const has = ({ address }: Person, access: ClubAccess): boolean => !!address?.clubAccesses?.access?.[access];

const isAdministrator = ({ voucherAdministrator }: Person): boolean => !!voucherAdministrator;

export const isTreasurer = (person: Person): boolean => has(person, 'isTreasurer');

/** Treasurers, and administrators unless they look after other things. */
export const canManagePayments = (person: Person): boolean =>
  !has(person, 'noPayments') && (isAdministrator(person) || isTreasurer(person));

/** The same of a section of the club. */
export const canManageSectionPayments = (
  person: Person,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean =>
  !has(person, 'noPayments') && isSectionTreasurer({ addressLabels: person.addressLabels ?? [] }, labels);

/** What the club sells, and the accounts that its money goes to. */
export const canEditProducts = (person: Person): boolean =>
  isAdministrator(person) && !has(person, 'noPayments');

/** Events of all teams, not only of one's own. */
export const canManageAllEvents = (person: Person): boolean =>
  isAdministrator(person) || has(person, 'clubFixtures');

/** The matches of all teams stand in their calendar. */
export const canSeeAllFixtures = (person: Person): boolean =>
  canManageAllEvents(person) || has(person, 'clubFixturesReadOnly');

export const canEditWebsite = (person: Person): boolean =>
  isAdministrator(person) || !!person.address?.isWebmaster;

/** The club's library of pictures and videos. */
export const canManageMedia = (person: Person): boolean =>
  isAdministrator(person) || has(person, 'socialMedia');

/** What members entrusted to the club, such as how to reach them. */
export const canSeeAllDetails = (person: Person): boolean =>
  isAdministrator(person) && !has(person, 'noUserDetails');

/** Who is in the club, and on which team. Some administrators look after none of that. */
export const canManageMembers = (person: Person): boolean =>
  isAdministrator(person) &&
  !(has(person, 'noUserDetails') && has(person, 'noClubAdmin') && has(person, 'noTeamAdmin'));

/** The club's name, teams, seasons and officers. */
export const canSetUpClub = (person: Person): boolean =>
  isAdministrator(person) && !has(person, 'noClubAdmin');

/** Appointed to look after the check-in at the club's venues. */
export const canManageCheckIn = (person: Person): boolean => has(person, 'kestroOnly');

/** Has a post in the club, or a right that other members lack, and so belongs there also without a team or a child. */
export function isOfficer({ voucherAdministrator, address }: Person): boolean {
  const { title, access = {} } = address?.clubAccesses ?? {};
  return (
    !!voucherAdministrator || !!address?.isWebmaster || !!title || Object.values(access).some((is) => !!is)
  );
}

const ADULT = 18;

/** To write in the newsfeed, as the club decided. Children never do. */
export function canPostNews(
  person: Person & Partial<Pick<Contact, 'dob'>>,
  labels: readonly ContactLabel[],
  club: Pick<ClubRecord, 'newsfeedSettings'>,
): boolean {
  const age = ageOf(person.dob);
  if (typeof age === 'number' && age <= ADULT) return false;

  const allowed = club.newsfeedSettings?.postPermission;
  if (!allowed) return true;
  if (isAdministrator(person)) return [1, 2, 4].includes(allowed);

  const places = person.addressLabels?.filter(isLive) ?? [];
  const own = labels.filter(
    (label) =>
      isLive(label) &&
      isInCurrentSeason(label) &&
      places.some(({ contactLabelId }) => contactLabelId === label.contactLabelId),
  );
  const isOnCommittee = own.some(({ displayManagement }) => displayManagement);
  const managed = managerLabelIds(places);
  const isManager = own.some(({ contactLabelId }) => managed.has(contactLabelId));
  return (allowed === 1 && (isManager || isOnCommittee)) || (allowed === 2 && isOnCommittee);
}

/** What a member is and may do in one club. */
export interface Rights {
  clubAdmin: boolean;
  isTreasurer: boolean;
  isSectionTreasurer: boolean;
  isSafeguarding: boolean;
  isWebmaster: boolean;
  /** Looks after the check-in at the club's venues, and nothing else. */
  kestroOnly: boolean;
  /** Appointed to look after the events of all teams. */
  clubFixtures: boolean;
  /** Looks after at least one team or group. */
  isTeamManager: boolean;
  /** The same, or runs the club. */
  isManager: boolean;
  /** Looks after a section of the club. */
  sectionManager: boolean;
  /** No whole section, but a part of one. */
  subSectionManager: boolean;

  /** An administrator who is kept from some of the tools. */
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
  canManageMembers: boolean;
  canSetUpClub: boolean;
  /** Of whatever team they look after. */
  canPickTeams: boolean;
}

/** With one of these a person finds something to administer. */
export const administrationRights = [
  'clubAdmin',
  'isTreasurer',
  'kestroOnly',
  'isSectionTreasurer',
  'isTeamManager',
] as const satisfies (keyof Rights)[];

/** With the club's labels of this season. */
export function rightsOf(
  person: Person & { isSupportUser?: boolean },
  labels: readonly ContactLabel[],
): Rights {
  const byId = labelsById(labels);
  const managed = managedBy(person.addressLabels, labels);
  const sectionManager = managed.some(
    ({ displayAddressBook, parentContactLabelId }) => displayAddressBook || parentContactLabelId < 1,
  );
  return {
    clubAdmin: isAdministrator(person),
    isTreasurer: isTreasurer(person),
    isSectionTreasurer: isSectionTreasurer({ addressLabels: person.addressLabels ?? [] }, byId),
    isSafeguarding: person.address?.clubAccesses?.roleRef === 'safeGuarding',
    isWebmaster: !!person.address?.isWebmaster,
    kestroOnly: has(person, 'kestroOnly'),
    clubFixtures: has(person, 'clubFixtures'),
    isTeamManager: managed.length > 0,
    isManager: managed.length > 0 || isAdministrator(person) || !!person.isSupportUser,
    sectionManager,
    subSectionManager: !sectionManager && managed.some(({ displaySubSection }) => displaySubSection),

    noPayments: has(person, 'noPayments'),
    noClubAdmin: has(person, 'noClubAdmin'),
    noTeamAdmin: has(person, 'noTeamAdmin'),

    canManagePayments: canManagePayments(person),
    canManageSectionPayments: canManageSectionPayments(person, byId),
    canEditProducts: canEditProducts(person),
    canManageAllEvents: canManageAllEvents(person),
    canEditWebsite: canEditWebsite(person),
    canManageMedia: canManageMedia(person),
    canSeeAllDetails: canSeeAllDetails(person),
    canManageMembers: canManageMembers(person),
    canSetUpClub: canSetUpClub(person),
    canPickTeams: !has(person, 'noTeamAdmin') && (isAdministrator(person) || managed.length > 0),
  };
}

/** The live labels on which a member is a manager, and all below them. */
function managedBy(places: AddressLabel[] | undefined, labels: readonly ContactLabel[]): ContactLabel[] {
  const own = managerLabelIds(places);
  if (!own.size) return [];
  const managed = withDescendantLabels(own, labelsById(labels));
  return labels.filter(
    (label) => managed.has(label.contactLabelId) && isLive(label) && isInCurrentSeason(label),
  );
}
