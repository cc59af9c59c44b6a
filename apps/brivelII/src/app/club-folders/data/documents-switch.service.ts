import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';

/** Activates the club's documents. A club can only use them after an administrator has done this. */
@Injectable({ providedIn: 'root' })
export class DocumentsSwitchService {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);

  /**
   * Activates the documents. If this fails, it shows an error message and returns false. Throws a `TimeOutError` if
   * there is no answer.
   */
  async activateDocuments({ club }: ClubRecord): Promise<boolean> {
    const change = ({ clientSettings }: ClubRecord) => {
      const customise = { ...clientSettings?.customise, clubDocuments: true };
      return { clientSettings: { ...clientSettings, customise } };
    };
    const work = () => this.account.editClub(club, change);
    return !!(await this.loader.withLoader(work, 5000, { spinner: 'bubbles' }));
  }
}
