import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import type { MatchScrape } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { hockeyFixturesAddress, parsePageBody } from '../league-pages';
import {
  blankCell,
  toImportRows,
  type ImportCell,
  type ImportColumn,
  type ImportTable,
} from './import-table';

const SCRAPING_TIMEOUT_MS = 10_000;

/** Loads matches from the websites of leagues. */
@Injectable({ providedIn: 'root' })
export class ImportFixturesService {
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /**
   * Lets the server read the matches from a league's website. Returns false if it refuses, after telling the person.
   */
  async matchScrape(
    teamId: string,
    type: MatchScrape['type'],
    compType = '',
    website = '',
  ): Promise<string[][] | false> {
    const request: MatchScrape =
      type === 'fa'
        ? { type, website: fullTimeTeamAddress(teamId), teamId, timeout: SCRAPING_TIMEOUT_MS }
        : { type, website, teamId, compType };
    const answer = await toastOnError(this.toasts, this.wss.request('matchScrape', request));
    return answer && answer.fixtureJSON;
  }

  /** Loads the matches of a team on Full-Time. */
  loadFullTimeTable(teamId: string): Promise<string[][] | false> {
    return this.loader.withLoader(() => this.matchScrape(teamId, 'fa'));
  }

  /** Loads the matches of a team on Play-Cricket. `website` is the team's page there. */
  loadPlayCricketTable({ teamId, website }: LeagueTeam): Promise<string[][] | false> {
    return this.loader.withLoader(() => this.matchScrape(teamId, 'cricket', '', website));
  }

  /**
   * Loads all matches of a competition from the hockey association's website. If there are none, tells the person and
   * returns false.
   */
  async loadHockeyTable(website: string): Promise<string[][] | false> {
    const address = hockeyFixturesAddress(website);
    const read = async (from: string) => parsePageBody(await firstValueFrom(this.http.absoluteGetText(from)));
    const page = address && (await this.loader.withLoader(() => read(address)).catch(() => false as const));
    if (page === false) {
      void this.toasts.presentToast('shared.notLoaded');
      return false;
    }

    const records = page ? this.parseTableToJson(page) : [];
    const heads = [...new Set(records.flatMap((record) => Object.keys(record)))].filter(
      (name) => !/_(href|imgUrl)$/.test(name),
    );
    if (heads.length) return [heads, ...records.map((record) => heads.map((name) => record[name] ?? ''))];

    void this.toasts.presentToast('fixtures.noMatches');
    return false;
  }

  processFullTimeColumns(rows: readonly (readonly string[])[]): ImportTable {
    const fixsData = toImportRows(rows.map((row) => row.slice(0, fullTimeColumns.length))).map((row) => ({
      ...row,
      // The number of the match needs no check.
      cells: row.cells.map((cell, at) => (at === 0 ? { ...cell, valid: true } : cell)),
    }));
    return { fixsData, columns: fullTimeColumns };
  }

  /** The first row contains the headings. */
  processPlayCricketColumns(
    rows: readonly (readonly string[])[],
    { clientSettings }: Pick<ClubRecord, 'clientSettings'>,
  ): ImportTable {
    const bySide = !clientSettings?.['playCricketByClubName'];
    const side = (club = '', team = ''): ImportCell => ({
      value: club,
      ...(bySide ? { extraInfo: team, sndValue: team } : { extraInfo: club }),
    });
    const fixsData = rows.slice(1).map((source, key) => {
      const of = (place: number) => source[place] ?? '';
      const cells: ImportCell[] = [
        {
          value: `fixtureId: ${of(0)} ... `,
          srcData: {
            fixtureId: of(0),
            status: of(1),
            published: of(2),
            lastUpdated: of(3),
            homeClubId: of(21),
            awayClubId: of(25),
            lastChecked: Date.now(),
            groundId: of(15),
          },
          valid: true,
        },
        {
          ...side(of(18), of(19)),
          srcData: { homeClubName: of(18), homeTeamName: of(19), homeTeamId: of(20), homeClubId: of(21) },
        },
        {
          ...side(of(22), of(23)),
          srcData: { awayClubName: of(22), awayTeamName: of(23), awayTeamId: of(24), awayClubId: of(25) },
        },
        {
          value: `${of(4)}, ${of(6)} ... `,
          srcData: {
            leagueName: of(4),
            leagueId: of(5),
            competitionName: of(6),
            competitionId: of(7),
            compType: of(8),
          },
          field: 'competitionId',
        },
        {
          value: `${of(14)} `,
          srcData: { groundName: of(14), groundId: of(15), lat: of(16), long: of(17) },
          field: 'venue/LocationAddress',
        },
        {
          value: `${of(9)}, ${of(10)}`,
          srcData: { matchType: of(9), gameType: of(10) },
          valid: true,
        },
        blankCell(of(12)),
        blankCell(of(13)),
      ];
      return { key, cells };
    });
    return { fixsData, columns: playCricketColumns };
  }

  /** Reads a table from another website. Each record has the columns' names as its keys. */
  parseTableToJson(page: ParentNode): Record<string, string>[] {
    const lines = [...page.querySelectorAll('tr')];
    const heads = lines.length ? lines[0]?.querySelectorAll('th') : page.querySelectorAll('.thead > div');
    const names = [...(heads ?? [])].flatMap((head) =>
      Array.from({ length: Number(head.getAttribute('colspan')) || 1 }, () => trimmedText(head)),
    );
    const rows = lines.length < 2 ? [...page.querySelectorAll('.tbody div.middle')] : lines;
    return rows.slice(1).map((row) => {
      const record: Record<string, string> = {};
      for (const [at, cell] of row.querySelectorAll('td').entries()) {
        const name = names[at] || cell.className.trim();
        if (!name) continue;
        const [link, image] = [cell.querySelector('a'), cell.querySelector('img')];
        const found = {
          [name]: trimmedText(cell),
          [`${name}_href`]: webAddressOrEmpty(link?.getAttribute('href')),
          [`${name}_imgUrl`]: webAddressOrEmpty(image?.getAttribute('src')),
        };
        for (const [key, value] of Object.entries(found)) {
          if (value) {
            record[key] = value;
          }
        }
      }
      return record;
    });
  }

  /**
   * The most frequent of the first `count` values in alphabetical order. If several are equally frequent, returns the
   * first.
   */
  mostFrequent(values: string[], count = values.length): string {
    const sorted = values.sort().slice(0, count);
    let best = '';
    let most = 0;
    for (const value of new Set(sorted)) {
      const times = sorted.filter((other) => other === value).length;
      if (times > most) {
        [best, most] = [value, times];
      }
    }
    return best;
  }
}

const trimmedText = (element: Element) => element.textContent?.trim() ?? '';

const webAddressOrEmpty = (address: string | null | undefined) =>
  address && /^https?:\/\//i.test(address) ? address : '';

/** A team on a league's website. */
export interface LeagueTeam {
  teamId: string;
  website: string;
}

const fullTimeTeamAddress = (teamId: string) =>
  `${Environment.fullTimeSite}/ff/TeamDetails?teamid=${encodeURIComponent(teamId)}`;

/** Finds a team on Full-Time by its number, or by the address of its page. */
export function parseFullTimeTeam(text: string): LeagueTeam | undefined {
  const query = isPageOfSite(text, Environment.fullTimeSite) ? new URL(text).searchParams : undefined;
  const teamId = query ? (query.get('teamid') ?? query.get('teamID') ?? query.get('id') ?? '') : text.trim();
  return /^\d+$/.test(teamId) ? { teamId, website: fullTimeTeamAddress(teamId) } : undefined;
}

/** Finds a team on Play-Cricket by its number, or by the address of its page. Each club has its own subdomain there. */
export function parsePlayCricketTeam(text: string): LeagueTeam | undefined {
  const known = text.trim();
  if (/^\d+$/.test(known)) return { teamId: known, website: `${Environment.playCricketSite}/Teams/${known}` };
  const teamId = /\/teams\/(\d+)/i.exec(known)?.[1];
  return teamId && isPageOfSite(known, Environment.playCricketSite) ? { teamId, website: known } : undefined;
}

/**
 * Whether the text is an address below `site`. The server loads any page that it is told to, so it must only get pages
 * of a league.
 */
function isPageOfSite(text: string, site: string): boolean {
  const [asked, known] = [parseUrl(text.trim()), new URL(site)];
  if (!asked) return false;
  const isHost = asked.host === known.host || asked.host.endsWith(`.${known.host}`);
  return isHost && asked.protocol === known.protocol && asked.pathname.startsWith(known.pathname);
}

const importColumn = (
  originalLabel: string,
  field: ImportColumn['field'],
  infoRequired = false,
): ImportColumn => ({
  originalLabel,
  field,
  infoRequired,
  ...((field === 'homeTeam' || field === 'awayTeam') && { matchValue: '' }),
});

const fullTimeColumns = [
  importColumn('Platform Data', 'platformData'),
  importColumn('Competition Data', 'competitionId'),
  importColumn('Match Day', 'startDate'),
  importColumn('Match Time', 'matchTime', true),
  importColumn('Home Team', 'homeTeam', true),
  importColumn('Score', 'score'),
  importColumn('Away ClubTeam', 'awayTeam', true),
  importColumn('Ground', 'venue/LocationAddress'),
];

const playCricketColumns = [
  importColumn('Platform Data', 'platformData'),
  importColumn('Home ClubTeam', 'homeTeam', true),
  importColumn('Away ClubTeam', 'awayTeam', true),
  importColumn('Competition Data', 'competitionId'),
  importColumn('Ground', 'venue/LocationAddress'),
  importColumn('Notes', 'notes'),
  importColumn('Start Date', 'startDate'),
  importColumn('Match Time', 'matchTime'),
];
