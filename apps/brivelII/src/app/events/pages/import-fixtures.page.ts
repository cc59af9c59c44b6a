import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { isExistingEvent } from '@common/events';
import { isInCurrentSeason, isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import { CRICKET } from '@common/sports';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventVenue, ResponseOptions } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventItemComponent } from '../components/event-item.component';
import { AddEditEventService } from '../data/add-edit-event.service';
import { CompetitionsService } from '../data/competitions.service';
import { EventBatchesService } from '../data/event-batches.service';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventPickersService } from '../data/event-pickers.service';
import { EventRightsService } from '../data/event-rights.service';
import type { EventChange } from '../data/event-saving';
import { ImportFixturesService } from '../data/import/import-fixtures.service';
import { ImportQuestionsService, type SourceRows } from '../data/import/import-questions.service';
import {
  checkValid,
  headingRowIndex,
  type ImportCell,
  type ImportRow,
  type ImportTable,
  toImportRows,
  withColumnType,
  withCompetition,
  withCorrectedValue,
  withHeadingRow,
  withOwnTeam,
  withTeam,
  withVenue,
} from '../data/import/import-table';
import {
  areSidesSwapped,
  fieldsMovedByLeague,
  findMovedMatches,
  fixtureFromRow,
  groupByKeys,
  hasUnknownPlace,
  type ImportSettings,
  isMatchOfOtherClubs,
  isReadyToImport,
  isSameMatch,
  KnownMatches,
  matchKey,
  placeText,
  platformKey,
  teamOfRow,
} from '../data/import/imported-fixture';
import { dateFormats, findDateFormat, type ReadingOptions } from '../data/import/reading';
import { eventModal, saveFixtureOptions } from '../events.screens';

/** The maximum distance between a match's old and new day. */
const MAX_MOVE_MS = 120 * DAY_MS;
/** How long the last choice is visible before the next question. */
const NEXT_CELL_DELAY_MS = 500;
const SPOTLIGHT_MS = 2000;
/** The maximum number of saved matches in the list beside the table. */
const MAX_LATEST_EVENTS = 10;

/** The maximum number of matches that a question names. */
const MAX_QUESTION_LINES = 5;
const MAX_COLUMNS = 99;

/** Widths in pixels: of a cell, of the row's number with and without the button for headings, and of the options. */
const CELL_WIDTH = 132;
const NUMBER_WIDTH = 55;
const NUMBER_AND_BUTTON_WIDTH = 110;
const OPTIONS_WIDTH = 60;

/** The days and teams of the club's matches that have to be loaded. */
interface CalendarRange {
  from: number;
  to: number;
  /** The ids of the teams, separated by spaces. */
  teams: string;
}

/** A match of the table that isn't in the calendar yet, with its row. */
interface MatchDraft {
  row: ImportRow;
  event: EventFixture;
}

/** A match to create. The table can have several rows for the same match. */
interface NewMatch {
  key: string;
  event: EventFixture;
  rows: ImportRow[];
}

/** What an import changes in the calendar. */
interface ImportPlan {
  newMatches: NewMatch[];
  /** The changes of matches that have another day, time or place than before. */
  moves: ReadonlyMap<ImportRow, EventChange>;
  /** The number of rows whose match is already in the calendar or in another row. */
  repeatedCount: number;
}

/**
 * Returns the days and teams in whose calendar the imported matches may already be. The range is wider than the
 * imported list, because matches may have been moved.
 */
function calendarRangeFor(events: readonly EventFixture[]): CalendarRange {
  const days = events.map(({ startDate }) => startDate);
  const teamIds = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
  return {
    from: Math.min(...days) - MAX_MOVE_MS,
    to: Math.max(...days) + MAX_MOVE_MS + DAY_MS,
    teams: [...teamIds].join(' '),
  };
}

/** The next step for the person, and its place in the table. */
export interface NextStep {
  step: 'column' | 'ownTeam' | 'cell' | 'value' | 'team';
  name: string;
  columnIndex: number;
  row?: ImportRow;
}

/** Joins the names of a club and its team. */
const teamNameIn = ({ value, sndValue = '' }: ImportCell = { value: '' }) => `${value} ${sndValue}`.trim();

const emptyTable: ImportTable = { fixsData: [], columns: [] };

/** Columns with values that the person can correct if they can't be read. */
const correctableFields = ['startDate', 'matchTime', 'score', 'Home/Away'];

const isTeamColumn = ({ field }: ImportTable['columns'][number]) =>
  field === 'homeTeam' || field === 'awayTeam';

/** Imports the matches of a season from a league or a spreadsheet. */
@Component({
  selector: 'app-import-fixtures',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    DateTimePipe,
    EventCardComponent,
    EventItemComponent,
    SafePipe,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './import-fixtures.page.html',
  styleUrl: './import-fixtures.page.css',
})
export class ImportFixturesPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly competitions = inject(CompetitionsService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly fees = inject(EventFeesService);
  private readonly importService = inject(ImportFixturesService);
  private readonly language = inject(LanguageService);
  private readonly adding = inject(AddEditEventService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly questions = inject(ImportQuestionsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly batches = inject(EventBatchesService);
  private readonly pickers = inject(EventPickersService);

  /** The id of a team, if the person comes from its calendar. */
  readonly teamId = input<string>();

  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly isCricket = computed(() => this.currentClub().sportCodeId === CRICKET);

  private readonly allCompetitions = toSignal(this.competitions.watchCompetitions);

  private readonly clubCode = computed(() => this.currentClub().club);
  /** The table is dropped after a change of club, because the other club has its own teams and venues. */
  private readonly table = linkedSignal({ source: this.clubCode, computation: () => emptyTable });
  private readonly calendarEvents = toSignal(this.events.viewEvents);
  /** The rows of the table. A saved match may have been changed or deleted in the preview. */
  protected readonly fixsData = computed(() => {
    // Reading this signal finds the matches again after each change of the calendar.
    this.calendarEvents();
    return this.table().fixsData.map((row) => {
      const latestEvent = row.event && this.events.findEvent(row.event.eventFixtureId);
      if (!latestEvent) return row;
      return { ...row, event: isExistingEvent(latestEvent) ? latestEvent : undefined };
    });
  });
  protected readonly columns = computed(() => this.table().columns);
  protected readonly srcNameRef = linkedSignal({ source: this.clubCode, computation: () => '' });
  protected readonly currentDateFormat = signal('dd/MM/yyyy');
  private readonly clubTimezone = computed(() => this.currentClub().timezone);
  /** The club's time zone, until the person chooses another. Other changes of the club don't reset it. */
  protected readonly currentTimezone = linkedSignal(() => this.clubTimezone());
  protected readonly platformName = signal('');
  /** The team for rows that don't name one. It stays selected when the club's teams are loaded again. */
  protected readonly team = linkedSignal<ContactLabel[] | undefined, ContactLabel | undefined>({
    source: () => this.eventRights.allLabels(),
    computation: (labels, previous) => {
      const previousTeam = previous?.value;
      if (!labels) return previousTeam;
      const teamId = previousTeam?.contactLabelId ?? Number(this.teamId());
      return labels.find(({ contactLabelId }) => contactLabelId === teamId);
    },
  });
  protected readonly baseEvent = signal<EventFixture | undefined>(undefined);
  protected readonly feeNames = computed(() => {
    const event = this.baseEvent();
    return event?.stripeProductIds?.length ? this.fees.calcProductSentence(event) : '';
  });
  /**
   * How many minutes before the match people meet. 0 for no meeting time, and an empty text while the field is empty.
   */
  protected readonly meetMinutes = signal<number | ''>(0);
  protected readonly sendPrompts = signal(false);
  /** Whether there are changes that would be lost. */
  protected readonly changes = linkedSignal({ source: this.clubCode, computation: () => false });
  private explainedMissingData = false;
  private readonly venues = signal<EventVenue[]>([]);

  /** The key of the row in the preview. */
  protected readonly previewedRowKey = signal<number | undefined>(undefined);
  protected readonly headerLeft = signal(0);
  protected readonly spotlight = signal('');
  private readonly list = viewChild(CdkVirtualScrollViewport);
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  protected readonly dateLabel = computed(
    () => dateFormats.find(({ pattern }) => pattern === this.currentDateFormat())?.label,
  );
  /** The columns of the widest row, until the row with the headings is known. */
  protected readonly widestRowCells = computed(() => {
    const cellCounts = this.fixsData().map(({ cells }) => cells.length);
    return Array.from({ length: Math.min(MAX_COLUMNS, Math.max(0, ...cellCounts)) });
  });
  protected readonly tableWidth = computed(() => {
    const columnCount = this.columns().length;
    const numberWidth = columnCount ? NUMBER_WIDTH : NUMBER_AND_BUTTON_WIDTH;
    return OPTIONS_WIDTH + numberWidth + CELL_WIDTH * (columnCount || this.widestRowCells().length);
  });

  private readonly readingSettings = computed<ReadingOptions>(() => ({
    dates: this.dates,
    currentDateFormat: this.currentDateFormat(),
    currentTimezone: this.currentTimezone(),
    text: (place) => this.text(`places.${place}`),
  }));
  private readonly settings = computed<ImportSettings | undefined>(() => {
    const baseEvent = this.baseEvent();
    if (!baseEvent) return undefined;

    return {
      baseEvent,
      team: this.team(),
      meetMinutes: this.meetMinutes() || 0,
      reading: this.readingSettings(),
      platformName: this.platformName(),
      title: this.language.text('events.newEvent.multipleFixtures.defaultTitle'),
    };
  });

  /** The rows with the club's own matches. */
  protected readonly ownRows = computed(() => {
    const hasHeadings = this.columns().length > 0;
    return hasHeadings ? this.fixsData().filter((row) => !this.isOfOthers(row)) : [];
  });
  protected readonly readyRows = computed(() =>
    this.ownRows().filter((row) => isReadyToImport(row, this.columns())),
  );
  protected readonly savedRows = computed(() => this.ownRows().flatMap(({ event }) => event ?? []));
  protected readonly latestSavedEvents = computed(() =>
    [...new Set(this.savedRows())].slice(-MAX_LATEST_EVENTS).reverse(),
  );
  protected readonly incompleteRowCount = computed(
    () => this.ownRows().length - this.readyRows().length - this.savedRows().length,
  );
  protected readonly labels = this.eventRights.allLabels;
  protected readonly rowKey = (_: number, { key }: ImportRow) => key;
  protected readonly preview = computed(() => {
    const row = this.fixsData().find(({ key }) => key === this.previewedRowKey());
    const settings = this.settings();
    if (!row || !settings) return undefined;
    return row.event ?? fixtureFromRow(row, this.columns(), settings);
  });

  private readonly drafts = computed(() => {
    const settings = this.settings();
    return settings ? this.draftMatches(this.readyRows(), settings) : [];
  });
  /** All matches of the table, including those that are already saved. */
  private readonly listedMatches = computed(() => [
    ...this.drafts().map(({ event }) => event),
    ...this.fixsData().flatMap(({ event }) => event ?? []),
  ]);
  /** The club's matches around the days of the table. */
  private readonly clubMatches = resource({
    params: shallowEqualComputed(() => {
      const events = this.drafts().map(({ event }) => event);
      return events.length && !events.every(platformKey) ? calendarRangeFor(events) : undefined;
    }),
    loader: ({ params }) => this.loadClubMatches(params),
  });
  /**
   * For each row, a match in the calendar that may be the same one, but on another day, at another time or place, or
   * with home and away swapped.
   */
  private readonly similarMatchesByRow = computed(() => {
    const drafts = this.drafts();
    const clubMatches = this.clubMatches.hasValue() ? this.clubMatches.value() : [];
    const similarMatches = findMovedMatches(this.listedMatches(), clubMatches, this.readingSettings());
    return new Map(drafts.map(({ row, event }) => [row.key, similarMatches.get(event)]));
  });
  protected findSimilarMatch({ key, event }: ImportRow): EventFixture | undefined {
    const isSaved = !!event;
    return isSaved ? undefined : this.similarMatchesByRow().get(key);
  }
  /**
   * Describes when a match takes place. If the other match is at another venue, or home and away are swapped, the text
   * also says where.
   */
  protected describeMatch(event: EventFixture, otherEvent?: EventFixture): string {
    const details = [this.dates.toFormat(event.startDate, 'ccc d LLL')];
    if (event.matchTime > 0) {
      details.push(this.dates.toFormat(event.matchTime, 'HH:mm'));
    }
    if (!otherEvent) return details.join(', ');

    if (areSidesSwapped(event, otherEvent)) {
      details.push(this.language.text(`event.${event.homeFixture}`));
    }
    const isInCalendar = event.eventFixtureId > 0;
    const [storedMatch, importedMatch] = isInCalendar ? [event, otherEvent] : [otherEvent, event];
    if (hasUnknownPlace(storedMatch, importedMatch)) {
      details.push(placeText(event));
    }
    return details.filter(Boolean).join(', ');
  }
  protected readonly similarMatchCount = computed(
    () => [...this.similarMatchesByRow().values()].filter((similarMatch) => !!similarMatch).length,
  );
  protected readonly previewedSimilarMatch = computed(() => {
    const row = this.fixsData().find(({ key }) => key === this.previewedRowKey());
    return row && this.findSimilarMatch(row);
  });

  protected readonly nextStep = computed<NextStep | undefined>(() => {
    const columns = this.columns();
    const nameOf = (columnIndex: number) => columns[columnIndex]?.originalLabel ?? '';
    const unknownColumn = columns.findIndex(({ field }) => !field);
    if (unknownColumn >= 0) {
      return { step: 'column', columnIndex: unknownColumn, name: nameOf(unknownColumn) };
    }
    const columnWithoutOwnTeam = columns.findIndex(({ matchValue }) => matchValue === '');
    if (columnWithoutOwnTeam >= 0) {
      return { step: 'ownTeam', columnIndex: columnWithoutOwnTeam, name: nameOf(columnWithoutOwnTeam) };
    }
    for (const row of this.ownRows()) {
      const columnIndex = row.event ? -1 : row.cells.findIndex(({ valid }) => !valid);
      const cell = row.cells[columnIndex];
      if (cell) return { step: cell.field ? 'cell' : 'value', columnIndex, row, name: teamNameIn(cell) };
    }
    const isTeamMissing = this.readyRows().some((row) => !teamOfRow(row, columns, this.team()));
    return isTeamMissing ? { step: 'team', columnIndex: -1, name: '' } : undefined;
  });

  constructor() {
    guardUnsavedChanges(this.changes, this);
    inject(DestroyRef).onDestroy(() => this.timers.forEach(clearTimeout));
  }

  async canDeactivate(): Promise<boolean> {
    return !this.changes() || this.questions.confirmLeaving();
  }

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

    this.venues.set(venues);
    this.srcNameRef.set(srcNameRef);
    this.previewedRowKey.set(undefined);
    this.setUpBaseEvent(this.currentClub());
    const isFromPlatform = source === 'fullTime' || source === 'playCricket';
    this.platformName.set(isFromPlatform ? source : '');
    if (isFromPlatform) {
      this.changes.set(true);
    }
    if (source === 'playCricket') {
      this.checkValid(this.importService.processPlayCricketColumns(rows, this.currentClub()));
    } else if (source === 'fullTime') {
      this.currentDateFormat.set('dd/MM/yy');
      this.checkValid(this.importService.processFullTimeColumns(rows));
    } else {
      await this.showSpreadsheet(rows);
    }
  }

  private async showSpreadsheet(rows: SourceRows['rows']): Promise<void> {
    this.table.set({ columns: [], fixsData: toImportRows(rows) });
    const probableIndex = headingRowIndex(this.fixsData());
    if (probableIndex >= 0) {
      await this.makeRowHeader(probableIndex);
    }
  }

  /** Creates the event that serves as a template for every imported match. */
  private setUpBaseEvent({ clientSettings }: ClubRecord): void {
    const savedOptions = this.account.getCurrentUser().brivelSettings?.responseOptions?.fixture;
    const responseOptions: ResponseOptions = {
      ...structuredClone(savedOptions ?? {}),
      kestroFromEvent: clientSettings?.['useKestroFromEvent'] === true,
    };
    const hasDeadline = (savedOptions?.availabilityDeadline ?? -1) > -1;
    if (hasDeadline) {
      responseOptions.availabilityDeadline = -1;
    }
    this.baseEvent.set({
      ...this.adding.baseFixture(this.team()),
      // The dates come from the table.
      dates: [],
      firstPromptDuration: 0,
      finalPromptDuration: 0,
      responseOptions,
    });
  }

  protected async makeRowHeader(rowIndex: number): Promise<void> {
    const question = this.text('headerText', { row: rowIndex + 1 });
    const isSure = await this.alerts.confirm('fixtures.header', question, 'Ok');
    if (!isSure) return;

    this.changes.set(true);
    const table = withHeadingRow(this.table(), rowIndex);
    const dateColumn = table.columns.findIndex(({ field }) => field === 'startDate');
    const dates = table.fixsData.map(({ cells }) => cells[dateColumn]?.value ?? '');
    const dateFormat = findDateFormat(dates, this.readingSettings());
    if (dateFormat) {
      this.currentDateFormat.set(dateFormat);
    }
    this.checkValid(table);
  }

  private checkValid(table = this.table()): void {
    const currentTeams = (this.eventRights.allLabels() ?? []).filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    const contactLabelIds = currentTeams.map(({ contactLabelId }) => contactLabelId);
    // Leave out other managers' teams, because the server refuses their matches.
    const ownTeamIds = new Set(this.eventRights.teamIdsToPlanFor({ eventType: 'Fixture', contactLabelIds }));
    const result = checkValid(table, this.readingSettings(), {
      teams: currentTeams.filter(({ contactLabelId }) => ownTeamIds.has(contactLabelId)),
      competitions: this.allCompetitions() ?? [],
      venues: this.venues(),
    });
    this.table.set(result.table);
    const [unreadableColumn] = result.unread;
    if (unreadableColumn) {
      void this.toasts.presentToast(this.text('unread', { name: unreadableColumn }));
    }
  }

  protected async changeDateFormat(): Promise<void> {
    const currentFormat = this.currentDateFormat();
    const chosenFormat = await this.questions.askForDateFormat(currentFormat);
    if (!chosenFormat || chosenFormat === currentFormat) return;

    this.currentDateFormat.set(chosenFormat);
    this.checkValid();
  }

  protected async changeTimezone(): Promise<void> {
    const zone = await this.questions.askForTimezone(this.currentTimezone());
    if (zone) {
      this.currentTimezone.set(zone);
    }
  }

  protected async changeColumn(columnIndex: number): Promise<void> {
    const column = this.columns()[columnIndex];
    if (!column) return;
    if (!isTeamColumn(column)) return this.setColumn(columnIndex);

    const choice = await this.questions.askAboutTeamColumn(column);
    if (choice === 'info') {
      await this.setInfo(columnIndex);
    }
    if (choice === 'label') {
      await this.setColumn(columnIndex);
    }
  }

  /** Asks what a column contains. */
  private async setColumn(columnIndex: number): Promise<void> {
    const column = this.columns()[columnIndex];
    if (!column) return;

    const content = await this.questions.askForColumnType(column);
    if (!content) return;

    if (content.field === 'platformData') {
      const platformName = await this.questions.getPlatformName();
      if (!platformName) return;
      this.platformName.set(platformName);
    }
    this.changes.set(true);
    this.checkValid(withColumnType(this.table(), columnIndex, content));
  }

  /** Asks which name in a column of teams is the club's own. */
  private async setInfo(columnIndex: number): Promise<void> {
    const columns = this.columns();
    const otherColumnIndex = columns.findIndex(
      (column, index) => index !== columnIndex && isTeamColumn(column),
    );
    const otherTeamNames = this.valuesIn(otherColumnIndex);
    const teamNames = [...this.valuesIn(columnIndex), ...otherTeamNames].filter(Boolean);
    const mostFrequentName = this.importService.mostFrequent([...teamNames]);
    const ownTeamName = await this.questions.askForOwnTeam([...new Set(teamNames)].sort(), mostFrequentName);
    if (!ownTeamName) return;

    const placeText = (place: string) => this.text(`places.${place}`);
    let table = withOwnTeam(this.table(), columnIndex, ownTeamName, placeText);
    // The club has the same name in the other column, unless somebody has already chosen another one there.
    const isOtherColumnOpen = columns[otherColumnIndex]?.matchValue === '';
    if (isOtherColumnOpen && otherTeamNames.includes(ownTeamName)) {
      table = withOwnTeam(table, otherColumnIndex, ownTeamName, placeText);
    }
    this.table.set(table);
    this.findNextError();
  }

  private valuesIn(columnIndex: number): string[] {
    if (columnIndex < 0) return [];
    return this.fixsData().map(({ cells }) => cells[columnIndex]?.value.trim() ?? '');
  }

  /**
   * Asks which of the club's teams, competitions or venues a cell means, or lets the person correct an unreadable
   * value.
   */
  protected async matchCell(cell: ImportCell, columnIndex: number, row: ImportRow): Promise<void> {
    switch (cell.field) {
      case 'teamId':
        return this.pickTeam(cell, columnIndex);
      case 'competitionId':
        return this.compEdit(cell, columnIndex, teamOfRow(row, this.columns(), this.team()));
      case 'venue/LocationAddress':
        return this.chooseVenue(cell, columnIndex);
      default:
        return this.correctValue(cell, columnIndex, row);
    }
  }

  private async correctValue(cell: ImportCell, columnIndex: number, row: ImportRow): Promise<void> {
    const columnName = this.columns()[columnIndex]?.originalLabel ?? '';
    const correctedValue = await this.questions.askForCorrection(columnName, cell.value);
    if (correctedValue) {
      this.checkValid(withCorrectedValue(this.table(), columnIndex, row.key, correctedValue));
    }
  }

  /** Whether a tap on the cell lets the person choose or correct its value. */
  protected canMatch(cell: ImportCell, columnIndex: number): boolean {
    const columnField = this.columns()[columnIndex]?.field ?? '';
    const isUnreadable = !cell.valid && correctableFields.includes(columnField);
    return !!cell.field || isUnreadable;
  }

  private async pickTeam(cell: ImportCell, columnIndex: number): Promise<void> {
    const team = await this.askForTeam();
    if (!team) return;

    // If the cell also names the team within its club, the choice applies to both columns with teams.
    const changedColumns = cell.sndValue ? [...this.columns().keys()] : [columnIndex];
    let table = this.table();
    for (const changedColumn of changedColumns) {
      table = withTeam(table, changedColumn, cell, team);
    }
    this.table.set(table);
    this.findNextError();
  }

  private async chooseVenue(cell: ImportCell, columnIndex: number): Promise<void> {
    const suggestion = { ...cell, value: cell.value.trim() };
    const choice = await this.pickers.selectLocation(undefined, this.baseEvent(), { suggestion });
    if (!choice) return;

    const { venue } = choice;
    this.venues.update((venues) => {
      const otherVenues = venues.filter(({ addressId }) => addressId !== venue.addressId);
      return [...otherVenues, venue];
    });
    this.table.update((table) => withVenue(table, columnIndex, cell, venue));
    this.findNextError();
  }

  private async compEdit(cell: ImportCell, columnIndex: number, rowTeam = this.team()): Promise<void> {
    const team = rowTeam ?? (await this.chooseDefaultTeam());
    if (!team) return;

    await this.competitions.getAllComps();
    const teamCompetitions = await this.competitions.competitionsForTeam(team.contactLabelId);
    const competitionId = await this.pickers.selectCompetition(teamCompetitions, team, cell);
    if (competitionId === undefined) return;

    const competition = competitionId > 0 && this.competitions.getCompetitionById(competitionId);
    const isFriendly = competitionId === -1;
    if (competition || isFriendly) {
      const friendly = this.language.text('events.newEvent.multipleFixtures.friendly');
      this.table.update((table) =>
        withCompetition(table, columnIndex, cell, competition || undefined, team, friendly),
      );
    }
    this.findNextError();
  }

  /** Asks for the team of all rows that don't name one. */
  protected async chooseDefaultTeam(): Promise<ContactLabel | undefined> {
    const team = await this.askForTeam();
    if (team) {
      this.team.set(team);
    }
    return team;
  }

  private async askForTeam(): Promise<ContactLabel | undefined> {
    const user = this.account.getCurrentUser();
    const chosenTeams = await this.teamChooser.chooseTeam(user, 'event', { eventType: 'Fixture' });
    return chosenTeams?.[0];
  }

  /** Moves to the next cell that has to be matched, after a moment to see the last one. */
  private findNextError(): void {
    this.runLater(() => this.showNextIncompleteRow(), NEXT_CELL_DELAY_MS);
  }

  private async showNextIncompleteRow(): Promise<void> {
    const rows = this.fixsData();
    const isIncomplete = (row: ImportRow) =>
      !row.event && !this.isOfOthers(row) && !isReadyToImport(row, this.columns());
    const rowIndex = rows.findIndex(isIncomplete);
    const row = rows[rowIndex];
    const isAlreadyVisible = rowIndex === 0;
    if (!row || isAlreadyVisible) return;

    if (this.explainedMissingData) {
      this.showRow(row);
      return;
    }
    this.explainedMissingData = true;
    await this.alerts.showMessage('fixtures.matchAll', 'fixtures.matchAllText');
  }

  /** Scrolls to the first cell of a row that still has to be checked. */
  private showRow(row: ImportRow): void {
    const rowIndex = this.fixsData().findIndex(({ key }) => key === row.key);
    const columnIndex = row.cells.findIndex(({ valid }) => !valid);
    this.list()?.scrollToIndex(rowIndex);
    this.spotlight.set(`${row.key}_${columnIndex}`);
    this.runLater(() => this.spotlight.set(''), SPOTLIGHT_MS);
  }

  protected async doNextStep({ step, columnIndex, row }: NextStep): Promise<void> {
    if (step === 'column') return this.setColumn(columnIndex);
    if (step === 'ownTeam') return this.setInfo(columnIndex);
    if (step === 'team') {
      await this.chooseDefaultTeam();
      return;
    }
    const cell = row?.cells[columnIndex];
    if (!row || !cell) return;

    this.showRow(row);
    await this.matchCell(cell, columnIndex, row);
  }

  protected async openOptions(row: ImportRow, tap: Event): Promise<void> {
    const choice = await this.modals.open(saveFixtureOptions, { saved: !!row.event }, { openedBy: tap });
    if (choice === 'save') {
      await this.save.run([row]);
    }
    if (choice === 'saveAll') {
      await this.save.run(this.rowsFrom(row));
    }
    if (choice === 'preview') {
      this.previewedRowKey.set(row.key);
    }
    if (choice === 'delete') {
      this.removeRow(row);
    }
  }

  private removeRow(removedRow: ImportRow): void {
    this.table.update(({ fixsData, columns }) => ({
      columns,
      fixsData: fixsData.filter(({ key }) => key !== removedRow.key),
    }));
    this.checkAllSaved();
  }

  /** Returns a row with all rows below it. */
  private rowsFrom(firstRow: ImportRow): ImportRow[] {
    const rows = this.fixsData();
    const firstIndex = rows.findIndex(({ key }) => key === firstRow.key);
    return rows.slice(firstIndex);
  }

  /** Creates the matches of all complete rows. Matches that are already in the calendar aren't created again. */
  protected readonly save = new Task(async (rows: readonly ImportRow[]) => {
    const completeRows = rows.filter((row) => isReadyToImport(row, this.columns()) && !this.isOfOthers(row));
    if (!completeRows.length) {
      this.explainIncompleteRows(rows);
      return;
    }
    const isTeamMissing = completeRows.some((row) => !teamOfRow(row, this.columns(), this.team()));
    if (isTeamMissing && !(await this.chooseDefaultTeam())) return;

    const settings = this.settings();
    const drafts = settings ? this.draftMatches(completeRows, settings) : [];
    const plan = drafts.length ? await this.planImport(drafts) : undefined;
    if (!plan) return;

    const { newMatches, moves, repeatedCount } = plan;
    if (!newMatches.length && !moves.size) {
      this.finish('allThere', { count: repeatedCount });
      return;
    }
    const isConfirmed = await this.confirmImport(plan);
    if (!isConfirmed) return;

    if (moves.size) {
      const areMoved = await this.moveMatches(moves);
      if (!areMoved) return;
    }
    if (newMatches.length) {
      await this.createMatches(newMatches);
    } else {
      this.finish('moved', { count: moves.size });
    }
  });

  private explainIncompleteRows([firstRow]: readonly ImportRow[]): void {
    void this.toasts.presentToast('fixtures.notReady');
    if (firstRow && !firstRow.event) {
      this.showRow(firstRow);
    }
  }

  /**
   * Finds out which matches have to be created or moved. Marks the rows whose match is already in the calendar. Returns
   * undefined if the calendar can't be loaded or the person cancels.
   */
  private async planImport(drafts: readonly MatchDraft[]): Promise<ImportPlan | undefined> {
    const events = drafts.map(({ event }) => event);
    const clubMatches = await this.loadClubMatches(calendarRangeFor(events));
    if (!clubMatches) return undefined;

    const reading = this.readingSettings();
    const knownMatches = new KnownMatches(clubMatches, this.listedMatches(), reading);
    const similarMatches = await this.askAboutSimilarMatches(events, clubMatches);
    if (!similarMatches) return undefined;

    const newMatches: NewMatch[] = [];
    const moves = new Map<ImportRow, EventChange>();
    for (const { row, event } of drafts) {
      const linkedMatch = knownMatches.findByNumber(event) ?? similarMatches.moved.get(event);
      const storedMatch = linkedMatch ?? similarMatches.kept.get(event) ?? knownMatches.findOnSameDay(event);
      const updateFields = linkedMatch && fieldsMovedByLeague(linkedMatch, event, this.dates);
      // Create a match only once, even if the table contains it twice.
      const key = matchKey(event, reading);
      const sameMatch = newMatches.find((match) => match.key === key && isSameMatch(match.event, event));
      if (linkedMatch && updateFields) {
        const { eventFixtureId } = linkedMatch;
        moves.set(row, { eventFixtureId, updateFields, sendPrompts: this.sendPrompts() });
      } else if (storedMatch) {
        this.setSavedEvent([row], storedMatch);
      } else if (sameMatch) {
        sameMatch.rows.push(row);
      } else {
        newMatches.push({ key, event, rows: [row] });
      }
    }
    return { newMatches, moves, repeatedCount: drafts.length - newMatches.length - moves.size };
  }

  /** Asks before several matches are created, or before any are moved. */
  private async confirmImport({ newMatches, moves, repeatedCount }: ImportPlan): Promise<boolean> {
    const isSingleMatch = newMatches.length === 1 && !repeatedCount && !moves.size;
    if (isSingleMatch) return true;

    const sentences: string[] = [];
    if (newMatches.length) {
      sentences.push(this.text('saveText', { count: newMatches.length, twice: repeatedCount }));
    }
    if (moves.size) {
      sentences.push(this.text('moveText', { count: moves.size }));
    }
    if (moves.size && !this.sendPrompts()) {
      sentences.push(this.text('moveSilent'));
    }
    return this.alerts.confirm('fixtures.save', sentences.join(' '), 'fixtures.saveYes');
  }

  private async moveMatches(moves: ReadonlyMap<ImportRow, EventChange>): Promise<boolean> {
    const areSaved = await this.batches.saveChanges('events.newEvent.multipleFixtures.updating', [
      ...moves.values(),
    ]);
    if (!areSaved) return false;

    for (const [row, { eventFixtureId }] of moves) {
      this.setSavedEvent([row], this.events.findEvent(eventFixtureId));
    }
    return true;
  }

  private async createMatches(newMatches: readonly NewMatch[]): Promise<void> {
    const rowsByEvent = new Map(newMatches.map(({ event, rows }) => [event, rows]));
    let savedCount = 0;
    const result = await this.batches.importMultiple(
      [...rowsByEvent.keys()],
      this.sendPrompts(),
      (savedEvent, event) => {
        this.setSavedEvent(rowsByEvent.get(event) ?? [], savedEvent || undefined);
        if (savedEvent) {
          savedCount++;
        }
      },
    );
    if (result === 'settings') {
      await this.changeSettings();
      return;
    }
    // If the import stopped early, the person already knows why.
    if (savedCount === newMatches.length) {
      this.finish('saved', { count: savedCount });
    } else if (savedCount) {
      this.finish('savedSome', { count: savedCount, of: newMatches.length });
    }
  }

  /** Marks the work as done if all matches are now in the calendar. */
  private checkAllSaved(): void {
    const areAllSaved = this.ownRows().every(({ event }) => event);
    if (areAllSaved) {
      this.changes.set(false);
    }
  }

  private finish(messageKey: string, values: Record<string, number>): void {
    this.checkAllSaved();
    void this.toasts.presentToast(this.text(messageKey, values));
  }

  private draftMatches(rows: readonly ImportRow[], settings: ImportSettings): MatchDraft[] {
    return rows.flatMap((row) => {
      const event = fixtureFromRow(row, this.columns(), settings);
      return event ? { row, event } : [];
    });
  }

  /**
   * Asks what to do with matches that seem to be in the calendar already: keep these, move them, or create new ones.
   * Returns undefined if the person cancels.
   */
  private async askAboutSimilarMatches(
    events: readonly EventFixture[],
    clubMatches: readonly EventFixture[],
  ): Promise<Record<'moved' | 'kept', ReadonlyMap<EventFixture, EventFixture>> | undefined> {
    const similarMatches = this.findSimilarMatches(events, clubMatches);
    const none = new Map<EventFixture, EventFixture>();
    if (!similarMatches.size) return { moved: none, kept: none };

    // Only offer to create matches on another day, because there is already one on the same day.
    const dayOf = ({ startDate }: EventFixture) => this.dates.toFormat(startDate, 'ccc d LLL');
    const isOnOtherDay = [...similarMatches].some(
      ([event, similarMatch]) => dayOf(event) !== dayOf(similarMatch),
    );
    const choice = await this.alerts.ask(
      'fixtures.twins.title',
      this.describeSimilarMatches(similarMatches),
      {
        keep: 'fixtures.twins.keep',
        move: 'fixtures.twins.move',
        add: isOnOtherDay ? 'fixtures.twins.add' : undefined,
      },
    );
    if (!choice) return undefined;
    return {
      moved: choice === 'move' ? similarMatches : none,
      kept: choice === 'keep' ? similarMatches : none,
    };
  }

  /** Returns the matches that seem to be in the calendar already, each with the one in the calendar. */
  private findSimilarMatches(
    events: readonly EventFixture[],
    clubMatches: readonly EventFixture[],
  ): ReadonlyMap<EventFixture, EventFixture> {
    const reading = this.readingSettings();
    const eventsByKey = groupByKeys(events, (event) => [matchKey(event, reading)]);
    const isIncluded = (match: EventFixture) =>
      eventsByKey.get(matchKey(match, reading))?.some((event) => isSameMatch(event, match));
    // Compare all rows of the table, even if only one of them is saved.
    const otherMatches = this.listedMatches().filter((match) => !isIncluded(match));
    const similarMatches = findMovedMatches([...events, ...otherMatches], clubMatches, reading);
    return new Map([...similarMatches].filter(([event]) => events.includes(event)));
  }

  private describeSimilarMatches(similarMatches: ReadonlyMap<EventFixture, EventFixture>): string {
    const changes = [...similarMatches].map(([event, similarMatch]) => {
      const before = this.describeMatch(similarMatch, event);
      const after = this.describeMatch(event, similarMatch);
      return `${event.opponent}: ${before} → ${after}`;
    });
    const lines = [
      this.text('twins.text', { count: similarMatches.size }),
      ...changes.slice(0, MAX_QUESTION_LINES),
    ];
    if (changes.length > MAX_QUESTION_LINES) {
      lines.push('…');
    }
    return lines.join('\n');
  }

  /** The club's matches on these days. Undefined if they can't be loaded. */
  private async loadClubMatches({ from, to, teams }: CalendarRange): Promise<EventFixture[] | undefined> {
    const teamIds = teams.split(' ').filter(Boolean).map(Number);
    const matches = await this.events.getClubEvents(from, to, ['Fixture'], teamIds);
    return matches || undefined;
  }

  /** Notes the event of these rows in the calendar. Without an event, the server has refused the match. */
  private setSavedEvent(savedRows: readonly ImportRow[], event: EventFixture | undefined): void {
    const savedKeys = new Set(savedRows.map(({ key }) => key));
    this.table.update(({ columns, fixsData }) => ({
      columns,
      fixsData: fixsData.map((row) => (savedKeys.has(row.key) ? { ...row, event, isRefused: !event } : row)),
    }));
  }

  protected changeBaseEvent(fields: Partial<EventFixture>): void {
    this.baseEvent.update((event) => event && { ...event, ...fields });
  }

  protected async chooseFees(): Promise<void> {
    const event = this.baseEvent();
    if (!event) return;

    const chosenProducts = await this.fees.openChooseProduct(ProductType.MatchFee, event);
    if (chosenProducts) {
      this.changeBaseEvent(chosenProducts);
    }
  }

  protected setMeetMinutes(text: unknown): void {
    const minutes = Math.trunc(Number(text));
    this.meetMinutes.set(minutes > 0 ? minutes : '');
  }

  protected setCheckInAllowed(isAllowed: boolean): void {
    const responseOptions = { ...this.baseEvent()?.responseOptions, kestroFromEvent: isAllowed };
    this.changeBaseEvent({ responseOptions });
  }

  protected async changeSettings(): Promise<void> {
    const baseEvent = this.baseEvent();
    if (!baseEvent) return;

    const changedEvent = await this.pickers.advancedSettings(baseEvent);
    if (changedEvent) {
      this.baseEvent.set(changedEvent);
    }
  }

  protected openSavedEvent({ eventFixtureId }: EventFixture): void {
    void this.modals.open(eventModal, { eventFixtureId, justDayCal: false }, sidePanel);
  }

  protected competitionTitle({ competitionId }: EventFixture): string {
    const competition = this.allCompetitions()?.find(
      (candidate) => candidate.competitionId === competitionId,
    );
    return competition?.title ?? '';
  }

  /** Moves the headings along when the table is scrolled to the side. */
  protected scrollHeadings({ target }: Event): void {
    const table = target as Element;
    this.headerLeft.set(-table.scrollLeft);
  }

  protected isOfOthers(row: ImportRow): boolean {
    return isMatchOfOtherClubs(row, this.columns());
  }

  /** Runs a function after a delay, unless the page is closed before. */
  private runLater(work: () => unknown, delay: number): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      void work();
    }, delay);
    this.timers.add(timer);
  }

  private text(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`fixtures.${key}`, values);
  }
}
