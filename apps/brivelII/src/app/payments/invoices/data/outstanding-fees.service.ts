import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { OutstandingFees } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from './club-invoices.service';

/** How much the members of a club still owe for a season. */
export interface OutstandingFeesSummary extends Omit<OutstandingFees, 'paid'> {
  currentClub: ClubRecord;
  currency: string;
  /** The percentage of the total that has already been paid. */
  totalProgress: number;
  currentSeason: ClubSeason;
  lastbuildTime: number;
}

/** Calculates for treasurers how much members owe the club. */
@Service()
export class OutstandingFeesService {
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);

  /**
   * The result for the current club: null if it has no season, and false if the first request failed. An older result
   * stays until there is a new one.
   */
  readonly paymentDataObs = this.clubs.createClubState<OutstandingFeesSummary | null | false>();

  /** Loads the result. Without `recalculate`, an existing one is kept. */
  async getPayments(recalculate = false): Promise<void> {
    const hasResult = !!this.paymentDataObs.value;
    if (hasResult && !recalculate) return;

    const currentClub = this.clubs.getCurrentClub();
    const hasClubChanged = () => this.clubs.getCurrentClub().club !== currentClub.club;
    const currentSeason = await this.products.getCurrentClubSeason();
    const fees = currentSeason ? await this.invoices.getOutstandingFees(currentSeason.clubSeasonId) : false;
    if (hasClubChanged()) return;

    if (!currentSeason || !fees) {
      const missingResult = currentSeason === null ? null : false;
      const previousResult = this.paymentDataObs.value;
      this.paymentDataObs.next(previousResult || missingResult);
      return;
    }

    const { paid, ...otherAmounts } = fees;
    const total = paid + otherAmounts.due;
    this.paymentDataObs.next({
      ...otherAmounts,
      currentClub,
      currency: currentClub.currency,
      currentSeason,
      lastbuildTime: Date.now(),
      totalProgress: total > 0 ? (100 * paid) / total : 0,
    });
  }
}
