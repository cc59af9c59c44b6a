import { ageOf, areFamily, fullName, isAdult, isAdultMember } from '@common/members';
import { type Described, isSamePerson } from '@common/same-person';
import type { InvitationReply } from '@common/wire/contacts';
import { Contacts } from '../contacts/records';
import { directoryOf, findFormerRecord } from '../contacts/state';
import { refuseUnless, type Session } from '../handlers';
import type { Account, World } from '../world';
import { relativeIdsOf } from './relatives';
import { isTeamOfAdults } from './teams-of-adults';

// Whoever was removed comes back only through an administrator, who reads why they left. The club may have removed
// somebody to protect a child, and coaches often don’t know this. So they can only bring people back to a team of adults.

/** Whether an adult was removed from the club, and no administrator has let them in again. */
export function wasRemoved(world: World, club: string, userAccountId: number): boolean {
  const account = world.accounts.get(userAccountId);
  const member = world.membership(club, userAccountId);
  const isAccepted = !!member && !member.waiting;
  if (isAccepted) return !!member.isBackThroughCoach;

  const formerRecord = account && findFormerRecord(world, club, account);
  // The record shows whether somebody of unknown age had a guardian, and so was a child.
  return !!formerRecord && isAdultMember({ ...formerRecord, dob: account.dob });
}

/**
 * The removed adults whom a club may be entering again: the owner of the typed address, and people with the typed name. The
 * typed name can also be that of the owner’s child.
 */
export function findRemovedAdults(
  { world, club }: Session,
  person: Described,
  addressOwner: Account | undefined,
): number[] {
  const formerRecords = [...(directoryOf(world).formerMembers.get(club)?.values() ?? [])];
  // A child can have the name of an adult who was removed, and the club may not know this adult’s birthday.
  const isChild = !isAdult(ageOf(person.dob));
  const namesakes = isChild ? [] : formerRecords.filter((record) => isSamePerson(record, person));
  const ids = [addressOwner, ...namesakes].flatMap((account) => account?.userAccountId ?? []);
  return ids.filter((id) => wasRemoved(world, club, id));
}

/** What an administrator has to read before adding removed adults again. Undefined if the club has no notes about them. */
export function findNotesAboutRemoved(
  { world, club, rights }: Session,
  removedAdultIds: readonly number[],
): InvitationReply['removedAdult'] {
  if (!rights.canManageMembers) return undefined;

  const formerRecords = removedAdultIds.map((id) => findFormerRecord(world, club, world.accounts.get(id)!));
  const record = formerRecords.find((formerRecord) => formerRecord?.address.notes);
  return record && { name: fullName(record), notes: record.address.notes ?? '' };
}

/**
 * Refuses to let an administrator bring back somebody of their family if the club has notes about this person, and another
 * administrator could read them and decide.
 */
function refuseToBringBackRelative(session: Session, removedAdultIds: readonly number[]): void {
  const { world, club, actingUserId } = session;
  const contacts = new Contacts(world, club);
  const officer = contacts.find(actingUserId);
  const isRelativeWithNotes = (id: number) => {
    const record = findFormerRecord(world, club, world.accounts.get(id)!);
    return !!officer && !!record?.address.notes && areFamily(officer, record, officer.addressBookId);
  };
  refuseUnless(
    !removedAdultIds.some(isRelativeWithNotes) ||
      !contacts.hasAdministratorOutside(relativeIdsOf(world, club, actingUserId)),
    'This is about your own family. Please ask another administrator to do it.',
  );
}

/** Refuses to let a coach bring removed adults back to these teams, unless all of them are teams of adults. */
export function refuseToBringBack(
  session: Session,
  userAccountIds: readonly number[],
  teamIds: readonly number[],
): void {
  const { world, club, rights } = session;
  const removedAdultIds = userAccountIds.filter((id) => wasRemoved(world, club, id));
  if (rights.canManageMembers) {
    refuseToBringBackRelative(session, removedAdultIds);
  }
  if (rights.canManageMembers || !removedAdultIds.length) return;

  const isOnlyAmongAdults = teamIds.length > 0 && teamIds.every((id) => isTeamOfAdults(session, id));
  refuseUnless(
    isOnlyAmongAdults,
    'Somebody with this name or these contact details was removed from the club. Please ask an administrator to add this person.',
  );
}

/**
 * Whether a coach is letting a removed adult into the club again. Ask this before the person becomes an accepted member, and
 * store it in `isBackThroughCoach`.
 */
export const isBroughtBackByCoach = (
  { world, club, rights }: Session,
  userAccountIds: readonly number[],
): boolean => !rights.canManageMembers && userAccountIds.some((id) => wasRemoved(world, club, id));
