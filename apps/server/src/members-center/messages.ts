import type { MembersCenterMethods } from '@common/wire/members-center';
import { type Handlers, insist, type Session } from '../handlers';
import { keepLetter } from '../manage-club/timeline';
import { notificationsOf } from '../newsfeed/notifications';

/** What administrators send to many members at once. */
export const messageHandlers: Pick<
  Handlers<MembersCenterMethods>,
  'sendDirectMessage' | 'sendEmailTemplate'
> = {
  sendDirectMessage: ({ message, targetUrl, userAccountIds }, session) => {
    insist(session.administrator, 'Only administrators can do this');
    insist(message.trim(), 'A notification needs a text');
    const members = membersAmong(userAccountIds, session);
    for (const id of members) {
      const news = { contentType: 'DirectMessage', directMessage: { message, targetUrl } };
      notificationsOf(session.world).add(id, session.club, 'created', [session.userId], Date.now(), news);
    }
    return { sent: members.length };
  },

  sendEmailTemplate: ({ userAccountIds, emailSubject: subject, emailText: text }, session) => {
    insist(session.administrator, 'Only administrators can do this');
    insist(subject.trim() && text.trim(), 'An e-mail needs a subject and a text');
    const { accounts, outbox } = session.world;
    const emailedUserAccountIds = membersAmong(userAccountIds, session).filter((id) => {
      const email = accounts.get(id)?.email;
      if (!email) return false;
      outbox.mail(email, subject, text, session.clubRecord);
      keepLetter(session, { to: id, subject, text });
      return true;
    });
    return emailedUserAccountIds.length ? { emailedUserAccountIds } : {};
  },
};

/** Each once. */
function membersAmong(ids: readonly number[], { world, club }: Session): number[] {
  return [...new Set(ids)].filter((id) => {
    const member = world.membership(club, id);
    return !!member && !member.waiting;
  });
}
