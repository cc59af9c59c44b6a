import { inject, Injectable } from '@angular/core';
import { SheetsService } from '@app/platform/data/sheets.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { LeagueFilter } from './fitness-league';

/** Asks which members a league should show, and which of a person's leagues to open. */
@Injectable({ providedIn: 'root' })
export class LeagueChoicesService {
  private readonly sheets = inject(SheetsService);

  /** Asks which members the league should show. Returns undefined if the person cancels. */
  chooseFilter(current: LeagueFilter): Promise<LeagueFilter | undefined> {
    const filters = (['', 'playersOnly', 'nonPlayers'] as const).map((value) => ({
      label: `strivo.filter.${value || 'all'}`,
      value,
      checked: value === current,
    }));
    return this.sheets.choose('strivo.filter.title', filters);
  }

  chooseTeam(teams: readonly ContactLabel[], current?: ContactLabel): Promise<ContactLabel | undefined> {
    const list = teams.map((team) => ({
      label: team.name,
      value: team,
      checked: team.contactLabelId === current?.contactLabelId,
    }));
    return this.sheets.choose('strivo.selectTeam', list);
  }
}
