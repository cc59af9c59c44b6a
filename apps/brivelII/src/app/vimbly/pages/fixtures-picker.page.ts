import { type CdkDragDrop, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyEventEntry, VimblyFixture, VimblyFormat } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { type DayRange, DayRangeComponent } from '../components/day-range.component';
import { FixtureLineComponent } from '../components/fixture-line.component';
import { SortedRowComponent } from '../components/sorted-row.component';
import {
  type ChosenFixtures,
  createFixtureRow,
  createFixtureRows,
  createSubtitleRow,
  findLastVisibleRow,
  type FixtureListRow,
  sortFixtures,
  toEventEntries,
} from '../data/fixtures-list';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { withToggled } from '../data/with-toggled';
import { sortByMenu } from '../vimbly.screens';

/** Selects and sorts the matches for a post. */
@Component({
  selector: 'app-vimbly-fixtures-picker',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkDropList,
    DayRangeComponent,
    FixtureLineComponent,
    NotLoadedComponent,
    SortedRowComponent,
    TranslatePipe,
  ],
  templateUrl: './fixtures-picker.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyFixturesPickerPage extends ModalScreen<ChosenFixtures> implements OnInit {
  private readonly modals = inject(ModalService);
  private readonly fixtures = inject(GraphicFixturesService);

  readonly type = input.required<'fixtures' | 'results'>();
  readonly format = input<VimblyFormat>('Post');
  readonly startDate = input('');
  readonly endDate = input('');
  readonly eventsList = input<readonly VimblyEventEntry[]>([]);
  readonly currentClub = input<ClubRecord>();

  protected readonly from = signal('');
  protected readonly to = signal('');
  /** Undefined while the matches are loading. */
  protected readonly rows = signal<readonly FixtureListRow[] | undefined>(undefined);
  /** True if the matches couldn't be loaded. The previous selection is kept. */
  protected readonly hasLoadFailed = signal(false);
  /** The matches that the user has removed from the list. They can be added again. */
  private readonly removedFixtures = signal<readonly VimblyFixture[]>([]);
  protected readonly fixturesNot = this.removedFixtures.asReadonly();
  protected readonly sections = signal<readonly ContactLabel[]>([]);
  protected readonly hiddenSectionIds = signal<ReadonlySet<number>>(new Set());
  private readonly sectionIdByMatch = signal<ReadonlyMap<number, number>>(new Map());
  protected readonly hasMatch = computed(
    () => !!this.rows()?.some((row) => row.type === 'fixture' && !this.isHidden(row)),
  );
  protected readonly indexOfOverflow = computed(() =>
    findLastVisibleRow(this.rows() ?? [], this.format(), (row) => this.isHidden(row)),
  );

  /** All selected matches, including those of days that aren't shown at the moment. */
  private allSelectedEntries: VimblyEventEntry[] = [];
  private loadedFixtures: VimblyFixture[] = [];
  /** Counts the loads, so that an outdated result can be ignored. */
  private lastLoadNumber = 0;

  ngOnInit(): void {
    const saturday = this.fixtures.getSaturday(this.type() === 'results');
    this.from.set(this.startDate() || saturday);
    this.to.set(this.endDate() || this.startDate() || saturday);
    this.allSelectedEntries = [...this.eventsList()];
    void this.loadFixtures();
  }

  /** Shows the matches of other days. */
  protected setDates({ from, to }: DayRange): void {
    if (!from) return;
    this.from.set(from);
    this.to.set(to);
    void this.loadFixtures();
  }

  protected async loadFixtures(): Promise<void> {
    this.rememberSelection();
    this.lastLoadNumber++;
    const loadNumber = this.lastLoadNumber;
    this.rows.set(undefined);
    this.removedFixtures.set([]);
    this.hasLoadFailed.set(false);
    const found = await this.fixtures.getMatchesBetween(this.from(), this.to());
    const isOutdated = loadNumber !== this.lastLoadNumber;
    if (isOutdated) return;
    if (!found) {
      this.hasLoadFailed.set(true);
      return;
    }

    this.loadedFixtures = found.fixtures;
    this.sections.set(found.sections);
    this.sectionIdByMatch.set(found.sectionIdByMatch);
    const { rows, unlistedFixtures } = createFixtureRows(this.allSelectedEntries, found.fixtures);
    this.rows.set(rows);
    this.removedFixtures.set(unlistedFixtures);
  }

  /** Updates the selection with the rows on this page. Selected matches of other days stay selected. */
  private rememberSelection(): void {
    const rows = this.rows();
    if (!rows) return;

    const loadedIds = new Set(this.loadedFixtures.map(({ eventFixtureId }) => eventFixtureId));
    const matchesOfOtherDays = this.allSelectedEntries.filter(
      ({ type, eventFixturedId = -1 }) => type === 'fixture' && !loadedIds.has(eventFixturedId),
    );
    this.allSelectedEntries = [...toEventEntries(rows), ...matchesOfOtherDays];
  }

  /** Whether the row is a match of a section that the user has hidden. */
  protected isHidden(row: FixtureListRow): boolean {
    if (row.type !== 'fixture') return false;
    const sectionId = this.sectionIdByMatch().get(row.fixture.eventFixtureId);
    return !!sectionId && this.hiddenSectionIds().has(sectionId);
  }

  /** Hides the matches of a section, or shows them again. */
  protected selectSections({ contactLabelId }: ContactLabel): void {
    this.hiddenSectionIds.update((hiddenIds) => withToggled(hiddenIds, contactLabelId));
  }

  /** Removes a row from the list. */
  protected notFix(removedRow: FixtureListRow): void {
    this.rows.update((rows) => rows?.filter((row) => row !== removedRow));
    if (removedRow.type === 'fixture') {
      this.removedFixtures.update((fixtures) => [...fixtures, removedRow.fixture]);
    }
  }

  /** Adds a match that was removed from the list before. */
  protected addFix(addedFixture: VimblyFixture): void {
    this.rows.update((rows = []) => [...rows, createFixtureRow(addedFixture)]);
    this.removedFixtures.update((fixtures) => fixtures.filter((fixture) => fixture !== addedFixture));
  }

  protected addSubTitle(): void {
    this.rows.update((rows = []) => [createSubtitleRow(), ...rows]);
  }

  protected changeSubtitle(changedRow: FixtureListRow, subTitle: string): void {
    const changeRow = (row: FixtureListRow) => (row === changedRow ? { ...row, subTitle } : row);
    this.rows.update((rows) => rows?.map(changeRow) as FixtureListRow[]);
  }

  protected doReorder({
    previousIndex,
    currentIndex,
  }: Pick<CdkDragDrop<unknown>, 'previousIndex' | 'currentIndex'>): void {
    const rows = [...(this.rows() ?? [])];
    if (currentIndex < 0 || currentIndex >= rows.length) return;
    moveItemInArray(rows, previousIndex, currentIndex);
    this.rows.set(rows);
  }

  protected async sortByMenu(event: Event): Promise<void> {
    event.stopPropagation();
    const sortKey = await this.modals.open(sortByMenu, {}, { openedBy: event });
    if (sortKey) {
      this.sortAllMatches(sortKey);
    }
  }

  /** Sorts all matches and restores the removed ones. Subtitles move to the top. */
  private sortAllMatches(sortKey: 'date' | 'name'): void {
    const subtitles = (this.rows() ?? []).filter(({ type }) => type === 'subtitle');
    const sortedMatches = sortFixtures(this.loadedFixtures, sortKey).map(createFixtureRow);
    this.rows.set([...subtitles, ...sortedMatches]);
    this.removedFixtures.set([]);
  }

  /** Closes the page with the visible rows as the new selection. */
  protected async update(): Promise<void> {
    const visibleRows = (this.rows() ?? []).filter((row) => !this.isHidden(row));
    const eventsList = toEventEntries(visibleRows);
    await this.close({ startDate: this.from(), endDate: this.to(), eventsList });
  }
}
