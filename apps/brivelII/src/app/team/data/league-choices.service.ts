import { inject, Service } from '@angular/core';
import { SheetsService } from '@app/platform/data/sheets.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { LeagueFilter } from './fitness-league';

/** Asks people which members a league should show, and which league to open if they have several. */
@Service()
export class LeagueChoicesService {
  private readonly sheets = inject(SheetsService);

  /** Asks which members the league should show. Returns undefined if the person cancels. */
  chooseFilter(currentFilter: LeagueFilter): Promise<LeagueFilter | undefined> {
    const filters: LeagueFilter[] = ['', 'playersOnly', 'nonPlayers'];
    const choices = filters.map((filter) => ({
      label: `strivo.filter.${filter || 'all'}`,
      value: filter,
      checked: filter === currentFilter,
    }));
    return this.sheets.choose('strivo.filter.title', choices);
  }

  chooseTeam(teams: readonly ContactLabel[], currentTeam?: ContactLabel): Promise<ContactLabel | undefined> {
    const choices = teams.map((team) => ({
      label: team.name,
      value: team,
      checked: team.contactLabelId === currentTeam?.contactLabelId,
    }));
    return this.sheets.choose('strivo.selectTeam', choices);
  }
}
