/*
 * Turns an account at a provider into a session in the app, in two stages. The provider's account
 * first becomes a SocialSignIn record, which is then posted to the path for that provider and
 * purpose. If the answer shows that the other purpose fits, the same record is posted once more to
 * the other path. An accepted person is then logged in, or sent to create a club if there is none
 * yet. Callers can run both stages with signIn, or obtain a record first and pass it on later.
 * Failures are reported here, and callers just get undefined.
 */
import { inject, Service } from '@angular/core';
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

type Purpose = 'login' | 'register';

/**
 * Looked up by provider and then by purpose, so a new purpose needs a path for each provider.
 */
const paths = {
  google: { login: '/brivel/GoogleLogin.do', register: '/brivel/GoogleRegister.do' },
  apple: { login: '/brivel/AppleLogin.do?dec=none', register: '/brivel/AppleRegister.do' },
  facebook: { login: '/brivel/FacebookLogin.do', register: '/brivel/FacebookRegister.do' },
};

/** Signs people in with an account at Google, Apple or Facebook, or creates an account for them. */
@Service()
export class SocialLoginService {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(PlatformService);
  private readonly providerSignIn = inject(ProviderSignInService);
  private readonly account = inject(UserAccountService);

  /**
   * The last person who signed in with Apple. Apple sends somebody's name and email address only the first time, so they
   * are remembered here.
   */
  private lastSocialLogin?: { identity: string; record: SocialSignIn };

  /** Signs in with a provider. Returns undefined if this fails, or if the person has no club yet. */
  async signIn(
    provider: Provider,
    purpose: Purpose,
    ...flags: SignInFlags
  ): Promise<CurrentUser | undefined> {
    const record = await this.signInAtProvider(provider, flags);
    if (!record) return undefined;
    return this.sendToServer(provider, purpose, record, flags);
  }

  /**
   * Runs only the first stage. The record can be passed to loginGoogleUser or registerGoogleUser
   * afterwards.
   */
  async nativeGoogleSignIn(...flags: SignInFlags): Promise<SocialSignIn | undefined> {
    return this.signInAtProvider('google', flags);
  }

  /**
   * Builds the record and replaces the remembered one, so details survive only until somebody
   * else's response arrives. If user 'a' first sends the name Ana and then only a new token, the
   * second record still has Ana. After a response from 'b', Ana's details are gone. A remembered
   * name wins over a new one, but a new email address wins over the remembered one.
   */
  castApple({ response }: AppleResult, ...flags: SignInFlags): SocialSignIn {
    const identity = response.user || response.identityToken || '';
    const isSamePerson = this.lastSocialLogin?.identity === identity;
    // Without this check, one person's name and address could end up in another person's record.
    const previousRecord = isSamePerson ? this.lastSocialLogin?.record : undefined;
    const record: SocialSignIn = {
      ...this.createRecord('apple', flags),
      identityToken: response.identityToken || response.user,
      authorizationCode: response.authorizationCode ?? previousRecord?.authorizationCode,
      givenName: previousRecord?.givenName || response.givenName,
      familyName: previousRecord?.familyName || response.familyName,
      email: response.email || previousRecord?.email,
      redirectUri: `${location.origin}/assets/signed-in.html`,
    };
    this.lastSocialLogin = { identity, record };
    return record;
  }

  /**
   * These four skip the provider and send a record that the caller already has. As arrow
   * functions, they keep `this` when they are passed on as callbacks.
   */
  loginGoogleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('google', 'login', record, flags);
  loginAppleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('apple', 'login', record, flags);
  registerGoogleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('google', 'register', record, flags);
  registerAppleUser = (record: SocialSignIn, ...flags: SignInFlags) =>
    this.sendToServer('apple', 'register', record, flags);

  /** Explains why signing in has failed, unless the person has cancelled it. */
  async genericError(error: unknown): Promise<void> {
    // Errors can be of any type. Those that aren't Error objects are turned into JSON, so that the
    // searches below also find text inside their fields.
    const errorText = String(error instanceof Error ? error.message : JSON.stringify(error));
    const isCancelled = errorText.includes('not signed in') || errorText.includes('popup_closed');
    if (isCancelled) return;

    let message = 'signUp.social.failed';
    if (errorText.includes('popup_blocked')) {
      message = 'signUp.social.blocked';
    } else if (errorText.includes('please use your phone')) {
      message = 'signUp.social.byPhone';
    }
    // Not awaited, so callers go on while the message is still open.
    void this.alerts.showMessage(undefined, message);
  }

  private async signInAtProvider(provider: Provider, flags: SignInFlags): Promise<SocialSignIn | undefined> {
    try {
      const account = await this.providerSignIn.signIn(provider);
      // Apple accounts take the way through castApple, because only there are missing details
      // filled in from the last record.
      if (provider === 'apple') return this.castApple(toAppleResult(account), ...flags);
      return { ...this.createRecord(provider, flags), ...accountFields(account) };
    } catch (error) {
      await this.genericError(error);
      return undefined;
    }
  }

  private async sendToServer(
    provider: Provider,
    purpose: Purpose,
    record: SocialSignIn,
    flags: SignInFlags,
  ): Promise<CurrentUser | undefined> {
    let answer = await this.requestSignIn(paths[provider][purpose], record);
    let answeredPurpose = purpose;
    // The person may have tried to sign in without an account, or to register with an existing one. Then send the other
    // request.
    if (answer && isForOtherPurpose(answer)) {
      // The new purpose is kept because hasNoClub reads different fields for each. A login
      // answered with 'please register first' becomes a registration, and is then judged by `info`
      // instead of `clubs`. There is no second switch: if this answer has an error too, signing in
      // fails below.
      answeredPurpose = purpose === 'login' ? 'register' : 'login';
      answer = await this.requestSignIn(paths[provider][answeredPurpose], record);
    }
    if (!answer) return undefined;

    const { user, error } = answer;
    // An error counts even if the answer has a user. Only the request to use a phone is passed on,
    // because it has its own message. Other errors lead to the general one.
    if (error || !user?.userAccountId || !user.userHash) {
      await this.genericError(error === 'please use your phone' ? error : 'Not accepted');
      return undefined;
    }
    if (hasNoClub(answer, answeredPurpose)) {
      // Set before the navigation, so that the person is already known when the page opens. No
      // login takes place here.
      this.account.pendingUser = user;
      await this.navigation.navigateForward('/welcome/create');
      return undefined;
    }

    await this.signInMember(user, flags);
    return user;
  }

  /** Returns undefined if the server can't be reached. The person has then already seen an error message. */
  private async requestSignIn(path: string, record: SocialSignIn): Promise<SocialAnswer | undefined> {
    // A function rather than a promise, so that the loader decides when the request starts.
    const sendRequest = () => firstValueFrom(this.http.postJsonContent<SocialAnswer>(path, record));
    try {
      // The `await` is needed: without it, a failed request would leave this method without
      // reaching the catch block.
      return await this.loader.withLoader(sendRequest);
    } catch {
      await this.genericError('No answer');
      return undefined;
    }
  }

  private async signInMember({ userAccountId, userHash }: CurrentUser, flags: SignInFlags): Promise<void> {
    const { rememberMe, forward } = toSignInOptions(flags);
    const loginDetails = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    await this.account.login(loginDetails, rememberMe, forward);
  }

  private createRecord(type: Provider, flags: SignInFlags): SocialSignIn {
    return { type, isApp: this.platform.isNative, ...toSignInOptions(flags) };
  }
}

/** Whether the person has to register instead of signing in, or the other way round. */
function isForOtherPurpose({ error }: SocialAnswer): boolean {
  const hasNoAccount = error === 'please register first';
  // An error object without both an id and an email address is an ordinary failure and doesn't
  // cause a second request.
  const hasAccount = typeof error === 'object' && !!error.userAccountId && !!error.email;
  return hasNoAccount || hasAccount;
}

/**
 * After a registration, only `info` counts, and an empty list of clubs is ignored. After a login,
 * a missing or empty list means no club, and so does the result 'in_pending_club', even if clubs
 * are listed.
 */
function hasNoClub({ clubs, result, info }: SocialAnswer, purpose: Purpose): boolean {
  const isNewPerson = !!info;
  if (purpose === 'register') return isNewPerson;
  return result === 'in_pending_club' || !clubs?.length;
}

/**
 * Names the flags by their position, so their order must match SignInFlags. The flags false, true,
 * true give rememberMe false, syncCm and preClub true, and `forward` true by default.
 */
function toSignInOptions([rememberMe, syncCm, preClub, forward = true]: SignInFlags) {
  return { rememberMe, syncCm, preClub, forward };
}

/**
 * Used for Google and Facebook. Here identityToken is the account's id, and the ID token goes into
 * `authentication`. For Apple, identityToken is the ID token, and the id only replaces it if it is
 * missing.
 */
function accountFields(account: ProviderAccount): Partial<SocialSignIn> {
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

/** Converts an account to the format in which Apple itself returns it. */
function toAppleResult(account: ProviderAccount): AppleResult {
  const { id, serverAuthCode, email, givenName, familyName, idToken } = account;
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
