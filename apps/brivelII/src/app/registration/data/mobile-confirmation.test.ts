/*
 * Runs the real confirmation service against stubs and checks which steps a person would notice,
 * and in which order. Most stubs write to one shared list, which is emptied before each test. The
 * service that requests the code isn't replaced, so the server's answers are given as text and
 * pass through its own parsing. Fake timers stand in for the waiting times.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { of, throwError } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { MobileConfirmationService } from './mobile-confirmation.service';

const seen: string[] = [];
/**
 * Records the name and only the first argument, so navigating to the dashboard gives "go
 * /app/dashboard", and a call without arguments gives just "logout".
 */
const note =
  (what: string, answer?: unknown) =>
  async (...details: unknown[]) => {
    seen.push([what, ...details.slice(0, 1)].join(' '));
    return answer;
  };

/**
 * A string is the server's answer, and an Error makes the request fail. The proof is whatever the
 * modal returns.
 */
function start(answer: string | Error, proof?: object) {
  vi.useFakeTimers();
  const account = {
    logoutSilently: note('logout'),
    loginOnThisPage: vi.fn(),
    justRegistered: {},
    getCurrentUser: () => ({}),
  };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: UserAccountService, useValue: account },
      {
        provide: HttpService,
        useValue: {
          absoluteGetText: () => (answer instanceof Error ? throwError(() => answer) : of(answer)),
        },
      },
      { provide: HumanVerificationService, useValue: { execute: note('token', 'human') } },
      { provide: ToastService, useValue: { presentToast: note('toast') } },
      {
        provide: AlertsService,
        useValue: { showMessage: note('alert') },
      },
      { provide: ModalController, useValue: { getTop: async () => undefined } },
      { provide: NavController, useValue: { navigateRoot: note('go') } },
      { provide: ModalService, useValue: { open: async () => proof } },
    ],
  });
  return { service: TestBed.inject(MobileConfirmationService), account };
}

beforeEach(() => void seen.splice(0));

it('signs people in with a new code, or with one that was sent earlier', async () => {
  const { service, account } = start('{"previousCodeRequest":1,"aLen":5}', {
    userAccountId: 7,
    userHash: 'hash',
  });
  // Both rounds use the same service, so the second one has no "token" entry: the token from the
  // first round is used again. The promise isn't awaited, because it can't settle until the clock
  // is moved past the 1000 ms before the dashboard opens.
  for (let time = 0; time < 2; time++) {
    void service.confirmMobileAndContinue('+447700900123', 'saltmarsh');
    await vi.advanceTimersByTimeAsync(1000);
  }
  const asked = 'alert validate.SMSalreadySent';
  const once = ['logout', asked, 'go /app/dashboard'];
  expect(seen).toEqual(['logout', 'token RegisterMobile', asked, 'go /app/dashboard', ...once]);
  expect(account.loginOnThisPage.mock.calls[0]).toMatchObject([
    { userAccountId: 7, lastClubCode: 'saltmarsh' },
    { rememberMe: true },
  ]);
  // The stub starts with an empty object here, so undefined shows that it was cleared while
  // signing in.
  expect(account.justRegistered).toBeUndefined();
});

it.each([
  ['the code was wrong', '{"success":true}', []],
  ['no code could be sent', '{"result":"unknown"}', ['toast validate.problemSending']],
  ['there is no connection', new Error('offline'), ['toast validate.problemSending']],
])('opens the last page of the registration if %s', async (_, answer, told) => {
  const { service, account } = start(answer, { result: 'notValid', userAccountId: -1 });
  void service.confirmMobileAndContinue('+447700900123', 'salt/marsh');
  // This covers the 300 ms wait after a wrong code. The other two cases don't wait at all.
  await vi.advanceTimersByTimeAsync(300);
  // The first two entries are the logout and the token, which are the same in all three cases.
  expect(seen.slice(2)).toEqual([...told, 'go /club/register/salt%2Fmarsh/complete']);
  expect(account.loginOnThisPage).not.toHaveBeenCalled();
});
