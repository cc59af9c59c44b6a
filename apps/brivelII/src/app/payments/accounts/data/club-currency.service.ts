import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import { confirmCurrency } from '../accounts.screens';

/** Whether the club has chosen a currency. Until then, its record contains an empty text or "na". */
export const hasCurrency = ({ currency }: Pick<ClubRecord, 'currency'>) =>
  !['', 'na'].includes((currency ?? '').trim());

/** Makes sure that a club has a currency before it is needed. */
@Service()
export class ClubCurrencyService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService);

  /** Asks for the currency if the club has none. Returns whether it has one now. */
  async ensureCurrency(): Promise<boolean> {
    if (hasCurrency(this.clubs.getCurrentClub())) return true;

    const textPrefix = 'manageClub.accounts.setupStripe.missingCurrencyMessage';
    const canChooseCurrency = await this.rights.hasAnyRight('canEditProducts');
    const message = canChooseCurrency ? textPrefix : `${textPrefix}Others`;
    await this.alerts.showMessage(`${textPrefix}Title`, message, 'Ok', { backdropDismiss: false });
    return canChooseCurrency && this.chooseCurrency();
  }

  /** Returns false if the user cancels. */
  async chooseCurrency(): Promise<boolean> {
    const inputs = { currentClub: this.clubs.getCurrentClub() };
    const updatedClub = await this.modals.open(confirmCurrency, inputs, { cssClass: 'inset-modal' });
    return !!updatedClub;
  }
}
