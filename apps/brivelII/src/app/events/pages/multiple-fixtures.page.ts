/*
 * Edits a copy of one event that carries a list of dates, and hands it to the batch service, which
 * creates the matches. The rows for dates, competition and settings each open a picker and merge
 * its answer into the copy. While matches are created, the service can report which dates are
 * still without one, and these replace the list, so that another run covers just the rest. The
 * modal closes when the work is complete or no date is left, or with 'one' if the person wants a
 * single match after all.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRowComponent } from '../components/event-row.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventBatchesService } from '../data/event-batches.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventPickersService } from '../data/event-pickers.service';

/** Creates several matches of a team at once, whose opponents aren't known yet. */
@Component({
  selector: 'app-multiple-fixtures',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, EventRowComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'events.newEvent.oneOrMany.multipleFixtures' | translate" />
    <ion-content>
      <p class="team">
        <app-contact-label-icon [contactLabel]="theTeam()" />
        <b class="clip">{{ theTeam().name }}</b>
      </p>
      <p class="soft">
        {{ 'events.newEvent.multipleFixtures.explain' | translate }}
        @if (editedEvent().firstPromptDuration) {
          {{ 'events.newEvent.multipleFixtures.tells' | translate }}
        }
      </p>
      <ion-list>
        <app-event-row row="dates" [event]="editedEvent()" (click)="selectDates()" />
        <app-event-row row="competition" [event]="editedEvent()" (click)="chooseCompetition()" />
        <app-event-row row="settings" [event]="editedEvent()" (click)="openSettings()" />
      </ion-list>
      <ion-button fill="clear" (click)="close('one')">{{
        'events.newEvent.multipleFixtures.onlyOne' | translate
      }}</ion-button>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!dates().length || createMatches.running()"
          (click)="createMatches.run()"
          >{{ 'events.newEvent.multipleFixtures.create' | translate: { count: dates().length } }}</ion-button
        >
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .team {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
  `,
})
export class MultipleFixturesComponent extends ModalScreen<'one' | 'many'> {
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly batches = inject(EventBatchesService);
  private readonly pickers = inject(EventPickersService);

  readonly theTeam = input.required<ContactLabel>();
  readonly event = input.required<EventFixture>();

  /**
   * Holds the person's edits. The event that was passed in stays unchanged, and if another one is
   * passed in, the edits are replaced by it.
   */
  protected readonly editedEvent = linkedSignal(() => this.event());
  protected readonly dates = computed(() => this.editedEvent().dates ?? []);
  private readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);

  /**
   * The task's running state disables the button in the footer, which keeps a second tap from
   * starting the same batch again.
   */
  protected readonly createMatches = new Task(async () => {
    // The first date in the list becomes the start of the event. The -1 stands in for an empty
    // list, for which the button is disabled.
    const [startDate = -1] = this.dates();
    // A snapshot from before the run. The callback below may shorten the dates of editedEvent, but
    // showNewEvent still gets the event with the dates it started with.
    const event = { ...this.editedEvent(), startDate };
    const result = await this.batches.createMultiple(event, 'late', (datesWithoutMatch) =>
      this.keepDatesWithoutMatch(datesWithoutMatch),
    );
    // The modal stays open after the settings, so the person can start the creation again with the
    // changed event.
    if (result === 'settings') {
      await this.openSettings();
    }
    if (result === 'complete') {
      this.eventUtils.showNewEvent(event);
      await this.close();
    }
  });

  protected async selectDates(): Promise<void> {
    const chosen = await this.pickers.selectSeveralDates(this.dates());
    // Without an answer from the picker the dates stay. An empty list is an answer too: it clears
    // the dates and so disables the button.
    if (chosen?.dates) {
      this.changeEvent({ dates: chosen.dates });
    }
  }

  protected async chooseCompetition(): Promise<void> {
    const team = this.theTeam();
    // Offers the competitions that carry the label of this team. Until the competitions are loaded
    // there is nothing to filter, and the picker gets an empty list.
    const teamCompetitions = this.competitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some(({ contactLabelId }) => contactLabelId === team.contactLabelId),
    );
    const competitionId = await this.pickers.selectCompetition(teamCompetitions ?? [], team);
    // Compares with undefined instead of testing for truth, so that a falsy answer also reaches
    // the event.
    if (competitionId !== undefined) {
      this.changeEvent({ competitionId });
    }
  }

  protected async openSettings(): Promise<void> {
    const changedEvent = await this.pickers.advancedSettings(this.editedEvent());
    if (changedEvent) {
      this.changeEvent(changedEvent);
    }
  }

  /**
   * Replaces the chosen dates with those the batch service passes in. If three were chosen and one
   * comes back, the button counts one, and the next run sends just that date. An empty list closes
   * the modal.
   */
  private keepDatesWithoutMatch(dates: number[]): void {
    this.changeEvent({ dates });
    const areAllCreated = !dates.length;
    if (areAllCreated) {
      void this.close();
    }
  }

  /**
   * Merges the given fields into a new object, which makes the signals that depend on the event
   * update. Fields that aren't given keep their values.
   */
  private changeEvent(fields: Partial<EventFixture>): void {
    this.editedEvent.update((event) => ({ ...event, ...fields }));
  }
}
