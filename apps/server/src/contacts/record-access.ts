import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, matchesAnyId } from '../record-access';
import type { Member } from '../world';
import { Contacts, labelsOf, View } from './records';

/** Opens a member of the club, if the signed-in person may know of them. */
export const member = defineRecordAccess(
  'member',
  ({ world, club }, id) => world.membership(club, id),
  (session, found) => {
    const view = new View(session);
    return view.knows(view.contacts.contact(found));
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
        const view = new View(session);
        return view.seesDetails(view.contacts.contact(found));
      },
      'You can’t see this',
    ],
    // Managing the member isn’t enough, because any coach can add any member to their team.
    remove: [
      (session, found) =>
        session.rights.canManageMembers && (!hasOffice(session, found) || session.rights.canSetUpClub),
      'You can’t do this with this member',
    ],
    decide: [(session, found) => decides(session, found.userAccountId), 'You can’t see this'],
  },
);

/** Also opens people who have left the club, because what they did there still has their name. */
export const memberEver = defineRecordAccess(
  'member',
  ({ world, club }, id) => new Contacts(world, club).find(id),
  (session, found) => new View(session).knows(found),
);

/** Opens the account of anybody, in any club. Only support staff may do this. */
export const account = defineRecordAccess(
  'member',
  ({ world }, id) => world.accounts.get(id),
  ({ user }) => user.isSupportUser,
);

/** Returns the accepted members among these ids. */
export function acceptedAmong(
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
export function reachableAmong(session: Session, named: readonly (UntrustedId | number)[]): Member[] {
  const { world, club } = session;
  const isAsked = matchesAnyId(named);
  const view = new View(session);
  return world
    .members(club)
    .filter(
      (found) => isAsked(found.userAccountId) && (!found.waiting || view.knows(view.contacts.contact(found))),
    );
}

/** Whether a member has special rights. Then only people who can set up the club may change or remove them. */
export function hasOffice({ world, club }: Session, found: Member): boolean {
  const { access = {} } = new Contacts(world, club).contact(found).address.clubAccesses ?? {};
  return found.isAdministrator || found.isTreasurer || Object.values(access).some(Boolean);
}

/** Whether the person looks after a team: its managers, and administrators who may manage members. */
export const looksAfter = (session: Session, teamId: number): boolean =>
  session.canManageTeam(teamId) &&
  (session.rights.canManageMembers || session.world.isManagerOfTeam(session.member, teamId));

/**
 * Whether the person may decide about a member, as a manager of their team or as an administrator who manages members.
 */
export function decides(session: Session, userAccountId: number): boolean {
  const view = new View(session);
  const contact = view.contacts.find(userAccountId);
  return !!contact && view.decides(contact);
}

export const team = defineRecordAccess(
  'team',
  ({ world, club }, id) => world.teamsOf(club).find(({ teamId }) => teamId === id),
  () => true,
  {
    manage: [(session, { teamId }) => looksAfter(session, teamId), 'Only managers of this team can do this'],
  },
);

/** Opens a member’s place on a team. */
export const place = defineRecordAccess(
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
        session.canActFor(holder.userAccountId) || looksAfter(session, role.teamId),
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
