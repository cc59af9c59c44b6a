import { inject, Service, signal } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { firstValueFrom, type Observable } from 'rxjs';

/** Whether the code is for signing in or for creating an account. */
export type CodePurpose = 'login' | 'register';

/** A code that was sent by email. */
export interface SentCode {
  email: string;
  purpose: CodePurpose;
  /** Whether the person wants to stay signed in. */
  remember: boolean;
  length?: number;
}

export interface VisitorName {
  firstName: string;
  familyName: string;
}

export type SendResult = OneTimeAnswer['result'] | 'unreadable';

const requests = {
  login: { action: 'SendOneTimeLogin', targetPage: '/welcome/login/otc' },
  register: { action: 'SendOneTimeRegister', targetPage: '/welcome/login/otc-register' },
};
const STORAGE_KEY = 'sentCode';
const DEFAULT_CODE_LENGTH = 5;

/** Signs people in with a code that is sent to their email address. */
@Service()
export class OneTimeCodeService {
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly account = inject(UserAccountService);
  private readonly logOut = inject(LogOutService);

  /**
   * Where the last code was sent, and what for. This is kept after a reload, because phones often close the page while
   * somebody reads their email.
   */
  readonly sentCode = signal<SentCode | undefined>(
    JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? 'null') ?? undefined,
  );
  /** The number of digits in the last code. */
  readonly codeLength = signal(this.sentCode()?.length ?? DEFAULT_CODE_LENGTH);
  private acceptedCode = '';

  /**
   * Sends a code. The link in the email opens `targetPage`. If this is an empty text, the email contains no link.
   * `visitor` is the name of somebody who signs up on Brivel's website.
   */
  async sendCode(code: SentCode, targetPage?: string, visitor?: VisitorName): Promise<SendResult> {
    const request = requests[code.purpose];
    const fields = createFields(code, targetPage ?? request.targetPage, visitor);
    const answer = await this.waitForAnswer(async () => {
      const recaptchaToken = await this.humanVerification.execute(request.action);
      const address = `/brivel/Login/${request.action}.do?dec=none`;
      return this.http.brivelPostEscape(address, { ...fields, recaptchaToken });
    });
    const { result, aLen: length = DEFAULT_CODE_LENGTH } = parseAnswer(answer);
    if (result === 'sent_email') {
      this.storeSentCode({ ...code, length });
      this.codeLength.set(length);
    }
    return result;
  }

  /** Sends another code to the same person. Throws an error with a message if this fails. */
  async resendCode(code: SentCode, targetPage?: string): Promise<void> {
    let result = await this.sendCode(code, targetPage);
    const hasAccountNow = result === 'please_use_login';
    if (hasAccountNow) {
      // The first request has created the account, but its answer got lost. So send a code for signing in.
      result = await this.sendCode({ ...code, purpose: 'login' }, targetPage);
    }
    if (result !== 'sent_email') throw new RequestError(this.language.text('signUp.contactSupport'));
  }

  /**
   * Returns the account and clubs of the person with this code. Throws an error with a message if the code is wrong.
   */
  async checkCode(code: string): Promise<Required<Pick<OneTimeCheck, 'user' | 'clubs'>>> {
    const otc = encodeURIComponent(code);
    const email = encodeURIComponent(this.sentCode()?.email ?? '');
    const address = `/brivel/Login/CheckOneTimeLogin.do?otc=${otc}&email=${email}&dec=none`;
    const answer = await this.waitForAnswer(async () => this.http.post<OneTimeCheck>(address));
    const { user, clubs, refused = 'wrong' } = answer;
    if (user?.userHash && clubs) return { user, clubs };

    throw new RequestError(this.language.text(`signUp.code.refused.${refused}`));
  }

  /** Checks the code and signs the person in. Returns whether they have a club. */
  async signIn(code: string, staysSignedIn: boolean): Promise<boolean> {
    // A code that was accepted can't be used twice. The person only has to wait for a connection.
    const isOnlyWaitingForConnection = code === this.acceptedCode;
    if (isOnlyWaitingForConnection) throw new RequestError(this.language.text('platform.noConnection'));

    const { user, clubs } = await this.checkCode(code);
    this.acceptedCode = code;
    await this.signOutOtherPerson(user.userAccountId);
    const hasClub = clubs.length > 0;
    const { userAccountId, userHash } = user;
    const loginDetails = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    this.storeSentCode(undefined);
    await this.account.login(loginDetails, staysSignedIn, hasClub);
    return hasClub;
  }

  /**
   * Signs out anybody else on this device. If their unsent data would be lost, asks first, and throws an error if the
   * answer is no.
   */
  private async signOutOtherPerson(userAccountId: number): Promise<void> {
    const storedLogin = await firstValueFrom(this.account.observeNativeStorage());
    const isOtherPerson = !!storedLogin && storedLogin.userAccountId !== userAccountId;
    if (!isOtherPerson) return;

    const isConfirmed = await this.logOut.confirmDataLoss();
    if (!isConfirmed) {
      this.acceptedCode = '';
      throw new RequestError(this.language.text('signUp.code.stays'));
    }
    await this.account.logoutSilently();
  }

  private storeSentCode(code: SentCode | undefined): void {
    this.sentCode.set(code);
    try {
      if (code) {
        sessionStorage.setItem(STORAGE_KEY, JSON.stringify(code));
      } else {
        sessionStorage.removeItem(STORAGE_KEY);
      }
    } catch {
      // The device is full, so the code has to be entered before the page is closed.
    }
  }

  /** Sends a request. If this fails, throws an error with a message for the person. */
  private async waitForAnswer<Answer>(sendRequest: () => Promise<Observable<Answer>>): Promise<Answer> {
    try {
      const request = await sendRequest();
      return await firstValueFrom(request);
    } catch {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
  }
}

function createFields(
  { email, purpose }: SentCode,
  targetPage: string,
  visitor: VisitorName | undefined,
): Record<string, string | number | boolean> {
  const isNewPerson = purpose === 'register' || !!visitor;
  const fields = {
    email,
    dravoVoucherId: 0,
    dataMap: JSON.stringify(visitor ? {} : { targetPage }),
    syncCm: isNewPerson,
    preClub: isNewPerson,
  };
  if (purpose === 'login') return fields;

  const { firstName = '', familyName = '' } = visitor ?? {};
  return { ...fields, firstName, familyName };
}

function parseAnswer(text: string): { result: SendResult; aLen?: number } {
  try {
    return JSON.parse(text) as OneTimeAnswer;
  } catch {
    return { result: 'unreadable' };
  }
}
