/*
 * Draws one section for each person in the list, all about the same event, and closes with the
 * answer that one of them gives. The event passed in mainly supplies the id. The event on screen
 * comes from the event service under that id, so title, deadline and answers follow what the
 * service emits. An answer travels from the availability view through the update handler to the
 * modal's close, which hands it to the opener.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { deadlinePassed } from '@common/events';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, ResponseType } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { switchMap } from 'rxjs';
import { AvailabilityViewComponent } from '../components/availability-view.component';
import { EventFixtureService } from '../data/event-fixture.service';

/** How long the question stays open after an answer, so that the person sees what they have answered. */
const CLOSE_DELAY_MS = 500;

/** Asks one or several people of a family whether they are coming. */
@Component({
  selector: 'app-popover-availability',
  imports: [ionic, AvailabilityViewComponent],
  template: `
    <ion-content>
      @for (contact of contactArray(); track contact.userAccountId) {
        <section>
          <h2>{{ contact.firstName }} {{ contact.lastName }}</h2>
          <p class="clip">{{ currentEvent().title }}</p>
          <app-availability-view
            [contact]="contact"
            [event]="currentEvent()"
            [hideIfNotSelected]="hasDeadlinePassed()"
            (update)="update($event)"
          />
        </section>
      }
    </ion-content>
  `,
  styles: `
    ion-content::part(scroll) {
      padding-block-end: var(--space-5);
    }
    h2 {
      font: var(--text-name);
    }
    p {
      color: var(--ink-soft);
      font: var(--text-small);
    }
    app-availability-view {
      justify-items: stretch;
    }
  `,
})
export class PopoverAvailabilityComponent extends ModalScreen<ResponseType> {
  private readonly events = inject(EventFixtureService);
  private readonly dates = inject(DateTimeService);

  readonly event = input.required<EventFixture>();
  readonly contactArray = input.required<(Contact | CurrentUser)[]>();

  /**
   * The input is turned into an observable because a required input can't be read yet while the
   * fields are being set up. When another event is passed in, switchMap drops the subscription to
   * the earlier one, so a late result for the old id can't replace the new event.
   */
  private readonly storedEvent = toSignal(
    toObservable(this.event).pipe(switchMap(({ eventFixtureId }) => this.events.getEvent(eventFixtureId))),
  );
  /** The event with the latest answers, or the given event until these are loaded. */
  protected readonly currentEvent = computed(() => this.storedEvent() || this.event());

  /**
   * Judged on the current event, so a deadline that differs in the loaded event counts over the
   * one passed in.
   */
  protected readonly hasDeadlinePassed = computed(() =>
    deadlinePassed(this.currentEvent(), this.dates.now()),
  );

  protected update(answer: ResponseType): void {
    // Nothing is stored here: the answer is just kept for the delayed close.
    const closeWithAnswer = () => void this.close(answer);
    setTimeout(closeWithAnswer, CLOSE_DELAY_MS);
  }
}
