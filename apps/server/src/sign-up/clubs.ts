import type { FoundClub } from '@common/wire/sign-up';
import { support } from '../chats/chats';
import { refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';

const MAX_CLUBS = 50;

/** Finds clubs by a part of their name, or one club by its code, also for people who aren’t signed in. */
export const clubPaths = (world: World): Paths => ({
  'GET /brivel/Club/Find.do': ({ query }): FoundClub[] => {
    const code = query.get('club');
    const wanted = simplifyName(query.get('name') ?? '');
    refuseUnless(code || wanted.length > 1, 'Please enter at least two characters');
    const fits = ({ club, title }: FoundClub) =>
      code ? club === code : simplifyName(title).includes(wanted);
    const rank = ({ title }: FoundClub) => (simplifyName(title).startsWith(wanted) ? 0 : 1);
    return [...world.clubs.values()]
      .filter((club) => club.club !== support.club && (club.deletedDate ?? -1) === -1 && fits(club))
      .map(toFoundClub)
      .sort((a, b) => rank(a) - rank(b) || a.title.localeCompare(b.title))
      .slice(0, MAX_CLUBS);
  },
});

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
