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
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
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
import type { EventFixture, EventVenue } from '@common/wire/events';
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
const MOVED = 120 * DAY_MS;
/** Leaves time to see the last choice before the next question. */
const BEFORE_NEXT = 500;
const SPOTLIGHT = 2000;
/** The maximum number of matches in the preview, because more would only repeat the table. */
const SHOWN = 10;

/** The maximum number of matches that a question names. */
const MOST_LINES = 5;

interface Reach {
  from: number;
  to: number;
  /** The ids of the teams, separated by spaces. */
  teams: string;
}

/**
 * The days and teams whose events may be the same matches. The range is wider than the list, because matches may have
 * been moved.
 */
function reachOf(events: readonly EventFixture[]): Reach {
  const days = events.map(({ startDate }) => startDate);
  const teams = [...new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds))];
  return { from: Math.min(...days) - MOVED, to: Math.max(...days) + MOVED + DAY_MS, teams: teams.join(' ') };
}

/** The next step for the person, and its place in the table. */
export interface NextStep {
  step: 'column' | 'ownTeam' | 'cell' | 'value' | 'team';
  name: string;
  at: number;
  row?: ImportRow;
}

/** The name of a club and its team. */
const fullNameOf = ({ value, sndValue = '' }: ImportCell = { value: '' }) => `${value} ${sndValue}`.trim();

const noTable: ImportTable = { fixsData: [], columns: [] };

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

  private readonly live = toSignal(this.competitions.watchCompetitions);

  private readonly clubCode = computed(() => this.currentClub().club);
  /** The table is dropped after a change of club, because the other club has its own teams and venues. */
  private readonly table = linkedSignal({ source: this.clubCode, computation: () => noTable });
  private readonly calendarNews = toSignal(this.events.viewEvents);
  /** The rows of the table. A saved match may have been changed or deleted in the preview. */
  protected readonly fixsData = computed(() => {
    this.calendarNews();
    return this.table().fixsData.map((row) => {
      const latest = row.event && this.events.findEvent(row.event.eventFixtureId);
      return latest ? { ...row, event: isExistingEvent(latest) ? latest : undefined } : row;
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
    computation: (labels, before) => {
      const chosen = before?.value;
      const id = chosen?.contactLabelId ?? Number(this.teamId());
      return labels ? labels.find(({ contactLabelId }) => contactLabelId === id) : chosen;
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
  protected readonly previewed = signal<number | undefined>(undefined);
  protected readonly headerLeft = signal(0);
  protected readonly spotlight = signal('');
  private readonly list = viewChild(CdkVirtualScrollViewport);
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  protected readonly dateLabel = computed(
    () => dateFormats.find(({ pattern }) => pattern === this.currentDateFormat())?.label,
  );
  /** The columns of the widest row, until the row with the headings is known. */
  protected readonly widest = computed(() =>
    Array.from({ length: Math.min(99, Math.max(0, ...this.fixsData().map(({ cells }) => cells.length))) }),
  );
  protected readonly tableWidth = computed(() => {
    const count = this.columns().length;
    return 60 + (count ? 55 : 110) + 132 * (count || this.widest().length);
  });

  private readonly reading = computed<ReadingOptions>(() => ({
    dates: this.dates,
    currentDateFormat: this.currentDateFormat(),
    currentTimezone: this.currentTimezone(),
    text: (place) => this.text(`places.${place}`),
  }));
  private readonly settings = computed<ImportSettings | undefined>(() => {
    const baseEvent = this.baseEvent();
    return (
      baseEvent && {
        baseEvent,
        team: this.team(),
        meetMinutes: this.meetMinutes() || 0,
        reading: this.reading(),
        platformName: this.platformName(),
        title: this.language.text('events.newEvent.multipleFixtures.defaultTitle'),
      }
    );
  });

  /** The rows with the club's own matches. */
  protected readonly own = computed(() =>
    this.columns().length ? this.fixsData().filter((row) => !isMatchOfOtherClubs(row, this.columns())) : [],
  );
  protected readonly ready = computed(() => this.own().filter((row) => isReadyToImport(row, this.columns())));
  protected readonly savedRows = computed(() => this.own().flatMap(({ event }) => event ?? []));
  protected readonly latest = computed(() => [...new Set(this.savedRows())].slice(-SHOWN).reverse());
  protected readonly open = computed(() => this.own().length - this.ready().length - this.savedRows().length);
  protected readonly labels = this.eventRights.allLabels;
  protected readonly keyOf = (_: number, { key }: ImportRow) => key;
  protected readonly preview = computed(() => {
    const row = this.fixsData().find(({ key }) => key === this.previewed());
    const settings = this.settings();
    if (!row || !settings) return undefined;
    return row.event ?? fixtureFromRow(row, this.columns(), settings);
  });

  private readonly drafts = computed(() => {
    const settings = this.settings();
    return settings ? this.draftsOf(this.ready(), settings) : [];
  });
  /** All matches of the table, including those that are already saved. */
  private readonly listed = computed(() => [
    ...this.drafts().map(({ event }) => event),
    ...this.fixsData().flatMap(({ event }) => event ?? []),
  ]);
  /** The club's matches around the days of the table. */
  private readonly calendar = resource({
    params: shallowEqualComputed(() => {
      const events = this.drafts().map(({ event }) => event);
      return events.length && !events.every(platformKey) ? reachOf(events) : undefined;
    }),
    loader: ({ params }) => this.calendarIn(params),
  });
  /**
   * For each row, a match in the calendar that may be the same one. It has another day, time or place, or home and away
   * are swapped.
   */
  private readonly twins = computed(() => {
    const drafts = this.drafts();
    const known = this.calendar.hasValue() ? this.calendar.value() : [];
    const twins = findMovedMatches(this.listed(), known, this.reading());
    return new Map(drafts.map(({ row, event }) => [row.key, twins.get(event)]));
  });
  protected twinOf({ key, event }: ImportRow): EventFixture | undefined {
    return event ? undefined : this.twins().get(key);
  }
  /** Describes the time of a match. If `other` differs in its place or side, the text includes that, too. */
  protected termsOf(event: EventFixture, other?: EventFixture): string {
    const { startDate, matchTime, homeFixture, eventFixtureId } = event;
    const [known, listed] = eventFixtureId > 0 ? [event, other] : [other, event];
    return [
      this.dates.toFormat(startDate, 'ccc d LLL'),
      matchTime > 0 && this.dates.toFormat(matchTime, 'HH:mm'),
      other && areSidesSwapped(event, other) && this.language.text(`event.${homeFixture}`),
      known && listed && hasUnknownPlace(known, listed) && placeText(event),
    ]
      .filter(Boolean)
      .join(', ');
  }
  protected readonly twinCount = computed(() => [...this.twins().values()].filter((twin) => !!twin).length);
  protected readonly previewedTwin = computed(() => {
    const row = this.fixsData().find(({ key }) => key === this.previewed());
    return row && this.twinOf(row);
  });

  protected readonly next = computed<NextStep | undefined>(() => {
    const columns = this.columns();
    const of = (step: NextStep['step'], at: number): NextStep => ({
      step,
      at,
      name: columns[at]?.originalLabel ?? '',
    });
    const unknown = columns.findIndex(({ field }) => !field);
    if (unknown >= 0) return of('column', unknown);

    const ownTeam = columns.findIndex(({ matchValue }) => matchValue === '');
    if (ownTeam >= 0) return of('ownTeam', ownTeam);

    for (const row of this.own()) {
      const at = row.event ? -1 : row.cells.findIndex(({ valid }) => !valid);
      const cell = row.cells[at];
      if (cell) return { ...of(cell.field ? 'cell' : 'value', at), row, name: fullNameOf(cell) };
    }
    const isMissing = this.ready().some((row) => !teamOfRow(row, columns, this.team()));
    return isMissing ? of('team', -1) : undefined;
  });

  constructor() {
    guardUnsavedChanges(this.changes, this);
    inject(DestroyRef).onDestroy(() => this.timers.forEach(clearTimeout));
  }

  async canDeactivate(): Promise<boolean> {
    return !this.changes() || this.questions.confirmLeaving();
  }

  protected readonly chooseSource = new Task(async () => {
    const found = await this.questions.chooseSource();
    if (found) {
      await this.gotData(found);
    }
  });

  protected needHelp(): Promise<void> {
    return this.questions.offerHelp();
  }

  protected watchFilm(): void {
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
    // Without the club's venues, each venue in the list would be created again. The person has been told.
    const venues = await this.events.getEventFixtureAddresses();
    if (!venues) return;

    this.venues.set(venues);
    this.srcNameRef.set(srcNameRef);
    this.previewed.set(undefined);
    this.setUpBaseEvent(this.currentClub());
    this.platformName.set(source === 'fullTime' || source === 'playCricket' ? source : '');
    if (source === 'playCricket') {
      this.changes.set(true);
      return this.checkValid(this.importService.processPlayCricketColumns(rows, this.currentClub()));
    }
    if (source === 'fullTime') {
      this.changes.set(true);
      this.currentDateFormat.set('dd/MM/yy');
      return this.checkValid(this.importService.processFullTimeColumns(rows));
    }

    this.table.set({ columns: [], fixsData: toImportRows(rows) });
    const at = headingRowIndex(this.fixsData());
    if (at >= 0) {
      await this.makeRowHeader(at);
    }
  }

  /** Creates the event with which every imported match begins. */
  private setUpBaseEvent({ clientSettings }: ClubRecord): void {
    const user = this.account.getCurrentUser();
    const saved = user.brivelSettings?.responseOptions?.fixture;
    const responseOptions = {
      ...structuredClone(saved ?? {}),
      kestroFromEvent: clientSettings?.['useKestroFromEvent'] === true,
      ...((saved?.availabilityDeadline ?? -1) > -1 && { availabilityDeadline: -1 }),
    };
    const prompts = { firstPromptDuration: 0, finalPromptDuration: 0 };
    // The dates come from the table.
    this.baseEvent.set({ ...this.adding.baseFixture(this.team()), dates: [], ...prompts, responseOptions });
  }

  protected async makeRowHeader(at: number): Promise<void> {
    const question = this.text('headerText', { row: at + 1 });
    if (!(await this.alerts.confirm('fixtures.header', question, 'Ok'))) return;

    this.changes.set(true);
    const table = withHeadingRow(this.table(), at);
    const day = table.columns.findIndex(({ field }) => field === 'startDate');
    const days = table.fixsData.map(({ cells }) => cells[day]?.value ?? '');
    const format = findDateFormat(days, this.reading());
    if (format) {
      this.currentDateFormat.set(format);
    }
    this.checkValid(table);
  }

  private checkValid(table = this.table()): void {
    const teams = (this.eventRights.allLabels() ?? []).filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    const contactLabelIds = teams.map(({ contactLabelId }) => contactLabelId);
    // Leave out other managers' teams, because the server refuses their matches.
    const ownIds = new Set(this.eventRights.teamIdsToPlanFor({ eventType: 'Fixture', contactLabelIds }));
    const known = {
      teams: teams.filter(({ contactLabelId }) => ownIds.has(contactLabelId)),
      competitions: this.live() ?? [],
      venues: this.venues(),
    };
    const checked = checkValid(table, this.reading(), known);
    this.table.set(checked.table);
    const [name] = checked.unread;
    if (name) {
      void this.toasts.presentToast(this.text('unread', { name }));
    }
  }

  protected async changeDateFormat(): Promise<void> {
    const format = await this.questions.askForDateFormat(this.currentDateFormat());
    if (!format || format === this.currentDateFormat()) return;
    this.currentDateFormat.set(format);
    this.checkValid();
  }

  protected async changeTimezone(): Promise<void> {
    const zone = await this.questions.askForTimezone(this.currentTimezone());
    if (zone) {
      this.currentTimezone.set(zone);
    }
  }

  protected async changeColumn(at: number): Promise<void> {
    const column = this.columns()[at];
    if (!column) return;

    const isTeam = column.field === 'homeTeam' || column.field === 'awayTeam';
    const choice = isTeam ? await this.questions.askAboutTeamColumn(column) : 'label';
    if (choice === 'info') {
      await this.setInfo(at);
    }
    if (choice === 'label') {
      await this.setColumn(at);
    }
  }

  private async setColumn(at: number): Promise<void> {
    const column = this.columns()[at];
    const choice = column && (await this.questions.askForColumnType(column));
    if (!choice) return;

    if (choice.field === 'platformData') {
      const platform = await this.questions.getPlatformName();
      if (!platform) return;
      this.platformName.set(platform);
    }
    this.changes.set(true);
    this.checkValid(withColumnType(this.table(), at, choice));
  }

  /** Asks which name in a column of teams is the club's own. */
  private async setInfo(at: number): Promise<void> {
    const columns = this.columns();
    const other = columns.findIndex(
      ({ field }, place) => place !== at && (field === 'homeTeam' || field === 'awayTeam'),
    );
    const namesIn = (place: number) =>
      place < 0 ? [] : this.fixsData().map(({ cells }) => cells[place]?.value.trim() ?? '');
    const names = [...namesIn(at), ...namesIn(other)].filter(Boolean);
    const likely = this.importService.mostFrequent([...names]);
    const chosen = await this.questions.askForOwnTeam([...new Set(names)].sort(), likely);
    if (!chosen) return;

    const say = (place: string) => this.text(`places.${place}`);
    let table = withOwnTeam(this.table(), at, chosen, say);
    // The club has the same name in the other column, unless somebody has already chosen another one there.
    if (columns[other]?.matchValue === '' && namesIn(other).includes(chosen)) {
      table = withOwnTeam(table, other, chosen, say);
    }
    this.table.set(table);
    this.findNextError();
  }

  /** Matches the tapped cell with something in the club, or corrects it if it can't be read. */
  protected async match(cell: ImportCell, at: number, row: ImportRow): Promise<void> {
    if (cell.field === 'teamId') return this.pickTeam(cell, at);
    if (cell.field === 'competitionId') {
      return this.compEdit(cell, at, teamOfRow(row, this.columns(), this.team()));
    }
    if (cell.field === 'venue/LocationAddress') return this.pickVenue(cell, at);
    const value = await this.questions.askForCorrection(this.columns()[at]?.originalLabel ?? '', cell.value);
    if (value) {
      this.checkValid(withCorrectedValue(this.table(), at, row.key, value));
    }
  }

  protected canMatch({ field, valid }: ImportCell, at: number): boolean {
    const readable = ['startDate', 'matchTime', 'score', 'Home/Away'];
    return !!field || (!valid && readable.includes(this.columns()[at]?.field ?? ''));
  }

  private async pickTeam(cell: ImportCell, at: number): Promise<void> {
    const team = await this.askForTeam();
    if (!team) return;
    // If the cell also names the team within its club, the match applies to home and away games.
    const places = cell.sndValue ? [...this.columns().keys()] : [at];
    this.table.update((table) =>
      places.reduce((changed, place) => withTeam(changed, place, cell, team), table),
    );
    this.findNextError();
  }

  private async pickVenue(cell: ImportCell, at: number): Promise<void> {
    const suggestion = { ...cell, value: cell.value.trim() };
    const chosen = await this.pickers.selectLocation(undefined, this.baseEvent(), { suggestion });
    if (!chosen) return;

    const { venue } = chosen;
    this.venues.update((venues) => [
      ...venues.filter(({ addressId }) => addressId !== venue.addressId),
      venue,
    ]);
    this.table.update((table) => withVenue(table, at, cell, venue));
    this.findNextError();
  }

  private async compEdit(cell: ImportCell, at: number, known = this.team()): Promise<void> {
    const team = known ?? (await this.chooseTeam());
    if (!team) return;

    await this.competitions.getAllComps();
    const ofTeam = await this.competitions.competitionsForTeam(team.contactLabelId);
    const competitionId = await this.pickers.selectCompetition(ofTeam, team, cell);
    if (competitionId === undefined) return;

    const matched = competitionId > 0 && this.competitions.getCompetitionById(competitionId);
    if (matched || competitionId === -1) {
      const friendly = this.language.text('events.newEvent.multipleFixtures.friendly');
      this.table.update((table) => withCompetition(table, at, cell, matched || undefined, team, friendly));
    }
    this.findNextError();
  }

  /** Asks for the team of all rows that don't name one. */
  protected async chooseTeam(): Promise<ContactLabel | undefined> {
    const team = await this.askForTeam();
    if (team) {
      this.team.set(team);
    }
    return team;
  }

  private async askForTeam(): Promise<ContactLabel | undefined> {
    const user = this.account.getCurrentUser();
    return (await this.teamChooser.chooseTeam(user, 'event', { eventType: 'Fixture' }))?.[0];
  }

  /** Moves to the next cell that has to be matched, after a moment to see the last one. */
  private findNextError(): void {
    this.later(async () => {
      const at = this.fixsData().findIndex(
        (row) =>
          !row.event && !isMatchOfOtherClubs(row, this.columns()) && !isReadyToImport(row, this.columns()),
      );
      const row = this.fixsData()[at];
      if (!row || at === 0) return;
      if (this.explainedMissingData) return this.show(row);

      this.explainedMissingData = true;
      await this.alerts.showMessage('fixtures.matchAll', 'fixtures.matchAllText');
    }, BEFORE_NEXT);
  }

  /** Scrolls to the first cell of a row that still has to be checked. */
  private show(row: ImportRow): void {
    const at = row.cells.findIndex(({ valid }) => !valid);
    this.list()?.scrollToIndex(this.fixsData().findIndex(({ key }) => key === row.key));
    this.spotlight.set(`${row.key}_${at}`);
    this.later(() => this.spotlight.set(''), SPOTLIGHT);
  }

  protected async goOn({ step, at, row }: NextStep): Promise<void> {
    if (step === 'column') return this.setColumn(at);
    if (step === 'ownTeam') return this.setInfo(at);
    if (step === 'team') return void (await this.chooseTeam());

    const cell = row?.cells[at];
    if (!row || !cell) return;

    this.show(row);
    await this.match(cell, at, row);
  }

  protected async openOptions(row: ImportRow, tap: Event): Promise<void> {
    const choice = await this.modals.open(saveFixtureOptions, { saved: !!row.event }, { openedBy: tap });
    if (choice === 'save') {
      await this.save.run([row]);
    }
    if (choice === 'saveAll') {
      await this.save.run(this.from(row));
    }
    if (choice === 'preview') {
      this.previewed.set(row.key);
    }
    if (choice !== 'delete') return;

    const isOther = ({ key }: ImportRow) => key !== row.key;
    this.table.update(({ fixsData, columns }) => ({ columns, fixsData: fixsData.filter(isOther) }));
    this.endWhenDone();
  }

  private from(row: ImportRow): ImportRow[] {
    const rows = this.fixsData();
    return rows.slice(rows.findIndex(({ key }) => key === row.key));
  }

  /** Creates the matches of all complete rows. Matches that are already in the calendar aren't created again. */
  protected readonly save = new Task(async (rows: readonly ImportRow[]) => {
    const isOwn = (row: ImportRow) =>
      isReadyToImport(row, this.columns()) && !isMatchOfOtherClubs(row, this.columns());
    const ready = rows.filter(isOwn);
    const [first] = rows;
    if (!ready.length) {
      void this.toasts.presentToast('fixtures.notReady');
      if (first && !first.event) {
        this.show(first);
      }
      return;
    }

    const isMissing = ready.some((row) => !teamOfRow(row, this.columns(), this.team()));
    if (isMissing && !(await this.chooseTeam())) return;

    const settings = this.settings();
    if (!settings) return;

    const drafts = this.draftsOf(ready, settings);
    if (!drafts.length) return;

    const events = drafts.map(({ event }) => event);
    const calendar = await this.calendarIn(reachOf(events));
    if (!calendar) return;

    const known = new KnownMatches(calendar, this.listed(), this.reading());
    const twins = await this.askAboutTwins(events, calendar);
    if (!twins) return;

    // Create a match only once, even if the table contains it twice.
    const fresh: { key: string; event: EventFixture; rows: ImportRow[] }[] = [];
    const moves = new Map<ImportRow, EventChange>();
    for (const { row, event } of drafts) {
      const key = matchKey(event, this.reading());
      const linked = known.findByNumber(event) ?? twins.moved.get(event);
      const there = linked ?? twins.kept.get(event) ?? known.findOnSameDay(event);
      const updateFields = linked && fieldsMovedByLeague(linked, event, this.dates);
      const twin = fresh.find((one) => one.key === key && isSameMatch(one.event, event));
      if (linked && updateFields) {
        const { eventFixtureId } = linked;
        moves.set(row, { eventFixtureId, updateFields, sendPrompts: this.sendPrompts() });
      } else if (there) {
        this.mark([row], there);
      } else if (twin) {
        twin.rows.push(row);
      } else {
        fresh.push({ key, event, rows: [row] });
      }
    }
    const [of, moved] = [fresh.length, moves.size];
    const twice = drafts.length - of - moved;
    if (!of && !moved) return this.done('allThere', { count: twice });

    if (of > 1 || twice || moved) {
      const questions = [
        of ? this.text('saveText', { count: of, twice }) : '',
        moved ? this.text('moveText', { count: moved }) : '',
        moved && !this.sendPrompts() ? this.text('moveSilent') : '',
      ];
      const question = questions.filter(Boolean).join(' ');
      if (!(await this.alerts.confirm('fixtures.save', question, 'fixtures.saveYes'))) return;
    }
    if (moved) {
      const isDone = await this.batches.saveChanges('events.newEvent.multipleFixtures.updating', [
        ...moves.values(),
      ]);
      if (!isDone) return;
      for (const [row, { eventFixtureId }] of moves) {
        this.mark([row], this.events.findEvent(eventFixtureId));
      }
      if (!of) return this.done('moved', { count: moved });
    }
    const rowsOf = new Map(fresh.map(({ event, rows }) => [event, rows]));
    let count = 0;
    const result = await this.batches.importMultiple(
      [...rowsOf.keys()],
      this.sendPrompts(),
      (saved, event) => {
        this.mark(rowsOf.get(event) ?? [], saved || undefined);
        if (saved) {
          count++;
        }
      },
    );
    if (result === 'settings') return this.changeSettings();
    // If the import stopped early, the person already knows why.
    if (count === of) {
      this.done('saved', { count });
    } else if (count) {
      this.done('savedSome', { count, of });
    }
  });

  /** Marks the work as done if all matches are now in the calendar. */
  private endWhenDone(): void {
    if (this.own().every(({ event }) => event)) {
      this.changes.set(false);
    }
  }

  private done(key: string, values: Record<string, number>): void {
    this.endWhenDone();
    void this.toasts.presentToast(this.text(key, values));
  }

  private draftsOf(rows: readonly ImportRow[], settings: ImportSettings) {
    return rows.flatMap((row) => {
      const event = fixtureFromRow(row, this.columns(), settings);
      return event ? { row, event } : [];
    });
  }

  /**
   * Asks what to do with matches that seem to be in the calendar already: keep these, move them, or create new ones.
   * Returns undefined if the person cancels.
   */
  private async askAboutTwins(
    events: readonly EventFixture[],
    calendar: readonly EventFixture[],
  ): Promise<Record<'moved' | 'kept', ReadonlyMap<EventFixture, EventFixture>> | undefined> {
    // Compare all rows of the table, even if only one of them is saved.
    const asked = groupByKeys(events, (event) => [matchKey(event, this.reading())]);
    const isAsked = (event: EventFixture) =>
      asked.get(matchKey(event, this.reading()))?.some((one) => isSameMatch(one, event));
    const others = this.listed().filter((event) => !isAsked(event));
    const twins = findMovedMatches([...events, ...others], calendar, this.reading());
    const own = new Map([...twins].filter(([event]) => events.includes(event)));
    const none = new Map<EventFixture, EventFixture>();
    if (!own.size) return { moved: none, kept: none };

    const lines = [...own].map(
      ([event, twin]) => `${event.opponent}: ${this.termsOf(twin, event)} → ${this.termsOf(event, twin)}`,
    );
    const day = ({ startDate }: EventFixture) => this.dates.toFormat(startDate, 'ccc d LLL');
    // Only offer to create matches on another day, because there is already one on the same day.
    const isNew = [...own].some(([event, twin]) => day(event) !== day(twin));
    const more = lines.length > MOST_LINES ? ['…'] : [];
    const message = [this.text('twins.text', { count: own.size }), ...lines.slice(0, MOST_LINES), ...more];
    const way = await this.alerts.ask('fixtures.twins.title', message.join('\n'), {
      keep: 'fixtures.twins.keep',
      move: 'fixtures.twins.move',
      ...(isNew && { add: 'fixtures.twins.add' }),
    });
    return way && { moved: way === 'move' ? own : none, kept: way === 'keep' ? own : none };
  }

  /** The club's matches on these days. Undefined if they can't be loaded. */
  private async calendarIn({ from, to, teams }: Reach): Promise<EventFixture[] | undefined> {
    const ids = teams.split(' ').filter(Boolean).map(Number);
    return (await this.events.getClubEvents(from, to, ['Fixture'], ids)) || undefined;
  }

  private mark(rows: readonly ImportRow[], event: EventFixture | undefined): void {
    const keys = new Set(rows.map(({ key }) => key));
    this.table.update(({ columns, fixsData }) => ({
      columns,
      fixsData: fixsData.map((row) => (keys.has(row.key) ? { ...row, event, isRefused: !event } : row)),
    }));
  }

  protected changeBase(fields: Partial<EventFixture>): void {
    this.baseEvent.update((event) => event && { ...event, ...fields });
  }

  protected async chooseFees(): Promise<void> {
    const event = this.baseEvent();
    const chosen = event && (await this.fees.openChooseProduct(ProductType.MatchFee, event));
    if (chosen) {
      this.changeBase(chosen);
    }
  }

  protected typeMeeting(text: unknown): void {
    const minutes = Math.trunc(Number(text));
    this.meetMinutes.set(minutes > 0 ? minutes : '');
  }

  protected allowCheckIn(kestroFromEvent: boolean): void {
    this.changeBase({ responseOptions: { ...this.baseEvent()?.responseOptions, kestroFromEvent } });
  }

  protected async changeSettings(): Promise<void> {
    const baseEvent = this.baseEvent();
    const changed = baseEvent && (await this.pickers.advancedSettings(baseEvent));
    if (changed) {
      this.baseEvent.set(changed);
    }
  }

  protected openSaved({ eventFixtureId }: EventFixture): void {
    void this.modals.open(eventModal, { eventFixtureId, justDayCal: false }, sidePanel);
  }

  protected competitionOf({ competitionId }: EventFixture): string {
    return this.live()?.find((one) => one.competitionId === competitionId)?.title ?? '';
  }

  protected moveHeads({ target }: Event): void {
    this.headerLeft.set(-(target as Element).scrollLeft);
  }

  protected isOfOthers(row: ImportRow): boolean {
    return isMatchOfOtherClubs(row, this.columns());
  }

  private later(work: () => unknown, wait: number): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      void work();
    }, wait);
    this.timers.add(timer);
  }

  private text(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`fixtures.${key}`, values);
  }
}
