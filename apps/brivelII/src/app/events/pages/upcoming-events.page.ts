/*
 * Works out which events lie ahead for the current user's family and narrows them to one person if
 * one is selected. The user, club, labels and events are combined in one computed, which leaves
 * the choice and order of events to upcomingFamilyEvents. The family list and the visible events
 * are both derived from that result, so selecting another person only filters again and doesn't
 * repeat the expensive part.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen } from '@app/shared/modal.service';
import { isExistingEvent } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventItemComponent } from '../components/event-item.component';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { upcomingFamilyEvents } from '../data/upcoming';

const MAX_DAYS_AHEAD = 365;

/** The next events of a family, or of one person in it. */
@Component({
  selector: 'app-upcoming-events-modal',
  imports: [ionic, ModalHeadComponent, EventItemComponent, TranslatePipe, UserImageComponent],
  templateUrl: './upcoming-events.page.html',
  styles: `
    .people {
      display: flex;
      gap: var(--space-2);
      overflow-x: auto;
      scrollbar-width: none;
    }
    .chip {
      flex: none;
      min-block-size: var(--touch);
      padding-inline: 12px;
      background: var(--card);
      font: var(--text-small);
      font-weight: 650;
    }
    .chip[aria-pressed='true'] {
      background: var(--first-tint);
      box-shadow: inset 0 0 0 2px var(--first-text);
    }
  `,
})
export class UpcomingEventsPage extends LinkedModalScreen {
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  /**
   * With requireSync, currentClub must emit as soon as it is subscribed to, or toSignal throws an
   * error. In return, the signal is never undefined before a first value.
   */
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly dates = inject(DateTimeService);
  /**
   * Undefined until the first events arrive, which is why the computed below falls back to an
   * empty list.
   */
  private readonly events = toSignal(inject(EventFixtureService).viewEvents);

  /** The id of the person whose events are shown first, or 0 for all. */
  readonly selection = input.required<number>();

  /**
   * Starts with the input and can be overwritten here. A choice lasts until the input gets a
   * different value, which then replaces it.
   */
  protected readonly selectedPersonId = linkedSignal(this.selection);
  private readonly upcomingEvents = computed(() => {
    const currentUser = this.eventRights.currentUser();
    const club = this.currentClub();
    const labels = this.eventRights.allLabels() ?? [];
    const existingEvents = (this.events() ?? []).filter(isExistingEvent);
    const visibleEvents = this.eventUtils.filterDraftEvents(existingEvents, currentUser);
    const familyMembers = this.eventUtils.activeFamilyMembers(currentUser, club);
    // Taken once for each calculation, so that all events are compared with the same moment.
    const clock = { today: this.dates.startOfToday(), now: this.dates.now() };
    const peopleFor = (event: EventFixture) =>
      this.eventUtils.buildAvailabilityViews(event, currentUser, club, labels);
    return upcomingFamilyEvents(
      visibleEvents,
      clock,
      { me: currentUser, always: familyMembers },
      peopleFor,
      MAX_DAYS_AHEAD,
    );
  });
  protected readonly family = computed(() => this.upcomingEvents().family);
  /**
   * flatMap filters and maps in one step, since an empty array adds nothing to the result. With 0
   * selected, each near event is kept without a person. With 7 selected, an event is kept only if
   * its people include the account 7, and that person is passed along with it.
   */
  protected readonly visibleEvents = computed(() => {
    const selectedPersonId = this.selectedPersonId();
    return this.upcomingEvents().nearEvents.flatMap(({ event, people }) => {
      if (!selectedPersonId) return { event, person: undefined };
      const selectedPerson = people.find(({ person }) => person.userAccountId === selectedPersonId);
      return selectedPerson ? { event, person: selectedPerson.person } : [];
    });
  });
}
