import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, matchesAnyId } from '../record-access';
import type { Member } from '../world';
import { Contacts, labelsOf, MemberView } from './records';

/** Opens a member of the club, if the signed-in person may know of them. */
export const member = defineRecordAccess(
  'member',
  ({ world, club }, id) => world.membership(club, id),
  (session, found) => {
    const view = new MemberView(session);
    return view.canKnowOf(view.contacts.contactOf(found));
  },
  {
    // Somebody who uses the app as another member can’t give rights to people.
    appoint: [({ pass, rights }) => !pass && rights.canSetUpClub, 'Only administrators can do this'],
    relate: [
      ({ rights }) => rights.canSeeAllDetails,
      'Only administrators who can see members’ details can do this',
    ],
    speak: [
      (session, { userAccountId }) => session.canActFor(userAccountId) || session.rights.canSeeAllDetails,
      'You can’t change this',
    ],
    details: [
      (session, found) => {
        const view = new MemberView(session);
        return view.canSeeDetails(view.contacts.contactOf(found));
      },
      'You can’t see this',
    ],
    // Managing the member isn’t enough, because any coach can add any member to their team.
    remove: [
      (session, found) =>
        session.rights.canManageMembers && (!isOfficer(session, found) || session.rights.canSetUpClub),
      'You can’t do this with this member',
    ],
    decide: [(session, found) => canManageMember(session, found.userAccountId), 'You can’t see this'],
  },
);

/** Also opens people who have left the club, because what they did there still has their name. */
export const currentOrFormerMember = defineRecordAccess(
  'member',
  ({ world, club }, id) => new Contacts(world, club).find(id),
  (session, found) => new MemberView(session).canKnowOf(found),
);

/** Opens the account of anybody, in any club. Only support staff may do this. */
export const account = defineRecordAccess(
  'member',
  ({ world }, id) => world.accounts.get(id),
  ({ user }) => user.isSupportUser,
);

/** Returns the accepted members among these ids. */
export function acceptedMembersAmong(
  { world, club }: Pick<Session, 'world' | 'club'>,
  named: readonly (UntrustedId | number)[],
): Member[] {
  const isAsked = matchesAnyId(named);
  return world.members(club).filter(({ userAccountId, waiting }) => !waiting && isAsked(userAccountId));
}

/**
 * Returns the members among these ids to whom somebody may write. People who are waiting to be accepted are only
 * included if the sender may know of them.
 */
export function reachableMembersAmong(session: Session, named: readonly (UntrustedId | number)[]): Member[] {
  const { world, club } = session;
  const isAsked = matchesAnyId(named);
  const view = new MemberView(session);
  return world
    .members(club)
    .filter(
      (found) =>
        isAsked(found.userAccountId) && (!found.waiting || view.canKnowOf(view.contacts.contactOf(found))),
    );
}

/** Whether a member has special rights. Then only people who can set up the club may change or remove them. */
export function isOfficer({ world, club }: Session, found: Member): boolean {
  const { access = {} } = new Contacts(world, club).contactOf(found).address.clubAccesses ?? {};
  return found.isAdministrator || found.isTreasurer || Object.values(access).some(Boolean);
}

/** Whether the person looks after a team: its managers, and administrators who may manage members. */
export const canManageTeamMembers = (session: Session, teamId: number): boolean =>
  session.canManageTeam(teamId) &&
  (session.rights.canManageMembers || session.world.isManagerOfTeam(session.member, teamId));

/**
 * Whether the person may decide about a member, as a manager of their team or as an administrator who manages members.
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

/** Opens a member’s place on a team. */
export const placeOnTeam = defineRecordAccess(
  'place on a team',
  ({ world, club }, id) =>
    world
      .members(club)
      .flatMap((holder) => holder.roles.map((role) => ({ holder, role })))
      .find(({ role }) => role.addressLabelId === id),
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
        session.canManageTeam(contactLabelId) ||
        session.world
          .members(session.club)
          .some(
            ({ userAccountId, roles }) =>
              session.canActFor(userAccountId) && roles.some(({ teamId }) => teamId === contactLabelId),
          ),
      'You aren’t in this team',
    ],
  },
);
