import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import { firstValueFrom } from 'rxjs';

/** Who wants the handbook. */
export interface HandbookReader {
  email: string;
  firstName: string;
  lastName: string;
  teamName: string;
}

/** Puts the readers of the handbook on the product's mailing list. */
@Injectable({ providedIn: 'root' })
export class HandbookService {
  private readonly http = inject(HttpService);

  /** True once the list service confirms it. */
  async signUp({ email, firstName, lastName, teamName }: HandbookReader): Promise<boolean> {
    const { host, token } = Environment.mailingList;
    // The names of the fields are those of the list.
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
