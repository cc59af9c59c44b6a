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
  async switchOn({ club, clientSettings }: ClubRecord): Promise<boolean> {
    const customise = { ...clientSettings?.customise, clubDocuments: true };
    const saved = await this.loader.withLoader(
      () => this.account.updateClubWS({ clientSettings: { ...clientSettings, customise } }, club),
      5000,
      { spinner: 'bubbles' },
    );
    return typeof saved === 'object';
  }
}
