/*
 * Turns rows from a league platform or a spreadsheet into a table and leads the person through
 * whatever is still unmatched until the rows can be saved as matches. Data enters through
 * chooseSource and gotData; platform rows go straight to the table, while other rows first wait
 * for a confirmed heading row. The table service holds the rows and columns as signals, and the
 * next step, the preview and the widths are computed from them, so a choice made in one place
 * updates the others. After a successful choice, a delayed jump leads to the next incomplete row.
 * Saving passes on complete rows and leaves the rest in the table.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, DestroyRef, effect, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { CRICKET } from '@common/sports';
import type { EventFixture } from '@common/wire/events';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventItemComponent } from '../components/event-item.component';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { FixtureTableService } from '../data/import/fixture-table.service';
import { ImportChoicesService } from '../data/import/import-choices.service';
import { ImportFixturesService } from '../data/import/import-fixtures.service';
import { ImportQuestionsService, type SourceRows } from '../data/import/import-questions.service';
import {
  headingRowIndex,
  type ImportCell,
  type ImportRow,
  toImportRows,
  withHeadingRow,
} from '../data/import/import-table';
import { fixtureFromRow, isReadyToImport, teamOfRow } from '../data/import/imported-fixture';
import { MatchImportService } from '../data/import/match-import.service';
import { MatchTemplateService } from '../data/import/match-template.service';
import { dateFormats, findDateFormat } from '../data/import/reading';
import { SimilarMatchesService } from '../data/import/similar-matches.service';
import { eventModal, saveFixtureOptions } from '../events.screens';
/** How long the last choice is visible before the next question. */
const NEXT_CELL_DELAY_MS = 500;
/**
 * How long a cell stays highlighted after the table has scrolled to its row.
 */
const SPOTLIGHT_MS = 2000;
/** The maximum number of saved matches in the list beside the table. */
const MAX_LATEST_EVENTS = 10;
/**
 * Limits the placeholder cells shown before the headings are known. Columns that come from a
 * heading row aren't cut off by it here.
 */
const MAX_COLUMNS = 99;

/** Widths in pixels: of a cell, of the row's number with and without the button for headings, and of the options. */
const CELL_WIDTH = 132;
/**
 * These widths are added up in tableWidth, so they have to agree with the widths in the styles.
 */
const NUMBER_WIDTH = 55;
const NUMBER_AND_BUTTON_WIDTH = 150;
const OPTIONS_WIDTH = 60;

/** The next step for the person, and its place in the table. */
export interface NextStep {
  /**
   * Both 'cell' and 'value' point to an invalid cell of a row. It is 'cell' if that cell belongs
   * to a field, and 'value' if it doesn't.
   */
  step: 'column' | 'ownTeam' | 'cell' | 'value' | 'team';
  name: string;
  /**
   * The value is -1 for the step 'team', which concerns no single column.
   */
  columnIndex: number;
  row?: ImportRow;
}

/** Joins the names of a club and its team. */
const teamNameIn = ({ value, sndValue = '' }: ImportCell = { value: '' }) => `${value} ${sndValue}`.trim();

/** Imports the matches of a season from a league or a spreadsheet. */
@Component({
  selector: 'app-import-fixtures',
  providers: [
    ImportChoicesService,
    MatchImportService,
    SimilarMatchesService,
    MatchTemplateService,
    FixtureTableService,
  ],
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    DateTimePipe,
    EventCardComponent,
    EventItemComponent,
    SafePipe,
    SelectTextDirective,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './import-fixtures.page.html',
  styleUrl: './import-fixtures.page.css',
})
export class ImportFixturesPage {
  /**
   * The services from the providers above are created with this page and destroyed with it, so a
   * table and its choices don't survive leaving the page.
   */
  protected readonly choices = inject(ImportChoicesService);
  private readonly matchImport = inject(MatchImportService);
  protected readonly similarMatches = inject(SimilarMatchesService);
  protected readonly matchTemplate = inject(MatchTemplateService);
  protected readonly table = inject(FixtureTableService);
  private readonly alerts = inject(AlertsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly events = inject(EventFixtureService);
  private readonly importService = inject(ImportFixturesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly questions = inject(ImportQuestionsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** The id of a team, if the person comes from its calendar. */
  readonly teamId = input<string>();

  /**
   * With requireSync, the source has to emit as soon as it is subscribed to, otherwise toSignal
   * throws. In return, the value is never undefined before the first emission.
   */
  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isCricket = computed(() => this.currentClub().sportCodeId === CRICKET);

  /**
   * Becomes true after the first explanation and stays so while the page exists. It decides
   * whether showNextIncompleteRow shows the message or scrolls.
   */
  private explainedMissingData = false;
  /** The key of the row in the preview. */
  protected readonly previewedRowKey = signal<number | undefined>(undefined);
  /**
   * The horizontal offset of the headings in pixels: zero or negative when the table is scrolled
   * to the right.
   */
  protected readonly headerLeft = signal(0);
  /**
   * The highlighted cell as row key and column index, for example "7_2" for column 2 of the row
   * with key 7. An empty string means that no cell is highlighted.
   */
  protected readonly spotlight = signal('');
  private readonly list = viewChild(CdkVirtualScrollViewport);
  /**
   * Timers that haven't fired yet. They are kept so that they can be cancelled when the page is
   * destroyed.
   */
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  /**
   * Undefined if the current pattern isn't among the known date formats.
   */
  protected readonly dateLabel = computed(
    () => dateFormats.find(({ pattern }) => pattern === this.table.currentDateFormat())?.label,
  );
  /** The columns of the widest row, until the row with the headings is known. */
  protected readonly widestRowCells = computed(() => {
    // Rows of a spreadsheet can differ in length, so the longest one decides. The 0 gives an empty
    // table zero cells instead of a maximum of -Infinity.
    const cellCounts = this.table.fixsData().map(({ cells }) => cells.length);
    return Array.from({ length: Math.min(MAX_COLUMNS, Math.max(0, ...cellCounts)) });
  });
  /**
   * With 5 known columns the width is 60 + 55 + 5 × 132 = 775 pixels. Before the headings are
   * known, a widest row of 5 cells gives 60 + 150 + 660 = 870.
   */
  protected readonly tableWidth = computed(() => {
    const columnCount = this.table.columns().length;
    const numberWidth = columnCount ? NUMBER_WIDTH : NUMBER_AND_BUTTON_WIDTH;
    return OPTIONS_WIDTH + numberWidth + CELL_WIDTH * (columnCount || this.widestRowCells().length);
  });
  /**
   * The Set drops repeated entries before the list is cut, so a repeated match doesn't use up a
   * place. Of 12 different entries, the last 10 remain, and the twelfth comes first.
   */
  protected readonly latestSavedEvents = computed(() =>
    [...new Set(this.table.savedRows())].slice(-MAX_LATEST_EVENTS).reverse(),
  );
  protected readonly labels = this.eventRights.allLabels;
  /**
   * Identifies a row by its key, so that its element can be reused when the row object is
   * replaced.
   */
  protected readonly rowKey = (_: number, { key }: ImportRow) => key;
  protected readonly preview = computed(() => {
    const row = this.table.fixsData().find(({ key }) => key === this.previewedRowKey());
    const settings = this.matchTemplate.settings();
    if (!row || !settings) return undefined;
    // A saved row shows its real event. Other rows show what would be created from their cells and
    // the current template settings.
    return row.event ?? fixtureFromRow(row, this.table.columns(), settings);
  });
  protected readonly previewedSimilarMatch = computed(() => {
    // Looks the row up by its key again, so the result follows changes to the table and is
    // undefined once the row is gone.
    const row = this.table.fixsData().find(({ key }) => key === this.previewedRowKey());
    return row && this.similarMatches.findSimilarMatch(row);
  });

  /**
   * The order matters: columns come first, then the own team of a column, then single cells, and
   * last a missing team. Meanings of columns are settled before cells are judged by them.
   * Undefined means that none of these steps is left.
   */
  protected readonly nextStep = computed<NextStep | undefined>(() => {
    const columns = this.table.columns();
    const nameOf = (columnIndex: number) => columns[columnIndex]?.originalLabel ?? '';
    const unknownColumn = columns.findIndex(({ field }) => !field);
    if (unknownColumn >= 0) {
      return { step: 'column', columnIndex: unknownColumn, name: nameOf(unknownColumn) };
    }
    // Compares with the empty string on purpose: a column whose matchValue is undefined doesn't
    // ask for an own team.
    const columnWithoutOwnTeam = columns.findIndex(({ matchValue }) => matchValue === '');
    if (columnWithoutOwnTeam >= 0) {
      return { step: 'ownTeam', columnIndex: columnWithoutOwnTeam, name: nameOf(columnWithoutOwnTeam) };
    }
    for (const row of this.table.ownRows()) {
      // A saved row gets -1, as does a row with valid cells throughout. The lookup below then
      // finds no cell, and the loop goes on to the next row.
      const columnIndex = row.event ? -1 : row.cells.findIndex(({ valid }) => !valid);
      const cell = row.cells[columnIndex];
      if (cell) return { step: cell.field ? 'cell' : 'value', columnIndex, row, name: teamNameIn(cell) };
    }
    // One ready row without a team is enough for this step. Rows that aren't ready don't count,
    // because their cells were dealt with above.
    const isTeamMissing = this.table
      .readyRows()
      .some((row) => !teamOfRow(row, columns, this.matchTemplate.team()));
    return isTeamMissing ? { step: 'team', columnIndex: -1, name: '' } : undefined;
  });

  constructor() {
    // Inputs have no value yet in the constructor. The effect copies the id once it is set, and
    // again if it changes.
    effect(() => this.matchTemplate.openedTeamId.set(this.teamId()));
    guardUnsavedChanges(this.table.changes, this);
    // Without this, a delayed jump or the end of a highlight could still run on a destroyed page.
    inject(DestroyRef).onDestroy(() => this.timers.forEach(clearTimeout));
  }

  /**
   * The question is asked only if there are changes. Otherwise the page can be left at once.
   */
  async canDeactivate(): Promise<boolean> {
    return !this.table.changes() || this.questions.confirmLeaving();
  }

  /**
   * If no rows come back, the present table stays as it is.
   */
  protected readonly chooseSource = new Task(async () => {
    const importedRows = await this.questions.chooseSource();
    if (importedRows) {
      await this.gotData(importedRows);
    }
  });

  protected needHelp(): Promise<void> {
    return this.questions.offerHelp();
  }

  protected openFilm(): void {
    const { cricket, fixtures } = Environment.importFilms;
    void this.browser.openUrl(this.isCricket() ? cricket : fixtures);
  }

  protected openHelp(): void {
    void this.tutorials.openTutorial('importFixtures', '');
  }

  protected openDesktopLogin(): void {
    void this.navigation.navigateForward('/app/desktopLogin');
  }

  private async gotData({ source, srcNameRef, rows }: SourceRows): Promise<void> {
    // Without the club's venues, each venue in the list would be created again. The person has already seen an error.
    const venues = await this.events.getEventFixtureAddresses();
    if (!venues) return;

    // From here on, the state of the previous source is replaced. This comes before the rows are
    // checked at the end of the method.
    this.table.venues.set(venues);
    this.table.srcNameRef.set(srcNameRef);
    // The key refers to a row of the previous table and could point to a wrong row in the new one.
    this.previewedRowKey.set(undefined);
    this.matchTemplate.setUpBaseEvent(this.currentClub());
    const isFromPlatform = source === 'fullTime' || source === 'playCricket';
    this.matchTemplate.platformName.set(isFromPlatform ? source : '');
    if (isFromPlatform) {
      // Rows from a platform count as unsaved work immediately. For a spreadsheet that starts when
      // a heading row is confirmed.
      this.table.changes.set(true);
    }
    if (source === 'playCricket') {
      this.table.checkValid(this.importService.processPlayCricketColumns(rows, this.currentClub()));
    } else if (source === 'fullTime') {
      // The format has to be set before the rows are checked. It reads the day first, so 03/09/24
      // is 3 September.
      this.table.currentDateFormat.set('dd/MM/yy');
      this.table.checkValid(this.importService.processFullTimeColumns(rows));
    } else {
      await this.showSpreadsheet(rows);
    }
  }

  private async showSpreadsheet(rows: SourceRows['rows']): Promise<void> {
    // Leaves the columns empty, which makes the page use the placeholder cells and the wider
    // number column until a heading row is chosen.
    this.table.content.set({ columns: [], fixsData: toImportRows(rows) });
    const probableIndex = headingRowIndex(this.table.fixsData());
    // With a negative index no question is asked, and the table stays without columns.
    if (probableIndex >= 0) {
      await this.makeRowHeader(probableIndex);
    }
  }

  /**
   * Counts rows from 0, while the question counts from 1: index 2 is shown as row 3. If the person
   * declines, nothing has been changed yet.
   */
  protected async makeRowHeader(rowIndex: number): Promise<void> {
    const question = this.language.text('fixtures.headerText', { row: rowIndex + 1 });
    const isSure = await this.alerts.confirm('fixtures.header', question, 'Ok');
    if (!isSure) return;

    this.table.changes.set(true);
    const table = withHeadingRow(this.table.content(), rowIndex);
    const dateColumn = table.columns.findIndex(({ field }) => field === 'startDate');
    // Without a date column the index is -1, so each entry becomes an empty string. Missing cells
    // in short rows are treated the same way.
    const dates = table.fixsData.map(({ cells }) => cells[dateColumn]?.value ?? '');
    // The format is guessed from the whole column, because a single date such as 03/04 doesn't
    // show which part is the day. If none is found, the present format is kept.
    const dateFormat = findDateFormat(dates, this.table.readingSettings());
    if (dateFormat) {
      this.table.currentDateFormat.set(dateFormat);
    }
    // The format above must be set first, since this check reads the dates. The new table is
    // handed over here instead of being written to the content before.
    this.table.checkValid(table);
  }

  protected async changeDateFormat(): Promise<void> {
    const currentFormat = this.table.currentDateFormat();
    const chosenFormat = await this.questions.askForDateFormat(currentFormat);
    // Cancelling or choosing the same format ends here, so the rows aren't checked again for
    // nothing.
    if (!chosenFormat || chosenFormat === currentFormat) return;

    this.table.currentDateFormat.set(chosenFormat);
    this.table.checkValid();
  }

  protected async changeTimezone(): Promise<void> {
    const zone = await this.questions.askForTimezone(this.table.currentTimezone());
    if (zone) {
      this.table.currentTimezone.set(zone);
    }
  }

  protected async changeColumn(columnIndex: number): Promise<void> {
    const isMatched = await this.choices.changeColumn(columnIndex);
    // The jump to the next row happens only after a successful match. After a cancelled question
    // the table stays where it is.
    if (isMatched) {
      this.findNextError();
    }
  }

  protected async askAboutCell(cell: ImportCell, columnIndex: number, row: ImportRow): Promise<void> {
    const isMatched = await this.choices.askAboutCell(cell, columnIndex, row);
    if (isMatched) {
      this.findNextError();
    }
  }

  /** Moves to the next cell that has to be matched, after a moment to see the last one. */
  private findNextError(): void {
    this.runLater(() => this.showNextIncompleteRow(), NEXT_CELL_DELAY_MS);
  }

  private async showNextIncompleteRow(): Promise<void> {
    const rows = this.table.fixsData();
    // Saved rows and matches of other clubs need no more answers, so they are passed over even if
    // some of their cells are invalid.
    const isIncomplete = (row: ImportRow) =>
      !row.event && !this.table.isMatchOfOtherClubs(row) && !isReadyToImport(row, this.table.columns());
    const rowIndex = rows.findIndex(isIncomplete);
    const row = rows[rowIndex];
    // The first row is taken to be in view, so neither the message nor a jump is needed for it. If
    // no row is incomplete, the index is -1 and the row is undefined.
    const isAlreadyVisible = rowIndex === 0;
    if (!row || isAlreadyVisible) return;

    if (this.explainedMissingData) {
      this.showRow(row);
      return;
    }
    // Set before waiting for the message, so a second call in the meantime scrolls instead of
    // opening another message. The first time, only the explanation appears and the table doesn't
    // move.
    this.explainedMissingData = true;
    await this.alerts.showMessage('fixtures.matchAll', 'fixtures.matchAllText');
  }

  /** Scrolls to the first cell of a row that still has to be checked. */
  private showRow(row: ImportRow): void {
    // Searches by key, because the row object may have been replaced since it was passed in.
    const rowIndex = this.table.fixsData().findIndex(({ key }) => key === row.key);
    // If all cells are valid, this is -1 and the highlight matches no column.
    const columnIndex = row.cells.findIndex(({ valid }) => !valid);
    this.list()?.scrollToIndex(rowIndex);
    this.spotlight.set(`${row.key}_${columnIndex}`);
    this.runLater(() => this.spotlight.set(''), SPOTLIGHT_MS);
  }

  /**
   * Carries out the step computed by nextStep. Columns, own teams and the default team have their
   * own dialogs; 'cell' and 'value' go on to the question about a single cell.
   */
  protected async doNextStep({ step, columnIndex, row }: NextStep): Promise<void> {
    if (step === 'column') return this.choices.setColumn(columnIndex);
    if (step === 'ownTeam') {
      const isMatched = await this.choices.setInfo(columnIndex);
      if (isMatched) {
        this.findNextError();
      }
      return;
    }
    if (step === 'team') {
      await this.matchTemplate.chooseDefaultTeam();
      return;
    }
    const cell = row?.cells[columnIndex];
    if (!row || !cell) return;

    // Scrolls first, so the person can see the cell in its row while answering.
    this.showRow(row);
    await this.askAboutCell(cell, columnIndex, row);
  }

  protected async openOptions(row: ImportRow, tap: Event): Promise<void> {
    // Whether the row is saved is passed along so the menu can take it into account. Closing the
    // menu without a choice matches none of the cases below.
    const choice = await this.modals.open(saveFixtureOptions, { saved: !!row.event }, { openedBy: tap });
    if (choice === 'save') {
      await this.save.run([row]);
    }
    if (choice === 'saveAll') {
      // Starts with the tapped row. Incomplete rows among them are filtered out by the task.
      await this.save.run(this.table.rowsFrom(row));
    }
    if (choice === 'preview') {
      this.previewedRowKey.set(row.key);
    }
    if (choice === 'delete') {
      this.table.removeRow(row);
    }
  }

  /** Creates the matches of all complete rows. Matches that are already in the calendar aren't created again. */
  protected readonly save = new Task(async (rows: readonly ImportRow[]) => {
    // Of five rows with two incomplete ones, three are imported and the other two are skipped
    // without a message. The explanation appears only if no row is left.
    const completeRows = rows.filter(
      (row) => isReadyToImport(row, this.table.columns()) && !this.table.isMatchOfOtherClubs(row),
    );
    if (!completeRows.length) {
      this.explainIncompleteRows(rows);
      return;
    }
    await this.matchImport.importRows(completeRows);
  });

  /**
   * Explains just the first row, which is the tapped one when a single row is saved. An empty list
   * or a saved first row gets the message without scrolling.
   */
  private explainIncompleteRows([firstRow]: readonly ImportRow[]): void {
    void this.toasts.presentToast('fixtures.notReady');
    if (firstRow && !firstRow.event) {
      this.showRow(firstRow);
    }
  }

  protected openSavedEvent({ eventFixtureId }: EventFixture): void {
    void this.modals.open(eventModal, { eventFixtureId, justDayCal: false }, sidePanel);
  }

  protected competitionTitle({ competitionId }: EventFixture): string {
    // The list may not be loaded yet. Then, and for an unknown id, the title is empty.
    const competition = this.table
      .allCompetitions()
      ?.find((candidate) => candidate.competitionId === competitionId);
    return competition?.title ?? '';
  }

  /** Moves the headings along when the table is scrolled to the side. */
  protected scrollHeadings({ target }: Event): void {
    const table = target as Element;
    // The sign is reversed because the headings move against the scroll position: 200 pixels to
    // the right give -200.
    this.headerLeft.set(-table.scrollLeft);
  }

  /** Runs a function after a delay, unless the page is closed before. */
  private runLater(work: () => unknown, delay: number): void {
    const timer = setTimeout(() => {
      // A timer that has fired removes itself, so the set holds only pending ones.
      this.timers.delete(timer);
      void work();
    }, delay);
    this.timers.add(timer);
  }
}
