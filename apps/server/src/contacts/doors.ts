import { anyOf, door } from '../doors';
import type { Named, Session } from '../handlers';
import type { Member } from '../world';
import { labelsOf, View } from './records';

/** Whoever has a place in the club, as far as who asks may know of them. */
export const member = door(
  'member',
  ({ world, club }, id) => world.membership(club, id),
  (session, found) => {
    const view = new View(session);
    return view.knows(view.contacts.contact(found));
  },
  {
    speak: [
      (session, { userAccountId }) => session.speaksFor(userAccountId) || session.administrator,
      'You may not change this',
    ],
    decide: [(session, found) => decides(session, found.userAccountId), 'You may not see this'],
  },
);

/** Those of many whom the club has let in. */
export function acceptedAmong(
  { world, club }: Pick<Session, 'world' | 'club'>,
  named: readonly Named[],
): Member[] {
  const isAsked = anyOf(named);
  return world.members(club).filter(({ userAccountId, waiting }) => !waiting && isAsked(userAccountId));
}

/** Who looks after somebody, or runs the club. */
export function decides(session: Session, userAccountId: number): boolean {
  const view = new View(session);
  const contact = view.contacts.find(userAccountId);
  return !!contact && view.decides(contact);
}

export const team = door(
  'team',
  ({ world, club }, id) => world.teamsOf(club).find(({ teamId }) => teamId === id),
  () => true,
  { manage: [(session, { teamId }) => session.manages(teamId), 'Only managers of this team may do this'] },
);

/** What somebody is on one team. */
export const place = door(
  'place on a team',
  ({ world, club }, id) =>
    world
      .members(club)
      .flatMap((holder) => holder.roles.map((role) => ({ holder, role })))
      .find(({ role }) => role.addressLabelId === id),
  () => true,
  {
    leave: [
      (session, { holder, role }) => session.speaksFor(holder.userAccountId) || session.manages(role.teamId),
      'Only managers of this team may do this',
    ],
  },
);

export const label = door(
  'team or group',
  ({ world, club }, id) => labelsOf(world, club).find(({ contactLabelId }) => contactLabelId === id),
  () => true,
  {
    setUp: [({ rights }) => rights.setsUpClub, 'Only administrators may do this'],
    follow: [
      (session, { contactLabelId }) =>
        session.manages(contactLabelId) ||
        session.world
          .members(session.club)
          .some(
            ({ userAccountId, roles }) =>
              session.speaksFor(userAccountId) && roles.some(({ teamId }) => teamId === contactLabelId),
          ),
      'You are not on this team',
    ],
  },
);
