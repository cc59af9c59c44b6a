import { localCaptchaToken } from '@common/captcha-token';
import { isMailAddress } from '@common/mail-address';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { explainWhereCodeWent } from '../contacts/sign-in-changes';
import { refuseUnless, type PathRequest, type Paths } from '../handlers';
import { publicClubRecord } from '../session/clubs';
import { parseForm } from '../shapes';
import type { Account, World } from '../world';
import {
  accountForOwner,
  accountWithEmail,
  addressForCode,
  findOrCreateConfirmedAccount,
  registeredAccount,
} from './accounts';

/** A code by email is stored under this word, followed by the email address. */
const EMAIL_CODE_PREFIX = 'reads ';

/** The paths for signing in and registering with a code by email. */
export const oneTimeCodePaths = (world: World): Paths => ({
  'POST /brivel/Login/SendOneTimeLogin.do': (request): OneTimeAnswer => {
    refuseUnlessCaptchaSolved(request, 'SendOneTimeLogin');
    const email = parseEmail(request.fields['email']);
    const account = accountWithEmail(world, email);
    return account ? sendCode(world, request, email, account) : { result: 'please_use_register' };
  },
  'POST /brivel/Login/SendOneTimeRegister.do': (request): OneTimeAnswer => {
    refuseUnlessCaptchaSolved(request, 'SendOneTimeRegister');
    const email = parseEmail(request.fields['email']);
    const isRegistered = !!registeredAccount(world, email);
    return isRegistered ? { result: 'please_use_login' } : sendCode(world, request, email, undefined);
  },
  'POST /brivel/Login/CheckOneTimeLogin.do': ({ query }): OneTimeCheck => {
    const code = query.get('otc') ?? '';
    const enteredEmail = findEmail(query.get('email') ?? '');
    // The link in the email may be opened in another browser, which doesn’t know the email address.
    const codeKey = world.codeKeyOfSecret(code) ?? EMAIL_CODE_PREFIX + enteredEmail;
    const result = world.redeemCode(codeKey, code);
    if (result !== 'right') return { refused: result };

    const email = codeKey.slice(EMAIL_CODE_PREFIX.length);
    const account = findOrCreateConfirmedAccount(world, email);
    const { userAccountId } = account;
    return {
      user: { ...accountForOwner(account), userHash: world.createCredential(userAccountId) },
      clubs: world.clubsOf(userAccountId).map(publicClubRecord),
    };
  },
});

function refuseUnlessCaptchaSolved({ fields }: PathRequest, action: string): void {
  refuseUnless(
    fields['recaptchaToken'] === localCaptchaToken(action),
    'We couldn’t check that you’re a person. Please try again.',
  );
}

/**
 * Sends a code to this address. If the address isn’t confirmed, the code goes to a confirmed address of the same
 * account, if there is one.
 */
function sendCode(
  world: World,
  { fields, language }: PathRequest,
  email: string,
  account: Account | undefined,
): OneTimeAnswer {
  const codeKey = EMAIL_CODE_PREFIX + email;
  const previousCode = world.mustWaitForCode(codeKey) ? world.issuedCodes.get(codeKey) : undefined;
  if (previousCode) return { result: 'sent_email', aLen: previousCode.code.length };

  const { code, secret } = world.issueCode(codeKey, world.nextCodeLength(codeKey));
  const { targetPage = '' } = parseForm('codeTarget', fields['dataMap']);
  const isPageAllowed = targetPage.startsWith('/welcome/');
  const link = isPageAllowed ? `${world.origin}${targetPage}/${secret}` : '';
  const recipient = account ? addressForCode(world, account, email) : email;
  world.outbox.sendMessage(recipient, createCodeMessage(code, language, link));
  if (account && recipient !== email) {
    explainWhereCodeWent(world, account, email, language);
  }
  return { result: 'sent_email', aLen: code.length };
}

/** The email or text message with a one-time code. `link` can be used instead of the code. */
export function createCodeMessage(code: string, language: PathRequest['language'], link = '') {
  const isSpanish = language === 'es';
  const subject = isSpanish ? `${code} es tu código de Brivel` : `${code} is your Brivel code`;
  const codeText = isSpanish ? `Tu código de un solo uso es ${code}.` : `Your one-time code is ${code}.`;
  const validity = isSpanish
    ? 'Solo se puede usar una vez y caduca en 15 minutos.'
    : 'You can use it once, within 15 minutes.';
  const linkIntroduction = isSpanish ? 'O ábrelo aquí' : 'Or open it here';
  const linkText = link ? `\n\n${linkIntroduction}: ${link}` : '';
  return {
    subject,
    text: `${codeText} ${validity}${linkText}`,
    short: `${subject}. ${validity}${linkText}`,
  };
}

function parseEmail(text: string | undefined): string {
  const email = findEmail(text);
  refuseUnless(email, 'No address');
  return email;
}

/** Returns the address in lower case, or an empty text if it isn’t valid. */
function findEmail(text = ''): string {
  const email = text.trim().toLowerCase();
  return isMailAddress(email) ? email : '';
}
