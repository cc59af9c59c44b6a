/*
 * Turns the session plan, drill or video of a post into a heading and one HTML string. A session
 * takes precedence over a drill, and a drill over a video; with none of them the result is
 * undefined. Field values pass through escapeMarkup before they are joined with the tags.
 */
import { escapeMarkup } from '@app/platform/data/markup';
import type { VimblyMediaSectionData } from '@common/wire/vimbly';

type JsonRecord = Record<string, unknown>;

/** The description of a drill or session plan, to read while writing a post about it. */
export function drillText(
  { drill, session, vodix }: Pick<VimblyMediaSectionData, 'drill' | 'session' | 'vodix'>,
  sportName: (sportCodeId: number) => string,
): { heading: string; message: string } | undefined {
  if (session) {
    // A session without this field passes NaN to sportName.
    const sport = sportName(Number(session['sportCodeId']));
    return { heading: 'Session Text', message: describeSession(session, sport) };
  }
  const drillOrVideo = drill ?? vodix;
  return drillOrVideo && { heading: 'Drill Text', message: describeDrill(drillOrVideo) };
}

function describeSession(session: JsonRecord, sport: string): string {
  const text = (field: string) => safeText(session, field);
  return [
    `<strong>${text('publicTitle')}</strong>`,
    paragraph('shortStory', text('shortStory')),
    paragraph('longStory', text('longStory')),
    `<p>RATING: ${text('rating')}</p><p>SPORT: ${escapeMarkup(sport)}</p>`,
  ].join('');
}

function describeDrill(drill: JsonRecord): string {
  const text = (field: string) => safeText(drill, field);
  // The link is already escaped here, and an empty or http: address leaves it out.
  const link = text('currentUrl');
  return [
    `<strong>${text('practiceTitle') || text('title')}</strong>`,
    paragraph('DESCRIPTION', text('description')),
    paragraph('COACHING POINTS', text('coachingPoints')),
    paragraph('CATEGORY', text('categoryName')),
    `<p>RATING: ${text('rating')}</p><p>SPORT: ${text('sportName')}</p>`,
    link.startsWith('https:') ? `<a href="${link}">${link}</a>` : '',
  ].join('');
}

/**
 * Inserts html unchanged, so callers must escape it first. The heading stays even if the text is
 * empty.
 */
const paragraph = (heading: string, html: string) => `<p>${heading}</p>${html}`;

/** The text of a field, without any HTML in it. */
const safeText = (record: JsonRecord, field: string) => escapeMarkup(String(record[field] ?? ''));
