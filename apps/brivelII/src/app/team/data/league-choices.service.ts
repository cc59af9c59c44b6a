import { inject, Injectable } from '@angular/core';
import { SheetsService } from '@app/platform/data/sheets.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { LeagueFilter } from './fitness-league';

/** Asks whom a league ranks, and which of somebody's leagues is meant. */
@Injectable({ providedIn: 'root' })
export class LeagueChoicesService {
  private readonly sheets = inject(SheetsService);

  /** Undefined when nothing was chosen. */
  filter(current: LeagueFilter): Promise<LeagueFilter | undefined> {
    const filters = (['', 'playersOnly', 'nonPlayers'] as const).map((value) => ({
      label: `strivo.filter.${value || 'all'}`,
      value,
      checked: value === current,
    }));
    return this.sheets.choose('strivo.filter.title', filters);
  }

  team(teams: readonly ContactLabel[], current?: ContactLabel): Promise<ContactLabel | undefined> {
    const list = teams.map((team) => ({
      label: team.name,
      value: team,
      checked: team.contactLabelId === current?.contactLabelId,
    }));
    return this.sheets.choose('strivo.selectTeam', list);
  }
}
