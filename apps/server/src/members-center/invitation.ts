import { fullName } from '@common/members';
import { registrationLinkFor } from '@common/registration-link';
import type { MembersCenterMethods } from '@common/wire/members-center';
import { directoryOf } from '../contacts/state';
import { type Handlers, refuseUnless, Session } from '../handlers';
import {
  type LetterOptions,
  type LetterTemplate,
  type RecipientDetails,
  recipientsOf,
  safeName,
  withoutLinks,
} from '../letters';
import { storeLetter } from '../manage-club/timeline';
import { createPass } from '../passes';
import { refuseToWriteToBlockingMember } from '../protection/blocked-people';
import { matchesAnyId } from '../record-access';
import type { Member } from '../world';
import { customEmail, invitationLetter } from './letters';

/**
 * Creates a personal link to a member’s registration form, for the member or a guardian. A guardian’s link ends when the
 * guardian is removed.
 */
export function createFormLink({ world, club }: Session, userAccountId: number, readerId: number): string {
  // Readers may change the account with which they are in the club, but keep the id of their place there.
  const readersAddressId = world.membership(club, readerId)?.addressId;
  const isStillAllowed = () => {
    const reader = world.members(club).find(({ addressId }) => addressId === readersAddressId);
    return !!reader && new Session(world, reader.userAccountId, club).canActFor(userAccountId);
  };
  const userHash = world.issuePass({
    ...createPass('registration', userAccountId, club),
    recipientId: readerId,
    ...(readerId !== userAccountId && { isStillAllowed }),
  });
  return world.origin + registrationLinkFor({ club, userAccountId, userHash });
}

/**
 * Sends a member, or the parents of a child, the link to a registration form. Returns false if nobody can be reached.
 */
function sendFormLink<Values extends object>(
  session: Session,
  userAccountId: number,
  letter: LetterTemplate<Values & { link: string } & RecipientDetails>,
  values: Values,
  { query = '', ...letterOptions }: LetterOptions & { query?: string },
): boolean {
  let isAnybodyReached = false;
  for (const recipient of recipientsOf(session, [userAccountId], letterOptions)) {
    const link = createFormLink(session, userAccountId, recipient.id) + query;
    const isSent = recipient.send(letter, { ...values, link });
    isAnybodyReached ||= isSent;
  }
  return isAnybodyReached;
}

/** Invites a member. Returns false if neither the member nor a guardian can be reached. */
export function inviteMember(session: Session, userAccountId: number): boolean {
  const values = { from: safeName(fullName(session.user)) };
  return sendFormLink(session, userAccountId, invitationLetter, values, {
    invites: true,
    allowsTextMessages: true,
  });
}

export const inviteHandlers: Handlers<MembersCenterMethods> = {
  inviteEmails: ({ isSeasonOptIn, userAccountIds, subject, paragraphs }, session) => {
    const { world, club, clubRecord, userId } = session;
    refuseUnless(session.isAdministrator, 'Only administrators can do this');
    const hasText = paragraphs.some((text) => text.trim());
    refuseUnless(subject.trim() && hasText, 'An email needs a subject and a text');
    const email = {
      subject: subject.replaceAll('!{clubName}', clubRecord.title),
      // Anybody can create a club and invite strangers. So links are removed from the text of an invitation.
      paragraphs: isSeasonOptIn ? paragraphs : paragraphs.map(withoutLinks),
      asks: isSeasonOptIn ? ('stay' as const) : ('details' as const),
    };
    const options = { invites: !isSeasonOptIn, query: isSeasonOptIn ? '?season=true' : '' };
    const isTest = !userAccountIds.length;
    const isSender = (id: number) => id === userId;
    const isRecipient = isTest ? isSender : matchesAnyId(userAccountIds);
    const members = world.members(club).filter(({ userAccountId }) => isRecipient(userAccountId));
    const memberIds = members.map(({ userAccountId }) => userAccountId);
    refuseToWriteToBlockingMember(session, memberIds);
    const reachedMembers = members.filter(({ userAccountId }) =>
      sendFormLink(session, userAccountId, customEmail, email, options),
    );
    if (isTest) return { sent: reachedMembers.length };

    if (!isSeasonOptIn) {
      for (const member of reachedMembers) {
        rememberInvitation(session, member);
      }
    }
    const reached = reachedMembers.map(({ userAccountId }) => userAccountId);
    storeLetter(session, {
      to: memberIds,
      reached,
      subject: email.subject,
      text: email.paragraphs.join('\n\n'),
    });
    return { sent: reached.length };
  },
};

function rememberInvitation({ world }: Session, member: Member): void {
  const { addresses } = directoryOf(world);
  const address = addresses.get(member.addressId);
  addresses.set(member.addressId, { ...address, invitationDateTimestamp: Date.now() });
  member.edited = Date.now();
}
