import { websiteLanguage } from '@common/site-pages';
import type { CodeProof, SignUpMethods } from '@common/wire/sign-up';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { canOpenAppAs, issueOfficersPass } from '../contacts/members';
import { allow, FileResponse, type Handlers, type Paths, refuseUnless, Session } from '../handlers';
import { safeName } from '../letters';
import { removePushToken } from '../newsfeed/push-tokens';
import { createExternalFormPage } from '../payments/checkout/outside-page';
import type { Pass, World } from '../world';
import { firstAddressesOf, mayNeedGuardian } from './accounts';
import { computerSignedInLetter, logOutPages } from './letters';

/** The credentials of computers that were signed in with a QR code, by the secret in the link that logs them out. */
const computerCredentialsOf = areaState(() => new Map<string, string>());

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
    if (!memberLink) {
      reportSignedInComputer(session, browserLogin.userHash);
    }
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

/**
 * Tells somebody that a computer was signed in as them, and also the guardians of a child. Anybody who has held the phone
 * for a moment could have done this.
 */
function reportSignedInComputer({ world, user, club }: Session, credential: string): void {
  const secret = randomUUID();
  computerCredentialsOf(world).set(secret, credential);
  const link = `${world.origin}${LOG_OUT_PATH}${secret}`;
  const clubRecord = world.clubs.get(club) ?? world.clubsOf(user.userAccountId)[0];
  const language = clubRecord ? websiteLanguage(clubRecord) : 'en';
  const letter = computerSignedInLetter[language]({ name: safeName(user.firstName), link });

  const guardianIds = mayNeedGuardian(user)
    ? world.openedMembershipsOf(user.userAccountId).flatMap((member) => member.guardianIds)
    : [];
  const readers = [user, ...guardianIds.flatMap((id) => world.accounts.get(id) ?? [])];
  for (const address of new Set(firstAddressesOf(world, readers))) {
    world.outbox.sendMessage(address, letter);
  }
}

const LOG_OUT_PATH = '/brivel/computer/logOut/';

export const qrPaths = (world: World): Paths => {
  const findCredential = (secret: string): string => {
    const credential = computerCredentialsOf(world).get(secret);
    refuseUnless(credential, 'This link is no longer valid');
    return credential;
  };
  return {
    // Some email programs open all links to check them. So opening this page changes nothing, and only its button does.
    [`GET ${LOG_OUT_PATH}`]: ({ subpath: secret, language }) => {
      findCredential(secret);
      const { question, explanation, button } = logOutPages[language];
      const page = createExternalFormPage(question, explanation, { yes: button }, language);
      return new FileResponse('text/html', page);
    },
    [`POST ${LOG_OUT_PATH}`]: ({ subpath: secret, language }) => {
      const credential = findCredential(secret);
      world.endCredential(credential);
      removePushToken(world, credential);
      const { done, doneExplanation } = logOutPages[language];
      return new FileResponse('text/html', createExternalFormPage(done, doneExplanation, {}, language));
    },
  };
};
