import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import {
  ageOf,
  dependantIdsOf,
  guardianIdsOf,
  isLive,
  isWaiting,
  withDescendantLabels,
} from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';

/** An event's invited people with their member records and roles, grouped by their answers. */
export interface InviteSummary {
  /** Players who are selected, or in the draft (`selected` is -1). */
  teamSheetList: EventUser[];
  selected: EventUser[];
  /** People who came to an event that isn't a match. */
  attendance: EventUser[];
  invited: EventUser[];
  available: EventUser[];
  maybe: EventUser[];
  notAvailable: EventUser[];
  /** People who haven't answered yet. */
  unknown: EventUser[];
  /** People whose member records aren't loaded yet. */
  missing: EventUser[];
}

export interface AnnotationOptions {
  findMember: (userAccountId: number) => Contact | undefined;
  /** The teams and sections of this season. Undefined until they are loaded. */
  labels: ReadonlyMap<number, ContactLabel> | undefined;
  /** Translates a role in the event, such as "captain". */
  eventRoleName: (userType: string) => string;
  addressBookId: number;
  withAges?: boolean;
  /** The club's date that decides who is a junior. */
  cutOffDate?: number;
}

/**
 * Groups the people whom `withMemberDetails` returns. Parents who only accompany their child are left out, unless
 * `showGuardians` is set.
 */
export function summariseInvited(users: EventUser[], showGuardians: boolean): InviteSummary {
  const missing = users.filter(({ contact, isWaiting: waits }) => !contact && !waits);
  const invited = users.filter(
    (user) =>
      user.contact &&
      !user.deleted &&
      (showGuardians || user.originalRoleInTeam !== 'Guardian' || !!user.userType || isSelected(user)),
  );
  const answered = (answer?: ResponseType) => invited.filter((user) => currentResponse(user) === answer);
  const selected = invited.filter(isSelected);
  return {
    teamSheetList: invited.filter(
      (user) => hasPlayerRole(user) && (isSelected(user) || isDraftSelected(user)),
    ),
    selected,
    attendance: selected,
    invited,
    available: answered('Yes'),
    maybe: answered('Maybe'),
    notAvailable: answered('No'),
    unknown: answered(),
    missing,
  };
}

const hasPlayerRole = ({ player, roleInTeam = '' }: EventUser) => !!player || roleInTeam.includes('Player');

/** Adds the member record of each invited person, and the role to show beside their name. */
export function withMemberDetails(
  event: EventFixture,
  users: readonly EventUser[],
  how: AnnotationOptions,
): EventUser[] {
  const viewed = new Map(users.map((user) => [user.userAccountId, user.lastViewedDate ?? -1]));
  // A section is invited together with its teams.
  const teams = withDescendantLabels(event.contactLabelIds, how.labels ?? new Map());
  return users.map((user) => {
    const contact = how.findMember(user.userAccountId);
    if (!contact) return user;
    if (isWaiting(contact)) return { ...user, isWaiting: true };

    const guardians = guardianIdsOf(contact, how.addressBookId);
    const lastViewedDate = Math.max(
      user.lastViewedDate ?? -1,
      ...guardians.map((id) => viewed.get(id) ?? -1),
    );
    const originalRoleInTeam = roleInEventTeams(teams, user, contact, how.labels);
    const roleInTeam = user.userType ? how.eventRoleName(user.userType) : originalRoleInTeam;
    return {
      ...user,
      ...exclusionFields(event, teams, user, contact, how.addressBookId),
      lastViewedDate,
      originalRoleInTeam,
      roleInTeam,
      // Copying the record of each member would be slow for an event with thousands of people.
      contact: how.withAges ? { ...contact, calculatedAge: ageOf(contact.dob, how.cutOffDate) } : contact,
    };
  });
}

/**
 * Marks people as deleted if the list of invited people leaves them out: those who had left the club before the event,
 * and parents who only accompany their child.
 */
function exclusionFields(
  { eventType, matchTime, startDate }: EventFixture,
  teams: ReadonlySet<number>,
  user: EventUser,
  contact: Contact,
  addressBookId: number,
) {
  const left = contact.address.deleted;
  if (left > -1 && (left < startDate || (matchTime > 0 && left < matchTime))) {
    return { deleted: true, actuallyDeleted: true };
  }

  const isParent = dependantIdsOf(contact, addressBookId).length > 0;
  const takesPart = contact.addressLabels.some(
    (place) => isLive(place) && teams.has(place.contactLabelId) && isManagerOrPlayer(place),
  );
  const role = user.roleInTeam;
  const isOnlyParent = isParent && !takesPart && eventType !== 'Social' && !user.userType;
  if (isOnlyParent && role && !/Captain|Guest|Player|Guardian/.test(role)) {
    return { deleted: true, deletedBecause: role };
  }
  return { deleted: false };
}

const isManagerOrPlayer = ({ clubRole }: AddressLabel) => clubRole.isManager || clubRole.isPlayer;

function roleInEventTeams(
  teams: ReadonlySet<number>,
  { userType, player }: EventUser,
  { addressLabels }: Contact,
  labels: ReadonlyMap<number, ContactLabel> | undefined,
): string {
  // A non-breaking space keeps both words on one line.
  const guest = player ? 'Guest\u00A0Player' : 'Guest';
  if (!addressLabels.length) return guest;

  const known = addressLabels.filter((place) => isLive(place) && labels?.has(place.contactLabelId));
  const places = known.length ? known : addressLabels;
  const here = addressLabels.filter((place) => isLive(place) && teams.has(place.contactLabelId));
  const isPlayingParent = /player/i.test(userType ?? '');
  if (here.length) {
    const names = here.map(({ clubRole: { name } }) =>
      name === 'Guardian' && isPlayingParent ? 'Guard.' : name,
    );
    return [...new Set(names)].join(', ');
  }

  const usual = places.some(({ clubRole }) => clubRole.name === 'Player')
    ? 'Player'
    : places[0]?.clubRole.name;
  return usual === 'Guardian' ? usual : guest;
}
