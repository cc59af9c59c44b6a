import type { ContactLabel, TeamSiteData, TeamSitePage } from '@common/wire/contacts';

const emptyPage = {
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
export function siteOf({ sitesData = {} }: Pick<ContactLabel, 'sitesData'>): TeamSiteData {
  if (sitesData.public !== undefined) return sitesData;
  return {
    ...sitesData,
    public: false,
    hasCalendar: false,
    hasNews: false,
    hasSquad: false,
    teamPage: emptyPage,
    teamCalendar: { fixtures: false, results: false, training: false, social: false },
  };
}

/** The status of a team on the website. */
export function teamStatus({
  public: isPublic,
  lastPublishedTimestamp = 0,
  editedTimestamp = 0,
}: TeamSiteData = {}): 'isHidden' | 'isWaiting' | 'isChanged' | 'isPublic' {
  if (!isPublic) return 'isHidden';
  if (!(lastPublishedTimestamp > 0)) return 'isWaiting';
  return editedTimestamp > lastPublishedTimestamp ? 'isChanged' : 'isPublic';
}

/** Fills in all missing settings with their defaults, so that each is saved explicitly. */
export function completeSite(site: TeamSiteData): TeamSiteData {
  const { teamPage = {}, teamCalendar = {} } = site;
  const { hasContacts, fixtures, results } = teamPage;
  return {
    ...site,
    public: !!site.public,
    hasCalendar: !!site.hasCalendar,
    hasNews: !!site.hasNews,
    hasSquad: !!site.hasSquad,
    teamPage: {
      ...emptyPage,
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
