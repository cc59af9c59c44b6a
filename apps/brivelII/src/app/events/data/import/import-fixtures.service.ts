import { inject, Service } from '@angular/core';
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
@Service()
export class ImportFixturesService {
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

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
    const answer = await toastOnError(this.toasts, this.socket.request('matchScrape', request));
    return answer ? answer.fixtureJSON : false;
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
    let page: DocumentFragment | undefined;
    try {
      if (address) {
        page = await this.loader.withLoader(() => this.loadPage(address));
      }
    } catch {
      void this.toasts.presentToast('shared.notLoaded');
      return false;
    }

    const records = page ? this.parseTableToJson(page) : [];
    const allColumns = [...new Set(records.flatMap((record) => Object.keys(record)))];
    const columns = allColumns.filter((name) => !/_(href|imgUrl)$/.test(name));
    if (!columns.length) {
      void this.toasts.presentToast('fixtures.noMatches');
      return false;
    }

    const rows = records.map((record) => columns.map((name) => record[name] ?? ''));
    return [columns, ...rows];
  }

  private async loadPage(address: string): Promise<DocumentFragment> {
    const html = await firstValueFrom(this.http.absoluteGetText(address));
    return parsePageBody(html);
  }

  processFullTimeColumns(rows: readonly (readonly string[])[]): ImportTable {
    const columnCount = fullTimeColumns.length;
    const fixsData = toImportRows(rows.map((row) => row.slice(0, columnCount)));
    for (const { cells } of fixsData) {
      const [matchNumberCell] = cells;
      if (matchNumberCell) {
        // The number of the match needs no check.
        matchNumberCell.valid = true;
      }
    }
    return { fixsData, columns: fullTimeColumns };
  }

  /** The first row contains the headings. */
  processPlayCricketColumns(
    rows: readonly (readonly string[])[],
    { clientSettings }: Pick<ClubRecord, 'clientSettings'>,
  ): ImportTable {
    const showsTeamNames = !clientSettings?.['playCricketByClubName'];
    const fixsData = rows.slice(1).map((row, key) => ({ key, cells: playCricketCells(row, showsTeamNames) }));
    return { fixsData, columns: playCricketColumns };
  }

  /** Reads a table from another website. Each record has the columns' names as its keys. */
  parseTableToJson(page: ParentNode): Record<string, string>[] {
    const tableRows = [...page.querySelectorAll('tr')];
    const [firstRow] = tableRows;
    const headings = firstRow ? firstRow.querySelectorAll('th') : page.querySelectorAll('.thead > div');
    const columnNames = [...headings].flatMap(columnNamesBelow);
    const hasTable = tableRows.length > 1;
    const rows = hasTable ? tableRows : [...page.querySelectorAll('.tbody div.middle')];
    return rows.slice(1).map((row) => recordOfRow(row, columnNames));
  }

  /**
   * The most frequent of the first `count` values in alphabetical order. If several are equally frequent, returns the
   * first.
   */
  mostFrequent(values: string[], count = values.length): string {
    const firstValues = values.sort().slice(0, count);
    let mostFrequentValue = '';
    let highestFrequency = 0;
    for (const value of new Set(firstValues)) {
      const frequency = firstValues.filter((other) => other === value).length;
      if (frequency > highestFrequency) {
        mostFrequentValue = value;
        highestFrequency = frequency;
      }
    }
    return mostFrequentValue;
  }
}

/** The name of a heading, once for each column that it spans. */
function columnNamesBelow(heading: Element): string[] {
  const columnCount = Number(heading.getAttribute('colspan')) || 1;
  return Array.from({ length: columnCount }, () => trimmedText(heading));
}

/** The texts of a row, with the URLs of links and images. */
function recordOfRow(row: Element, columnNames: readonly string[]): Record<string, string> {
  const record: Record<string, string> = {};
  for (const [index, cell] of row.querySelectorAll('td').entries()) {
    const name = columnNames[index] || cell.className.trim();
    if (!name) continue;

    const values = {
      [name]: trimmedText(cell),
      [`${name}_href`]: webAddressOrEmpty(cell.querySelector('a')?.getAttribute('href')),
      [`${name}_imgUrl`]: webAddressOrEmpty(cell.querySelector('img')?.getAttribute('src')),
    };
    for (const [key, value] of Object.entries(values)) {
      if (value) {
        record[key] = value;
      }
    }
  }
  return record;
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

/** Finds a team on Full-Time by its number, or by the URL of its page. */
export function parseFullTimeTeam(numberOrAddress: string): LeagueTeam | undefined {
  const isAddress = isPageOfSite(numberOrAddress, Environment.fullTimeSite);
  const teamId = isAddress ? teamIdInAddress(new URL(numberOrAddress)) : numberOrAddress.trim();
  const isNumber = /^\d+$/.test(teamId);
  return isNumber ? { teamId, website: fullTimeTeamAddress(teamId) } : undefined;
}

const teamIdInAddress = ({ searchParams }: URL) =>
  searchParams.get('teamid') ?? searchParams.get('teamID') ?? searchParams.get('id') ?? '';

/** Finds a team on Play-Cricket by its number, or by the URL of its page. Each club has its own subdomain there. */
export function parsePlayCricketTeam(numberOrAddress: string): LeagueTeam | undefined {
  const text = numberOrAddress.trim();
  const isNumber = /^\d+$/.test(text);
  if (isNumber) return { teamId: text, website: `${Environment.playCricketSite}/Teams/${text}` };

  const teamId = /\/teams\/(\d+)/i.exec(text)?.[1];
  if (!teamId || !isPageOfSite(text, Environment.playCricketSite)) return undefined;
  return { teamId, website: text };
}

/**
 * Whether the text is the URL of a page on this site. The server would load any page, so the app must only ask for
 * pages of a league.
 */
function isPageOfSite(text: string, siteAddress: string): boolean {
  const url = parseUrl(text.trim());
  if (!url) return false;

  const site = new URL(siteAddress);
  const isOnHost = url.host === site.host || url.host.endsWith(`.${site.host}`);
  return isOnHost && url.protocol === site.protocol && url.pathname.startsWith(site.pathname);
}

function importColumn(
  originalLabel: string,
  field: ImportColumn['field'],
  infoRequired = false,
): ImportColumn {
  const column: ImportColumn = { originalLabel, field, infoRequired };
  const containsTeams = field === 'homeTeam' || field === 'awayTeam';
  if (containsTeams) {
    column.matchValue = '';
  }
  return column;
}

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

/** Combines the many columns of Play-Cricket to one cell for each of `playCricketColumns`. */
function playCricketCells(row: readonly string[], showsTeamNames: boolean): ImportCell[] {
  const [fixtureId = '', status = '', published = '', lastUpdated = ''] = row;
  const [leagueName = '', leagueId = '', competitionName = '', competitionId = ''] = row.slice(4);
  const [compType = '', matchType = '', gameType = '', , startDate = '', matchTime = ''] = row.slice(8);
  const [groundName = '', groundId = '', lat = '', long = ''] = row.slice(14);
  const [homeClubName = '', homeTeamName = '', homeTeamId = '', homeClubId = ''] = row.slice(18);
  const [awayClubName = '', awayTeamName = '', awayTeamId = '', awayClubId = ''] = row.slice(22);
  const sideCell = (club: string, team: string): ImportCell =>
    showsTeamNames ? { value: club, extraInfo: team, sndValue: team } : { value: club, extraInfo: club };
  const lastChecked = Date.now();
  return [
    {
      value: `fixtureId: ${fixtureId} ... `,
      srcData: { fixtureId, status, published, lastUpdated, homeClubId, awayClubId, lastChecked, groundId },
      valid: true,
    },
    {
      ...sideCell(homeClubName, homeTeamName),
      srcData: { homeClubName, homeTeamName, homeTeamId, homeClubId },
    },
    {
      ...sideCell(awayClubName, awayTeamName),
      srcData: { awayClubName, awayTeamName, awayTeamId, awayClubId },
    },
    {
      value: `${leagueName}, ${competitionName} ... `,
      srcData: { leagueName, leagueId, competitionName, competitionId, compType },
      field: 'competitionId',
    },
    {
      value: `${groundName} `,
      srcData: { groundName, groundId, lat, long },
      field: 'venue/LocationAddress',
    },
    { value: `${matchType}, ${gameType}`, srcData: { matchType, gameType }, valid: true },
    blankCell(startDate),
    blankCell(matchTime),
  ];
}
