import type { SignUpMethods } from '@common/wire/sign-up';
import { canOpenAppAs } from '../contacts/members';
import { allow, type Handlers, refuseUnless, Session } from '../handlers';
import { createPass } from '../passes';

/** Signs in a browser that shows a QR code, when a phone scans it. */
export const qrHandlers: Handlers<SignUpMethods> = {
  qrLogin: allow('account', ({ qrId, targetUser }, session) => {
    const { world, userId, user, club } = session;
    const link = targetUser && world.passFor(targetUser.userHash);
    refuseUnless(!targetUser || link?.purpose === 'link', 'This code isn’t valid');
    const there = link && new Session(world, userId, link.club);
    const isInside = there && world.membership(link.club, userId);
    const mayDo = !link || user.isSupportUser || (isInside && canOpenAppAs(there, link.userAccountId));
    refuseUnless(
      mayDo,
      'Only administrators can sign in as somebody else, and only if that person has no more rights than they do',
    );
    // The browser gets its own credential, so that logging out there doesn’t affect the phone.
    const target = link
      ? {
          userAccountId: link.userAccountId,
          userHash: world.issuePass(createPass('assume', link.userAccountId, link.club)),
        }
      : { userAccountId: userId, userHash: world.createCredential(userId) };
    const data = { qrId, targetUser: target, ...(link && { adminLogin: true }) };
    const told = world.sendPush({ method: 'qrLogin', club, data, qrId });
    refuseUnless(told, 'This code has expired. Please reload the page to get a new one.');
    return {};
  }),
  doneWithQR: allow('account', () => ({})),
};
