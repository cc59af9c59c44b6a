import { Service, computed, inject, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { hasStarted, isCancelled, isUpcoming } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { of, switchMap } from 'rxjs';
import {
  editsForNewDay,
  withEdits,
  withoutRevertedEdits,
  type EventEdits,
  type MissingField,
} from './event-edits';
import { EventFixtureService } from './event-fixture.service';
import { withMissingOptions } from './event-options';
import { EventRightsService } from './event-rights.service';
import { withReminderDurations } from './lead-times';

/** The event in the form, with the changes that aren't saved yet. */
@Service({ autoProvided: false })
export class EventFormService {
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly dates = inject(DateTimeService);
  private readonly teamChooser = inject(ChooseTeamService);

  readonly eventFixtureId = signal(0);
  /** An event that isn't stored yet. */
  readonly externalEvent = signal<EventFixture | undefined>(undefined);
  readonly duplicate = signal(false);

  readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  readonly storedEvent = toSignal(
    toObservable(this.eventFixtureId).pipe(
      switchMap((id) => (id > 0 ? this.events.getEvent(id, true) : of(undefined))),
    ),
  );
  /**
   * The person's team in a list, if there is only one for which they can create trainings. Otherwise the list is empty.
   */
  private readonly onlyTeam = signal<ContactLabel[]>([]);
  /** The event without the changes in this form. */
  readonly originalEvent = computed(() => {
    const event = this.externalEvent() ?? (this.storedEvent() || undefined);
    if (!event) return undefined;

    const [onlyTeam] = event.contactLabelIds.length ? [] : this.onlyTeam();
    const eventWithTeam = onlyTeam ? { ...event, contactLabelIds: [onlyTeam.contactLabelId] } : event;
    return withReminderDurations(
      withMissingOptions(eventWithTeam, this.eventRights.currentUser(), this.club()),
    );
  });
  readonly edits = signal<EventEdits>({});
  readonly event = computed(() => {
    const originalEvent = this.originalEvent();
    return originalEvent && withEdits(originalEvent, this.edits());
  });
  readonly isNew = computed(() => this.eventFixtureId() <= 0);
  readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  readonly eventChanges = computed(() => !!this.duplicate() || Object.keys(this.edits()).length > 0);
  readonly isCancelled = computed(() => {
    const event = this.event();
    return !!event && isCancelled(event);
  });
  /** Whether the event is over, so that nobody has to be notified of changes. */
  readonly isOver = computed(() => {
    const event = this.event();
    return !!event && !isUpcoming(event, this.dates.now());
  });
  /** Whether to show the result, which only a match that has begun can have. */
  readonly showScoreHolder = computed(() => {
    const event = this.event();
    const hasBegun = !!event && hasStarted(event, this.dates.now());
    return !this.isNew() && this.isMatch() && hasBegun && !this.isCancelled();
  });
  readonly eventContactLabels = computed(() => {
    const eventLabelIds = this.event()?.contactLabelIds ?? [];
    const allLabels = this.eventRights.allLabels() ?? [];
    return eventLabelIds.flatMap((id) => allLabels.find(({ contactLabelId }) => contactLabelId === id) ?? []);
  });
  readonly missingField = signal<MissingField | undefined>(undefined);
  /**
   * The event before the whole series was changed. If saving the series is interrupted, the next attempt needs this for
   * the remaining events.
   */
  eventBeforeSeriesChange?: EventFixture;

  changeEvent(changes: EventEdits): void {
    this.missingField.set(undefined);
    this.edits.update((previousEdits) => {
      const edits = { ...previousEdits, ...changes };
      if (changes.responseOptions) {
        edits.responseOptions = { ...previousEdits.responseOptions, ...changes.responseOptions };
      }
      if (changes.publishOptions) {
        edits.publishOptions = { ...previousEdits.publishOptions, ...changes.publishOptions };
      }
      const storedEvent = this.isNew() || this.eventBeforeSeriesChange ? undefined : this.originalEvent();
      return storedEvent ? withoutRevertedEdits(storedEvent, edits) : edits;
    });
  }

  async loadOnlyTeam(): Promise<void> {
    const onlyTeam = await this.teamChooser.findOnlyTeam(this.eventRights.currentUser(), 'Training');
    if (onlyTeam) {
      this.onlyTeam.set([onlyTeam]);
    }
  }

  /** Corrects an event whose times are on another day than the event. */
  moveTimesToEventDay(event: EventFixture): void {
    const { startDate, ...correctedTimes } = editsForNewDay(event, event.startDate, this.dates);
    if (!Object.keys(correctedTimes).length) return;

    const { matchTime, meetTime, endDate } = event;
    this.changeEvent({ startDate, matchTime, meetTime, endDate, ...correctedTimes });
  }
}
