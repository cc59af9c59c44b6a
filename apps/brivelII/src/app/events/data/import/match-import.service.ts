import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { EventFixture } from '@common/wire/events';
import { EventBatchesService } from '../event-batches.service';
import { EventFixtureService } from '../event-fixture.service';
import type { EventChange } from '../event-saving';
import { FixtureTableService } from './fixture-table.service';
import { type ImportRow } from './import-table';
import { fieldsMovedByLeague, isSameMatch, KnownMatches, matchKey, teamOfRow } from './imported-fixture';
import { MatchTemplateService } from './match-template.service';
import { calendarRangeFor, type MatchDraft, SimilarMatchesService } from './similar-matches.service';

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

/** Creates the matches of a table, and moves those that are on another day in the calendar. */
@Service({ autoProvided: false })
export class MatchImportService {
  private readonly table = inject(FixtureTableService);
  private readonly matchTemplate = inject(MatchTemplateService);
  private readonly similarMatches = inject(SimilarMatchesService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly alerts = inject(AlertsService);
  private readonly batches = inject(EventBatchesService);
  private readonly events = inject(EventFixtureService);
  private readonly toasts = inject(ToastService);

  /** Creates or moves the matches of complete rows. Matches that are already in the calendar aren't created again. */
  async importRows(completeRows: readonly ImportRow[]): Promise<void> {
    const isTeamMissing = completeRows.some(
      (row) => !teamOfRow(row, this.table.columns(), this.matchTemplate.team()),
    );
    if (isTeamMissing && !(await this.matchTemplate.chooseDefaultTeam())) return;

    const settings = this.matchTemplate.settings();
    const drafts = settings ? this.similarMatches.draftMatches(completeRows, settings) : [];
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
  }

  /**
   * Finds out which matches have to be created or moved. Marks the rows whose match is already in the calendar. Returns
   * undefined if the calendar can't be loaded or the person cancels.
   */
  private async planImport(drafts: readonly MatchDraft[]): Promise<ImportPlan | undefined> {
    const events = drafts.map(({ event }) => event);
    const clubMatches = await this.similarMatches.loadClubMatches(calendarRangeFor(events));
    if (!clubMatches) return undefined;

    const reading = this.table.readingSettings();
    const knownMatches = new KnownMatches(clubMatches, this.similarMatches.listedMatches(), reading);
    const similarMatches = await this.similarMatches.askAboutSimilarMatches(events, clubMatches);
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
        moves.set(row, { eventFixtureId, updateFields, sendPrompts: this.matchTemplate.sendPrompts() });
      } else if (storedMatch) {
        this.table.setSavedEvent([row], storedMatch);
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
      sentences.push(
        this.language.text('fixtures.saveText', { count: newMatches.length, twice: repeatedCount }),
      );
    }
    if (moves.size) {
      sentences.push(this.language.text('fixtures.moveText', { count: moves.size }));
    }
    if (moves.size && !this.matchTemplate.sendPrompts()) {
      sentences.push(this.language.text('fixtures.moveSilent'));
    }
    return this.alerts.confirm('fixtures.save', sentences.join(' '), 'fixtures.saveYes');
  }

  private async moveMatches(moves: ReadonlyMap<ImportRow, EventChange>): Promise<boolean> {
    const areSaved = await this.batches.saveChanges('events.newEvent.multipleFixtures.updating', [
      ...moves.values(),
    ]);
    if (!areSaved) return false;

    for (const [row, { eventFixtureId }] of moves) {
      this.table.setSavedEvent([row], this.events.findEvent(eventFixtureId));
    }
    return true;
  }

  private async createMatches(newMatches: readonly NewMatch[]): Promise<void> {
    const rowsByEvent = new Map(newMatches.map(({ event, rows }) => [event, rows]));
    let savedCount = 0;
    const result = await this.batches.importMultiple(
      [...rowsByEvent.keys()],
      this.matchTemplate.sendPrompts(),
      (savedEvent, event) => {
        this.table.setSavedEvent(rowsByEvent.get(event) ?? [], savedEvent || undefined);
        if (savedEvent) {
          savedCount++;
        }
      },
    );
    if (result === 'settings') {
      await this.matchTemplate.changeSettings();
      return;
    }
    // If the import stopped early, the person already knows why.
    if (savedCount === newMatches.length) {
      this.finish('saved', { count: savedCount });
    } else if (savedCount) {
      this.finish('savedSome', { count: savedCount, of: newMatches.length });
    }
  }

  private finish(messageKey: string, values: Record<string, number>): void {
    this.table.clearChangesIfAllSaved();
    void this.toasts.presentToast(this.language.text(`fixtures.${messageKey}`, values));
  }
}
