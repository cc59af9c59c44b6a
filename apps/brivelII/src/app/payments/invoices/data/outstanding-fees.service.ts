import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { amountAsked, isCollected, isPaid } from '@common/invoices';
import { sumOf } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from './club-invoices.service';
import { SettlementService } from './settlement.service';

/** What the members of a club still owe of a season. */
export interface OutstandingFeesSummary {
  currentClub: ClubRecord;
  currency: string;
  due: number;
  /** In per cent: what is collected already of what was asked. */
  totalProgress: number;
  /** Parts of `due`: what the monthly payment takes, and what was put off. */
  caughtByAutoPay: number;
  caughtByDeferred: number;
  currentSeason: ClubSeason;
  lastbuildTime: number;
}

/** Counts for treasurers what the club is owed. */
@Injectable({ providedIn: 'root' })
export class OutstandingFeesService {
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly settlement = inject(SettlementService);

  /**
   * Of the current club. false after a failure before there was anything, null while the club has no season. What is
   * known stays until there is something newer.
   */
  readonly paymentDataObs = this.clubs.hold<OutstandingFeesSummary | null | false>();

  /** Without `recalculate` what is known already will do. */
  async getPayments(recalculate = false): Promise<void> {
    if (this.paymentDataObs.value && !recalculate) return;
    const club = this.clubs.getCurrentClub();
    const isHere = () => this.clubs.getCurrentClub().club === club.club;
    const tell = (missing: null | false) =>
      isHere() && this.paymentDataObs.next(this.paymentDataObs.value || missing);
    const currentSeason = await this.cps.getCurrentClubSeason();
    if (!currentSeason) return void tell(currentSeason);
    const invoices = await this.invoices.getInvoiceReport({
      clubSeasonId: currentSeason.clubSeasonId,
      invoiceSearchField: 'CREATED',
    });
    if (!invoices) return void tell(false);
    const asked = invoices.filter(
      ({ refundedTimestamp, invoiceProducts: [line] }) =>
        refundedTimestamp === -1 && line?.stripeProductTypeId !== ProductType.Credit,
    );
    const open = asked.filter((invoice) => !isPaid(invoice) && !isCollected(invoice) && isDue(invoice));
    await this.settlement.gotAutoPay(club, open);
    if (!isHere()) return;
    const taken = open.filter((invoice) => this.settlement.isAutoPayable(invoice, club));
    const deferred = open.filter(
      (invoice) => !taken.includes(invoice) && this.settlement.isDeferred(invoice, club),
    );
    const parts = asked.map(({ partPaid = 0 }) => partPaid);
    const [due, paid] = [sum(open), sumOf([sum(asked.filter(isPaid)), ...parts])];
    this.paymentDataObs.next({
      ...{ currentClub: club, currency: club.currency, due, currentSeason, lastbuildTime: Date.now() },
      totalProgress: paid + due > 0 ? (100 * paid) / (paid + due) : 0,
      ...{ caughtByAutoPay: sum(taken), caughtByDeferred: sum(deferred) },
    });
  }
}

const isDue = ({ paymentDueTimestamp }: Invoice) => paymentDueTimestamp <= Date.now();
const sum = (invoices: readonly Invoice[]) => sumOf(invoices.map(amountAsked));
