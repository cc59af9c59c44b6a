import { escapeMarkup } from '@app/platform/data/markup';
import type { VimblyMediaSectionData } from '@common/wire/vimbly';

type JsonRecord = Record<string, unknown>;

/** The description of a drill or session plan, to read while writing a post about it. */
export function drillText(
  { drill, session, vodix }: Pick<VimblyMediaSectionData, 'drill' | 'session' | 'vodix'>,
  sportName: (sportCodeId: number) => string,
): { heading: string; message: string } | undefined {
  const text = (of: JsonRecord, name: string) => escapeMarkup(String(of[name] ?? ''));
  const part = (heading: string, words: string) => `<p>${heading}</p>${words}`;
  if (session) {
    const of = (name: string) => text(session, name);
    const sport = escapeMarkup(sportName(Number(session['sportCodeId'])));
    return {
      heading: 'Session Text',
      message: [
        `<strong>${of('publicTitle')}</strong>`,
        part('shortStory', of('shortStory')),
        part('longStory', of('longStory')),
        `<p>RATING: ${of('rating')}</p><p>SPORT: ${sport}</p>`,
      ].join(''),
    };
  }

  const found = drill ?? vodix;
  if (!found) return undefined;

  const of = (name: string) => text(found, name);
  const link = of('currentUrl');
  return {
    heading: 'Drill Text',
    message: [
      `<strong>${of('practiceTitle') || of('title')}</strong>`,
      part('DESCRIPTION', of('description')),
      part('COACHING POINTS', of('coachingPoints')),
      part('CATEGORY', of('categoryName')),
      `<p>RATING: ${of('rating')}</p><p>SPORT: ${of('sportName')}</p>`,
      link.startsWith('https:') ? `<a href="${link}">${link}</a>` : '',
    ].join(''),
  };
}
