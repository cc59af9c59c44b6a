import { fullName } from '@common/members';
import { registrationLinkFor } from '@common/registration-link';
import type { MembersCenterMethods } from '@common/wire/members-center';
import { directoryOf } from '../contacts/state';
import { anyOf } from '../doors';
import { type Handlers, insist, type Session } from '../handlers';
import { asName, withoutLinks, writeTo } from '../letters';
import { linkFor } from '../passes';
import { invitationLetter, ownLetter } from './letters';

/** Leads a member, or who answers for them, to their own form. */
function formOf({ world, club }: Session, userAccountId: number): string {
  const userHash = world.issuePass(linkFor('registration', userAccountId, club));
  return world.origin + registrationLinkFor({ club, userAccountId, userHash });
}

/** False for who can't be reached, neither themselves nor through their parents. */
export function invite(session: Session, userAccountId: number): boolean {
  const values = { from: asName(fullName(session.user)), link: formOf(session, userAccountId) };
  const choice = { invites: true, texts: true };
  return writeTo(session, [userAccountId], invitationLetter, values, choice).length > 0;
}

export const inviteHandlers: Handlers<MembersCenterMethods> = {
  inviteEmails: ({ isSeasonOptIn, userAccountIds, subject, paragraphs }, session) => {
    const { world, club, clubRecord, userId } = session;
    insist(session.administrator, 'Only administrators may do this');
    insist(subject.trim() && paragraphs.some((text) => text.trim()), 'An email needs a subject and a text');
    const isTest = !userAccountIds.length;
    const { addresses } = directoryOf(world);
    let sent = 0;
    // Anybody can make a club and invite anybody to it, in words of their own.
    const own = isSeasonOptIn ? paragraphs : paragraphs.map(withoutLinks);
    const isAsked = isTest ? (id: number) => id === userId : anyOf(userAccountIds);
    for (const member of world.members(club).filter(({ userAccountId }) => isAsked(userAccountId))) {
      const id = member.userAccountId;
      const letter = {
        subject: subject.replaceAll('!{clubName}', clubRecord.title),
        paragraphs: own,
        link: formOf(session, id) + (isSeasonOptIn ? '?season=true' : ''),
        asks: isSeasonOptIn ? ('stay' as const) : ('details' as const),
      };
      if (!writeTo(session, [id], ownLetter, letter, { invites: !isSeasonOptIn }).length) continue;
      sent++;
      if (isTest || isSeasonOptIn) continue;
      const known = addresses.get(member.addressId);
      addresses.set(member.addressId, { ...known, invitationDateTimestamp: Date.now() });
      member.edited = Date.now();
    }
    return { sent };
  },
};
