/*
 * Checks SocialLoginService against fake collaborators, without a provider or server. One test
 * calls castApple directly, to see what it remembers between calls. The others run signIn from the
 * provider account to its end, which is either a login on the session or the page for creating a
 * club. Prepared answers are looked up by request path, so they decide which way signIn goes.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ProviderSignInService } from '@app/platform/data/provider-sign-in.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { SocialAnswer } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { SocialLoginService } from './social-login.service';

/**
 * AlertsService is an empty object, so a test that reaches an error message fails instead of
 * passing unnoticed.
 */
function setUp(answers: Record<string, SocialAnswer> = {}) {
  const session = { login: vi.fn(), pendingUser: undefined };
  const navigation = { navigateForward: vi.fn() };
  // A path without a prepared answer emits undefined, for which the service returns undefined too.
  const postJsonContent = vi.fn((path: string) => of(answers[path]));
  const provide = (token: unknown, useValue: unknown) => ({ provide: token, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(AlertsService, {}),
      provide(HttpService, { postJsonContent }),
      provide(LoaderService, { withLoader: (work: () => unknown) => work() }),
      provide(NavController, navigation),
      provide(ProviderSignInService, { signIn: async () => ({ id: 'g1', email: 'noor@club.example' }) }),
      provide(UserAccountService, session),
    ],
  });
  return { service: TestBed.inject(SocialLoginService), session, navigation, postJsonContent };
}

it('uses the stored name and address from Apple only for the same person', () => {
  const { service } = setUp();
  const cast = (response: object) => service.castApple({ response }, true, false, false);
  cast({ user: 'a', identityToken: 'token 1', email: 'ana@people.example', givenName: 'Ana' });
  // The tokens differ, but both responses have user 'a', and that is what identifies the person.
  expect(cast({ user: 'a', identityToken: 'token 2' })).toMatchObject({
    identityToken: 'token 2',
    email: 'ana@people.example',
    givenName: 'Ana',
  });
  expect(cast({ user: 'b', identityToken: 'token 3' })).toMatchObject({
    email: undefined,
    givenName: undefined,
  });
});

/**
 * Both fields are needed, because the service refuses an answer that lacks either of them.
 */
const user = { userAccountId: 7, userHash: 'hash' } as SocialAnswer['user'];

it('signs people in if they try to register with an existing account', async () => {
  const { service, session } = setUp({
    '/brivel/GoogleRegister.do': { error: { userAccountId: 7, email: 'noor@club.example' } },
    '/brivel/GoogleLogin.do': { user, clubs: [{} as never] },
  });
  // The register answer has an error with an id and an email address, so the service sends the
  // same record to GoogleLogin.do.
  expect(await service.signIn('google', 'register', false, true, true)).toBe(user);
  // The flags were false, true, true. The first is the false here, and the last argument is true
  // because `forward` was left out.
  expect(session.login).toHaveBeenCalledWith(
    { userAccountId: 7, userHash: 'hash', lastClubCode: '', noPushTokens: false },
    false,
    true,
  );
});

it('lets people without a club create one, without signing them in', async () => {
  const { service, session, navigation } = setUp({ '/brivel/GoogleLogin.do': { user, clubs: [] } });
  expect(await service.signIn('google', 'login', true, false, false)).toBeUndefined();
  expect(session.pendingUser).toBe(user);
  expect(navigation.navigateForward).toHaveBeenCalledWith('/welcome/create');
  expect(session.login).not.toHaveBeenCalled();
});
