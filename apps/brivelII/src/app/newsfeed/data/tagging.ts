import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';

export interface Tagging {
  members: Contact[];
  /** The teams whose names match the text after the "@", with their members. */
  teams: { name: string; members: Contact[] }[];
  /** The comment without the "@" and the name. */
  remainingText: string;
}

/** A comment that begins with "@" is only for certain members. */
export const startsWithTag = (text: string) => text.trimStart().startsWith('@');

/** Finds the members whose names follow the "@". The name can have several words, as in "@Bo Li see you there". */
export function findTaggedMembers(
  text: string,
  members: readonly Contact[],
  teams: readonly { name: string; members: Contact[] }[],
): Tagging {
  const words = text.trimStart().slice(1).split(/ +/);
  // If a space follows the "@", the person has yet to type a name there. All words then belong to the comment.
  for (let count = words[0] ? words.length : 1; count > 0; count--) {
    const named = normaliseForSearch(words.slice(0, count).join(' ')).trim();
    const begins = (name: string) => ` ${normaliseForSearch(name)}`.includes(` ${named}`);
    const found = members.filter(
      ({ firstName, lastName, teams: onTeams = '' }) =>
        begins(fullName({ firstName, lastName })) || (!!named && begins(unescapeMarkup(onTeams))),
    );
    const rest = words.slice(count).join(' ');
    if (found.length)
      return {
        members: found,
        teams: named ? teams.filter(({ name }) => begins(name)) : [],
        remainingText: rest,
      };
  }
  return { members: [], teams: [], remainingText: '' };
}
