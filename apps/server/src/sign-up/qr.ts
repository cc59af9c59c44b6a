import type { CodeProof, SignUpMethods } from '@common/wire/sign-up';
import { canOpenAppAs, issueOfficersPass } from '../contacts/members';
import { allow, type Handlers, refuseUnless, Session } from '../handlers';
import type { Pass } from '../world';

/** Signs in a browser that shows a QR code, when a phone scans it. */
export const qrHandlers: Handlers<SignUpMethods> = {
  qrLogin: allow('account', ({ qrId, targetUser }, session) => {
    const { world, userId, user, club } = session;
    // Administrators can also scan the link of another member, to sign in as this member.
    const memberLink = targetUser && world.passFor(targetUser.userHash);
    refuseUnless(!targetUser || memberLink?.purpose === 'link', 'This code isn’t valid');
    const canSignIn = !memberLink || !!user.isSupportUser || canSignInAs(session, memberLink);
    refuseUnless(
      canSignIn,
      'Only administrators can sign in as somebody else, and only if that person has no more rights than they do',
    );
    // The browser gets its own credential, so that logging out there doesn’t affect the phone.
    const browserLogin = memberLink
      ? createMemberLogin(session, memberLink)
      : { userAccountId: userId, userHash: world.createCredential(userId) };
    const data = { qrId, targetUser: browserLogin, ...(memberLink && { adminLogin: true }) };
    const isBrowserWaiting = world.sendPush({ method: 'qrLogin', club, data, qrId });
    refuseUnless(isBrowserWaiting, 'This code has expired. Please reload the page to get a new one.');
    return {};
  }),
  doneWithQR: allow('account', () => ({})),
};

function canSignInAs({ world, userId }: Session, { club, userAccountId }: Pass): boolean {
  const isMember = !!world.membership(club, userId);
  const sessionInClub = new Session(world, userId, club);
  return isMember && canOpenAppAs(sessionInClub, userAccountId);
}

function createMemberLogin({ world, userId }: Session, { userAccountId, club }: Pass): CodeProof {
  return { userAccountId, userHash: issueOfficersPass({ world, club, userId }, userAccountId, 'assume') };
}
