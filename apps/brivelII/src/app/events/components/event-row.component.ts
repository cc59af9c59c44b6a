/*
 * Shows one tappable item whose icon and text depend on the kind of row the parent asks for, with
 * the text computed from the event's current value. Only the competition kind needs data from
 * outside the event: it asks the service for a refresh at start and finds the title in the list
 * that the service emits. The refresh isn't awaited, so the template covers the time before the
 * list arrives with a spinner.
 */
import { Component, computed, inject, input, type OnInit } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { CompetitionsService } from '../data/competitions.service';

/** A row for the dates, the competition or the settings in a form for an event. The form decides what a tap does. */
@Component({
  selector: 'app-event-row',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    <ion-item button>
      <ion-icon slot="start" [name]="icons[row()]" />
      <ion-label>
        @switch (row()) {
          @case ('dates') {
            <p>{{ 'events.editEvent.date' | translate }}</p>
            <h3>
              @if (days()[0]; as first) {
                {{ first | dateTime: 'dayWithYear' }}
                @if (days().length > 1) {
                  {{ 'events.newEvent.multipleFixtures.andMore' | translate: { count: days().length - 1 } }}
                }
              } @else {
                {{ 'events.newEvent.multipleFixtures.selectDates' | translate }}
              }
            </h3>
          }
          @case ('competition') {
            <p>{{ 'events.newEvent.multipleFixtures.competition' | translate }}</p>
            <h3>
              @if (event().competitionId > 0 && !competitions()) {
                <ion-spinner name="dots" />
              } @else {
                {{ competitionTitle() ?? ('events.newEvent.multipleFixtures.friendly' | translate) }}
              }
            </h3>
          }
          @case ('settings') {
            <h3>{{ 'events.settings.heading' | translate }}</h3>
            <p>
              {{
                'events.editEvent.' +
                  (event().eventType === 'Social' ? 'settingsOfSocial' : 'settingsExplain') | translate
              }}
            </p>
          }
        }
      </ion-label>
    </ion-item>
  `,
  styles: `
    :host {
      display: block;
    }
  `,
})
export class EventRowComponent implements OnInit {
  readonly row = input.required<'dates' | 'competition' | 'settings'>();
  readonly event = input.required<EventFixture>();

  protected readonly icons = {
    dates: 'calendar-outline',
    competition: 'trophy-outline',
    settings: 'settings-outline',
  };
  /** All days of a new series, or the event's only day. */
  protected readonly days = computed(() => this.event().dates ?? [this.event().startDate]);
  /**
   * Must stay above `competitions`, because fields are initialised in order and that one reads
   * this service.
   */
  private readonly competitionsService = inject(CompetitionsService);
  /**
   * Undefined until the first list is emitted.
   */
  protected readonly competitions = toSignal(this.competitionsService.watchCompetitions);
  /**
   * Undefined also if no competition matches, and the template then shows the text for a friendly.
   * With id 7, a list without 7 gives that text, but no list yet gives the spinner.
   */
  protected readonly competitionTitle = computed(() => {
    const eventCompetitionId = this.event().competitionId;
    const competition = this.competitions()?.find(
      ({ competitionId }) => competitionId === eventCompetitionId,
    );
    return competition?.title;
  });

  ngOnInit(): void {
    // Required inputs can't be read in the constructor, so this check waits until here. It runs
    // once per component.
    if (this.row() === 'competition') {
      void this.competitionsService.refresh();
    }
  }
}
