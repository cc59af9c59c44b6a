import type { SearchEntry, Searcher } from '@app/area-search';
import { canUseTool, clubTools } from '@app/home/data/club-tools';
import type { PageLink } from '@app/home/data/goto-page.service';
import type { Language } from '@app/platform/data/language.service';
import { isInCurrentSeason, isLive } from '@common/members';
import en from '../i18n/find/en.json';
import es from '../i18n/find/es.json';
import { searchEntries } from './entries';
import type { PageRecord } from './search-pages';
import { TaskIndex } from './task-index';

// This file contains the words of all areas. It is only loaded for the search, because it is large.

export { TaskIndex };

type EntryTexts = Partial<Record<string, { title?: string; text?: string }>>;
const textsByLanguage: Record<Language, EntryTexts> = { en, es };

/** Whom to ask, and where to find them. */
const helpers: Record<NonNullable<SearchEntry['askInstead']>, { text: string; opens: PageLink }> = {
  administrator: { text: 'askAdministrator', opens: { appPath: '/app/contacts/contactAdmins' } },
  treasurer: { text: 'askTreasurer', opens: { appPath: '/app/contacts/contactAdmins' } },
  coach: { text: 'askCoach', opens: { funcName: 'startChat' } },
};

/** What somebody only finds to learn whom to ask stands behind what they can do themselves. */
const ASK_WEIGHT = 0.85;
/** Coaches and officers mostly search for what they do for the club, and less often for something of their own. */
const OFFICER_WEIGHT = 1.06;

export interface GuideContext extends Searcher {
  /** False while the club is loading. Until then, nobody can say whom a person has to ask. */
  areRightsKnown: boolean;
  isWideScreen: boolean;
  language: Language;
  /** Returns a text from the app's dictionary. */
  translate: (key: string) => string;
}

/** A page or help text that the person can find, and its weight among the results. */
export interface GuidePage {
  page: PageRecord;
  weight: number;
}

/** Returns all pages, actions and help texts that the person can find. */
export function findablePages(context: GuideContext): GuidePage[] {
  return searchEntries.flatMap((entry) => {
    const isAvailable = entry.isAvailable?.(context) ?? true;
    if (!isAvailable) return [];
    if (hasRight(entry, context)) {
      const isForOfficers = !!entry.needs || !!entry.tool;
      return { page: createPage(entry, context), weight: isForOfficers ? OFFICER_WEIGHT : 1 };
    }
    if (entry.askInstead && context.areRightsKnown)
      return { page: createQuestion(entry, entry.askInstead, context), weight: ASK_WEIGHT };
    return [];
  });
}

function hasRight({ needs, tool }: SearchEntry, { rights }: GuideContext): boolean {
  const hasNeededRight = !needs || needs.some((right) => rights[right]);
  return hasNeededRight && (!tool || canUseTool(tool, rights));
}

const findTool = ({ tool }: SearchEntry) => clubTools.find(({ name }) => name === tool);

function createPage(entry: SearchEntry, context: GuideContext): PageRecord {
  const needsWiderScreen = !context.isWideScreen && findTool(entry)?.isWideOnly;
  if (needsWiderScreen) {
    const description = textsByLanguage[context.language]['needsComputer']?.text ?? '';
    return { ...describe(entry, context), description, isHelp: true };
  }

  return {
    ...describe(entry, context),
    ...(findTool(entry)?.link ?? entry.opens),
    ...findOnlyTeam(entry, context),
    isHelp: entry.isHelp,
    runs: entry.runs,
  };
}

/** Creates a help text for people who can't do this themselves. It says whom to ask. */
function createQuestion(
  entry: SearchEntry,
  helper: NonNullable<SearchEntry['askInstead']>,
  context: GuideContext,
): PageRecord {
  const { text, opens } = helpers[helper];
  const description = textsByLanguage[context.language][text]?.text ?? '';
  return { ...describe(entry, context), ...opens, description, isHelp: true };
}

function describe(entry: SearchEntry, { language, translate }: GuideContext): PageRecord {
  const texts = textsByLanguage[language][entry.name];
  return {
    entryName: entry.name,
    headingTranslateString: entry.title ?? '',
    otherHeading: texts?.title,
    description: entry.text ? translate(entry.text) : (texts?.text ?? ''),
    altNames: entry.words,
    icon: entry.icon,
  };
}

/** If the entry is about a team, and the person has only one, returns the path of this team's page. */
function findOnlyTeam(
  { teamPath, needs }: SearchEntry,
  { user, labels }: GuideContext,
): PageLink | undefined {
  if (!teamPath) return undefined;

  const isForManagers = !!needs?.includes('isTeamManager');
  const teamIds = new Set(
    (user.addressLabels ?? [])
      .filter((place) => isLive(place) && (!isForManagers || place.clubRole.isManager))
      .map(({ contactLabelId }) => contactLabelId),
  );
  const teams = labels.filter(
    (label) => label.displayTeam && teamIds.has(label.contactLabelId) && isInCurrentSeason(label),
  );
  const [team] = teams;
  return team && teams.length === 1 ? { appPath: `${teamPath}${team.contactLabelId}` } : undefined;
}
