import { fullName } from '@common/members';
import { registrationLinkFor } from '@common/registration-link';
import type { MembersCenterMethods } from '@common/wire/members-center';
import { directoryOf } from '../contacts/state';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import {
  type LetterOptions,
  type LetterTemplate,
  type RecipientDetails,
  recipientsOf,
  safeName,
  withoutLinks,
} from '../letters';
import { createPass } from '../passes';
import { matchesAnyId } from '../record-access';
import { customEmail, invitationLetter } from './letters';

/** Creates a personal link to a member’s registration form, for the member or a guardian. */
export function createFormLink({ world, club }: Session, userAccountId: number, readerId: number): string {
  const userHash = world.issuePass({
    ...createPass('registration', userAccountId, club),
    recipientId: readerId,
  });
  return world.origin + registrationLinkFor({ club, userAccountId, userHash });
}

/** Sends everybody who reads a member’s letters a link to the member’s form. Returns false if nobody can be reached. */
function sendFormLink<Values extends object>(
  session: Session,
  userAccountId: number,
  letter: LetterTemplate<Values & { link: string } & RecipientDetails>,
  values: Values,
  { query = '', ...choice }: LetterOptions & { query?: string },
): boolean {
  const reached = recipientsOf(session, [userAccountId], choice).filter((reader) =>
    reader.send(letter, { ...values, link: createFormLink(session, userAccountId, reader.id) + query }),
  );
  return reached.length > 0;
}

/** Invites a member. Returns false if neither they nor their guardians can be reached. */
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
    refuseUnless(
      subject.trim() && paragraphs.some((text) => text.trim()),
      'An email needs a subject and a text',
    );
    const isTest = !userAccountIds.length;
    const { addresses } = directoryOf(world);
    let sent = 0;
    // Anybody can create a club and write to strangers, so links are removed from the text.
    const own = isSeasonOptIn ? paragraphs : paragraphs.map(withoutLinks);
    const isAsked = isTest ? (id: number) => id === userId : matchesAnyId(userAccountIds);
    for (const member of world.members(club).filter(({ userAccountId }) => isAsked(userAccountId))) {
      const id = member.userAccountId;
      const letter = {
        subject: subject.replaceAll('!{clubName}', clubRecord.title),
        paragraphs: own,
        asks: isSeasonOptIn ? ('stay' as const) : ('details' as const),
      };
      const choice = { invites: !isSeasonOptIn, query: isSeasonOptIn ? '?season=true' : '' };
      if (!sendFormLink(session, id, customEmail, letter, choice)) continue;
      sent++;
      if (isTest || isSeasonOptIn) continue;
      const known = addresses.get(member.addressId);
      addresses.set(member.addressId, { ...known, invitationDateTimestamp: Date.now() });
      member.edited = Date.now();
    }
    return { sent };
  },
};
