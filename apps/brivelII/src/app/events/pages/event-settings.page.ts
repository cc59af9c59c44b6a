import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { responseDeadline } from '@common/events';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventFixture, PublishOptions, ResponseOptions, ResponseType } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { withMissingOptions } from '../data/event-options';
import { answerDeadlineOf, deadlineInMs, reminderChoices, type DeadlineUnit } from '../data/lead-times';

type PublishSwitch = Exclude<keyof PublishOptions, 'reportUrl' | 'allowGuests'>;

const heardOf = {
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
 * The settings of an event: when people are reminded, until when they can answer, which answers managers are notified
 * of, and who sees what.
 */
@Component({
  selector: 'app-event-settings',
  imports: [ionic, DateTimePipe, ModalHeadComponent, TranslatePipe],
  templateUrl: './event-settings.page.html',
  styleUrl: './event-settings.page.css',
})
export class EventSettingsComponent extends FormScreen<{ data: EventFixture }> {
  private readonly dates = inject(DateTimeService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly language = inject(LanguageService);
  private readonly moreInfo = inject(MoreInfoService);
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });

  readonly event = input.required<EventFixture>();

  protected readonly edited = linkedSignal<EventFixture>(() => withMissingOptions(this.event()));
  protected readonly hasChanges = signal(false);
  protected readonly enableDeadline = linkedSignal(() => answerDeadlineOf(this.event()) !== undefined);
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
  protected readonly isValid = computed(
    () => !this.enableDeadline() || deadlineInMs(this.deadline()) !== undefined,
  );
  /** Until when people can answer. For several events, this is the deadline of the first one. */
  protected readonly until = computed(() => {
    const { dates, startDate: only, responseOptions } = this.edited();
    const startDate = dates ? dates[0] : only;
    if (!startDate || !this.enableDeadline() || !this.isValid()) return undefined;
    return responseDeadline({ startDate, responseOptions });
  });
  protected readonly isClosed = computed(() => (this.until() ?? Infinity) < this.dates.now());
  protected readonly isMatch = computed(() => this.event().eventType === 'Fixture');
  protected readonly answers = computed(() => heardOf[this.isMatch() ? 'Fixture' : 'Other']);
  protected readonly selection = ['confirmSelection', 'noteOnAvailable', 'draftEvent'] as const;
  protected readonly prompts = computed(() =>
    (['firstPrompt', 'finalPrompt'] as const).map((name) => {
      const chosen = this.edited()[`${name}Duration`] ?? 0;
      return { name, chosen, choices: reminderChoices(chosen) };
    }),
  );

  protected change(fields: Partial<EventFixture>): void {
    this.hasChanges.set(true);
    this.edited.update((event) => ({ ...event, ...fields }));
  }

  protected remind(name: 'firstPrompt' | 'finalPrompt', time: number): void {
    this.change({ [`${name}Duration`]: time });
  }

  protected respond(fields: ResponseOptions): void {
    this.change({ responseOptions: { ...this.edited().responseOptions, ...fields } });
  }

  protected hear(answer: ResponseType, push: boolean): void {
    const { visible = false } = this.edited().responseOptions?.[answer] ?? {};
    this.respond({ [answer]: { visible, push } });
  }

  protected publish(name: PublishSwitch, value: boolean): void {
    this.change({ publishOptions: { ...this.edited().publishOptions, [name]: value } });
  }

  protected setDeadline(fields: { count?: number; unit?: DeadlineUnit }): void {
    this.deadline.update((deadline) => ({ ...deadline, ...fields }));
    this.applyDeadline();
  }

  protected switchDeadline(isOn: boolean): void {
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
    await this.close({ data: this.edited() });
  }

  private applyDeadline(): void {
    const availabilityDeadline = this.enableDeadline() ? deadlineInMs(this.deadline()) : -1;
    if (availabilityDeadline !== undefined) {
      this.respond({ availabilityDeadline });
    }
    this.hasChanges.set(true);
  }
}
