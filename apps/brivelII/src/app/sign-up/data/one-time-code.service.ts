import { inject, Injectable, signal } from '@angular/core';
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
  login: { action: 'SendOneTimeLogin', targetPage: '/welcome/login/otc', flags: false },
  register: { action: 'SendOneTimeRegister', targetPage: '/welcome/login/otc-register', flags: true },
};
const storageKey = 'sentCode';

/** Signs people in with a code that is sent to their email address. */
@Injectable({ providedIn: 'root' })
export class OneTimeCodeService {
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly account = inject(UserAccountService);
  private readonly logOut = inject(LogOutService);

  /**
   * The last code that was sent. It is kept after a reload, because phones often close the page while somebody reads
   * their email.
   */
  readonly sentCode = signal<SentCode | undefined>(
    JSON.parse(sessionStorage.getItem(storageKey) ?? 'null') ?? undefined,
  );
  /** The number of digits in the last code. */
  readonly codeLength = signal(this.sentCode()?.length ?? 5);
  private acceptedCode = '';

  /** Sends a code. `visitor` is the name of somebody who signs up on Brivel's website. */
  async sendCode(code: SentCode, targetPage?: string, visitor?: VisitorName): Promise<SendResult> {
    const request = requests[code.purpose];
    const flags = request.flags || !!visitor;
    const text = await this.waitForAnswer(async () =>
      this.http.brivelPostEscape(`/brivel/Login/${request.action}.do?dec=none`, {
        email: code.email,
        recaptchaToken: await this.humanVerification.execute(request.action),
        dravoVoucherId: 0,
        dataMap: JSON.stringify(visitor ? {} : { targetPage: targetPage ?? request.targetPage }),
        ...(code.purpose === 'register' && { firstName: '', familyName: '', ...visitor }),
        syncCm: flags,
        preClub: flags,
      }),
    );
    const { result, aLen: length = 5 } = read(text);
    if (result === 'sent_email') {
      this.storeSentCode({ ...code, length });
      this.codeLength.set(length);
    }
    return result;
  }

  /** Sends another code to the same person. Throws an error with a message if this fails. */
  async resendCode(code: SentCode, targetPage?: string): Promise<void> {
    let result = await this.sendCode(code, targetPage);
    // The first request has created the account, but its answer got lost. So send a code for signing in.
    if (result === 'please_use_login') {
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
    const { user, clubs, refused } = await this.waitForAnswer(async () =>
      this.http.post<OneTimeCheck>(`/brivel/Login/CheckOneTimeLogin.do?otc=${otc}&email=${email}&dec=none`),
    );
    if (user?.userHash && clubs) return { user, clubs };
    throw new RequestError(this.language.text(`signUp.code.refused.${refused ?? 'wrong'}`));
  }

  /** Checks the code and signs the person in. Returns whether they have a club. */
  async signIn(code: string, remember: boolean): Promise<boolean> {
    // This code was already accepted, and can't be used twice. The person only has to wait for a connection.
    if (code === this.acceptedCode) throw new RequestError(this.language.text('platform.noConnection'));

    const { user, clubs } = await this.checkCode(code);
    this.acceptedCode = code;
    const { userAccountId, userHash } = user;
    const known = await firstValueFrom(this.account.observeNativeStorage());
    if (known && known.userAccountId !== userAccountId) {
      if (!(await this.logOut.confirmDataLoss())) {
        this.acceptedCode = '';
        throw new RequestError(this.language.text('signUp.code.stays'));
      }
      await this.account.logout(true, false);
    }
    const details = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    this.storeSentCode(undefined);
    await this.account.login(details, remember, clubs.length > 0);
    return clubs.length > 0;
  }

  private storeSentCode(code: SentCode | undefined): void {
    this.sentCode.set(code);
    try {
      if (code) {
        sessionStorage.setItem(storageKey, JSON.stringify(code));
      } else {
        sessionStorage.removeItem(storageKey);
      }
    } catch {
      // The device is full, so the code has to be entered before the page is closed.
    }
  }

  private async waitForAnswer<T>(ask: () => Promise<Observable<T>>): Promise<T> {
    try {
      return await firstValueFrom(await ask());
    } catch {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
  }
}

function read(text: string): { result: SendResult; aLen?: number } {
  try {
    return JSON.parse(text) as OneTimeAnswer;
  } catch {
    return { result: 'unreadable' };
  }
}
