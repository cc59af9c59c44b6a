import type { MembersCenterMethods } from '@common/wire/members-center';
import { directoryOf } from '../contacts/state';
import { type Handlers, insist } from '../handlers';

/** The mail that brings somebody into a club. Its two paragraphs may be the club's own. */
export const invitationMail = `<html><body class="mail">
<h1 style="font-size:22px;font-weight:bold;margin-bottom:16px">!{clubName}</h1>
<p style="margin-bottom:16px">Hello !{firstName},</p>
<p id="first" style="margin-bottom:16px">!{clubName} now runs its teams, matches and payments with Brivel, and you are on the list.</p>
<p id="second" style="margin-bottom:16px">Please look through your details first. After that you can install the app.</p>
<p style="margin-bottom:16px"><strong id="action">Check my details</strong></p>
<p>Sent with Brivel</p>
</body></html>`;

export const inviteHandlers: Handlers<MembersCenterMethods> = {
  inviteEmails: ({ isSeasonOptIn, userAccountIds, subject, paragraphs }, session) => {
    const { world, club, clubRecord, userId } = session;
    insist(session.administrator, 'Only administrators may do this');
    insist(subject.trim() && paragraphs.some((text) => text.trim()), 'An e-mail needs a subject and a text');
    const isTest = !userAccountIds.length;
    const readers = [...new Set(isTest ? [userId] : userAccountIds)].flatMap((id) => {
      const member = world.membership(club, id);
      const account = world.accounts.get(id);
      return member && account?.email ? { member, account } : [];
    });
    const { addresses } = directoryOf(world);
    for (const { member, account } of readers) {
      const action = isSeasonOptIn ? 'Tell us whether you stay' : 'Check your details';
      const text = [`Hello ${account.firstName},`, ...paragraphs, action].join('\n\n');
      world.outbox.mail(account.email, subject.replaceAll('!{clubName}', clubRecord.title), text);
      if (isTest || isSeasonOptIn) continue;
      addresses.set(member.addressId, {
        ...addresses.get(member.addressId),
        invitationDateTimestamp: Date.now(),
      });
      member.edited = Date.now();
    }
    return { sent: readers.length };
  },
};
