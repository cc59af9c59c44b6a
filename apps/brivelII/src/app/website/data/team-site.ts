/*
 * Supplies the website settings of a team and works out its publishing status. One function gives
 * defaults to a team without settings, another fills the gaps in existing ones, and both share the
 * same default page.
 */
import type { ContactLabel, TeamSiteData, TeamSitePage } from '@common/wire/contacts';

/**
 * The settings of a new team refer to this object itself, so changing it in place would change the
 * defaults too.
 */
const DEFAULT_TEAM_PAGE = {
  hasContacts: true,
  contacts: [],
  showIntro: false,
  introText: '',
  showTraining: false,
  trainingTimes: [],
  recentNews: false,
  fixtures: true,
  results: true,
  incTwitter: false,
  twitterHandle: '',
  leagueTwitterHandle: '',
} satisfies TeamSitePage;

/** The website's settings for a team. By default, nearly everything is switched off. */
export function teamSiteSettings({ sitesData = {} }: Pick<ContactLabel, 'sitesData'>): TeamSiteData {
  // Even a stored false counts as having settings, which are then returned without filling any
  // gaps.
  const hasSettings = sitesData.public !== undefined;
  if (hasSettings) return sitesData;

  return {
    ...sitesData,
    public: false,
    hasCalendar: false,
    hasNews: false,
    hasSquad: false,
    teamPage: DEFAULT_TEAM_PAGE,
    teamCalendar: { fixtures: false, results: false, training: false, social: false },
  };
}

export function teamSiteStatus({
  public: isPublic,
  lastPublishedTimestamp = 0,
  editedTimestamp = 0,
}: TeamSiteData = {}): 'isHidden' | 'isWaiting' | 'isChanged' | 'isPublic' {
  if (!isPublic) return 'isHidden';
  const wasPublished = lastPublishedTimestamp > 0;
  if (!wasPublished) return 'isWaiting';
  // An edit at 200 after publishing at 100 gives isChanged, while equal times count as isPublic.
  return editedTimestamp > lastPublishedTimestamp ? 'isChanged' : 'isPublic';
}

/** Fills in all missing settings with their defaults, so that each is saved explicitly. */
export function withTeamSiteDefaults(site: TeamSiteData): TeamSiteData {
  const { teamPage = {}, teamCalendar = {} } = site;
  // These three are on unless they are stored as false, so a missing or undefined value becomes
  // true.
  const { hasContacts, fixtures, results } = teamPage;
  return {
    ...site,
    public: !!site.public,
    hasCalendar: !!site.hasCalendar,
    hasNews: !!site.hasNews,
    hasSquad: !!site.hasSquad,
    teamPage: {
      ...DEFAULT_TEAM_PAGE,
      ...teamPage,
      hasContacts: hasContacts !== false,
      fixtures: fixtures !== false,
      results: results !== false,
    },
    teamCalendar: {
      fixtures: !!teamCalendar.fixtures,
      results: !!teamCalendar.results,
      training: !!teamCalendar.training,
      social: !!teamCalendar.social,
    },
  };
}
