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
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly dates = inject(DateTimeService);
  private readonly events = toSignal(inject(EventFixtureService).viewEvents);

  /** The id of the person whose events are shown first, or 0 for all. */
  readonly selection = input.required<number>();

  protected readonly selected = linkedSignal(this.selection);
  private readonly upcoming = computed(() => {
    const [me, club, labels] = [
      this.eventRights.currentUser(),
      this.currentClub(),
      this.eventRights.allLabels() ?? [],
    ];
    const answersFor = (event: EventFixture) =>
      this.eventUtils.buildAvailabilityViews(event, me, club, labels);
    const shown = this.eventUtils.filterDraftEvents((this.events() ?? []).filter(isExistingEvent), me);
    const always = this.eventUtils.activeFamilyMembers(me, club);
    const clock = { today: this.dates.startOfToday(), now: this.dates.now() };
    return upcomingFamilyEvents(shown, clock, { me, always }, answersFor, 365);
  });
  protected readonly family = computed(() => this.upcoming().family);
  protected readonly shown = computed(() => {
    const id = this.selected();
    return this.upcoming().nearEvents.flatMap(({ event, people }) => {
      const found = people.find(({ person }) => person.userAccountId === id);
      return !id || found ? { event, person: found?.person } : [];
    });
  });
}
