import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import { firstValueFrom } from 'rxjs';

/** The names that the mailing list gives to the fields of its form. */
const NAME_FIELD = 'cm-name';
const EMAIL_FIELD = 'cm-yhciul-yhciul';
const TEAM_FIELD = 'cm-f-jruuutd';

/** Somebody who wants to read the handbook. */
export interface HandbookReader {
  email: string;
  firstName: string;
  lastName: string;
  teamName: string;
}

/** Adds readers of the handbook to Brivel's mailing list. */
@Service()
export class HandbookService {
  private readonly http = inject(HttpService);

  /** The mailing list gives every reader an address of their own, to which the registration has to be sent. */
  private async requestRegistrationAddress(readerFields: string, email: string): Promise<string> {
    const { host, token } = Environment.mailingList;
    const encodedToken = encodeURIComponent(token);
    // This request needs the email address a second time, in an older encoding.
    const oldEncodedEmail = escape(email);
    const request = `${readerFields}&data=${encodedToken}&${EMAIL_FIELD}=${oldEncodedEmail}`;
    const address = await firstValueFrom(this.http.formPost(`${host}/t/getsecuresubscribelink`, request));
    return address.trim();
  }

  /** Returns true if the mailing list has confirmed the registration. */
  async registerReader({ email, firstName, lastName, teamName }: HandbookReader): Promise<boolean> {
    const readerFields = [
      `${NAME_FIELD}=${encodeURIComponent(fullName({ firstName, lastName }))}`,
      `${EMAIL_FIELD}=${encodeURIComponent(email)}`,
      `${TEAM_FIELD}=${encodeURIComponent(teamName)}`,
    ].join('&');
    const registrationAddress = await this.requestRegistrationAddress(readerFields, email);
    const answer = await firstValueFrom(this.http.formPost(registrationAddress, readerFields));
    return answer.includes('successfully');
  }
}
