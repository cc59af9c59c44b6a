import { Service } from '@angular/core';
import type { Product } from '@common/wire/payments/products';
import { BehaviorSubject, type Observable, skip } from 'rxjs';

/** Tells the tickets of an event to load again, to go back to the choice, or to book the given product. */
export type TicketSignal = number | { home: true } | { setProduct: Product };

/** The height of a list of tickets until it has been measured. */
const DEFAULT_TICKETS_HEIGHT = 130;

/** Tells the views of an event's tickets how high they are and what to do next. */
@Service()
export class TicketListSignalsService {
  private readonly ticketHeights = new Map<number, BehaviorSubject<number>>();
  private readonly ticketSignals = new Map<number, BehaviorSubject<TicketSignal>>();

  /** The height of an event's tickets, in pixels. */
  getTicketHeight(eventFixtureId: number): Observable<number> {
    return subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT);
  }

  setTicketHeight(eventFixtureId: number, height: number): void {
    subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT).next(height);
  }

  /** Emits what the event's tickets should do next. Signals from before the subscription are left out. */
  getTicketReloader(eventFixtureId: number): Observable<TicketSignal> {
    return subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).pipe(skip(1));
  }

  setTicketReload(eventFixtureId: number, signal: TicketSignal): void {
    subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).next(signal);
  }
}

/** The event's subject in the map. If there is none yet, it is created with the initial value. */
function subjectForEvent<Value>(
  subjects: Map<number, BehaviorSubject<Value>>,
  eventFixtureId: number,
  initialValue: Value,
): BehaviorSubject<Value> {
  const subject = subjects.get(eventFixtureId) ?? new BehaviorSubject(initialValue);
  subjects.set(eventFixtureId, subject);
  return subject;
}
