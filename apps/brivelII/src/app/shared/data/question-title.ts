import { escapeMarkup } from '@app/platform/data/markup';
import { markupToText } from '@common/markup-text';
import { websiteName } from '@common/site-pages';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';

type Club = Pick<ClubRecord, 'title' | 'websiteDomain' | 'sitesData'>;

/** Inserts the names of the club and the member into a question, such as "!{fullName} may be photographed". */
export const fillPlaceholders = (markup: string, club: Club, memberName: string): string =>
  markup
    .replaceAll('!{fullName}', escapeMarkup(memberName))
    .replaceAll('!{clubName}', escapeMarkup(club.title))
    .replaceAll('!{website}', escapeMarkup(websiteName(club)));

const linkTags = /<\/?a\b[^>]*>/gi;

/** Returns a question as a single line of text. If it has no title, the description is used. */
export function questionTitle(
  { title, description }: Pick<RegistrationOption, 'title' | 'description'>,
  club: Club,
  memberName: string,
): string {
  const markup = fillPlaceholders(title || description || '', club, memberName);
  const text = markupToText(markup.replace(linkTags, ''));
  return text.replace(/\s+/g, ' ');
}
