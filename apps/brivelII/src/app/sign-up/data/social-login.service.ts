import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import {
  type Provider,
  type ProviderAccount,
  ProviderSignInService,
} from '@app/platform/data/provider-sign-in.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { CurrentUser } from '@common/wire/session';
import type { SocialAnswer, SocialSignIn } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { firstValueFrom } from 'rxjs';

/** The person's choice to stay signed in, two options for the server, and whether to open the app afterwards. */
type SignInFlags = [rememberMe: boolean, syncCm: boolean, preClub: boolean, forward?: boolean];

interface AppleResult {
  response: {
    identityToken?: string;
    user?: string;
    authorizationCode?: string;
    email?: string;
    givenName?: string;
    familyName?: string;
  };
}

const paths = {
  google: { login: '/brivel/GoogleLogin.do', register: '/brivel/GoogleRegister.do' },
  apple: { login: '/brivel/AppleLogin.do?dec=none', register: '/brivel/AppleRegister.do' },
  facebook: { login: '/brivel/FacebookLogin.do', register: '/brivel/FacebookRegister.do' },
};

/** Signs people in with an account at Google, Apple or Facebook, or creates an account for them. */
@Injectable({ providedIn: 'root' })
export class SocialLoginService {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(PlatformService);
  private readonly providerSignIn = inject(ProviderSignInService);
  private readonly account = inject(UserAccountService);

  /** The last person who signed in with Apple, which sends the name and email address only the first time. */
  private lastSocialLogin?: { identity: string; record: SocialSignIn };

  /** Signs in with a provider. Returns undefined if this fails, or if the person has no club yet. */
  async signIn(
    provider: Provider,
    as: 'login' | 'register',
    ...flags: SignInFlags
  ): Promise<CurrentUser | undefined> {
    const record = await this.signInAtProvider(provider, flags);
    return record && this.sendToServer(provider, as, record, flags);
  }

  async nativeGoogleSignIn(...flags: SignInFlags): Promise<SocialSignIn | undefined> {
    return this.signInAtProvider('google', flags);
  }

  castApple({ response }: AppleResult, ...flags: SignInFlags): SocialSignIn {
    const identity = response.user || response.identityToken || '';
    const known = this.lastSocialLogin?.identity === identity ? this.lastSocialLogin.record : undefined;
    const record: SocialSignIn = {
      ...this.createRecord('apple', flags),
      identityToken: response.identityToken || response.user,
      authorizationCode: response.authorizationCode ?? known?.authorizationCode,
      givenName: known?.givenName || response.givenName,
      familyName: known?.familyName || response.familyName,
      email: response.email || known?.email,
      redirectUri: `${location.origin}/assets/signed-in.html`,
    };
    this.lastSocialLogin = { identity, record };
    return record;
  }

  loginGoogleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('google', 'login', record, flags);
  loginAppleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('apple', 'login', record, flags);
  registerGoogleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('google', 'register', record, flags);
  registerAppleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('apple', 'register', record, flags);

  async genericError(error: unknown): Promise<void> {
    const text = `${error instanceof Error ? error.message : JSON.stringify(error)}`;
    if (text.includes('not signed in') || text.includes('popup_closed')) return;

    const known = { popup_blocked: 'blocked', 'please use your phone': 'byPhone' };
    const [, reason = 'failed'] = Object.entries(known).find(([name]) => text.includes(name)) ?? [];
    const message = `signUp.social.${reason}`;
    void this.alerts.showMessage(undefined, message);
  }

  private async signInAtProvider(provider: Provider, flags: SignInFlags): Promise<SocialSignIn | undefined> {
    try {
      const account = await this.providerSignIn.signIn(provider);
      return provider === 'apple'
        ? this.castApple(appleResult(account), ...flags)
        : { ...this.createRecord(provider, flags), ...recordOf(account) };
    } catch (error) {
      await this.genericError(error);
      return undefined;
    }
  }

  private async sendToServer(
    provider: Provider,
    as: 'login' | 'register',
    record: SocialSignIn,
    flags: SignInFlags,
    turned = false,
  ): Promise<CurrentUser | undefined> {
    const ask = () => firstValueFrom(this.http.postJsonContent<SocialAnswer>(paths[provider][as], record));
    let answer: SocialAnswer;
    try {
      answer = await this.loader.withLoader(ask);
    } catch {
      await this.genericError('No answer');
      return undefined;
    }
    const { user, clubs, error, result, info } = answer;
    const isThere = typeof error === 'object' && !!error.userAccountId && !!error.email;
    // The person may have tried to sign in without an account, or to register with an existing one. Then try the other
    // request once.
    if ((error === 'please register first' || isThere) && !turned) {
      return this.sendToServer(provider, as === 'login' ? 'register' : 'login', record, flags, true);
    }
    if (error || !user?.userAccountId || !user.userHash) {
      await this.genericError(error === 'please use your phone' ? error : 'Not accepted');
      return undefined;
    }

    const hasNoClub = as === 'login' ? result === 'in_pending_club' || !clubs?.length : !!info;
    if (hasNoClub) {
      this.account.pendingUser = user;
      await this.navigation.navigateForward('/welcome/create');
      return undefined;
    }

    const [rememberMe, , , forward = true] = flags;
    const { userAccountId, userHash } = user;
    const details = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    await this.account.login(details, rememberMe, forward);
    return user;
  }

  private createRecord(
    type: Provider,
    [rememberMe, syncCm, preClub, forward = true]: SignInFlags,
  ): SocialSignIn {
    return { type, rememberMe, syncCm, preClub, forward, isApp: this.platform.isNative };
  }
}

function recordOf(account: ProviderAccount): Partial<SocialSignIn> {
  const { id, serverAuthCode, email, givenName, familyName, imageUrl, idToken } = account;
  return {
    identityToken: id,
    authorizationCode: serverAuthCode,
    email,
    givenName,
    familyName,
    imageUrl,
    authentication: { idToken },
  };
}

function appleResult({
  id,
  serverAuthCode,
  email,
  givenName,
  familyName,
  idToken,
}: ProviderAccount): AppleResult {
  return {
    response: {
      identityToken: idToken,
      user: id,
      authorizationCode: serverAuthCode,
      email,
      givenName,
      familyName,
    },
  };
}
