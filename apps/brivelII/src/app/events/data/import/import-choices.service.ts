/*
 * Turns taps on the headings and cells of an imported table into changes of that table. Dialogs
 * and pickers ask for the choice, a function from import-table builds a changed table from the
 * current one, and the result goes back into the content of FixtureTableService. Column types and
 * corrected values pass through checkValid there, which reads the cells again and stores the table
 * itself. Own team names, teams, venues and competitions are written directly. A cancelled
 * question leaves the table as it was.
 */
import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { CompetitionsService } from '../competitions.service';
import { EventPickersService } from '../event-pickers.service';
import { FixtureTableService } from './fixture-table.service';
import { ImportFixturesService } from './import-fixtures.service';
import { ImportQuestionsService } from './import-questions.service';
import {
  type ImportCell,
  type ImportRow,
  type ImportTable,
  withColumnType,
  withCompetition,
  withCorrectedValue,
  withOwnTeam,
  withTeam,
  withVenue,
} from './import-table';
import { teamOfRow } from './imported-fixture';
import { MatchTemplateService } from './match-template.service';

/** Columns with values that the person can correct if they can't be read. */
const correctableFields = ['startDate', 'matchTime', 'score', 'Home/Away'];

/**
 * Decides whether changeColumn asks its extra question, and finds the partner column in setInfo.
 */
const isTeamColumn = ({ field }: ImportTable['columns'][number]) =>
  field === 'homeTeam' || field === 'awayTeam';

/**
 * Asks the person what the columns and cells of a table mean. Methods that return a boolean say whether a name was
 * matched with a record of the club, so that the next one can be shown.
 */
@Service({ autoProvided: false })
export class ImportChoicesService {
  private readonly table = inject(FixtureTableService);
  private readonly questions = inject(ImportQuestionsService);
  private readonly matchTemplate = inject(MatchTemplateService);
  private readonly importService = inject(ImportFixturesService);
  private readonly language = inject(LanguageService);
  private readonly pickers = inject(EventPickersService);
  private readonly competitions = inject(CompetitionsService);

  async changeColumn(columnIndex: number): Promise<boolean> {
    const column = this.table.columns()[columnIndex];
    if (!column) return false;

    // Only a column of teams has two possible meanings to ask about. Others go straight to the
    // choice of a type. If the person cancels, neither branch below runs and the result is false.
    const choice = isTeamColumn(column) ? await this.questions.askAboutTeamColumn(column) : 'label';
    if (choice === 'info') return this.setInfo(columnIndex);
    if (choice === 'label') {
      await this.setColumn(columnIndex);
    }
    return false;
  }

  /** Asks what a column contains. */
  async setColumn(columnIndex: number): Promise<void> {
    const column = this.table.columns()[columnIndex];
    if (!column) return;

    const content = await this.questions.askForColumnType(column);
    if (!content) return;

    // The platform is asked for before anything is changed, so cancelling this second question
    // also drops the chosen column type.
    if (content.field === 'platformData') {
      const platformName = await this.questions.getPlatformName();
      if (!platformName) return;
      this.matchTemplate.platformName.set(platformName);
    }
    this.table.changes.set(true);
    // The content is read only now, after the questions, so that the new type is applied to the
    // latest table. checkValid also stores the result, so nothing else has to set it.
    this.table.checkValid(withColumnType(this.table.content(), columnIndex, content));
  }

  /** Asks which name in a column of teams is the club's own. */
  async setInfo(columnIndex: number): Promise<boolean> {
    const columns = this.table.columns();
    // Without a second column of teams this is -1. Then valuesIn returns no names, and the lookup
    // of the other column further down finds nothing, so only the tapped column changes.
    const otherColumnIndex = columns.findIndex(
      (column, index) => index !== columnIndex && isTeamColumn(column),
    );
    const otherTeamNames = this.valuesIn(otherColumnIndex);
    // Blank cells are dropped, or an empty name could be offered and even win as the most frequent
    // one.
    const teamNames = [...this.valuesIn(columnIndex), ...otherTeamNames].filter(Boolean);
    // The club's own name should recur in its matches, while opponents change. With Lions and
    // Bears in one column and Owls and Lions in the other, Lions counts twice and is preselected.
    // mostFrequent sorts the array that it gets, hence the copy.
    const mostFrequentName = this.importService.mostFrequent([...teamNames]);
    const ownTeamName = await this.questions.askForOwnTeam([...new Set(teamNames)].sort(), mostFrequentName);
    if (!ownTeamName) return false;

    const placeText = (place: string) => this.language.text(`fixtures.places.${place}`);
    let table = withOwnTeam(this.table.content(), columnIndex, ownTeamName, placeText);
    // The club has the same name in the other column, unless somebody has already chosen another one there.
    const isOtherColumnOpen = columns[otherColumnIndex]?.matchValue === '';
    if (isOtherColumnOpen && otherTeamNames.includes(ownTeamName)) {
      table = withOwnTeam(table, otherColumnIndex, ownTeamName, placeText);
    }
    this.table.content.set(table);
    return true;
  }

  /**
   * Gives one trimmed text for each row, with an empty text where the row has no such cell.
   */
  private valuesIn(columnIndex: number): string[] {
    if (columnIndex < 0) return [];
    return this.table.fixsData().map(({ cells }) => cells[columnIndex]?.value.trim() ?? '');
  }

  /**
   * Asks which of the club's teams, competitions or venues a cell means, or lets the person correct an unreadable
   * value.
   */
  async askAboutCell(cell: ImportCell, columnIndex: number, row: ImportRow): Promise<boolean> {
    // The field of the cell decides here, not that of its column. A cell without a field ends in
    // the default branch, where its text can be corrected.
    switch (cell.field) {
      case 'teamId':
        return this.pickTeam(cell, columnIndex);
      case 'competitionId':
        // If the row doesn't yield a team, undefined is passed and the default value of compEdit's
        // parameter takes over.
        return this.compEdit(
          cell,
          columnIndex,
          teamOfRow(row, this.table.columns(), this.matchTemplate.team()),
        );
      case 'venue/LocationAddress':
        return this.chooseVenue(cell, columnIndex);
      default:
        return this.correctValue(cell, columnIndex, row);
    }
  }

  /**
   * Returns false even after a correction, because no name was matched with a record. An empty
   * answer changes nothing. Otherwise the whole table is checked again, since the new text must be
   * read like an imported one.
   */
  private async correctValue(cell: ImportCell, columnIndex: number, row: ImportRow): Promise<boolean> {
    const columnName = this.table.columns()[columnIndex]?.originalLabel ?? '';
    const correctedValue = await this.questions.askForCorrection(columnName, cell.value);
    if (correctedValue) {
      this.table.checkValid(withCorrectedValue(this.table.content(), columnIndex, row.key, correctedValue));
    }
    return false;
  }

  /** Whether a tap on the cell lets the person choose or correct its value. */
  canAskAboutCell(cell: ImportCell, columnIndex: number): boolean {
    // A cell with a field can always be tapped, even if it is valid. Without one, it must be
    // unreadable and in a correctable column: an invalid score qualifies, an invalid cell in a
    // column of notes doesn't.
    const columnField = this.table.columns()[columnIndex]?.field ?? '';
    const isUnreadable = !cell.valid && correctableFields.includes(columnField);
    return !!cell.field || isUnreadable;
  }

  private async pickTeam(cell: ImportCell, columnIndex: number): Promise<boolean> {
    const team = await this.matchTemplate.askForTeam();
    if (!team) return false;

    // If the cell also names the team within its club, the choice applies to both columns with teams.
    const changedColumns = cell.sndValue ? [...this.table.columns().keys()] : [columnIndex];
    // The changes build on each other in a local variable, so the signal is set once with the
    // finished table.
    let table = this.table.content();
    for (const changedColumn of changedColumns) {
      table = withTeam(table, changedColumn, cell, team);
    }
    this.table.content.set(table);
    return true;
  }

  private async chooseVenue(cell: ImportCell, columnIndex: number): Promise<boolean> {
    // The text of a ground from Play-Cricket ends with a space, which the picker shouldn't get.
    // The copy leaves the cell itself alone, and withVenue below receives the original text.
    const suggestion = { ...cell, value: cell.value.trim() };
    const choice = await this.pickers.selectLocation(undefined, this.matchTemplate.baseEvent(), {
      suggestion,
    });
    if (!choice) return false;

    const { venue } = choice;
    // Keeps one entry for each address: an older version of the chosen venue is replaced. Later
    // calls of checkValid get this list, so they know the venue too.
    this.table.venues.update((venues) => {
      const otherVenues = venues.filter(({ addressId }) => addressId !== venue.addressId);
      return [...otherVenues, venue];
    });
    this.table.content.update((table) => withVenue(table, columnIndex, cell, venue));
    return true;
  }

  private async compEdit(
    cell: ImportCell,
    columnIndex: number,
    rowTeam = this.matchTemplate.team(),
  ): Promise<boolean> {
    // The team comes from the row if possible, then from the template, and only then from a
    // question. Competitions are offered for a team, so without one there is nothing to choose
    // from.
    const team = rowTeam ?? (await this.matchTemplate.chooseDefaultTeam());
    if (!team) return false;

    await this.competitions.getAllComps();
    const teamCompetitions = await this.competitions.competitionsForTeam(team.contactLabelId);
    const competitionId = await this.pickers.selectCompetition(teamCompetitions, team, cell);
    if (competitionId === undefined) return false;

    // Only a positive id is looked up. The picker's -1 means a friendly: no competition is found,
    // so withCompetition gets undefined and the translated word for a friendly.
    const competition = competitionId > 0 && this.competitions.getCompetitionById(competitionId);
    const isFriendly = competitionId === -1;
    if (competition || isFriendly) {
      const friendly = this.language.text('events.newEvent.multipleFixtures.friendly');
      this.table.content.update((table) =>
        withCompetition(table, columnIndex, cell, competition || undefined, team, friendly),
      );
    }
    return true;
  }
}
