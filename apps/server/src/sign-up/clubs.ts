import type { FoundClub } from '@common/wire/sign-up';
import { support } from '../demo/clubs';
import { refuseUnless, type Paths } from '../handlers';
import type { StoredClub, World } from '../world';

const MAX_CLUBS = 50;

/** Finds clubs by a part of their name, or one club by its code, also for people who aren’t signed in. */
export const clubPaths = (world: World): Paths => ({
  'GET /brivel/Club/Find.do': ({ query }): FoundClub[] => {
    const clubCode = query.get('club');
    const searchText = simplifyName(query.get('name') ?? '');
    refuseUnless(clubCode || searchText.length > 1, 'Please enter at least two characters');
    const visibleClubs = [...world.clubs.values()].filter(isVisible).map(toFoundClub);
    if (clubCode) return visibleClubs.filter(({ club }) => club === clubCode);
    return findByName(visibleClubs, searchText).slice(0, MAX_CLUBS);
  },
});

function isVisible({ club, deletedDate = -1 }: StoredClub): boolean {
  const isDeleted = deletedDate !== -1;
  return !isDeleted && club !== support.club;
}

/** Finds the clubs with this text in their name. Names that begin with it come first. */
function findByName(clubs: FoundClub[], searchText: string): FoundClub[] {
  const beginsWithText = ({ title }: FoundClub) => simplifyName(title).startsWith(searchText);
  const foundClubs = clubs
    .filter(({ title }) => simplifyName(title).includes(searchText))
    .sort((club, otherClub) => club.title.localeCompare(otherClub.title));
  const bestMatches = foundClubs.filter((club) => beginsWithText(club));
  const otherMatches = foundClubs.filter((club) => !beginsWithText(club));
  return [...bestMatches, ...otherMatches];
}

/** What everybody may know about a club. */
export function toFoundClub(record: FoundClub): FoundClub {
  const { club, dravoVoucherId, title, branding, groupIcon, singleTeam } = record;
  return { club, dravoVoucherId, title, branding, groupIcon, singleTeam };
}

/** Simplifies a name for searching, so that “a” finds “Á”, and “brannocs” finds “St Brannoc’s”. */
function simplifyName(text: string): string {
  return text
    .normalize('NFD')
    .replace(/[\p{M}’'.]/gu, '')
    .toLowerCase()
    .trim();
}
