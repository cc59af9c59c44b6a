/*
 * Keeps a list of matches, their range of days and a subheading in step. Matches arrive in two
 * ways: the user picks them in a modal, or a change of the dates loads those of the new range. The
 * dates are stored at once and the matches follow later, so previousRange remembers what to
 * restore if loading fails. Both ways fill in the subheading from the dates until the user writes
 * their own, which subHeadingEdited records.
 */
import { Component, computed, inject } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { hasMatchResult } from '@common/scores';
import type { VimblyEventsSectionData } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { addMatchesOfNewDays, createFixtureRows, toEventEntries } from '../data/fixtures-list';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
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
        (ionBlur)="rememberOwnSubHeading()"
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
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  /**
   * Post types other than 'results' are handled as fixtures. The value picks the heading, is
   * passed to the picker and decides whether loaded matches need a result.
   */
  protected readonly type = computed((): 'fixtures' | 'results' =>
    this.post().type === 'results' ? 'results' : 'fixtures',
  );
  /**
   * Entries without an eventFixture are skipped, so this can be shorter than eventsList.
   */
  protected readonly events = computed(() =>
    (this.data().eventsList ?? []).flatMap(({ eventFixture }) => eventFixture ?? []),
  );

  /** Opens the page on which the user chooses and sorts the matches. */
  protected readonly findEvents = new Task(async () => {
    // The picker starts from the stored dates and matches, so it can be used both to find matches
    // and to change the present selection.
    const { startDate = '', endDate = '', eventsList = [] } = this.data();
    const inputs = {
      type: this.type(),
      format: this.post().format,
      startDate,
      endDate,
      eventsList,
      currentClub: this.currentClub(),
    };
    const chosenFixtures = await this.previewVisibility.whileHidden(() =>
      this.modals.open(fixturesPicker, inputs, tallSheet),
    );
    // Closing the picker without a choice changes nothing. Otherwise the subheading is worked out
    // from the dates in the result, since those in data() are still the old ones.
    if (chosenFixtures) {
      const subHeading = this.calcSubHeading(chosenFixtures);
      this.update({ ...chosenFixtures, ...subHeading }, { updateThumb: true });
    }
  });

  protected setDates(startDate: string, endDate: string): void {
    const data = this.data();
    // Has to run before the update, while data() still holds the old values. The ??= keeps the
    // oldest range during quick changes: going from week 1 to week 2 and on to week 3 before
    // anything has loaded still leaves week 1 as the range to restore.
    this.previousRange ??= {
      startDate: data.startDate,
      endDate: data.endDate,
      subHeading: data.subHeading,
    };
    this.update({ startDate, endDate, ...this.calcSubHeading({ startDate, endDate }) });
    // Without a start date nothing is loaded and the matches stay. previousRange then remains set
    // for the next change of dates.
    if (startDate) {
      void this.loadMatchesOfRange(startDate, endDate, this.previousRange);
    }
  }

  /** The previous dates with their subheading. They are restored if the matches of the new dates can't be loaded. */
  private previousRange?: Partial<VimblyEventsSectionData>;

  /** Loads the matches of the new range of days into the list. */
  private async loadMatchesOfRange(
    startDate: string,
    endDate: string,
    previousRange: Partial<VimblyEventsSectionData>,
  ): Promise<void> {
    // The user can choose other dates during this wait, so the data is read again afterwards.
    const found = await this.fixtures.getMatchesBetween(startDate, endDate);
    const data = this.data();
    // An answer for dates that are no longer selected is dropped. It leaves previousRange alone,
    // because the request for the newer dates still needs it.
    const hasChosenOtherDates = data.startDate !== startDate || data.endDate !== endDate;
    if (hasChosenOtherDates) return;

    // This answer belongs to the current dates, so the next change starts from a fresh range. The
    // parameter still holds the old one for the steps below.
    this.previousRange = undefined;
    // Puts back the former dates and subheading. The list of matches wasn't touched yet, so it
    // fits them again.
    if (!found) {
      this.update(previousRange);
      return;
    }

    // A post with results has no use for matches that haven't got one, so these are filtered out
    // before the rows are built.
    const needsResults = this.type() === 'results';
    const fixtures = needsResults ? found.fixtures.filter(hasMatchResult) : found.fixtures;
    // The rows combine the current entries with the matches found. The bounds of the former range
    // are passed along so that matches on newly added days can be told from those that were
    // already on offer.
    const rows = addMatchesOfNewDays(
      createFixtureRows(data.eventsList ?? [], fixtures),
      this.fixtures.getStartOfDay(previousRange.startDate ?? ''),
      this.fixtures.getEndOfDay(previousRange.endDate ?? ''),
      this.post().format,
    );
    this.update({ eventsList: toEventEntries(rows) }, { updateThumb: true });
  }

  /** Fills in the dates as the subheading, unless the user has written their own. */
  private calcSubHeading({ startDate, endDate }: { startDate: string; endDate: string }) {
    // An empty object leaves the stored subheading alone when the callers spread it into their
    // update.
    if (this.data().subHeadingEdited || !startDate) return {};
    return { subHeading: this.fixtures.formatDateRange(startDate, endDate) };
  }

  /**
   * Ignores events that don't change the text. Clearing the field sets subHeadingEdited to false,
   * so the next change of dates fills in the subheading again.
   */
  protected changeSubHeading(typedText: string | null | undefined): void {
    const subHeading = typedText ?? '';
    if (subHeading !== (this.data().subHeading ?? '')) {
      this.update({ subHeading, subHeadingEdited: !!subHeading });
    }
  }

  /** Marks a subheading that the user has written, so that it stays when the dates change. */
  protected rememberOwnSubHeading(): void {
    // Runs when the field loses focus. It also covers a text that was stored without the mark: if
    // it differs from the one for the current dates, it counts as the user's own.
    const { subHeading, startDate = '', endDate = '', subHeadingEdited } = this.data();
    const defaultSubHeading = this.fixtures.formatDateRange(startDate, endDate);
    const isOwnText = !!subHeading && subHeading !== defaultSubHeading;
    if (isOwnText && !subHeadingEdited) {
      this.update({ subHeadingEdited: true });
    }
  }

  /**
   * A missing setting means that the day is shown. Switching on with undefined stored therefore
   * changes nothing, while switching off stores false.
   */
  protected setShowDay(showDayWithTime: boolean): void {
    const isShown = this.data().showDayWithTime !== false;
    if (showDayWithTime !== isShown) {
      this.update({ showDayWithTime });
    }
  }
}
