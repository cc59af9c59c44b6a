import type { SignUpMethods } from '@common/wire/sign-up';
import { allow, type Handlers, insist } from '../handlers';

/** A phone signs in the browser that shows a QR code. */
export const qr: Handlers<SignUpMethods> = {
  qrLogin: allow('account', ({ qrId, targetUser }, { world, userId, club }) => {
    // A code that names a member carries that member's own credential.
    const target = targetUser ?? { userAccountId: userId, userHash: world.userHash(userId) };
    const { userAccountId } = target;
    insist(target.userHash === world.userHash(Number(userAccountId)), 'This code names nobody');
    const adminLogin = Number(userAccountId) !== userId;
    const data = { qrId, targetUser: target, ...(adminLogin && { adminLogin }) };
    const told = world.deliver({ method: 'qrLogin', club, data, qrId });
    insist(told, 'Nobody waits with this code any more. Load the page again for a new one.');
    return {};
  }),
  doneWithQR: allow('account', () => ({})),
};
