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
  /** Players who are selected or drafted. */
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
  const missing = users.filter((user) => !user.contact && !user.isWaiting);
  const invited = users.filter(
    (user) => user.contact && !user.deleted && (showGuardians || takesPartThemselves(user)),
  );
  const selected = invited.filter(isSelected);
  const isOnTeamSheet = (user: EventUser) =>
    hasPlayerRole(user) && (isSelected(user) || isDraftSelected(user));
  const withAnswer = (answer?: ResponseType) => invited.filter((user) => currentResponse(user) === answer);
  return {
    teamSheetList: invited.filter(isOnTeamSheet),
    selected,
    attendance: selected,
    invited,
    available: withAnswer('Yes'),
    maybe: withAnswer('Maybe'),
    notAvailable: withAnswer('No'),
    unknown: withAnswer(undefined),
    missing,
  };
}

/** False for parents who only accompany their child. */
export function takesPartThemselves(user: EventUser): boolean {
  const isGuardian = user.originalRoleInTeam === 'Guardian';
  const hasRoleInEvent = !!user.userType;
  return !isGuardian || hasRoleInEvent || isSelected(user);
}

const hasPlayerRole = ({ player, roleInTeam = '' }: EventUser) => !!player || roleInTeam.includes('Player');

/** Adds the member record of each invited person, and the role to show beside their name. */
export function withMemberDetails(
  event: EventFixture,
  users: readonly EventUser[],
  options: AnnotationOptions,
): EventUser[] {
  const { labels, addressBookId } = options;
  const lastViewedDates = new Map(users.map((user) => [user.userAccountId, user.lastViewedDate ?? -1]));
  // A section is invited together with its teams.
  const invitedTeamIds = withDescendantLabels(event.contactLabelIds, labels ?? new Map());
  return users.map((user) => {
    const contact = options.findMember(user.userAccountId);
    if (!contact) return user;
    if (isWaiting(contact)) return { ...user, isWaiting: true };

    const guardianIds = guardianIdsOf(contact, addressBookId);
    const viewedByGuardians = guardianIds.map((id) => lastViewedDates.get(id) ?? -1);
    const originalRoleInTeam = roleInEventTeams(invitedTeamIds, user, contact, labels);
    return {
      ...user,
      ...exclusionFields(event, invitedTeamIds, user, contact, addressBookId),
      lastViewedDate: Math.max(user.lastViewedDate ?? -1, ...viewedByGuardians),
      originalRoleInTeam,
      roleInTeam: user.userType ? options.eventRoleName(user.userType) : originalRoleInTeam,
      // Copying the record of each member would be slow for an event with thousands of people.
      contact: options.withAges
        ? { ...contact, calculatedAge: ageOf(contact.dob, options.cutOffDate) }
        : contact,
    };
  });
}

/**
 * The list of invited people leaves out those who had left the club before the event, and parents who only accompany
 * their child. These people are marked as deleted.
 */
function exclusionFields(
  event: EventFixture,
  invitedTeamIds: ReadonlySet<number>,
  user: EventUser,
  contact: Contact,
  addressBookId: number,
) {
  if (hasLeftClubBefore(event, contact)) return { deleted: true, actuallyDeleted: true };

  const isParent = dependantIdsOf(contact, addressBookId).length > 0;
  const isInInvitedTeam = contact.addressLabels.some(
    (teamRole) =>
      isLive(teamRole) && invitedTeamIds.has(teamRole.contactLabelId) && isManagerOrPlayer(teamRole),
  );
  const isOnlyParent = isParent && !isInInvitedTeam && event.eventType !== 'Social' && !user.userType;
  const { roleInTeam } = user;
  if (isOnlyParent && roleInTeam && !/Captain|Guest|Player|Guardian/.test(roleInTeam)) {
    return { deleted: true, deletedBecause: roleInTeam };
  }
  return { deleted: false };
}

function hasLeftClubBefore({ startDate, matchTime }: EventFixture, { address }: Contact): boolean {
  const leftAt = address.deleted;
  const hasLeft = leftAt > -1;
  const hasLeftBeforeMatch = matchTime > 0 && leftAt < matchTime;
  return hasLeft && (leftAt < startDate || hasLeftBeforeMatch);
}

const isManagerOrPlayer = ({ clubRole }: AddressLabel) => clubRole.isManager || clubRole.isPlayer;

function roleInEventTeams(
  invitedTeamIds: ReadonlySet<number>,
  { userType, player }: EventUser,
  { addressLabels }: Contact,
  labels: ReadonlyMap<number, ContactLabel> | undefined,
): string {
  const rolesInEvent = addressLabels.filter(
    (teamRole) => isLive(teamRole) && invitedTeamIds.has(teamRole.contactLabelId),
  );
  if (rolesInEvent.length) return roleNames(rolesInEvent, userType);

  const currentRoles = addressLabels.filter(
    (teamRole) => isLive(teamRole) && labels?.has(teamRole.contactLabelId),
  );
  const usualRoles = currentRoles.length ? currentRoles : addressLabels;
  const isPlayerElsewhere = usualRoles.some(({ clubRole }) => clubRole.name === 'Player');
  const isGuardian = usualRoles[0]?.clubRole.name === 'Guardian';
  if (isGuardian && !isPlayerElsewhere) return 'Guardian';
  // A non-breaking space keeps both words on one line.
  return player ? 'Guest\u00A0Player' : 'Guest';
}

function roleNames(teamRoles: readonly AddressLabel[], userType: EventUser['userType']): string {
  const isPlayerInEvent = /player/i.test(userType ?? '');
  const names = teamRoles.map(({ clubRole }) =>
    clubRole.name === 'Guardian' && isPlayerInEvent ? 'Guard.' : clubRole.name,
  );
  return [...new Set(names)].join(', ');
}
