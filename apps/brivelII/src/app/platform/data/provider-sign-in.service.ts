import { Injectable } from '@angular/core';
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

interface AppleReply {
  authorization: { code: string; id_token: string };
  user?: { email?: string; name?: { firstName?: string; lastName?: string } };
}

interface AppleId {
  auth: { init(options: object): void; signIn(): Promise<AppleReply> };
}

const POPUP_CHECK_INTERVAL_MS = 200;

/** Signs a person in with their account at Google, Apple or Facebook, in a popup window. */
@Injectable({ providedIn: 'root' })
export class ProviderSignInService {
  /**
   * Opens the provider's popup. Call it directly after a tap, or the browser blocks the popup. It fails with
   * "popup_blocked", or with "not signed in" if the person closes the popup.
   */
  signIn(provider: Provider): Promise<ProviderAccount> {
    return provider === 'apple' && Environment.signIn.apple.clientId
      ? this.signInWithApple()
      : this.signInWithPopup(provider);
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

    const answer = await waitForProviderReply(popup);
    if (answer.has('error') || answer.get('state') !== state) throw new Error('not signed in');

    const token = answer.get('id_token') ?? undefined;
    const said = readTokenClaims(token);
    return {
      id: said['sub'] ?? '',
      email: said['email'],
      givenName: said['given_name'],
      familyName: said['family_name'],
      imageUrl: said['picture'],
      serverAuthCode: answer.get('code') ?? answer.get('access_token') ?? undefined,
      idToken: token,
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
    return {
      id: readTokenClaims(authorization.id_token)['sub'] ?? '',
      email: user?.email ?? readTokenClaims(authorization.id_token)['email'],
      givenName: user?.name?.firstName,
      familyName: user?.name?.lastName,
      serverAuthCode: authorization.code,
      idToken: authorization.id_token,
    };
  }
}

/** Waits until the popup has returned to the app's own domain. The provider's reply is in the hash of the address. */
export function waitForProviderReply(popup: Window): Promise<URLSearchParams> {
  return new Promise((back, failed) => {
    const timer = setInterval(() => {
      const done = (end: () => void) => {
        clearInterval(timer);
        popup.close();
        end();
      };
      if (popup.closed) return done(() => failed(new Error('not signed in')));
      try {
        const { origin, hash } = popup.location;
        if (origin === location.origin && hash) {
          done(() => back(new URLSearchParams(hash.slice(1))));
        }
      } catch {
        // The popup still shows the provider's page, whose address can't be read.
      }
    }, POPUP_CHECK_INTERVAL_MS);
  });
}

/** Reads the fields of an ID token. Only the server checks its signature. */
function readTokenClaims(token = ''): Record<string, string | undefined> {
  const [, said = ''] = token.split('.');
  if (!said) return {};
  const bytes = Uint8Array.from(atob(said.replace(/-/g, '+').replace(/_/g, '/')), (sign) =>
    sign.charCodeAt(0),
  );
  return JSON.parse(new TextDecoder().decode(bytes));
}
