import { inject, Service } from '@angular/core';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import type { EventFixture } from '@common/wire/events';
import { paidPlaceCount } from './attendance-counts';
import { EventInviteesService } from './event-invitees.service';
import { EventProductsService } from './event-products.service';
import { type TicketState, familyTickets } from './event-tickets';

/** Finds out who in a family has a ticket for an event, and which tickets they can buy. */
@Service()
export class EventTicketService {
  private readonly invitees = inject(EventInviteesService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly eventProducts = inject(EventProductsService);

  /** Loads the family's tickets and those on sale. If that fails, tells the person and returns false. */
  async startEventTicketStuff(
    event: EventFixture,
    people: number[],
    userAccountId: number,
  ): Promise<TicketState | false> {
    const { eventFixtureId, stripeProductIds = [] } = event;
    const [products, summaries] = await Promise.all([
      this.eventProducts.initProducts(false, stripeProductIds),
      this.invoices.getLatestEventInvoiceSummary(eventFixtureId),
    ]);
    if (!products || !summaries) return false;

    // The calendar and the event's managers use the invoices that are stored with the event.
    await this.invitees.storeInvoices(eventFixtureId, summaries);
    const [summary] = summaries;
    const paidCount = summary?.spacesTaken ?? this.getPaidCount(event);
    return familyTickets({ event, people, userAccountId, products, summary, paidCount });
  }

  /** The number of places that are taken. */
  getPaidCount(event: EventFixture): number {
    return paidPlaceCount(event);
  }
}
