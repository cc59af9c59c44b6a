import { escapeMarkup } from '@app/platform/data/markup';
import { markupToText } from '@common/markup-text';
import { websiteName } from '@common/site-pages';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';

type Club = Pick<ClubRecord, 'title' | 'websiteDomain' | 'sitesData'>;

/** What a club asks may name the club and the member: "!{fullName} may be photographed". */
export const personalise = (markup: string, club: Club, name: string): string =>
  markup
    .replaceAll('!{fullName}', escapeMarkup(name))
    .replaceAll('!{clubName}', escapeMarkup(club.title))
    .replaceAll('!{website}', escapeMarkup(websiteName(club)));

const links = /<\/?a\b[^>]*>/gi;

/** A question on one line. Some have no title, but a description. */
export const questionTitle = (
  { title, description }: Pick<RegistrationOption, 'title' | 'description'>,
  club: Club,
  name: string,
): string =>
  markupToText(personalise(title || description || '', club, name).replace(links, '')).replace(/\s+/g, ' ');
