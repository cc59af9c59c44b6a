/*
 * Edits a copy of an event's settings and closes with that copy, so the event that was passed in
 * stays as it was. Changes to reminders, notifications, visibility and the deadline all end in
 * changeEvent, which merges the new fields and marks the form as changed. The deadline also has
 * its own signals for the switch and for the count with its unit, because a half-typed value must
 * be shown without reaching the event. Each change to these signals has to be followed by
 * applyDeadline, which copies a valid deadline into the event.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { responseDeadline } from '@common/events';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventFixture, PublishOptions, ResponseOptions, ResponseType } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { withMissingOptions } from '../data/event-options';
import { answerDeadlineOf, deadlineInMs, reminderChoices, type DeadlineUnit } from '../data/lead-times';

/**
 * Leaves out the two publish options that setPublishOption must not write.
 */
type PublishSwitch = Exclude<keyof PublishOptions, 'reportUrl' | 'allowGuests'>;

/** The answers of which managers can be notified, with the text beside each switch. */
const notifiableAnswers = {
  Fixture: [
    ['Yes', 'settings.availableSilent'],
    ['No', 'settings.unavailableSilent'],
  ],
  Other: [
    ['Yes', 'settings.goingSilent'],
    ['Maybe', 'settings.maybeSilent'],
    ['No', 'settings.notGoingSilent'],
  ],
} as const;

/**
 * Stored as the deadline when the switch is off, so that this differs from undefined, which marks
 * an invalid entry in applyDeadline.
 */
const NO_DEADLINE = -1;

/**
 * The settings of an event: when people are reminded, until when they can answer, which answers managers are notified
 * of, and who sees what.
 */
@Component({
  selector: 'app-event-settings',
  imports: [ionic, DateTimePipe, ModalHeadComponent, SelectTextDirective, TranslatePipe],
  templateUrl: './event-settings.page.html',
  styleUrl: './event-settings.page.css',
})
export class EventSettingsComponent extends FormScreen<{ data: EventFixture }> {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly moreInfo = inject(MoreInfoService);
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });

  readonly event = input.required<EventFixture>();

  /**
   * Starts again from the input when another event is passed in, which drops the edits made so
   * far.
   */
  protected readonly editedEvent = linkedSignal<EventFixture>(() => withMissingOptions(this.event()));
  protected readonly hasChanges = signal(false);
  protected readonly enableDeadline = linkedSignal(() => answerDeadlineOf(this.event()) !== undefined);
  /**
   * An event without a deadline begins with one day, ready for when the switch is turned on.
   */
  protected readonly deadline = linkedSignal(
    () => answerDeadlineOf(this.event()) ?? { count: 1, unit: DAY_MS },
  );
  protected readonly units = [
    [DAY_MS, 'events.settings.days'],
    [HOUR_MS, 'events.settings.hours'],
  ] as const;
  /** The text of the chosen unit. The select doesn't update it by itself when the text of its options changes. */
  protected readonly unitText = computed(
    () => this.units.find(([unit]) => unit === this.deadline().unit)?.[1] ?? '',
  );
  /**
   * A wrong count doesn't matter while the deadline is switched off.
   */
  protected readonly isValid = computed(
    () => !this.enableDeadline() || deadlineInMs(this.deadline()) !== undefined,
  );
  /** Until when people can answer. For several events, this is the deadline of the first one. */
  protected readonly answerDeadline = computed(() => {
    // This reads the edited copy, so the shown moment follows each valid change. An empty list of
    // dates gives no first date and therefore no deadline.
    const { dates, startDate, responseOptions } = this.editedEvent();
    const firstDate = dates ? dates[0] : startDate;
    if (!firstDate || !this.enableDeadline() || !this.isValid()) return undefined;
    return responseDeadline({ startDate: firstDate, responseOptions });
  });
  /**
   * Without a deadline, Infinity is compared, which is never before the current time.
   */
  protected readonly isDeadlineOver = computed(() => (this.answerDeadline() ?? Infinity) < this.dates.now());
  protected readonly isMatch = computed(() => this.event().eventType === 'Fixture');
  protected readonly notifiableAnswers = computed(
    () => notifiableAnswers[this.isMatch() ? 'Fixture' : 'Other'],
  );
  protected readonly selectionSwitches = ['confirmSelection', 'noteOnAvailable', 'draftEvent'] as const;
  protected readonly reminders = computed(() =>
    (['firstPrompt', 'finalPrompt'] as const).map((name) => {
      // A reminder that isn't set counts as 0. The key is built from the name, so 'firstPrompt'
      // reads firstPromptDuration.
      const chosen = this.editedEvent()[`${name}Duration`] ?? 0;
      return { name, chosen, choices: reminderChoices(chosen) };
    }),
  );

  /**
   * The merge is shallow: a nested object in the fields replaces the old one completely. Callers
   * that change nested options have to spread the current ones first, as changeResponseOptions and
   * setPublishOption do.
   */
  protected changeEvent(fields: Partial<EventFixture>): void {
    this.hasChanges.set(true);
    this.editedEvent.update((event) => ({ ...event, ...fields }));
  }

  protected setReminder(name: 'firstPrompt' | 'finalPrompt', time: number): void {
    this.changeEvent({ [`${name}Duration`]: time });
  }

  protected changeResponseOptions(fields: ResponseOptions): void {
    this.changeEvent({ responseOptions: { ...this.editedEvent().responseOptions, ...fields } });
  }

  protected setAnswerNotification(answer: ResponseType, isOn: boolean): void {
    // The entry of an answer is replaced as a whole, so its visibility has to be carried over: {
    // visible: true, push: false } becomes { visible: true, push: true } when switched on. A
    // missing entry counts as not visible.
    const { visible = false } = this.editedEvent().responseOptions?.[answer] ?? {};
    this.changeResponseOptions({ [answer]: { visible, push: isOn } });
  }

  protected setPublishOption(name: PublishSwitch, value: boolean): void {
    this.changeEvent({ publishOptions: { ...this.editedEvent().publishOptions, [name]: value } });
  }

  protected setDeadline(fields: { count?: number; unit?: DeadlineUnit }): void {
    // Only the given part changes, so choosing hours after typing 3 keeps the 3.
    this.deadline.update((deadline) => ({ ...deadline, ...fields }));
    this.applyDeadline();
  }

  protected setDeadlineEnabled(isOn: boolean): void {
    // The count and unit are left alone, so switching off and on again brings back the same
    // deadline.
    this.enableDeadline.set(isOn);
    this.applyDeadline();
  }

  protected explainDeadline(event: Event): void {
    void this.moreInfo.moreInfo(event, {
      heading: this.language.text('events.settings.deadline'),
      message: this.language.text('events.settings.deadlineExplain'),
    });
  }

  protected async done(): Promise<void> {
    await this.close({ data: this.editedEvent() });
  }

  private applyDeadline(): void {
    // There are three outcomes: a valid duration, -1 for no deadline, and undefined for an entry
    // that can't be used.
    const deadline = this.enableDeadline() ? deadlineInMs(this.deadline()) : NO_DEADLINE;
    const isValid = deadline !== undefined;
    // An invalid entry isn't copied, so the event keeps the last deadline that was applied.
    if (isValid) {
      this.changeResponseOptions({ availabilityDeadline: deadline });
    }
    // Needed for an invalid entry, which skips changeEvent but is still a change by the person.
    this.hasChanges.set(true);
  }
}
