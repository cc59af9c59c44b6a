/*
 * Sends one message from an administrator to many members, either as a notification in the app or
 * as an email. Both ways first narrow the requested ids down to members, then run the protection
 * checks on that list, and only then send, so a refusal stops the request before anybody has
 * received something. The result tells the administrator who was reached, not who was asked for.
 */
import type { MembersCenterMethods } from '@common/wire/members-center';
import { acceptedMembersAmong, reachableMembersAmong } from '../contacts/record-access';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { freeTextLetter, recipientsOf, sendLetter } from '../letters';
import { storeLetter } from '../manage-club/timeline';
import { refuseToBeAloneWithChild } from '../protection/adults-and-children';
import { refuseToWriteToBlockingMember } from '../protection/blocked-people';

/** Handlers with which administrators write to many members at once. */
export const messageHandlers: Pick<
  Handlers<MembersCenterMethods>,
  'sendDirectMessage' | 'sendEmailTemplate'
> = {
  sendDirectMessage: ({ message, targetUrl, userAccountIds }, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can do this');
    // Trimming only serves the check for blank texts. The message itself is passed on as it was
    // typed.
    refuseUnless(message.trim(), 'A notification needs a text');
    return { sent: notifyMembers(session, userAccountIds, { message, targetUrl }) };
  },

  sendEmailTemplate: ({ userAccountIds, emailSubject: subject, emailText: text }, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can do this');
    refuseUnless(subject.trim() && text.trim(), 'An email needs a subject and a text');
    const memberIds = membersAmong(userAccountIds, session);
    refuseToWriteToBlockingMember(session, memberIds);
    const options = { unlessStopped: 'stopBrivelMailTimestamp' } as const;
    const emailedUserAccountIds = sendLetter(session, memberIds, freeTextLetter, { subject, text }, options);
    // The timeline gets both lists, because members who stopped such mails are in `memberIds` but
    // need not be among those reached.
    storeLetter(session, { to: memberIds, reached: emailedUserAccountIds, subject, text });
    // If nobody was emailed, the key is left out altogether instead of holding an empty list.
    return emailedUserAccountIds.length ? { emailedUserAccountIds } : {};
  },
};

/** Notifies members in the app. Returns how many of them are reached, themselves or through a guardian. */
export function notifyMembers(
  session: Session,
  userAccountIds: readonly (UntrustedId | number)[],
  directMessage: { message: string; targetUrl?: string | undefined },
): number {
  // Does not check for administrator rights itself, so a caller has to do that first, as
  // `sendDirectMessage` does.
  const reachableMembers = reachableMembersAmong(session, userAccountIds);
  const memberIds = reachableMembers.map(({ userAccountId }) => userAccountId);
  refuseToWriteToBlockingMember(session, memberIds);
  const recipients = recipientsOf(session, memberIds);
  refuseToBeAloneWithChild(session, {
    club: session.club,
    readerIds: recipients.map(({ id }) => id),
    isForTeam: recipients.length > 1,
    // A notification has no earlier comments or messages that a child could have written.
    isBegunByChild: () => false,
  });
  for (const recipient of recipients) {
    recipient.notify('created', { contentType: 'DirectMessage', directMessage });
  }
  // Two guardians may be notified about the same child. The set counts that child once, so
  // recipients concerned with [5], [5] and [8] give 2, not 3.
  const reachedIds = new Set(recipients.flatMap(({ concernedUserIds }) => concernedUserIds));
  return reachedIds.size;
}

/** The accepted members among these ids, each of them once. */
const membersAmong = (ids: readonly (UntrustedId | number)[], session: Session): number[] =>
  acceptedMembersAmong(session, ids).map(({ userAccountId }) => userAccountId);
