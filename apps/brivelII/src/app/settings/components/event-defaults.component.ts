/*
 * Emits a changed copy of the reply settings when a push switch is used, then looks for existing
 * events of that kind which could get the new settings too. The input itself is not changed: the
 * parent has to pass the emitted settings back in, because the update task reads them from there.
 * The events found are kept per kind in one signal, which the search fills and the task empties.
 */
import { Component, inject, input, output, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { firstDefinedValue } from '@common/loadable';
import type { ResponseDefaults } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { type EventKind, findEventsToUpdate } from '../data/event-defaults';

/**
 * Training and social events share the same three answers and differ only in their prompt.
 * Fixtures have no Maybe.
 */
const kinds = [
  {
    kind: 'fixture',
    prompt: 'settings.updateFixturesText',
    answers: [
      { answer: 'Yes', label: 'settings.availableSilent' },
      { answer: 'No', label: 'settings.unavailableSilent' },
    ],
  },
  ...(['training', 'social'] as const).map((kind) => ({
    kind,
    prompt: kind === 'training' ? 'settings.updateTrainingText' : 'settings.updateSocialText',
    answers: [
      { answer: 'Yes', label: 'settings.goingSilent' },
      { answer: 'Maybe', label: 'settings.maybeSilent' },
      { answer: 'No', label: 'settings.notGoingSilent' },
    ],
  })),
] as { kind: EventKind; prompt: string; answers: { answer: 'Yes' | 'No' | 'Maybe'; label: string }[] }[];

/** Lets managers choose which replies they are notified about in new events. */
@Component({
  selector: 'app-event-defaults',
  imports: [ionic, TranslatePipe],
  templateUrl: './event-defaults.component.html',
  styleUrl: './event-defaults.component.css',
})
export class EventDefaultsComponent {
  private readonly userActions = inject(UserActionService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly account = inject(UserAccountService);

  readonly responseOptions = input.required<ResponseDefaults>();
  readonly changed = output<ResponseDefaults>();
  /**
   * Emits when the settings were also applied to existing events. The parent then has to save the settings immediately.
   */
  readonly applied = output();

  protected readonly kinds = kinds;
  protected readonly filteredEvents = signal<Partial<Record<EventKind, EventFixture[]>>>({});

  /**
   * Saves the events one after the other. The settings are read again for each event, so a switch
   * changed during the run counts for the events that are still to come.
   */
  protected readonly futureUpdate = new Task(async (kind: EventKind) => {
    this.userActions.record('hasSilencedEventNotif');
    const events = this.filteredEvents()[kind] ?? [];
    for (const event of events) {
      // Only change which replies the managers hear about. The deadline and the number of places of the event stay the
      // same.
      const responseOptions = this.responseOptions()[kind];
      // True for every event but the last. With three events the values are true, true, false, and
      // a single event gets false.
      const isOneOfMany = event !== events.at(-1);
      const isChanged = await this.events.changeOptions(event, { responseOptions }, { isOneOfMany });
      // Stops at the first event that was not changed. That event and the ones after it stay in
      // the list, so the next run continues there.
      if (!isChanged) return;

      this.changeEventsToUpdate(kind, (remaining) => remaining.filter((other) => other !== event));
    }
    this.applied.emit();
    // Clears the list instead of leaving it empty, so that the next change of a switch searches
    // for events again.
    this.filteredEvents.update((lists) => ({ ...lists, [kind]: undefined }));
  });

  /** Changes whether managers get a push message for this reply to events of this kind. */
  protected changePushSetting(kind: EventKind, answer: 'Yes' | 'No' | 'Maybe', push: boolean): void {
    const allOptions = this.responseOptions();
    const optionsOfKind = allOptions[kind];
    // An answer without stored options counts as not visible. Turning push on for it gives {
    // visible: false, push: true }.
    const { visible = false } = optionsOfKind[answer] ?? {};
    const changedOptions = { ...optionsOfKind, [answer]: { visible, push } };
    this.changed.emit({ ...allOptions, [kind]: changedOptions });
    void this.findEventsToUpdate(kind);
  }

  private async findEventsToUpdate(kind: EventKind): Promise<void> {
    // An empty list is truthy, so a search that found nothing also counts and is not repeated.
    const isAlreadyOffered = !!this.filteredEvents()[kind];
    if (isAlreadyOffered) return;

    const { addressLabels } = this.account.getCurrentUser();
    const [events, managedTeams] = await Promise.all([
      firstDefinedValue(this.events.viewEvents),
      firstDefinedValue(this.labels.getLabelsIManage(addressLabels)),
    ]);
    const managedLabelIds = managedTeams.map(({ contactLabelId }) => contactLabelId);
    this.changeEventsToUpdate(kind, () => findEventsToUpdate(kind, events, managedLabelIds));
  }

  private changeEventsToUpdate(kind: EventKind, change: (events: EventFixture[]) => EventFixture[]): void {
    // Builds a new object, because a signal does not notify its readers if it gets the same
    // reference back. The lists of the other kinds are kept.
    this.filteredEvents.update((lists) => ({ ...lists, [kind]: change(lists[kind] ?? []) }));
  }
}
