import { localCaptchaToken } from '@common/captcha-token';
import { isMailAddress } from '@common/mail-address';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { explainWhereCodeWent } from '../contacts/sign-in-changes';
import { refuseUnless, type PathRequest, type Paths } from '../handlers';
import { publicClubRecord } from '../session/clubs';
import { parseForm } from '../shapes';
import type { World } from '../world';
import {
  accountForOwner,
  accountWithEmail,
  addressForCode,
  findOrCreateConfirmedAccount,
  registeredAccount,
} from './accounts';

const EMAIL_CODE_PURPOSE = 'reads ';

/** The paths for signing in and registering with a code by email. */
export function oneTimeCodePaths(world: World): Paths {
  const send = ({ fields, language }: PathRequest, action: string, known: boolean): OneTimeAnswer => {
    refuseUnless(
      fields['recaptchaToken'] === localCaptchaToken(action),
      'We couldn’t check that you’re a person. Please try again.',
    );
    const email = parseEmail(fields['email']);
    refuseUnless(email, 'No address');
    const account = (known ? accountWithEmail : registeredAccount)(world, email);
    if (!!account !== known) {
      return { result: known ? 'please_use_register' : 'please_use_login' };
    }

    const proves = EMAIL_CODE_PURPOSE + email;
    const last = world.mustWaitForCode(proves) && world.issuedCodes.get(proves);
    if (last) return { result: 'sent_email', aLen: last.code.length };

    const { code, secret } = world.issueCode(proves, world.nextCodeLength(proves));
    const { targetPage = '' } = parseForm('codeTarget', fields['dataMap']);
    const link = targetPage.startsWith('/welcome/') && `${world.origin}${targetPage}/${secret}`;
    const place = account ? addressForCode(world, account, email) : email;
    world.outbox.sendMessage(place, createCodeMessage(code, language, link));
    if (account && place !== email) {
      explainWhereCodeWent(world, account, email, language);
    }
    return { result: 'sent_email', aLen: code.length };
  };

  return {
    'POST /brivel/Login/SendOneTimeLogin.do': (request) => send(request, 'SendOneTimeLogin', true),
    'POST /brivel/Login/SendOneTimeRegister.do': (request) => send(request, 'SendOneTimeRegister', false),
    'POST /brivel/Login/CheckOneTimeLogin.do': ({ query }): OneTimeCheck => {
      const code = query.get('otc') ?? '';
      // The link in the email may be opened in another browser, which doesn’t know the email address.
      const asked = world.codeKeyOfSecret(code) ?? EMAIL_CODE_PURPOSE + parseEmail(query.get('email') ?? '');
      const found = world.redeemCode(asked, code);
      if (found !== 'right') return { refused: found };

      const account = findOrCreateConfirmedAccount(world, asked.slice(EMAIL_CODE_PURPOSE.length));
      const { userAccountId } = account;
      return {
        user: { ...accountForOwner(account), userHash: world.createCredential(userAccountId) },
        clubs: world.clubsOf(userAccountId).map(publicClubRecord),
      };
    },
  };
}

/** The email or text message with a one-time code. */
export function createCodeMessage(
  code: string,
  language: PathRequest['language'],
  link: string | false = false,
) {
  const isSpanish = language === 'es';
  const subject = isSpanish ? `${code} es tu código de Brivel` : `${code} is your Brivel code`;
  const time = isSpanish
    ? 'Solo se puede usar una vez y caduca en 15 minutos.'
    : 'You can use it once, within 15 minutes.';
  const open = link && `\n\n${isSpanish ? 'O ábrelo aquí' : 'Or open it here'}: ${link}`;
  const text = isSpanish ? `Tu código de un solo uso es ${code}.` : `Your one-time code is ${code}.`;
  return { subject, text: `${text} ${time}${open || ''}`, short: `${subject}. ${time}${open || ''}` };
}

function parseEmail(text = ''): string {
  const email = text.trim().toLowerCase();
  return isMailAddress(email) ? email : '';
}
