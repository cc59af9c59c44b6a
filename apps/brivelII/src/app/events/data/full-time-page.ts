import type { DateTimeService } from '@app/platform/data/date-time.service';
import { Environment } from '@common/environment';
import { parsePageBody } from './league-pages';

/** What the page of a match on Full-Time shows. */
export interface FullTimeFixtureDetail {
  homeScore?: string;
  awayScore?: string;
  /** The state of the match, such as "In Progress". */
  scoreText?: string;
  /** In the format "dd/MM/yyyy". */
  match_date?: string;
  /** In the format "HH:mm". */
  match_time?: string;
}

/** The URL at which the server returns a page of Full-Time, because browsers can't read pages of another site. */
export function fullTimeProxyAddress(fixtureId: string | number): string {
  const matchPage = `${Environment.fullTimeSite}/displayFixture.html?id=${encodeURIComponent(fixtureId)}`;
  return `${Environment.webHost}/brivel/data/fulltime.jsp?url=${encodeURIComponent(matchPage)}`;
}

/**
 * Reads the page of a match. Returns undefined if it says nothing about the match, and fails if the text isn't a web
 * page.
 */
export function parseFullTimePage(html: string, dates: DateTimeService): FullTimeFixtureDetail | undefined {
  const body = parsePageBody(html);
  const textOf = (selector: string) => body.querySelector(selector)?.textContent ?? undefined;
  const scores = body.querySelector('.score-container')?.querySelectorAll('div p');
  const matchDate = dates.fromFormat(textOf('.fixture-date-time .bold')?.trim() ?? '', 'dd/MM/yy');
  const detail: FullTimeFixtureDetail = {
    homeScore: scores?.[0]?.textContent ?? undefined,
    awayScore: scores?.[1]?.textContent ?? undefined,
    scoreText: body.querySelectorAll('.score-container p')[2]?.textContent ?? undefined,
    match_date: matchDate.isValid ? matchDate.toFormat('dd/MM/yyyy') : undefined,
    match_time: textOf('.fixture-date-time .color-dark-grey'),
  };
  const hasAnyDetail = Object.values(detail).some(Boolean);
  return hasAnyDetail ? detail : undefined;
}
