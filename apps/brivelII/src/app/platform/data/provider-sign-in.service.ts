import { Service } from '@angular/core';
import { Environment } from '@common/environment';
import { loadExternalScript } from './external-script';

export type Provider = keyof typeof Environment.signIn;

/** The account with which the person signed in at a provider. Not all providers return all fields. */
export interface ProviderAccount {
  id: string;
  email?: string;
  givenName?: string;
  familyName?: string;
  imageUrl?: string;
  /** The server uses this code to check the account with the provider. */
  serverAuthCode?: string;
  idToken?: string;
}

/** Apple returns the user's name and email only when they sign in for the first time. */
interface AppleReply {
  authorization: { code: string; id_token: string };
  user?: { email?: string; name?: { firstName?: string; lastName?: string } };
}

interface AppleId {
  auth: { init(options: object): void; signIn(): Promise<AppleReply> };
}

const POPUP_CHECK_INTERVAL_MS = 200;

/** Signs a person in with their account at Google, Apple or Facebook, in a popup window. */
@Service()
export class ProviderSignInService {
  /**
   * Opens the provider's popup. Call it directly after a tap, or the browser blocks the popup. It fails with
   * "popup_blocked", or with "not signed in" if the person closes the popup.
   */
  signIn(provider: Provider): Promise<ProviderAccount> {
    const usesAppleScript = provider === 'apple' && !!Environment.signIn.apple.clientId;
    return usesAppleScript ? this.signInWithApple() : this.signInWithPopup(provider);
  }

  private async signInWithPopup(provider: Provider): Promise<ProviderAccount> {
    const { address, clientId, scope } = Environment.signIn[provider];
    const state = crypto.randomUUID();
    const query = new URLSearchParams({
      client_id: clientId || provider,
      redirect_uri: `${location.origin}/assets/signed-in.html`,
      response_type: provider === 'facebook' && clientId ? 'token' : 'code id_token',
      prompt: 'select_account',
      nonce: crypto.randomUUID(),
      scope,
      state,
    });
    const popup = open(`${address}?${query}`, 'sign-in', 'popup,width=480,height=680');
    if (!popup) throw new Error('popup_blocked');

    const reply = await waitForProviderReply(popup);
    const isReplyToThisRequest = reply.get('state') === state;
    if (reply.has('error') || !isReplyToThisRequest) throw new Error('not signed in');

    const idToken = reply.get('id_token') ?? undefined;
    const claims = readTokenClaims(idToken);
    return {
      id: claims['sub'] ?? '',
      email: claims['email'],
      givenName: claims['given_name'],
      familyName: claims['family_name'],
      imageUrl: claims['picture'],
      serverAuthCode: reply.get('code') ?? reply.get('access_token') ?? undefined,
      idToken,
    };
  }

  /** Signs in with Apple's own script, because only this script returns the name of a new user. */
  private async signInWithApple(): Promise<ProviderAccount> {
    const { clientId, scope } = Environment.signIn.apple;
    await loadExternalScript(
      'https://appleid.cdn-apple.com/appleauth/static/jsapi/appleid/1/en_US/appleid.auth.js',
    );
    const { AppleID } = globalThis as unknown as { AppleID: AppleId };
    AppleID.auth.init({
      clientId,
      scope,
      redirectURI: `${location.origin}/assets/signed-in.html`,
      usePopup: true,
    });
    const { authorization, user } = await AppleID.auth.signIn();
    const claims = readTokenClaims(authorization.id_token);
    return {
      id: claims['sub'] ?? '',
      email: user?.email ?? claims['email'],
      givenName: user?.name?.firstName,
      familyName: user?.name?.lastName,
      serverAuthCode: authorization.code,
      idToken: authorization.id_token,
    };
  }
}

/** Waits until the provider has sent the popup back to the app's own domain. Fails if the person closes the popup. */
export function waitForProviderReply(popup: Window): Promise<URLSearchParams> {
  return new Promise((resolve, reject) => {
    const timer = setInterval(() => {
      const isClosed = popup.closed;
      const reply = isClosed ? undefined : readProviderReply(popup);
      if (!isClosed && !reply) return;

      clearInterval(timer);
      popup.close();
      if (reply) {
        resolve(reply);
      } else {
        reject(new Error('not signed in'));
      }
    }, POPUP_CHECK_INTERVAL_MS);
  });
}

/** The provider's reply, which is in the hash of the popup's address. It is undefined until the popup has returned. */
function readProviderReply(popup: Window): URLSearchParams | undefined {
  try {
    const { origin, hash } = popup.location;
    const hasReturned = origin === location.origin && !!hash;
    return hasReturned ? new URLSearchParams(hash.slice(1)) : undefined;
  } catch {
    // The popup still shows the provider's page, whose address can't be read.
    return undefined;
  }
}

/** Reads the fields of an ID token. Only the server checks its signature. */
function readTokenClaims(idToken = ''): Record<string, string | undefined> {
  const [, encodedClaims = ''] = idToken.split('.');
  if (!encodedClaims) return {};

  const base64 = encodedClaims.replace(/-/g, '+').replace(/_/g, '/');
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  return JSON.parse(new TextDecoder().decode(bytes));
}
