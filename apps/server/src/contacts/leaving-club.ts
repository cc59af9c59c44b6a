import { fullName } from '@common/members';
import type { ServerOnly } from '@common/visibility';
import type { Contact } from '@common/wire/contacts';
import type { Session } from '../handlers';
import { removeMonthlyPayer } from '../payments/accounts/monthly-payment';
import type { Member } from '../world';
import { filterGuardianships } from './records';
import { directoryOf } from './state';

/** Removes a member from the club. Their record is kept, in case they come back. */
export function removeFromClub(
  { world, club }: Pick<Session, 'world' | 'club'>,
  contact: ServerOnly<Contact>,
): ServerOnly<Contact> {
  const { userAccountId, address } = contact;
  const now = Date.now();
  const firstJoined = world.membership(club, userAccountId)?.firstJoined;
  const createdTimestamp = firstJoined ?? address.createdTimestamp;
  const guardianIds = world.membership(club, userAccountId)?.guardianIds ?? [];
  const deletedContact: ServerOnly<Contact> = {
    ...contact,
    guardians: filterGuardianships(contact.guardians, contact.addressBookId, (id) =>
      guardianIds.includes(id),
    ),
    deleted: now,
    lastEditedTimestamp: now,
    address: { ...address, createdTimestamp, deleted: now },
  };
  const { formerMembers } = directoryOf(world);
  formerMembers.set(club, new Map(formerMembers.get(club)).set(userAccountId, deletedContact));
  world.leaveClub(club, userAccountId);
  world.push('deleteContact', club, {}, [userAccountId]);

  // Make other devices load the records of this person’s children again, because the children have lost a guardian.
  for (const member of world.members(club)) {
    removeMonthlyPayer(world, member, userAccountId);
    if (member.namedGuardianIds.includes(userAccountId)) {
      member.namedGuardianIds = member.namedGuardianIds.filter((id) => id !== userAccountId);
      member.edited = now;
    }
  }
  return deletedContact;
}

/** The name of somebody in the club who has this member as their only guardian. */
export function findAbandonedChild(
  { world, club }: Session,
  { userAccountId }: Member,
  isConcerned: (child: Member) => boolean = () => true,
): string | undefined {
  const child = world
    .members(club)
    .filter(isConcerned)
    .find(({ guardianIds }) => guardianIds.length === 1 && guardianIds[0] === userAccountId);
  return child && fullName(world.personIn(club, child.userAccountId) ?? {});
}
