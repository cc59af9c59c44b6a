import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';

/** Documents are a feature that a club switches on. */
@Injectable({ providedIn: 'root' })
export class DocumentsSwitchService {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);

  /** False when they are still off, which the person was told. Fails with a `TimeOutError` when nobody knows. */
  async switchOn({ club }: ClubRecord): Promise<boolean> {
    const change = ({ clientSettings }: ClubRecord) => {
      const customise = { ...clientSettings?.customise, clubDocuments: true };
      return { clientSettings: { ...clientSettings, customise } };
    };
    const work = () => this.account.editClub(club, change);
    return !!(await this.loader.withLoader(work, 5000, { spinner: 'bubbles' }));
  }
}
