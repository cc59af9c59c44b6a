import { inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { combineLatest, map } from 'rxjs';
import { EventFixtureService } from './event-fixture.service';

/** What tells a person which events are theirs: the calendar, the club's teams, and who of the family is on them. */
@Injectable({ providedIn: 'root' })
export class CalendarSourcesService {
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly book = inject(AddressBookService);

  readonly knowsFamily = toSignal(this.book.knowsFamily);
  readonly lacksEvents = toSignal(this.events.hasFailed);
  readonly lacksLabels = toSignal(this.labels.hasFailed, { requireSync: true });
  /** Something of it couldn't be loaded. */
  readonly hasFailed = toSignal(
    combineLatest([this.events.hasFailed, this.labels.hasFailed, this.book.knowsFamily]).pipe(
      map(([events, labels, family]) => !!events || labels || family === false),
    ),
    { requireSync: true },
  );

  /** Asks again for what is missing. */
  lookAgain(): void {
    if (this.lacksLabels()) this.labels.lookAgain();
    if (this.knowsFamily() === false) void this.book.askForFamily();
    void this.events.wsEventFixtures();
  }
}
