import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { CodeAnswer } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';

/** A person's account at another service, such as Google, which is connected while their phone number is checked. */
export interface ConnectedAccount {
  network: string;
  id: string;
  name: string;
  thumbnail: string;
}

/** Asks the server whether a code proves that a phone number belongs to the person. */
@Service()
export class CodeCheckService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);

  /** Checks a code that the server has sent. */
  verifyMobile(
    mobileNumber: string,
    activationCode: string,
    social?: ConnectedAccount,
    credential?: string,
  ): Promise<CodeAnswer> {
    return this.sendCode('/brivel/VerifyMobile.do', { mobileNumber, activationCode }, social, credential);
  }

  /** Checks a code that the verification service has sent. `idToken` proves that the service has accepted the code. */
  verifyFirebaseMobile(
    mobileNumber: string,
    idToken: string,
    authCode: string,
    social?: ConnectedAccount,
    credential?: string,
  ): Promise<CodeAnswer> {
    const fields = { mobileNumber, idToken, authCode };
    return this.sendCode('/brivel/VerifyFirebaseMobile.do', fields, social, credential);
  }

  /** Sends the code to the server. If the person is signed in, the phone number is added to their account. */
  private sendCode(
    path: string,
    fields: Record<string, string>,
    connectedAccount?: ConnectedAccount,
    credential = this.account.getCurrentUser().userHash,
  ): Promise<CodeAnswer> {
    const query: Record<string, string> = { ...fields, dec: 'none' };
    if (connectedAccount) {
      const { network, id } = connectedAccount;
      query['networkName'] = network === 'windows' ? 'microsoft' : network;
      query['networkId'] = id;
    }
    return firstValueFrom(this.http.get<CodeAnswer>(path, query, credential));
  }
}
