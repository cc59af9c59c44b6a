/*
 * Runs `resendCode` against a fake HTTP service that answers from a list, which covers both the
 * switch to a sign-in code and the final error. Each test calls `answering` once, which configures
 * the injector and starts the request straight away.
 */
import { TestBed } from '@angular/core/testing';
import { HttpService } from '@app/platform/data/http.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { provideTranslateService } from '@ngx-translate/core';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { OneTimeCodeService } from './one-time-code.service';

function answering(...answers: string[]) {
  const brivelPostEscape = vi.fn<HttpService['brivelPostEscape']>(() => of(answers.shift() ?? ''));
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: HttpService, useValue: { brivelPostEscape } },
      { provide: LogOutService, useValue: {} },
      { provide: UserAccountService, useValue: {} },
    ],
  });
  const again = TestBed.inject(OneTimeCodeService).resendCode({
    email: 'new@people.example',
    purpose: 'register',
    remember: true,
  });
  // The second request starts only after the first answer, so `asked` has to be called once
  // `again` has settled.
  return { again, asked: () => brivelPostEscape.mock.calls.map(([address]) => address) };
}

it('sends a code for signing in if the new account was created in the meantime', async () => {
  const { again, asked } = answering('{"result":"please_use_login"}', '{"result":"sent_email"}');
  await again;
  expect(asked()).toEqual([
    '/brivel/Login/SendOneTimeRegister.do?dec=none',
    '/brivel/Login/SendOneTimeLogin.do?dec=none',
  ]);
  expect(TestBed.inject(OneTimeCodeService).sentCode()?.purpose).toBe('login');
});

it('shows an error if no new code was sent', async () => {
  // The text `error` isn't JSON, so it becomes the result `unreadable`, which causes no second
  // request and ends in the rejection.
  await expect(answering('error').again).rejects.toThrow('signUp.contactSupport');
});
