import type { MembersCenterMethods } from '@common/wire/members-center';
import { acceptedMembersAmong, reachableMembersAmong } from '../contacts/record-access';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { freeTextLetter, recipientsOf, sendLetter } from '../letters';
import { storeLetter } from '../manage-club/timeline';

/** Handlers with which administrators write to many members at once. */
export const messageHandlers: Pick<
  Handlers<MembersCenterMethods>,
  'sendDirectMessage' | 'sendEmailTemplate'
> = {
  sendDirectMessage: ({ message, targetUrl, userAccountIds }, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can do this');
    refuseUnless(message.trim(), 'A notification needs a text');
    return { sent: notifyMembers(session, userAccountIds, { message, targetUrl }) };
  },

  sendEmailTemplate: ({ userAccountIds, emailSubject: subject, emailText: text }, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can do this');
    refuseUnless(subject.trim() && text.trim(), 'An email needs a subject and a text');
    const readers = membersAmong(userAccountIds, session);
    const choice = { unlessStopped: 'stopBrivelMailTimestamp' } as const;
    const emailedUserAccountIds = sendLetter(session, readers, freeTextLetter, { subject, text }, choice);
    storeLetter(session, { to: readers, reached: emailedUserAccountIds, subject, text });
    return emailedUserAccountIds.length ? { emailedUserAccountIds } : {};
  },
};

/** Notifies members in the app. Returns how many of them are reached, themselves or through a guardian. */
export function notifyMembers(
  session: Session,
  userAccountIds: readonly (UntrustedId | number)[],
  directMessage: { message: string; targetUrl?: string | undefined },
): number {
  const members = reachableMembersAmong(session, userAccountIds).map(({ userAccountId }) => userAccountId);
  const readers = recipientsOf(session, members);
  for (const reader of readers) {
    reader.notify('created', { contentType: 'DirectMessage', directMessage });
  }
  return new Set(readers.flatMap(({ concernedUserIds }) => concernedUserIds)).size;
}

/** The accepted members among these ids, each of them once. */
const membersAmong = (ids: readonly (UntrustedId | number)[], session: Session): number[] =>
  acceptedMembersAmong(session, ids).map(({ userAccountId }) => userAccountId);
