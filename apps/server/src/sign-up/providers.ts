import { fullName } from '@common/members';
import type { SocialAnswer, SocialSignIn } from '@common/wire/sign-up';
import { FileResponse, refuseUnless, type PathRequest, type Paths } from '../handlers';
import { escapeHtml, externalServicePage } from '../outbox/outside-frame';
import { publicClubRecord } from '../session/clubs';
import { areaState, type World } from '../world';
import { accountForOwner, addressForCode, findOrCreateConfirmedAccount, registeredAccount } from './accounts';

/** A person in the words of Google, Apple or Facebook. */
interface Identity {
  provider: string;
  id: string;
  email: string;
  givenName: string;
  familyName: string;
}

const providerIdentitiesOf = areaState(() => ({
  /** The people who have signed in with a provider, by the code that the app got. */
  proven: new Map<string, Identity>(),
  /**
   * A credential of the linked account, by provider and id. If the account’s credentials are renewed, the link ends.
   */
  linked: new Map<string, string>(),
}));

const providerNames: Record<string, string> = { google: 'Google', apple: 'Apple', facebook: 'Facebook' };

/** The paths for signing in with an account of another provider, and a page that stands in for the provider. */
export function providerPaths(world: World): Paths {
  const identities = providerIdentitiesOf(world);

  const answer =
    (as: 'login' | 'register') =>
    (request: PathRequest): SocialAnswer => {
      const { type, authorizationCode = '' } = request.fields as unknown as SocialSignIn;
      // Only the provider’s data counts, and not what the app says about the person.
      const identity = identities.proven.get(authorizationCode);
      refuseUnless(identity?.provider === type, 'The provider does not know this person');
      const link = `${identity.provider} ${identity.id}`;
      const linked = world.accounts.get(world.ownerOf(identities.linked.get(link) ?? ''));
      const known = linked ?? registeredAccount(world, identity.email);

      if (as === 'login' && !known) return { error: 'please register first' };
      if (!linked && known && addressForCode(world, known, identity.email) !== identity.email) {
        return { error: 'please use your phone' };
      }
      if (as === 'register' && known) {
        return { error: { userAccountId: known.userAccountId, email: known.email } };
      }

      const account = linked ?? findOrCreateConfirmedAccount(world, identity.email);
      account.firstName ||= identity.givenName;
      account.lastName ||= identity.familyName;
      identities.linked.set(link, world.sharedCredentialOf(account.userAccountId));
      const user = { ...accountForOwner(account), userHash: world.createCredential(account.userAccountId) };
      const clubs = world.clubsOf(account.userAccountId).map(publicClubRecord);
      if (as === 'login') return { user, clubs, ...(!clubs.length && { result: 'in_pending_club' }) };
      return { user, ...(!clubs.length && { info: 'New user to pending club' }) };
    };

  return {
    'POST /brivel/GoogleLogin.do': answer('login'),
    'POST /brivel/GoogleRegister.do': answer('register'),
    'POST /brivel/AppleLogin.do': answer('login'),
    'POST /brivel/AppleRegister.do': answer('register'),
    'POST /brivel/FacebookLogin.do': answer('login'),
    'POST /brivel/FacebookRegister.do': answer('register'),

    'GET /outside/sign-in': ({ query }) => {
      const provider = query.get('client_id') ?? '';
      refuseUnless(providerNames[provider], 'Nobody of that name signs people in');
      const state = query.get('state') ?? '';
      const link = (fields: Record<string, string>, text: string) =>
        `<li class="card"><a href="${world.origin}/assets/signed-in.html#${escapeHtml(String(new URLSearchParams({ ...fields, state })))}">${escapeHtml(text)}</a></li>`;
      const people = ['Noor Haddad', 'Wren Ito', 'Gwen Price'].flatMap((name) => {
        const known = [...world.accounts.values()].find((one) => fullName(one) === name);
        return known ? [{ email: known.email, givenName: known.firstName, familyName: known.lastName }] : [];
      });
      const stranger = { email: `sam.${provider}@people.example`, givenName: 'Sam', familyName: 'Newcomer' };
      const rows = [...people, stranger].map((person) => {
        const identity = { ...person, provider, id: `${provider}-${person.email}` };
        const code = crypto.randomUUID();
        identities.proven.set(code, identity);
        return link(
          { code, id_token: createIdToken(identity) },
          `${person.givenName} ${person.familyName}, ${person.email}`,
        );
      });
      return new FileResponse(
        'text/html',
        externalServicePage(
          providerNames[provider],
          `This is the local server’s version of ${providerNames[provider]}. Who are you?`,
          `<ol>${rows.join('')}${link({ error: 'access_denied' }, 'Cancel')}</ol>`,
        ),
      );
    },
  };
}

function createIdToken({ id, email, givenName, familyName }: Identity): string {
  const claims = { sub: id, email, given_name: givenName, family_name: familyName };
  return `local.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.unsigned`;
}
