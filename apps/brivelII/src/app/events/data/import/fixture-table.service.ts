import { computed, inject, linkedSignal, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isExistingEvent } from '@common/events';
import { isInCurrentSeason, isLive } from '@common/members';
import type { EventFixture, EventVenue } from '@common/wire/events';
import { CompetitionsService } from '../competitions.service';
import { EventFixtureService } from '../event-fixture.service';
import { EventRightsService } from '../event-rights.service';
import { checkValid, type ImportRow, type ImportTable } from './import-table';
import { isMatchOfOtherClubs, isReadyToImport } from './imported-fixture';
import { type ReadingOptions } from './reading';

const emptyTable: ImportTable = { fixsData: [], columns: [] };

/** The rows of a league or a spreadsheet that are imported, and how their texts are read. */
@Service({ autoProvided: false })
export class FixtureTableService {
  private readonly events = inject(EventFixtureService);
  private readonly competitions = inject(CompetitionsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly eventRights = inject(EventRightsService);
  private readonly toasts = inject(ToastService);

  private readonly clubOfTable = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly clubCode = computed(() => this.clubOfTable().club);
  /** The table is dropped after a change of club, because the other club has its own teams and venues. */
  readonly content = linkedSignal({ source: this.clubCode, computation: () => emptyTable });
  private readonly calendarEvents = toSignal(this.events.viewEvents);
  /** The rows of the table. A saved match may have been changed or deleted in the preview. */
  readonly fixsData = computed(() => {
    // Reading this signal finds the matches again after each change of the calendar.
    this.calendarEvents();
    return this.content().fixsData.map((row) => {
      const latestEvent = row.event && this.events.findEvent(row.event.eventFixtureId);
      if (!latestEvent) return row;
      return { ...row, event: isExistingEvent(latestEvent) ? latestEvent : undefined };
    });
  });
  readonly columns = computed(() => this.content().columns);
  readonly srcNameRef = linkedSignal({ source: this.clubCode, computation: () => '' });
  /** Whether there are changes that would be lost. */
  readonly changes = linkedSignal({ source: this.clubCode, computation: () => false });
  readonly venues = signal<EventVenue[]>([]);
  readonly allCompetitions = toSignal(this.competitions.watchCompetitions);
  readonly currentDateFormat = signal('dd/MM/yyyy');
  private readonly clubTimezone = computed(() => this.clubOfTable().timezone);
  /** The club's time zone, until the person chooses another. Other changes of the club don't reset it. */
  readonly currentTimezone = linkedSignal(() => this.clubTimezone());
  readonly readingSettings = computed<ReadingOptions>(() => ({
    dates: this.dates,
    currentDateFormat: this.currentDateFormat(),
    currentTimezone: this.currentTimezone(),
    text: (place) => this.language.text(`fixtures.places.${place}`),
  }));
  /** The rows with the club's own matches. */
  readonly ownRows = computed(() => {
    const hasHeadings = this.columns().length > 0;
    return hasHeadings ? this.fixsData().filter((row) => !this.isMatchOfOtherClubs(row)) : [];
  });
  readonly readyRows = computed(() => this.ownRows().filter((row) => isReadyToImport(row, this.columns())));
  readonly savedRows = computed(() => this.ownRows().flatMap(({ event }) => event ?? []));
  readonly incompleteRowCount = computed(
    () => this.ownRows().length - this.readyRows().length - this.savedRows().length,
  );

  isMatchOfOtherClubs(row: ImportRow): boolean {
    return isMatchOfOtherClubs(row, this.columns());
  }

  /** Checks all cells. A message names the first column with values that can't be read. */
  checkValid(table = this.content()): void {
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
    this.content.set(result.table);
    const [unreadableColumn] = result.unread;
    if (unreadableColumn) {
      void this.toasts.presentToast(this.language.text('fixtures.unread', { name: unreadableColumn }));
    }
  }

  /** Returns a row with all rows below it. */
  rowsFrom(firstRow: ImportRow): ImportRow[] {
    const rows = this.fixsData();
    const firstIndex = rows.findIndex(({ key }) => key === firstRow.key);
    return rows.slice(firstIndex);
  }

  removeRow(removedRow: ImportRow): void {
    this.content.update(({ fixsData, columns }) => ({
      columns,
      fixsData: fixsData.filter(({ key }) => key !== removedRow.key),
    }));
    this.clearChangesIfAllSaved();
  }

  /** Notes the event of these rows in the calendar. Without an event, the server has refused the match. */
  setSavedEvent(savedRows: readonly ImportRow[], event: EventFixture | undefined): void {
    const savedKeys = new Set(savedRows.map(({ key }) => key));
    this.content.update(({ columns, fixsData }) => ({
      columns,
      fixsData: fixsData.map((row) => (savedKeys.has(row.key) ? { ...row, event, isRefused: !event } : row)),
    }));
  }

  /** Marks the work as done if all matches are now in the calendar. */
  clearChangesIfAllSaved(): void {
    const areAllSaved = this.ownRows().every(({ event }) => event);
    if (areAllSaved) {
      this.changes.set(false);
    }
  }
}
