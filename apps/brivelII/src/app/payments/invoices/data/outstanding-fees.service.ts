import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class OutstandingFeesService {
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);

  /**
   * The result for the current club: null if it has no season, and false if the first request failed. An older result
   * stays until there is a new one.
   */
  readonly paymentDataObs = this.clubs.createClubState<OutstandingFeesSummary | null | false>();

  /** Loads the result. Without `recalculate`, an existing one is kept. */
  async getPayments(recalculate = false): Promise<void> {
    if (this.paymentDataObs.value && !recalculate) return;

    const club = this.clubs.getCurrentClub();
    const isHere = () => this.clubs.getCurrentClub().club === club.club;
    const tell = (missing: null | false) =>
      isHere() && this.paymentDataObs.next(this.paymentDataObs.value || missing);
    const currentSeason = await this.cps.getCurrentClubSeason();
    if (!currentSeason) return void tell(currentSeason);

    const fees = await this.invoices.getOutstandingFees(currentSeason.clubSeasonId);
    if (!fees) return void tell(false);
    if (!isHere()) return;

    const { paid, ...amounts } = fees;
    const asked = paid + amounts.due;
    this.paymentDataObs.next({
      ...amounts,
      currentClub: club,
      currency: club.currency,
      currentSeason,
      lastbuildTime: Date.now(),
      totalProgress: asked > 0 ? (100 * paid) / asked : 0,
    });
  }
}
