/*
 * Creates a club with one POST request and returns the server's parsed answer. The human
 * verification token is fetched first, because it travels in the query string with the club's
 * fields. Nothing is caught here, so errors, such as an answer that isn't JSON, reach the caller.
 */
import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import type { CodeProof, NewClub, NewClubAnswer } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';

/** Asks the server to create a club. */
@Service()
export class NewClubService {
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);

  /** Creates the club. The credentials are sent in the body of the request, because URLs may be logged. */
  async create(
    newClub: NewClub,
    credentials: Partial<CodeProof> & { password?: string } = {},
  ): Promise<NewClubAnswer> {
    const recaptchaToken = await this.humanVerification.execute('PushCreateClub');
    const query = new URLSearchParams({ dec: 'none', recaptchaToken });
    for (const [name, value] of Object.entries(newClub)) {
      // Each value becomes text: true is sent as "true", and an undefined field would be sent as
      // the word "undefined".
      query.set(name, String(value));
    }

    const { userAccountId, userHash, password } = credentials;
    const body: Record<string, string | number> = {};
    // The id and the hash are sent only as a pair. If either is missing, both are left out.
    if (userAccountId && userHash) {
      body['userAccountId'] = userAccountId;
      body['userHash'] = userHash;
    }
    if (password) {
      body['password'] = password;
    }
    const request = this.http.brivelPostEscape(`/brivel/Club/Create.do?${query}`, body);
    const answer = await firstValueFrom(request);
    return JSON.parse(answer) as NewClubAnswer;
  }
}
