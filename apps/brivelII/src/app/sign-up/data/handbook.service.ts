import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class HandbookService {
  private readonly http = inject(HttpService);

  /** Returns true if the mailing list has confirmed the registration. */
  async registerReader({ email, firstName, lastName, teamName }: HandbookReader): Promise<boolean> {
    const { host, token } = Environment.mailingList;
    const readerFields = [
      `${NAME_FIELD}=${encodeURIComponent(fullName({ firstName, lastName }))}`,
      `${EMAIL_FIELD}=${encodeURIComponent(email)}`,
      `${TEAM_FIELD}=${encodeURIComponent(teamName)}`,
    ].join('&');
    // The first request only returns the address for the registration. It needs the email address in two encodings.
    const linkRequest = `${readerFields}&data=${encodeURIComponent(token)}&${EMAIL_FIELD}=${escape(email)}`;
    const registrationAddress = await firstValueFrom(
      this.http.formPost(`${host}/t/getsecuresubscribelink`, linkRequest),
    );
    const answer = await firstValueFrom(this.http.formPost(registrationAddress.trim(), readerFields));
    return answer.includes('successfully');
  }
}
