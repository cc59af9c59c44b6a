import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, matchesAnyId } from '../record-access';
import type { Member } from '../world';
import { Contacts, labelsOf, MemberView } from './records';

/** Opens a member of the club, if the signed-in person may know of this member. */
export const member = defineRecordAccess(
  'member',
  ({ world, club }, userAccountId) => world.membership(club, userAccountId),
  (session, foundMember) => {
    const view = new MemberView(session);
    return view.canKnowOf(view.contacts.contactOf(foundMember));
  },
  {
    // People who have opened the app with a link can’t give rights to anybody.
    giveRights: [({ pass, rights }) => !pass && rights.canSetUpClub, 'Only administrators can do this'],
    changeFamily: [
      ({ rights }) => rights.canEditAllDetails,
      'Only administrators who can see members’ details can do this',
    ],
    actFor: [
      (session, { userAccountId }) => session.canActFor(userAccountId) || session.rights.canEditAllDetails,
      'You can’t change this',
    ],
    seeDetails: [
      (session, foundMember) => {
        const view = new MemberView(session);
        return view.canSeeDetails(view.contacts.contactOf(foundMember));
      },
      'You can’t see this',
    ],
    // Managing a team isn’t enough to remove its members from the club. Otherwise, coaches could remove anybody, by
    // first adding them to the team.
    remove: [
      (session, foundMember) => {
        const { canManageMembers, canSetUpClub } = session.rights;
        return canManageMembers && (canSetUpClub || !isOfficer(session, foundMember));
      },
      'You can’t do this with this member',
    ],
    manage: [
      (session, foundMember) => canManageMember(session, foundMember.userAccountId),
      'You can’t see this',
    ],
  },
);

/**
 * Opens a current or former member. Former members are included because the app still shows what they did in the club.
 */
export const currentOrFormerMember = defineRecordAccess(
  'member',
  ({ world, club }, userAccountId) => new Contacts(world, club).find(userAccountId),
  (session, contact) => new MemberView(session).canKnowOf(contact),
);

/** Opens the account of anybody, in any club. Only support staff may do this. */
export const account = defineRecordAccess(
  'member',
  ({ world }, userAccountId) => world.accounts.get(userAccountId),
  ({ user }) => user.isSupportUser,
);

/** Returns the accepted members among these ids. */
export function acceptedMembersAmong(
  { world, club }: Pick<Session, 'world' | 'club'>,
  requestedIds: readonly (UntrustedId | number)[],
): Member[] {
  const isRequested = matchesAnyId(requestedIds);
  return world.members(club).filter(({ userAccountId, waiting }) => !waiting && isRequested(userAccountId));
}

/**
 * Returns the members among these ids to whom the sender may write. Members who are waiting to be accepted are only
 * included if the sender may know of them.
 */
export function reachableMembersAmong(
  session: Session,
  requestedIds: readonly (UntrustedId | number)[],
): Member[] {
  const { world, club } = session;
  const isRequested = matchesAnyId(requestedIds);
  const view = new MemberView(session);
  const isReachable = (clubMember: Member) =>
    !clubMember.waiting || view.canKnowOf(view.contacts.contactOf(clubMember));
  return world
    .members(club)
    .filter((clubMember) => isRequested(clubMember.userAccountId) && isReachable(clubMember));
}

/**
 * Whether a member has special rights, such as a treasurer. Only people who can set up the club may change or remove
 * such a member.
 */
export function isOfficer({ world, club }: Session, clubMember: Member): boolean {
  const { address } = new Contacts(world, club).contactOf(clubMember);
  const specialRights = Object.values(address.clubAccesses?.access ?? {});
  return clubMember.isAdministrator || clubMember.isTreasurer || specialRights.some(Boolean);
}

/** Whether the signed-in person looks after a team, as its manager or as an administrator who may manage members. */
export const canManageTeamMembers = (session: Session, teamId: number): boolean =>
  session.canManageTeam(teamId) &&
  (session.rights.canManageMembers || session.world.isManagerOfTeam(session.member, teamId));

/**
 * Whether the signed-in person may decide about a member. Managers may do so for their team, and some administrators
 * for everybody.
 */
export function canManageMember(session: Session, userAccountId: number): boolean {
  const view = new MemberView(session);
  const contact = view.contacts.find(userAccountId);
  return !!contact && view.canManageMember(contact);
}

export const team = defineRecordAccess(
  'team',
  ({ world, club }, id) => world.teamsOf(club).find(({ teamId }) => teamId === id),
  () => true,
  {
    manage: [
      (session, { teamId }) => canManageTeamMembers(session, teamId),
      'Only managers of this team can do this',
    ],
  },
);

/** Opens a member’s role in a team, for example to remove them from the team. */
export const placeOnTeam = defineRecordAccess(
  'place on a team',
  ({ world, club }, addressLabelId) =>
    world
      .members(club)
      .flatMap((holder) => holder.roles.map((role) => ({ holder, role })))
      .find(({ role }) => role.addressLabelId === addressLabelId),
  () => true,
  {
    leave: [
      (session, { holder, role }) =>
        session.canActFor(holder.userAccountId) || canManageTeamMembers(session, role.teamId),
      'Only managers of this team can do this',
    ],
  },
);

export const label = defineRecordAccess(
  'team or group',
  ({ world, club }, id) => labelsOf(world, club).find(({ contactLabelId }) => contactLabelId === id),
  () => true,
  {
    setUp: [({ rights }) => rights.canSetUpClub, 'Only administrators can do this'],
    follow: [
      (session, { contactLabelId }) =>
        session.canManageTeam(contactLabelId) || isFamilyOnTeam(session, contactLabelId),
      'You aren’t in this team',
    ],
  },
);

/** Whether the signed-in person or one of this person’s children is on a team. */
function isFamilyOnTeam(session: Session, teamId: number): boolean {
  const family = session.world
    .members(session.club)
    .filter(({ userAccountId }) => session.canActFor(userAccountId));
  return family.some(({ roles }) => roles.some((role) => role.teamId === teamId));
}
