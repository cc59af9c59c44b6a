import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { CodeAnswer } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';

/** An account of another network that is being connected. */
export interface SocialData {
  network: string;
  id: string;
  name: string;
  thumbnail: string;
}

/** Asks the server whether a code proves a phone number. */
@Injectable({ providedIn: 'root' })
export class CodeCheckService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);

  /** For a code that the server sent. */
  verifyMobile(mobileNumber: string, activationCode: string, social?: SocialData): Promise<CodeAnswer> {
    return this.ask('/brivel/VerifyMobile.do', { mobileNumber, activationCode }, social);
  }

  /** For a code that the app sent, and that the verification service vouches for with the token. */
  verifyFirebaseMobile(
    mobileNumber: string,
    idToken: string,
    authCode: string,
    social?: SocialData,
  ): Promise<CodeAnswer> {
    return this.ask('/brivel/VerifyFirebaseMobile.do', { mobileNumber, idToken, authCode }, social);
  }

  private ask(path: string, fields: Record<string, string>, social?: SocialData): Promise<CodeAnswer> {
    const network = social && {
      networkName: social.network === 'windows' ? 'microsoft' : social.network,
      networkId: social.id,
    };
    // Who is signed in proves one more number of theirs, and stays signed in everywhere.
    const { userHash } = this.account.getCurrentUser();
    const query = { ...fields, dec: 'none', ...network };
    return firstValueFrom(this.http.get<CodeAnswer>(path, query, userHash));
  }
}
