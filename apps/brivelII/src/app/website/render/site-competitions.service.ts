import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { PlayCricketClubsService } from '@app/events/data/play-cricket-clubs.service';
import { Environment } from '@common/environment';
import { isPublicPage } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { PlayCricketClub } from '@common/wire/scorecards';
import { withoutLeadingSlash } from '../data/site-links';
import { WebPagesService } from '../data/web-pages.service';
import { waitForData } from './loaded';
import { SiteEventsService } from './site-events.service';

/** A match between two clubs. */
export interface CompMatch {
  event: EventFixture;
  /** The name of the home team, as HTML. */
  homeName: string;
  awayName: string;
  homeLogo: string;
  awayLogo: string;
  /** The address of the page with a report, if there is one. */
  reportPage?: string;
}

/**
 * Encodes the identifier of a competition as the name of a part, which can only contain letters, digits and hyphens.
 */
export const encodePartName = (identifier: string): string =>
  identifier.replace(/[^a-z\d-]/gi, (character) => {
    const hexCode = character.charCodeAt(0).toString(16).padStart(4, '0');
    return `_${hexCode}`;
  });
export const decodePartName = (partName: string): string =>
  partName.replace(/_([\da-f]{4})/g, (_, hexCode: string) => String.fromCharCode(parseInt(hexCode, 16)));

/** How many weeks ahead the page of a competition shows its matches. */
const WEEKS_AHEAD = 36;

/** Returns a field of a club as text. It is empty if the field is missing or has another type. */
function clubFieldText(club: PlayCricketClub | undefined, field: string): string {
  const value = club?.[field];
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** Finds the matches of a competition between several clubs. */
@Service()
export class SiteCompetitionsService {
  private readonly competitions = inject(CompetitionsService);
  private readonly cricketClubs = inject(PlayCricketClubsService);
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly webPages = inject(WebPagesService);

  /** The matches of all competitions whose title contains the identifier. */
  async loadMatches(identifier: string): Promise<{ fixtures: CompMatch[]; results: CompMatch[] }> {
    await waitForData(this.competitions.watchCompetitions, 'The competitions');
    const competitions = await this.competitions.getAllCompsFromIdentifier(identifier);
    const competitionIds = new Set(competitions.map(({ competitionId }) => competitionId));
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const clubs = await waitForData(this.cricketClubs.getClubs(), 'The clubs of the competition');
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const publicPaths = new Set(pages.filter(isPublicPage).map(({ url }) => withoutLeadingSlash(url)));
    const clubsById = new Map(clubs.map((club) => [String(club.siteId), club]));

    const matches = await this.events.loadMatches([], WEEKS_AHEAD);
    const isInCompetition = ({ competitionId }: EventFixture) => competitionIds.has(competitionId);
    const fixtures = matches.fixtures.filter(isInCompetition);
    // A match that has just started is both in the fixtures and in the results. Show it only among the fixtures.
    const results = matches.results.filter(
      (event) => isInCompetition(event) && !matches.fixtures.includes(event),
    );
    const addClubs = (event: EventFixture) => toCompMatch(event, clubsById, labels, publicPaths);
    return { fixtures: fixtures.map(addClubs), results: results.map(addClubs) };
  }
}

/** Adds the names and crests of both clubs to a match, and the address of its report if that page is public. */
function toCompMatch(
  event: EventFixture,
  clubsById: ReadonlyMap<string, PlayCricketClub>,
  labels: readonly ContactLabel[],
  publicPaths: ReadonlySet<string>,
): CompMatch {
  const homeClub = clubsById.get(String(event.platformData?.homeClubId));
  const awayClub = clubsById.get(String(event.platformData?.awayClubId));
  // If a club isn't in the list of clubs, use the name from the event.
  const ownTeam = labels.find(({ contactLabelId }) => contactLabelId === event.contactLabelIds[0]);
  const ownName = ownTeam?.name ?? '';
  const opponentName = event.opponent || event.title;
  const isAway = event.homeFixture === 'Away';
  const [homeTeamName, awayTeamName] = isAway ? [opponentName, ownName] : [ownName, opponentName];
  const match: CompMatch = {
    event,
    homeName: homeClub ? shortClubTitle(homeClub.title) : homeTeamName,
    awayName: awayClub ? shortClubTitle(awayClub.title) : awayTeamName,
    homeLogo: clubFieldText(homeClub, 'logo'),
    awayLogo: clubFieldText(awayClub, 'logo'),
  };
  const reportPage = `matchCentres/${clubFieldText(homeClub, 'matchCentre')}`.replace(/\/$/, '');
  if (publicPaths.has(reportPage)) {
    match.reportPage = reportPage;
  }
  return match;
}

function shortClubTitle(title: string): string {
  const { shortClubTitles } = Environment.siteExtras;
  const hasShortTitle = Object.hasOwn(shortClubTitles, title);
  return hasShortTitle ? (shortClubTitles[title] ?? title) : title;
}
