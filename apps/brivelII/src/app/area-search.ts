import type { Job } from '@app/area-slots';
import type { ToolName } from '@app/home/data/club-tools';
import type { PageLink } from '@app/home/data/goto-page.service';
import type { Rights } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** The person who searches. */
export interface Searcher {
  user: CurrentUser;
  club: ClubRecord;
  rights: Rights;
  /** The club's teams and groups. */
  labels: readonly ContactLabel[];
}

/**
 * Something that people can find with the search: a page, an action or a help text. Each area lists its own in
 * `<area>.search.ts`.
 */
export interface SearchEntry {
  /** The name of the entry's title and text in `search/i18n/find/`. */
  name: string;
  /** The key of the title in the app's dictionary, if it isn't in `search/i18n/find/`. */
  title?: string;
  /** The key of the text in the app's dictionary, if it isn't in `search/i18n/find/`. */
  text?: string;
  /** The name of an Ionicon from `search/data/icons.ts`. */
  icon: string;
  /**
   * What people may type, in English and Spanish, with commas between the phrases. `search/data/synonyms.ts` knows other
   * words for many of them.
   */
  words: string;
  opens?: PageLink;
  /** Something that the entry does without opening a page. */
  runs?: Job;
  /** The club's tool that the entry opens. Only people who can use this tool find the entry. */
  tool?: ToolName;
  /**
   * The beginning of a team's path, such as "/app/club/team/". If the person has only one team, or manages only one, the
   * entry opens this team's page.
   */
  teamPath?: string;
  /** Only people with one of these rights find the entry. */
  needs?: readonly (keyof Rights)[];
  /** Another condition for finding the entry. */
  isAvailable?: (searcher: Searcher) => boolean;
  /** First shows the text, because the page itself doesn't explain how to do this. */
  isHelp?: true;
  /** Whom people without the right can ask. Without this, they don't find the entry. */
  askInstead?: 'administrator' | 'treasurer' | 'coach';
}
