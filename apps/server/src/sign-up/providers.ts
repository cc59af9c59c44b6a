import { fullName } from '@common/members';
import type { SocialAnswer, SocialSignIn } from '@common/wire/sign-up';
import { areaState } from '../area-state';
import { FileResponse, refuseUnless, type PathRequest, type Paths } from '../handlers';
import { createExternalServicePage, escapeHtml } from '../outbox/outside-frame';
import { publicClubRecord } from '../session/clubs';
import type { Account, World } from '../world';
import { accountForOwner, addressForCode, findOrCreateConfirmedAccount, registeredAccount } from './accounts';

/** A person as Google, Apple or Facebook describes them. */
interface Identity {
  provider: string;
  id: string;
  email: string;
  givenName: string;
  familyName: string;
}

const providerIdentitiesOf = areaState(() => ({
  /** The people who have signed in with a provider, by the code that the app got. */
  identityByCode: new Map<string, Identity>(),
  /**
   * The credential of the account that is linked to a person at a provider, by the provider and the person’s id there.
   * The link ends when the account’s credentials are renewed.
   */
  linkedCredentials: new Map<string, string>(),
}));

const providerNames: Record<string, string> = { google: 'Google', apple: 'Apple', facebook: 'Facebook' };

/** The paths for signing in with an account of another provider, and a page that stands in for the provider. */
export const providerPaths = (world: World): Paths => ({
  'POST /brivel/GoogleLogin.do': (request) => signIn(world, request, 'login'),
  'POST /brivel/GoogleRegister.do': (request) => signIn(world, request, 'register'),
  'POST /brivel/AppleLogin.do': (request) => signIn(world, request, 'login'),
  'POST /brivel/AppleRegister.do': (request) => signIn(world, request, 'register'),
  'POST /brivel/FacebookLogin.do': (request) => signIn(world, request, 'login'),
  'POST /brivel/FacebookRegister.do': (request) => signIn(world, request, 'register'),

  'GET /outside/sign-in': ({ query }) => {
    const provider = query.get('client_id') ?? '';
    const providerName = providerNames[provider];
    refuseUnless(providerName, 'Nobody of that name signs people in');
    const state = query.get('state') ?? '';
    const { identityByCode } = providerIdentitiesOf(world);
    const rows = demoIdentities(world, provider).map((identity) => {
      const code = crypto.randomUUID();
      identityByCode.set(code, identity);
      const { givenName, familyName, email } = identity;
      const text = `${givenName} ${familyName}, ${email}`;
      return createLinkRow(world, { code, id_token: createIdToken(identity), state }, text);
    });
    const cancelRow = createLinkRow(world, { error: 'access_denied', state }, 'Cancel');
    const question = `This is the local server’s version of ${providerName}. Who are you?`;
    const page = createExternalServicePage(providerName, question, `<ol>${rows.join('')}${cancelRow}</ol>`);
    return new FileResponse('text/html', page);
  },
});

function signIn(world: World, { fields }: PathRequest, purpose: 'login' | 'register'): SocialAnswer {
  const { identityByCode, linkedCredentials } = providerIdentitiesOf(world);
  const { type, authorizationCode = '' } = fields as unknown as SocialSignIn;
  // Only use what the provider says about the person, because the app could send false data.
  const identity = identityByCode.get(authorizationCode);
  refuseUnless(identity?.provider === type, 'The provider does not know this person');
  const identityKey = `${identity.provider} ${identity.id}`;
  const linkedAccountId = world.ownerOf(linkedCredentials.get(identityKey) ?? '');
  const linkedAccount = world.accounts.get(linkedAccountId);
  const existingAccount = linkedAccount ?? registeredAccount(world, identity.email);

  if (purpose === 'login' && !existingAccount) return { error: 'please register first' };
  const isFoundByEmail = !!existingAccount && !linkedAccount;
  if (isFoundByEmail && !areCodesSentTo(world, existingAccount, identity.email)) {
    return { error: 'please use your phone' };
  }
  if (purpose === 'register' && existingAccount) {
    const { userAccountId, email } = existingAccount;
    return { error: { userAccountId, email } };
  }

  const account = linkedAccount ?? findOrCreateConfirmedAccount(world, identity.email);
  account.firstName ||= identity.givenName;
  account.lastName ||= identity.familyName;
  linkedCredentials.set(identityKey, world.sharedCredentialOf(account.userAccountId));
  return createAnswer(world, account, purpose);
}

/**
 * Whether sign-in codes for this email address are really sent there. If the account’s owner has only confirmed other
 * addresses, this one may belong to a stranger, and gets no codes.
 */
const areCodesSentTo = (world: World, account: Account, email: string): boolean =>
  addressForCode(world, account, email) === email;

function createAnswer(world: World, account: Account, purpose: 'login' | 'register'): SocialAnswer {
  const { userAccountId } = account;
  const user = { ...accountForOwner(account), userHash: world.createCredential(userAccountId) };
  const clubs = world.clubsOf(userAccountId).map(publicClubRecord);
  const hasClub = clubs.length > 0;
  if (purpose === 'login') {
    return hasClub ? { user, clubs } : { user, clubs, result: 'in_pending_club' };
  }
  return hasClub ? { user } : { user, info: 'New user to pending club' };
}

/** The people whom the demo’s provider knows: some members, and somebody who has no account yet. */
function demoIdentities(world: World, provider: string): Identity[] {
  const demoNames = ['Noor Haddad', 'Wren Ito', 'Gwen Price'];
  const accounts = [...world.accounts.values()];
  const members = demoNames
    .map((name) => accounts.find((account) => fullName(account) === name))
    .filter((account) => account !== undefined)
    .map(({ email, firstName, lastName }) => ({ email, givenName: firstName, familyName: lastName }));
  const stranger = { email: `sam.${provider}@people.example`, givenName: 'Sam', familyName: 'Newcomer' };
  return [...members, stranger].map((person) => ({
    ...person,
    provider,
    id: `${provider}-${person.email}`,
  }));
}

/** A row with a link that returns to the app with these fields. */
function createLinkRow({ origin }: World, fields: Record<string, string>, text: string): string {
  const parameters = new URLSearchParams(fields).toString();
  const address = `${origin}/assets/signed-in.html#${escapeHtml(parameters)}`;
  return `<li class="card"><a href="${address}">${escapeHtml(text)}</a></li>`;
}

function createIdToken({ id, email, givenName, familyName }: Identity): string {
  const claims = { sub: id, email, given_name: givenName, family_name: familyName };
  return `local.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.unsigned`;
}
