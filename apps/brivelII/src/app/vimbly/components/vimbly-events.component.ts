import { Component, computed, inject } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { hasMatchResult } from '@common/scores';
import type { VimblyEventsSectionData } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { addMatchesOfNewDays, createFixtureRows, toEventEntries } from '../data/fixtures-list';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { tallSheet } from '../data/looks';
import { VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { fixturesPicker } from '../vimbly.screens';
import { DayRangeComponent } from './day-range.component';
import { FixtureLineComponent } from './fixture-line.component';
import { SectionFrameComponent } from './section-frame.component';

/** The section of the builder for a list of matches within a range of days. */
@Component({
  selector: 'app-vimbly-events',
  imports: [ionic, DayRangeComponent, FixtureLineComponent, SectionFrameComponent, TranslatePipe],
  template: `
    <app-section-frame [screen]="this" [heading]="section().heading || type()">
      <app-day-range
        [from]="data().startDate ?? ''"
        [to]="data().endDate ?? ''"
        (changed)="setDates($event.from, $event.to)"
      />
      <ion-button
        expand="block"
        [fill]="data().eventsList?.length ? 'outline' : 'solid'"
        [disabled]="findEvents.running()"
        (click)="findEvents.run()"
      >
        <ion-icon slot="start" name="calendar-outline" />
        {{
          'Vimbly.builder.components.events.' +
            (data().eventsList?.length ? 'changeFixtures' : 'findFixtures') | translate
        }}
      </ion-button>
      <ion-input
        fill="outline"
        labelPlacement="stacked"
        [label]="'Vimbly.builder.components.events.subHeading' | translate"
        [value]="data().subHeading"
        (ionInput)="changeSubHeading($event.detail.value)"
        (ionBlur)="checkForOwnSubHeading()"
      />
      @if (data().eventsList?.length) {
        <ion-list>
          <ion-item>
            <ion-toggle
              [checked]="data().showDayWithTime !== false"
              (ionChange)="setShowDay($event.detail.checked)"
            >
              {{ 'Vimbly.builder.components.events.showDayWithTime' | translate }}
            </ion-toggle>
          </ion-item>
        </ion-list>
        <div class="card list rows">
          @for (event of events(); track event.eventFixtureId) {
            <app-fixture-line [match]="event" [showScore]="!!event.hasScore" />
          }
        </div>
      }
    </app-section-frame>
  `,
  styleUrl: './sections.css',
  styles: `
    ion-button {
      margin: 0;
    }
    .rows {
      padding-inline: var(--space-3);
    }
  `,
})
export class VimblyEventsComponent extends VimblySectionScreen<'Events'> {
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly modals = inject(ModalService);
  private readonly player = inject(VimblyPlayerVisService);

  protected readonly type = computed((): 'fixtures' | 'results' =>
    this.post().type === 'results' ? 'results' : 'fixtures',
  );
  protected readonly events = computed(() =>
    (this.data().eventsList ?? []).flatMap(({ eventFixture }) => eventFixture ?? []),
  );

  protected readonly findEvents = new Task(async () => {
    const { startDate = '', endDate = '', eventsList = [] } = this.data();
    const inputs = {
      type: this.type(),
      format: this.post().format,
      startDate,
      endDate,
      eventsList,
      currentClub: this.currentClub(),
    };
    const chosen = await this.player.whileHidden(() => this.modals.open(fixturesPicker, inputs, tallSheet));
    if (chosen) {
      this.update({ ...chosen, ...this.calcSubHeading(chosen) }, { updateThumb: true });
    }
  });

  protected setDates(startDate: string, endDate: string): void {
    const { startDate: from, endDate: to, subHeading } = this.data();
    this.previousRange ??= { startDate: from, endDate: to, subHeading };
    this.update({ startDate, endDate, ...this.calcSubHeading({ startDate, endDate }) });
    if (startDate) {
      void this.loadMatchesOfRange(startDate, endDate, this.previousRange);
    }
  }

  /** The previous range of days and its matches, in case the new ones can't be loaded. */
  private previousRange?: Partial<VimblyEventsSectionData>;

  /** Loads the matches of the new range of days into the list. */
  private async loadMatchesOfRange(
    startDate: string,
    endDate: string,
    before: Partial<VimblyEventsSectionData>,
  ): Promise<void> {
    const found = await this.fixtures.getMatchesBetween(startDate, endDate);
    const { startDate: from, endDate: to, eventsList = [] } = this.data();
    // The person has chosen other dates while these matches were loading.
    if (from !== startDate || to !== endDate) return;

    this.previousRange = undefined;
    if (!found) return this.update(before);

    const fixtures = this.type() === 'results' ? found.fixtures.filter(hasMatchResult) : found.fixtures;
    const list = createFixtureRows(eventsList, fixtures);
    const time = (day = '', end = false) => this.fixtures.getDayBoundary(day, end);
    const rows = addMatchesOfNewDays(
      list,
      time(before.startDate),
      time(before.endDate, true),
      this.post().format,
    );
    this.update({ eventsList: toEventEntries(rows) }, { updateThumb: true });
  }

  /** Fills in the dates as the subheading, unless the person has written their own. */
  private calcSubHeading({ startDate, endDate }: { startDate: string; endDate: string }) {
    if (this.data().subHeadingEdited || !startDate) return {};
    return { subHeading: this.fixtures.formatDateRange(startDate, endDate) };
  }

  protected changeSubHeading(text: string | null | undefined): void {
    if ((text ?? '') === (this.data().subHeading ?? '')) return;
    this.update({ subHeading: text ?? '', subHeadingEdited: !!text });
  }

  protected checkForOwnSubHeading(): void {
    const { subHeading, startDate = '', endDate = '', subHeadingEdited } = this.data();
    const isOwn = !!subHeading && subHeading !== this.fixtures.formatDateRange(startDate, endDate);
    if (isOwn && !subHeadingEdited) {
      this.update({ subHeadingEdited: true });
    }
  }

  protected setShowDay(showDayWithTime: boolean): void {
    if (showDayWithTime !== (this.data().showDayWithTime !== false)) {
      this.update({ showDayWithTime });
    }
  }
}
