import { isDeletedMessage } from '@common/conversations';
import { labelsById } from '@common/members';
import type { AddressLabel, ClubRole, ContactsMethods, MembersAddressLabel } from '@common/wire/contacts';
import { chatsOf } from '../chats/state';
import { inviteToFutureEvents, removeFromFutureEvents, updateRoleInFutureEvents } from '../events/state';
import { allow, type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { recipientsOf } from '../letters';
import { notificationsOf } from '../newsfeed/notifications';
import { isMissingId, matchesId } from '../record-access';
import { askAnewAfter } from '../registration/questions';
import { mayNeedGuardian } from '../sign-up/accounts';
import type { Member, TeamRole, World } from '../world';
import { member, placeOnTeam, team } from './record-access';
import { Contacts, labelsOf, pushMember } from './records';
import { directoryOf } from './state';

type Place = Pick<Session, 'world' | 'club'>;

export const roleHandlers: Handlers<ContactsMethods> = {
  getClubRoles: allow('waiting', (_, { world, club }) => ({ clubRoles: rolesOf(world, club) })),

  createClubRole: (role, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can add roles');
    return { clubRole: addRole(session, role) };
  },

  labelUser: (request, session) => {
    const {
      targetUserId,
      contactLabelId,
      clubRoleId,
      conversationMessageId,
      sendNotifications,
      keepsRole,
      ...described
    } = request;
    const { world, club } = session;
    const holder = member(session, targetUserId, 'see');
    const { teamId } = team(session, contactLabelId, 'see');
    const isAsked = asksToJoin(session, conversationMessageId, teamId) && isOfFamily(session, holder);
    if (!isAsked && !isSentBack(session, holder, teamId)) {
      team(session, contactLabelId, 'manage');
    }
    const { name, isManager = false, isPlayer = false } = described;
    const isNew = isMissingId(clubRoleId);
    const known = rolesOf(world, club).find((role) =>
      isNew ? role.name === name : matchesId(clubRoleId, role.clubRoleId),
    );
    refuseUnless(known || (isNew && name?.trim()), 'We can’t find this role');
    if (!known || known.isManager) {
      team(session, contactLabelId, 'manage');
    }
    refuseUnlessCanGiveRole(session, known?.name ?? name);
    const before = holder.roles.find((one) => one.teamId === teamId);
    // Somebody who answers an invitation may already have another role in the team, which stays.
    const isThere = keepsRole && before?.name !== 'Guardian';
    // A parent who was added to the team for a child can also become a player.
    const joins = isAsked && (!before || (before.name === 'Guardian' && !!known?.isPlayer));
    const keepsPlace =
      before && !joins && (isThere || !isMissingId(conversationMessageId) || !session.canManageTeam(teamId));
    if (keepsPlace) return { addressLabel: addressLabel(session, holder, before.addressLabelId) };

    const role = known ?? addRole(session, { name: name as string, isManager, isPlayer });
    const addressLabelId = putOnTeam(world, holder, teamId, role);
    if (role.isPlayer) {
      addGuardiansToTeam(world, holder, teamId);
    }
    tellConcerned(session, holder, teamId);
    if (sendNotifications && !before) {
      tellOfTeam(session, holder, teamId);
    }
    if (joins && role.name !== 'Guardian') {
      tellWhoAsked(session, holder, teamId);
    }
    return { addressLabel: addressLabel(session, holder, addressLabelId) };
  },

  unLabelUser: ({ addressLabelId }, session) => {
    const { holder, role } = placeOnTeam(session, addressLabelId, 'leave');
    removeFromTeam(session.world, holder, role);
    tellConcerned(session, holder, role.teamId);
    return { targetUserId: holder.userAccountId, contactLabelId: role.teamId };
  },

  updateTeamNotifications: ({ targetUserAccountId, contactLabelId, type, disable }, session) => {
    const holder = member(session, targetUserAccountId, 'speak');
    const { teamId } = team(session, contactLabelId, 'see');
    const field = type === 'EVENT_MESSAGES' ? 'stopEventMessages' : 'stopEventNotifications';
    const { teamNotificationStops } = directoryOf(session.world);
    const places = holder.roles.filter((role) => role.teamId === teamId);
    for (const { addressLabelId } of places) {
      const known = teamNotificationStops.get(addressLabelId) ?? {
        stopEventNotifications: -1,
        stopEventMessages: -1,
      };
      // The person may have changed this on another device after sending this request.
      if (!session.isOlderThan(known[field])) {
        teamNotificationStops.set(addressLabelId, { ...known, [field]: disable ? session.requestedAt : -1 });
      }
    }
    holder.edited = Date.now();
    return { addressLabels: places.map((role) => addressLabel(session, holder, role.addressLabelId)) };
  },
};

/** Removes a member from a team. Their guardians leave the team, too, unless they have another child there. */
export function removeFromTeam(world: World, holder: Member, role: TeamRole): void {
  const { club, userAccountId, guardianIds } = holder;
  const { teamId, name, isPlayer } = role;
  note(world, holder, teamId, name, false);
  holder.roles = holder.roles.filter((other) => other !== role);
  holder.edited = Date.now();
  removeFromFutureEvents(world, club, [holder], teamId);
  if (isPlayer) {
    releaseGuardians({ world, club }, guardianIds, teamId);
  }
  if (name !== 'Guardian') {
    keepForChild(world, holder, teamId);
  }
  leaveChats({ world, club }, [userAccountId, ...guardianIds], [teamId]);
}

/**
 * Refuses to give somebody a treasurer’s role, unless the person manages the club’s money. The name of the role alone
 * gives these rights.
 */
export function refuseUnlessCanGiveRole({ rights }: Session, role = ''): void {
  const isAllowed = !/treasurer/i.test(role) || rights.canManagePayments;
  refuseUnless(isAllowed, 'Only people who manage the club’s payments can appoint treasurers');
}

/**
 * Sends the changed member to their own devices, to those of their guardians and to the team’s managers, so that
 * calendars and lists are up to date. The guardians’ records are sent as well, because they may have joined or left the
 * team with the child.
 */
function tellConcerned(session: Session, { userAccountId, guardianIds }: Member, teamId: number): void {
  const { world, club } = session;
  const ids = [userAccountId, ...guardianIds];
  const managers = world.members(club).filter((one) => world.isManagerOfTeam(one, teamId));
  const managerIds = managers.map((manager) => manager.userAccountId);
  for (const member of ids.flatMap((id) => world.membership(club, id) ?? [])) {
    const family = member.userAccountId === userAccountId ? ids : [member.userAccountId];
    pushMember(session, 'labelUser', member, [...family, ...managerIds]);
  }
}

function named({ world }: Session, teamId: number) {
  const { name = '', kind } = world.teams.get(teamId) ?? {};
  return { contactLabelId: teamId, name, displayTeam: kind === 'team' };
}

/** Notifies the team’s managers that somebody has accepted an invitation to the team. */
function tellWhoAsked(session: Session, { userAccountId }: Member, teamId: number): void {
  const { world, club, userId } = session;
  const news = { contentType: 'ContactLabel', contactLabel: named(session, teamId) };
  for (const manager of world.members(club).filter((one) => world.isManagerOfTeam(one, teamId))) {
    if (manager.userAccountId !== userId) {
      notificationsOf(world).addOrExtend(manager.userAccountId, club, 'joined', userAccountId, news);
    }
  }
}

function tellOfTeam(session: Session, { userAccountId }: Member, teamId: number): void {
  const contactLabel = named(session, teamId);
  for (const reader of recipientsOf(session, [userAccountId])) {
    if (reader.id === session.userId) continue;
    const news = reader.id === userAccountId ? 'added' : 'addedChild';
    reader.notify(news, { contentType: 'ContactLabel', contactLabel });
  }
}

/** Adds the guardians of a child to its team, so that they get the team’s news. */
export function addGuardiansToTeam(
  world: World,
  { club, userAccountId, guardianIds }: Member,
  teamId: number,
  only = guardianIds,
): void {
  const record = world.familyRecordOf(club, userAccountId);
  if (!record || !mayNeedGuardian(record)) return;
  const role = rolesOf(world, club).find(({ name }) => name === 'Guardian');
  for (const id of role ? only : []) {
    const guardian = world.membership(club, id);
    const isThere = guardian?.roles.some((place) => place.teamId === teamId);
    if (role && guardian && !isThere) {
      putOnTeam(world, guardian, teamId, role);
    }
  }
}

/** Keeps parents on the team as guardians if they stop coaching or playing there while their child still plays. */
function keepForChild(world: World, { club, userAccountId }: Member, teamId: number): void {
  const children = world.members(club).filter((one) => one.guardianIds.includes(userAccountId));
  for (const child of children) {
    const plays = child.roles.some((place) => place.teamId === teamId && place.isPlayer);
    if (plays && !child.waiting) {
      addGuardiansToTeam(world, child, teamId, [userAccountId]);
    }
  }
}

/** Adds the guardians of a child to all its teams, for example if they are new. */
export function addGuardiansToAllTeams(world: World, child: Member): void {
  // The teams of earlier seasons stay as they were.
  const teams = child.roles.filter(({ teamId, isPlayer }) => isPlayer && world.teams.has(teamId));
  for (const { teamId } of teams) {
    addGuardiansToTeam(world, child, teamId);
  }
}

/** Removes somebody who is no longer a child’s guardian from the child’s teams and chats. */
export function removeFormerGuardian(session: Session, guardianId: number, child: Member): void {
  const teamIds = child.roles.map(({ teamId }) => teamId).filter((id) => session.world.teams.has(id));
  for (const teamId of teamIds) {
    releaseGuardians(session, [guardianId], teamId);
  }
  leaveChats(session, [guardianId], teamIds);
  chatsOf(session.world).removeFormerGuardian(session.club, child.userAccountId, guardianId);
}

/** Updates the team chats of people who may have left these teams. */
function leaveChats({ world, club }: Place, ids: readonly number[], teamIds: readonly number[]): void {
  for (const id of ids) {
    const member = world.membership(club, id);
    if (member) {
      chatsOf(world).updateTeamChats(member, teamIds);
    }
  }
}

/**
 * Removes guardians from a team if none of their children is on it any more. Children who are waiting to be accepted
 * don’t count.
 */
function releaseGuardians({ world, club }: Place, guardianIds: readonly number[], teamId: number): void {
  for (const id of guardianIds) {
    const guardian = world.membership(club, id);
    const place = guardian?.roles.find((one) => one.teamId === teamId && one.name === 'Guardian');
    if (!guardian || !place) continue;
    const stays = world
      .members(club)
      .some(
        (member) =>
          !member.waiting &&
          member.guardianIds.includes(id) &&
          member.roles.some((one) => one.teamId === teamId),
      );
    if (stays) continue;
    note(world, guardian, teamId, place.name, false);
    guardian.roles = guardian.roles.filter((one) => one !== place);
    guardian.edited = Date.now();
    removeFromFutureEvents(world, club, [guardian], teamId);
  }
}

/**
 * Whether the member is on a team that the person manages in this section. Managers may add such members to the
 * section, so that nobody is left without a group after leaving the team.
 */
function isSentBack(session: Session, { roles }: Member, sectionId: number): boolean {
  const labels = labelsById(labelsOf(session.world, session.club));
  return roles.some(
    ({ teamId }) =>
      labels.get(teamId)?.parentSectionContactLabelId === sectionId && session.canManageTeam(teamId),
  );
}

/** Whether a manager of the team has invited the person, by the given message or by a notification. */
function asksToJoin(
  { world, club, userId }: Session,
  asked: UntrustedId | undefined,
  teamId: number,
): boolean {
  if (isMissingId(asked)) {
    return notificationsOf(world)
      .visibleFor(userId)
      .some(({ directMessage, interactionUsers: [sender] }) => {
        const id = sender && 'userAccount' in sender ? sender.userAccount.userAccountId : undefined;
        return (
          directMessage?.targetUrl === `join:team:${teamId}` && !!id && world.canManageTeam(club, id, teamId)
        );
      });
  }
  const chats = chatsOf(world);
  const message = chats
    .visibleTo(userId)
    .flatMap((chat) => chats.messagesVisibleTo(chat, userId))
    .find(({ conversationMessageId }) => matchesId(asked, conversationMessageId));
  const isInvitation =
    !!message &&
    !isDeletedMessage(message) &&
    new RegExp(`data-link="join:team.${teamId}"`).test(message.message);
  return isInvitation && world.canManageTeam(club, message.userAccountId, teamId);
}

/** Whether the member is the person, their child, or another guardian of their child. */
function isOfFamily(session: Session, { userAccountId }: Member): boolean {
  if (session.canActFor(userAccountId)) return true;
  return session.world
    .members(session.club)
    .some(({ guardianIds }) => guardianIds.includes(userAccountId) && guardianIds.includes(session.userId));
}

export function rolesOf(world: World, club: string): ClubRole[] {
  return directoryOf(world).roles.get(club) ?? [];
}

/** Adds a member to a team or changes their role there. The id of their place stays the same. */
export function putOnTeam(
  world: World,
  member: Member,
  teamId: number,
  { name, isManager, isPlayer }: ClubRole,
) {
  const role = { name, isManager, isPlayer };
  const known = member.roles.find((place) => place.teamId === teamId);
  const joins = !known || (known.name === 'Guardian' && isPlayer);
  const place = known ?? { addressLabelId: world.nextId('addressLabel'), teamId, ...role };
  askAnewAfter(world, member, () => (known ? Object.assign(known, role) : member.roles.push(place)));
  if (!known) {
    note(world, member, teamId, name, true);
    inviteToFutureEvents(world, member, [teamId]);
    chatsOf(world).updateTeamChats(member, [teamId]);
  } else {
    updateRoleInFutureEvents(world, member, teamId);
  }
  if (joins) {
    notificationsOf(world).removeTeamRequests(member.userAccountId, teamId);
  }
  member.edited = Date.now();
  return place.addressLabelId;
}

function note(
  world: World,
  { club, userAccountId, addressId }: Member,
  teamId: number,
  role: string,
  added: boolean,
) {
  const { teamHistory } = directoryOf(world);
  teamHistory.set(addressId, [
    ...(teamHistory.get(addressId) ?? []),
    { teamId, role, added, time: Date.now() },
  ]);
  if (!added) {
    for (const follow of world.teamLeftListeners) {
      follow(club, userAccountId, teamId);
    }
  }
}

function addRole({ world, club }: Session, role: Omit<ClubRole, 'clubRoleId'>): ClubRole {
  const { name, isManager, isPlayer } = role;
  const clubRole = { clubRoleId: 100 + world.nextId('clubRole'), name, isManager, isPlayer };
  const { roles } = directoryOf(world);
  roles.set(club, [...(roles.get(club) ?? []), clubRole]);
  return clubRole;
}

function addressLabel({ world, club }: Session, member: Member, addressLabelId: number): MembersAddressLabel {
  const places = new Contacts(world, club).contactOf(member).addressLabels;
  const place = places.find((known) => known.addressLabelId === addressLabelId) as AddressLabel;
  return { ...place, userAccountId: member.userAccountId };
}
