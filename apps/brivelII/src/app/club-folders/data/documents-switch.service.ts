import { inject, Service } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';

const LOADER_TIMEOUT_MS = 5000;

/** Activates the club's documents. A club can only use them after an administrator has done this. */
@Service()
export class DocumentsSwitchService {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);

  /**
   * Activates the documents. If this fails, it shows an error message and returns false. Throws a `TimeOutError` if
   * there is no answer.
   */
  async activateDocuments({ club }: ClubRecord): Promise<boolean> {
    const addDocuments = ({ clientSettings }: ClubRecord) => {
      const customise = { ...clientSettings?.customise, clubDocuments: true };
      return { clientSettings: { ...clientSettings, customise } };
    };
    const save = () => this.account.editClub(club, addDocuments);
    const savedClub = await this.loader.withLoader(save, LOADER_TIMEOUT_MS, { spinner: 'bubbles' });
    return !!savedClub;
  }
}
