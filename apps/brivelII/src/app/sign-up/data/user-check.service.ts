import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';

/** Checks whether somebody has an account, and whether a password is right. */
@Service()
export class UserCheckService {
  private readonly http = inject(HttpService);
  private readonly language = inject(LanguageService);

  /** Finds an account by its phone number or email address. */
  findAccount(person: { fullName?: string; mobileNumber?: string; email?: string }): Promise<UserCheck> {
    return firstValueFrom(this.http.postJsonContent<UserCheck>('/brivel/Login/UserCheck.do', person));
  }

  /** Returns a proof for later requests. Throws an error with a message if the password is wrong. */
  async checkPassword(userAccountId: number, password: string): Promise<CodeProof> {
    const request = this.http.postJsonContent<Partial<CodeProof> & { refused?: 'busy' }>(
      '/brivel/Login/CheckPassword.do',
      { userAccountId, password },
    );
    const answer = await firstValueFrom(request).catch(() => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    });
    const { userHash, firstName, lastName, refused = 'wrong' } = answer;
    if (!userHash) throw new RequestError(this.language.text(`signUp.password.${refused}`));

    return { userAccountId, userHash, firstName, lastName };
  }
}
