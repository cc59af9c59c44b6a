import { humanToken } from '@common/human-token';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { tellOfCode } from '../contacts/sign-in-changes';
import { insist, type PathRequest, type Paths } from '../handlers';
import { openRecord } from '../session/clubs';
import type { World } from '../world';
import { accountOf, codeGoesTo, provenAccount, registered } from './accounts';

const reads = 'reads ';

/** Signing in, and up, with nothing but an e-mail address. */
export function oneTimeCodePaths(world: World): Paths {
  const send = ({ fields, language }: PathRequest, action: string, known: boolean): OneTimeAnswer => {
    insist(
      fields['recaptchaToken'] === humanToken(action),
      'We couldn’t check that you’re a person. Please try again.',
    );
    const email = addressOf(fields['email']);
    insist(email, 'No address');
    const account = (known ? accountOf : registered)(world, email);
    if (!!account !== known) {
      return { result: known ? 'please_use_register' : 'please_use_login' };
    }
    const { code, secret } = world.issueCode(reads + email);
    const { targetPage = '' } = JSON.parse(fields['dataMap'] || '{}') as { targetPage?: string };
    const link = targetPage.startsWith('/welcome/') && `${world.origin}${targetPage}/${secret}`;
    const place = account ? codeGoesTo(world, account, email) : email;
    world.outbox.send(place, codeLetter(code, language, link));
    if (account && place !== email) tellOfCode(world, account, email, language);
    return { result: 'sent_email' };
  };

  return {
    'POST /brivel/Login/SendOneTimeLogin.do': (request) => send(request, 'SendOneTimeLogin', true),
    'POST /brivel/Login/SendOneTimeRegister.do': (request) => send(request, 'SendOneTimeRegister', false),
    'POST /brivel/Login/CheckOneTimeLogin.do': ({ query }): OneTimeCheck => {
      const code = query.get('otc') ?? '';
      // Who opens the link in the mail may do it in another browser, which doesn't know for whom it asked.
      const asked = world.provenBy(code) ?? reads + addressOf(query.get('email') ?? '');
      const found = world.redeemCode(asked, code);
      if (found !== 'right') return { refused: found };
      const account = provenAccount(world, asked.slice(reads.length));
      const { userAccountId } = account;
      return {
        user: { ...account, userHash: world.signIn(userAccountId) },
        clubs: world.clubsOf(userAccountId).map(openRecord),
      };
    },
  };
}

/** A mail, or a text message, with the code that proves who somebody is. */
export function codeLetter(code: string, language: PathRequest['language'], link: string | false = false) {
  if (language === 'es') {
    const text = `Tu código de un solo uso es ${code}. Vale una vez, durante un cuarto de hora.`;
    return {
      subject: `${code} es tu código de Brivel`,
      text: link ? `${text}\n\nO ábrelo aquí: ${link}` : text,
    };
  }
  const text = `Your one-time code is ${code}. It works once, for a quarter of an hour.`;
  return {
    subject: `${code} is your Brivel code`,
    text: link ? `${text}\n\nOr open it here: ${link}` : text,
  };
}

function addressOf(text = ''): string {
  const email = text.trim().toLowerCase();
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) ? email : '';
}
