import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import type { CodeProof, NewClub, NewClubAnswer } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';

/** Asks the server to create a club. */
@Injectable({ providedIn: 'root' })
export class NewClubService {
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);

  /** The credentials are in the body of the request, because URLs may be logged. */
  async create(
    record: NewClub,
    proof: Partial<CodeProof> & { password?: string } = {},
  ): Promise<NewClubAnswer> {
    const query = new URLSearchParams({
      ...Object.fromEntries(Object.entries(record).map(([name, value]) => [name, String(value)])),
      dec: 'none',
      recaptchaToken: await this.humanVerification.execute('PushCreateClub'),
    });
    const { userAccountId, userHash, password } = proof;
    const text = await firstValueFrom(
      this.http.brivelPostEscape(`/brivel/Club/Create.do?${query}`, {
        ...(userHash && userAccountId && { userAccountId, userHash }),
        ...(password && { password }),
      }),
    );
    return JSON.parse(text) as NewClubAnswer;
  }
}
