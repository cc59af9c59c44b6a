import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import { firstValueFrom } from 'rxjs';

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
    // The mailing list requires these names for the fields.
    const reader = [
      `cm-name=${encodeURIComponent(fullName({ firstName, lastName }))}`,
      `cm-yhciul-yhciul=${encodeURIComponent(email)}`,
      `cm-f-jruuutd=${encodeURIComponent(teamName)}`,
    ].join('&');
    const asked = `${reader}&data=${encodeURIComponent(token)}&cm-yhciul-yhciul=${escape(email)}`;
    const address = await firstValueFrom(this.http.formPost(`${host}/t/getsecuresubscribelink`, asked));
    const answer = await firstValueFrom(this.http.formPost(address.trim(), reader));
    return answer.includes('successfully');
  }
}
