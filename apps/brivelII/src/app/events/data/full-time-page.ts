import type { DateTimeService } from '@app/platform/data/date-time.service';
import { Environment } from '@common/environment';
import { pageBody } from './league-pages';

/** What Full-Time's page of a match shows. */
export interface FullTimeFixtureDetail {
  homeScore?: string;
  awayScore?: string;
  /** How the match stands, such as "In Progress". */
  scoreText?: string;
  /** "dd/MM/yyyy" */
  match_date?: string;
  /** "HH:mm" */
  match_time?: string;
}

/** The server fetches the page, which lies on another site. */
export function fullTimeAddress(fixtureId: string | number): string {
  const page = `${Environment.fullTimeSite}/displayFixture.html?id=${encodeURIComponent(fixtureId)}`;
  return `${Environment.webHost}/brivel/data/fulltime.jsp?url=${encodeURIComponent(page)}`;
}

/** Undefined when the page tells nothing of the match. Fails for what is no page. */
export function readFullTimePage(text: string, dates: DateTimeService): FullTimeFixtureDetail | undefined {
  const body = pageBody(text);
  const textOf = (selector: string) => body.querySelector(selector)?.textContent ?? undefined;
  const scores = body.querySelector('.score-container')?.querySelectorAll('div p');
  const date = dates.fromFormat(textOf('.fixture-date-time .bold')?.trim() ?? '', 'dd/MM/yy');
  const detail: FullTimeFixtureDetail = {
    homeScore: scores?.[0]?.textContent ?? undefined,
    awayScore: scores?.[1]?.textContent ?? undefined,
    scoreText: body.querySelectorAll('.score-container p')[2]?.textContent ?? undefined,
    match_date: date.isValid ? date.toFormat('dd/MM/yyyy') : undefined,
    match_time: textOf('.fixture-date-time .color-dark-grey'),
  };
  return Object.values(detail).some(Boolean) ? detail : undefined;
}
