import type { SignUpMethods } from '@common/wire/sign-up';
import { allow, type Guarded, insist } from '../handlers';
import { linkFor } from '../passes';

/** A phone signs in the browser that shows a QR code. */
export const qr: Guarded<SignUpMethods> = {
  qrLogin: allow('account', ({ qrId, targetUser }, { world, userId, user, club }) => {
    const link = targetUser && world.passFor(targetUser.userHash);
    insist(!targetUser || link?.purpose === 'link', 'This code names nobody');
    const mayActAs = !link || user.isSupportUser || world.membership(link.club, userId)?.administrator;
    insist(mayActAs, 'Only administrators can sign in as somebody else');
    // The browser gets a credential of its own: logging out there leaves this device alone.
    const target = link
      ? {
          userAccountId: link.userAccountId,
          userHash: world.issuePass(linkFor('assume', link.userAccountId, link.club)),
        }
      : { userAccountId: userId, userHash: world.signIn(userId) };
    const data = { qrId, targetUser: target, ...(link && { adminLogin: true }) };
    const told = world.deliver({ method: 'qrLogin', club, data, qrId });
    insist(told, 'Nobody waits with this code any more. Load the page again for a new one.');
    return {};
  }),
  doneWithQR: allow('account', () => ({})),
};
