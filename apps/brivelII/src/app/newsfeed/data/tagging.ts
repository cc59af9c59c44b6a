import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';

interface TaggedTeam {
  name: string;
  members: Contact[];
}

export interface Tagging {
  members: Contact[];
  /** The teams whose names match the text after the "@", with their members. */
  teams: TaggedTeam[];
  /** The comment without the "@" and the name. */
  remainingText: string;
}

/** A comment that begins with "@" is only for certain members. */
export const startsWithTag = (text: string) => text.trimStart().startsWith('@');

/** Finds the members whose names follow the "@". The name can have several words, as in "@Bo Li see you there". */
export function findTaggedMembers(
  text: string,
  members: readonly Contact[],
  teams: readonly TaggedTeam[],
): Tagging {
  const words = text.trimStart().slice(1).split(/ +/);
  // If a space follows the "@", the person has yet to type a name there. All words then belong to the comment.
  const longestName = words[0] ? words.length : 1;
  // Take all words for a name at first, and then fewer and fewer, until a name matches.
  for (let nameLength = longestName; nameLength > 0; nameLength--) {
    const name = words.slice(0, nameLength).join(' ');
    const matches = findMatches(name, members, teams);
    if (matches.members.length) return { ...matches, remainingText: words.slice(nameLength).join(' ') };
  }
  return { members: [], teams: [], remainingText: '' };
}

/** Finds the members who have this name or a team with this name, and the teams themselves. */
function findMatches(name: string, members: readonly Contact[], teams: readonly TaggedTeam[]) {
  const searchedName = normaliseForSearch(name).trim();
  // Any word of a name may begin with the searched text.
  const isMatch = (candidate: string) => ` ${normaliseForSearch(candidate)}`.includes(` ${searchedName}`);
  return {
    members: members.filter(
      (member) =>
        isMatch(fullName(member)) || (!!searchedName && isMatch(unescapeMarkup(member.teams ?? ''))),
    ),
    teams: searchedName ? teams.filter((team) => isMatch(team.name)) : [],
  };
}
