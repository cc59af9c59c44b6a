import { inject, Injectable } from '@angular/core';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import type { EventFixture } from '@common/wire/events';
import { paidPlaces } from './attendance-counts';
import { EventFeesService } from './event-fees.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { type TicketState, ticketStateOf } from './event-tickets';

/** Who of a family has a ticket for an event, and what it sells. */
@Injectable({ providedIn: 'root' })
export class EventTicketService {
  private readonly events = inject(EventFixtureService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly fees = inject(EventFeesService);

  /** False when that can't be found out, which the person is told. */
  async startEventTicketStuff(
    event: EventFixture,
    people: number[],
    userAccountId: number,
  ): Promise<TicketState | false> {
    const [products, summaries] = await Promise.all([
      this.fees.initProducts(false, event.stripeProductIds ?? []),
      this.invoices.getEventInvoiceSummary(event.eventFixtureId, true),
    ]);
    if (!products || !summaries) return false;

    // The calendar, and who looks after the event, go by what is kept with it.
    await this.events.keepInvoices(event.eventFixtureId, summaries);
    const [summary] = summaries;
    const paidCount = summary?.spacesTaken ?? this.getPaidCount(event);
    return ticketStateOf({ event, people, userAccountId, products, summary, paidCount });
  }

  /** The places that are taken. */
  getPaidCount(event: EventFixture): number {
    return paidPlaces(event);
  }
}
