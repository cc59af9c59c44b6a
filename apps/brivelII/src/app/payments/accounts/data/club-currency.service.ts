import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import { confirmCurrency } from '../accounts.screens';

/** Until a club has said in which money it is paid, its record holds one of these. */
export const hasCurrency = ({ currency }: Pick<ClubRecord, 'currency'>) =>
  !['', 'na'].includes((currency ?? '').trim());

/** Sees to it that a club says in which money it is paid, before that matters. */
@Injectable({ providedIn: 'root' })
export class ClubCurrencyService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService);

  /** False when the club has none in the end. */
  async ensure(): Promise<boolean> {
    if (hasCurrency(this.clubs.getCurrentClub())) return true;

    const text = 'manageClub.accounts.setupStripe.missingCurrencyMessage';
    const mayChoose = await this.rights.hasAnyRight('canEditProducts');
    const message = mayChoose ? text : `${text}Others`;
    await this.alerts.tell(`${text}Title`, message, 'Ok', { backdropDismiss: false });
    return mayChoose && this.change();
  }

  async change(): Promise<boolean> {
    const inputs = { currentClub: this.clubs.getCurrentClub() };
    return !!(await this.modals.open(confirmCurrency, inputs, { cssClass: 'inset-modal' }));
  }
}
