import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';

/** Activates the documents, which each club has to do first. */
@Injectable({ providedIn: 'root' })
export class DocumentsSwitchService {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);

  /** Returns false if this fails, after showing an error message. Throws a `TimeOutError` if there is no answer. */
  async switchOn({ club }: ClubRecord): Promise<boolean> {
    const change = ({ clientSettings }: ClubRecord) => {
      const customise = { ...clientSettings?.customise, clubDocuments: true };
      return { clientSettings: { ...clientSettings, customise } };
    };
    const work = () => this.account.editClub(club, change);
    return !!(await this.loader.withLoader(work, 5000, { spinner: 'bubbles' }));
  }
}
