import { isDeletedMessage } from '@common/conversations';
import { labelsById } from '@common/members';
import type { AddressLabel, ClubRole, ContactsMethods, MembersAddressLabel } from '@common/wire/contacts';
import { chatsOf } from '../chats/state';
import { prepareNewsOfLostTeam, removeFromFutureEvents } from '../events/leaving-team';
import {
  allow,
  type HandlerRequest,
  type Handlers,
  refuseUnless,
  type Session,
  type UntrustedId,
} from '../handlers';
import { recipientsOf } from '../letters';
import { notificationsOf } from '../newsfeed/notifications';
import { refuseToBringBack } from '../protection/removed-people';
import { refuseToAddChildToAdults } from '../protection/teams-of-adults';
import { isMissingId, matchesId } from '../record-access';
import type { Member, TeamRole, World } from '../world';
import { addGuardiansToTeam, putOnTeam, recordTeamChange } from './joining-team';
import { reportLastManagerLeft } from './lost-managers';
import { tellOfChangedManagerLater } from './new-managers';
import { member as openMember, team as openTeam, placeOnTeam } from './record-access';
import { Contacts, labelsOf, pushMember, rolesOf } from './records';
import { directoryOf, lastDepartureFrom } from './state';

type ClubContext = Pick<Session, 'world' | 'club'>;

export const roleHandlers: Handlers<ContactsMethods> = {
  getClubRoles: allow('waiting', (_, { world, club }) => ({ clubRoles: rolesOf(world, club) })),

  createClubRole: (role, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can add roles');
    return { clubRole: addRole(session, role) };
  },

  labelUser: (request, session) => {
    const { world } = session;
    const member = openMember(session, request.targetUserId, 'see');
    const { teamId } = openTeam(session, request.contactLabelId, 'see');
    const isInvited =
      wasInvitedToTeam(session, request.conversationMessageId, member, teamId) && isInFamily(session, member);
    if (!isInvited && !isOnManagedTeamOfSection(session, member, teamId)) {
      openTeam(session, request.contactLabelId, 'manage');
    }
    const existingRole = findRequestedRole(session, request);
    if (!existingRole || existingRole.isManager) {
      openTeam(session, request.contactLabelId, 'manage');
    }
    refuseUnlessCanGiveRole(session, existingRole?.name ?? request.name);

    const previousRole = member.roles.find((role) => role.teamId === teamId);
    if (!isInvited && !previousRole) {
      refuseToAddChildToAdults(session, member, teamId);
    }
    const isOnTeamThemselves = !!previousRole && previousRole.name !== 'Guardian';
    if (!isOnTeamThemselves) {
      refuseToBringBack(session, [member.userAccountId], [teamId]);
    }
    // A parent who was added to the team for a child can also become a player.
    const isGuardianWhoWillPlay = previousRole?.name === 'Guardian' && !!existingRole?.isPlayer;
    const joinsByInvitation = isInvited && (!previousRole || isGuardianWhoWillPlay);
    if (previousRole && !joinsByInvitation && keepsRoleInTeam(session, request, previousRole)) {
      return { addressLabel: findAddressLabel(session, member, previousRole.addressLabelId) };
    }

    const role = existingRole ?? addRole(session, readNewRole(request));
    const wasManager = !!previousRole?.isManager;
    if (previousRole) {
      tellOfChangedManagerLater(session, member, teamId);
    }
    const addressLabelId = putOnTeam(world, member, teamId, role);
    if (wasManager) {
      reportLastManagerLeft(session, member, teamId);
    }
    if (role.isPlayer) {
      addGuardiansToTeam(world, member, teamId);
    }
    pushTeamChange(session, member, teamId);
    const shouldAnnounce = !!request.sendNotifications && !previousRole;
    if (shouldAnnounce) {
      const formerTeam = member.roles.find((place) => matchesId(request.formerTeamId, place.teamId));
      notifyOfNewTeam(session, member, teamId, formerTeam?.teamId);
    }
    if ((shouldAnnounce || joinsByInvitation) && role.name !== 'Guardian') {
      notifyManagersOfNewMember(session, member, teamId);
    }
    return { addressLabel: findAddressLabel(session, member, addressLabelId) };
  },

  unLabelUser: ({ addressLabelId }, session) => {
    const { holder: member, role } = placeOnTeam(session, addressLabelId, 'leave');
    const isMoved = hasSimilarRole(session, member, role);
    const reportLostTeam = prepareNewsOfLostTeam(session, member, role, isMoved);
    tellOfChangedManagerLater(session, member, role.teamId);
    removeFromTeam(session.world, member, role);
    reportLostTeam();
    if (role.isManager) {
      reportLastManagerLeft(session, member, role.teamId);
    }
    pushTeamChange(session, member, role.teamId);
    return { targetUserId: member.userAccountId, contactLabelId: role.teamId };
  },

  updateTeamNotifications: ({ targetUserAccountId, contactLabelId, type, disable }, session) => {
    const member = openMember(session, targetUserAccountId, 'actFor');
    const { teamId } = openTeam(session, contactLabelId, 'see');
    const setting = type === 'EVENT_MESSAGES' ? 'stopEventMessages' : 'stopEventNotifications';
    const { teamNotificationStops } = directoryOf(session.world);
    const rolesInTeam = member.roles.filter((role) => role.teamId === teamId);
    for (const { addressLabelId } of rolesInTeam) {
      const stops = teamNotificationStops.get(addressLabelId) ?? {
        stopEventNotifications: -1,
        stopEventMessages: -1,
      };
      // This request may arrive late, after the person has changed the same setting on another device.
      const isOutdated = session.isOlderThan(stops[setting]);
      if (!isOutdated) {
        const stoppedAt = disable ? session.requestedAt : -1;
        teamNotificationStops.set(addressLabelId, { ...stops, [setting]: stoppedAt });
      }
    }
    member.edited = Date.now();
    return {
      addressLabels: rolesInTeam.map((role) => findAddressLabel(session, member, role.addressLabelId)),
    };
  },
};

/**
 * Whether a member also plays in another team, or also coaches one. Then they were probably moved there. A coach who is
 * dismissed may still play in another team.
 */
const hasSimilarRole = ({ world }: Session, { roles }: Member, { teamId, isPlayer }: TeamRole): boolean =>
  roles.some(
    (other) =>
      other.teamId !== teamId &&
      other.isPlayer === isPlayer &&
      world.teams.get(other.teamId)?.kind === 'team',
  );

/**
 * Finds the requested role by its id, or by its name if the person has typed a new one. Returns undefined if the role
 * still has to be created.
 */
function findRequestedRole(
  { world, club }: Session,
  { clubRoleId, name }: HandlerRequest<'labelUser'>,
): ClubRole | undefined {
  const isNewRole = isMissingId(clubRoleId);
  const existingRole = rolesOf(world, club).find((role) =>
    isNewRole ? role.name === name : matchesId(clubRoleId, role.clubRoleId),
  );
  const canBeCreated = isNewRole && !!name?.trim();
  refuseUnless(existingRole || canBeCreated, 'We can’t find this role');
  return existingRole;
}

const readNewRole = (request: HandlerRequest<'labelUser'>): Omit<ClubRole, 'clubRoleId'> => ({
  name: request.name ?? '',
  isManager: request.isManager ?? false,
  isPlayer: request.isPlayer ?? false,
});

/** Whether somebody who is already on the team keeps their role there, although a request names another one. */
function keepsRoleInTeam(
  session: Session,
  { keepsRole, conversationMessageId }: HandlerRequest<'labelUser'>,
  { name, teamId }: TeamRole,
): boolean {
  // An invitation doesn’t change the role of somebody who is already on the team.
  const answersInvitation = !isMissingId(conversationMessageId);
  // `keepsRole` doesn’t apply to guardians, because a parent can also become a player.
  const keepsEarlierRole = !!keepsRole && name !== 'Guardian';
  const canChangeRoles = session.canManageTeam(teamId);
  return answersInvitation || keepsEarlierRole || !canChangeRoles;
}

/**
 * Removes a member from a team. The member’s guardians leave the team, too, unless another child of theirs is there.
 */
export function removeFromTeam(world: World, member: Member, role: TeamRole): void {
  const { club, userAccountId, namedGuardianIds } = member;
  const { teamId, name, isPlayer } = role;
  recordTeamLeft(world, member, role);
  member.roles = member.roles.filter((otherRole) => otherRole !== role);
  member.edited = Date.now();
  removeFromFutureEvents(world, club, [member], teamId);
  if (isPlayer) {
    removeUnneededGuardians({ world, club }, namedGuardianIds, teamId);
  }
  if (name !== 'Guardian') {
    keepOnTeamAsGuardian(world, member, teamId);
  }
  updateTeamChatsOf({ world, club }, [userAccountId, ...namedGuardianIds], [teamId]);
}

/**
 * Only people who manage the club’s payments can make somebody a treasurer. Every role with this word in its name gives
 * access to the payments.
 */
export function refuseUnlessCanGiveRole({ rights }: Session, roleName = ''): void {
  const isTreasurerRole = /treasurer/i.test(roleName);
  refuseUnless(
    !isTreasurerRole || rights.canManagePayments,
    'Only people who manage the club’s payments can appoint treasurers',
  );
}

/**
 * Sends the changed member to the devices of the family and of the team’s managers, so that calendars and lists are up
 * to date. Also sends the guardians’ records, because they may have joined or left the team with the child.
 */
function pushTeamChange(session: Session, { userAccountId, guardianIds }: Member, teamId: number): void {
  const { world, club } = session;
  const managerIds = managersOfTeam(session, teamId).map((manager) => manager.userAccountId);
  const member = world.membership(club, userAccountId);
  if (member) {
    pushMember(session, 'labelUser', member, [userAccountId, ...guardianIds, ...managerIds]);
  }
  const guardians = guardianIds.flatMap((id) => world.membership(club, id) ?? []);
  for (const guardian of guardians) {
    pushMember(session, 'labelUser', guardian, [guardian.userAccountId, ...managerIds]);
  }
}

const managersOfTeam = ({ world, club }: ClubContext, teamId: number): Member[] =>
  world.members(club).filter((member) => world.isManagerOfTeam(member, teamId));

/** The part of a notification that says which team it is about. */
function describeTeam({ world }: Session, teamId: number) {
  const { name = '', kind } = world.teams.get(teamId) ?? {};
  return {
    contentType: 'ContactLabel',
    contactLabel: { contactLabelId: teamId, name, displayTeam: kind === 'team' },
  };
}

/** Notifies the team’s other managers that somebody has joined the team or was added to it. */
function notifyManagersOfNewMember(session: Session, { userAccountId }: Member, teamId: number): void {
  const { world, club, userId } = session;
  const otherManagers = managersOfTeam(session, teamId).filter(
    (manager) => ![userId, userAccountId].includes(manager.userAccountId),
  );
  for (const manager of otherManagers) {
    const news = describeTeam(session, teamId);
    notificationsOf(world).addOrExtend(manager.userAccountId, club, 'joined', userAccountId, news);
  }
}

/** Notifies a member and their guardians that somebody has added the member to a team, or moved them from another. */
function notifyOfNewTeam(
  session: Session,
  { userAccountId }: Member,
  teamId: number,
  formerTeamId?: number,
): void {
  const news = describeTeam(session, teamId);
  const formerTeam = session.world.teams.get(formerTeamId ?? 0)?.name;
  const change = formerTeam ? 'transferred' : 'added';
  const readers = recipientsOf(session, [userAccountId]).filter(({ id }) => id !== session.userId);
  for (const reader of readers) {
    const notificationName = reader.id === userAccountId ? change : `${change}Child`;
    reader.notify(notificationName, { ...news, contactLabel: { ...news.contactLabel, formerTeam } });
  }
}

/** Keeps parents on the team as guardians if they stop coaching or playing there while their child still plays. */
function keepOnTeamAsGuardian(world: World, { club, userAccountId }: Member, teamId: number): void {
  const childrenOnTeam = world.members(club).filter(({ guardianIds, roles, waiting }) => {
    const isOwnChild = guardianIds.includes(userAccountId);
    return isOwnChild && !waiting && roles.some((role) => role.teamId === teamId && role.isPlayer);
  });
  for (const child of childrenOnTeam) {
    addGuardiansToTeam(world, child, teamId, [userAccountId]);
  }
}

/** Removes a child’s former guardian from the child’s teams and chats. */
export function removeFormerGuardian(session: Session, guardianId: number, child: Member): void {
  const { world } = session;
  const teamIds = child.roles.map(({ teamId }) => teamId).filter((id) => world.teams.has(id));
  for (const teamId of teamIds) {
    removeUnneededGuardians(session, [guardianId], teamId);
  }
  updateTeamChatsOf(session, [guardianId], teamIds);
  chatsOf(world).removeFormerGuardian(child, guardianId);
}

/** Updates the team chats of people who may have left these teams. */
function updateTeamChatsOf(
  { world, club }: ClubContext,
  userIds: readonly number[],
  teamIds: readonly number[],
): void {
  const members = userIds.flatMap((id) => world.membership(club, id) ?? []);
  for (const member of members) {
    chatsOf(world).updateTeamChats(member, teamIds);
  }
}

/**
 * Removes guardians from a team if none of their children is on it any more. Children who are waiting to be accepted
 * don’t count.
 */
function removeUnneededGuardians(
  { world, club }: ClubContext,
  guardianIds: readonly number[],
  teamId: number,
): void {
  const hasChildOnTeam = (guardianId: number) =>
    world.members(club).some((member) => {
      const isOwnChild = !member.waiting && member.guardianIds.includes(guardianId);
      return isOwnChild && member.roles.some((role) => role.teamId === teamId);
    });
  for (const guardianId of guardianIds) {
    const guardian = world.membership(club, guardianId);
    const guardianRole = guardian?.roles.find((role) => role.teamId === teamId && role.name === 'Guardian');
    if (!guardian || !guardianRole || hasChildOnTeam(guardianId)) continue;

    recordTeamLeft(world, guardian, guardianRole);
    guardian.roles = guardian.roles.filter((role) => role !== guardianRole);
    guardian.edited = Date.now();
    removeFromFutureEvents(world, club, [guardian], teamId);
  }
}

/**
 * Whether the member is on a team that the signed-in person manages in this section. Managers may add their players to
 * the section, so that the players still have a group after leaving the team.
 */
function isOnManagedTeamOfSection(session: Session, { roles }: Member, sectionId: number): boolean {
  const labels = labelsById(labelsOf(session.world, session.club));
  return roles.some(({ teamId }) => {
    const isInSection = labels.get(teamId)?.parentSectionContactLabelId === sectionId;
    return isInSection && session.canManageTeam(teamId);
  });
}

/**
 * Whether a manager of the team has invited the signed-in person, for themselves or for this member of their family.
 * Without the id of a message, looks for a notification. An invitation ends when the member leaves the team. Otherwise,
 * somebody whom the coach or a parent has taken out could come back with it again and again.
 */
function wasInvitedToTeam(
  session: Session,
  messageId: UntrustedId | undefined,
  member: Member,
  teamId: number,
): boolean {
  const leftAt = lastDepartureFrom(session.world, member, [teamId]);
  return isMissingId(messageId)
    ? wasInvitedByNotification(session, teamId, leftAt)
    : wasInvitedByMessage(session, messageId, teamId, leftAt);
}

function wasInvitedByNotification({ world, club, userId }: Session, teamId: number, since: number): boolean {
  const notifications = notificationsOf(world).visibleFor(userId);
  return notifications.some(({ directMessage, interactionUsers: [sender], createdMillis }) => {
    const isInvitation = directMessage?.targetUrl === `join:team:${teamId}` && Number(createdMillis) > since;
    const senderId = sender && 'userAccount' in sender ? sender.userAccount.userAccountId : undefined;
    return isInvitation && !!senderId && world.canManageTeam(club, senderId, teamId);
  });
}

function wasInvitedByMessage(
  { world, club, userId }: Session,
  messageId: UntrustedId | undefined,
  teamId: number,
  since: number,
): boolean {
  const chats = chatsOf(world);
  const message = chats
    .visibleTo(userId)
    .flatMap((chat) => chats.visibility.messagesVisibleTo(chat, userId))
    .find(({ conversationMessageId }) => matchesId(messageId, conversationMessageId));
  if (!message || isDeletedMessage(message) || message.sentTimestamp <= since) return false;

  const isInvitation = new RegExp(`data-link="join:team.${teamId}"`).test(message.message);
  return isInvitation && world.canManageTeam(club, message.userAccountId, teamId);
}

/** Whether the member is the signed-in person, their child, or another guardian of their child. */
function isInFamily(session: Session, { userAccountId }: Member): boolean {
  if (session.canActFor(userAccountId)) return true;

  const { world, club, userId } = session;
  const isSharedChild = ({ guardianIds }: Member) =>
    guardianIds.includes(userAccountId) && guardianIds.includes(userId);
  return world.members(club).some(isSharedChild);
}

function recordTeamLeft(world: World, member: Member, role: TeamRole): void {
  recordTeamChange(world, member, role, { added: false });
  for (const onTeamLeft of world.teamLeftListeners) {
    onTeamLeft(member.club, member.userAccountId, role.teamId);
  }
}

function addRole({ world, club }: Session, role: Omit<ClubRole, 'clubRoleId'>): ClubRole {
  const { name, isManager, isPlayer } = role;
  const clubRole = { clubRoleId: 100 + world.nextId('clubRole'), name, isManager, isPlayer };
  const { roles } = directoryOf(world);
  roles.set(club, [...(roles.get(club) ?? []), clubRole]);
  return clubRole;
}

/** A member’s place on a team, in the form that the app uses. */
function findAddressLabel(
  { world, club }: Session,
  member: Member,
  addressLabelId: number,
): MembersAddressLabel {
  const { addressLabels } = new Contacts(world, club).contactOf(member);
  const addressLabel = addressLabels.find((label) => label.addressLabelId === addressLabelId) as AddressLabel;
  return { ...addressLabel, userAccountId: member.userAccountId };
}
