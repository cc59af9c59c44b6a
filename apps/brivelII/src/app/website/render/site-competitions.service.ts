import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { PlayCricketClubsService } from '@app/events/data/play-cricket-clubs.service';
import { Environment } from '@common/environment';
import { isPublicPage } from '@common/site-pages';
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
  identifier.replace(/[^a-z\d-]/gi, (sign) => `_${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
export const decodePartName = (partName: string): string =>
  partName.replace(/_([\da-f]{4})/g, (_, code: string) => String.fromCharCode(parseInt(code, 16)));

const clubFieldText = (club: PlayCricketClub | undefined, field: string): string => {
  const value = club?.[field];
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
};

/** Finds the matches of a competition between several clubs. */
@Injectable({ providedIn: 'root' })
export class SiteCompetitionsService {
  private readonly competitions = inject(CompetitionsService);
  private readonly cricketClubs = inject(PlayCricketClubsService);
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly webPages = inject(WebPagesService);

  /** The matches of all competitions whose title contains the identifier. */
  async loadMatches(identifier: string): Promise<{ fixtures: CompMatch[]; results: CompMatch[] }> {
    await waitForData(this.competitions.watchCompetitions, 'The competitions');
    const found = await this.competitions.getAllCompsFromIdentifier(identifier);
    const ids = new Set(found.map(({ competitionId }) => competitionId));
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const clubs = await waitForData(this.cricketClubs.getClubs(), 'The clubs of the competition');
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const centres = new Set(pages.filter(isPublicPage).map(({ url }) => withoutLeadingSlash(url)));
    const byId = new Map(clubs.map((club) => [String(club.siteId), club]));
    const show = (event: EventFixture): CompMatch => {
      const { platformData, homeFixture, opponent, title, contactLabelIds } = event;
      const home = byId.get(String(platformData?.homeClubId));
      const away = byId.get(String(platformData?.awayClubId));
      const ours = labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name ?? '';
      const ourSide = homeFixture === 'Away' ? 'Away' : 'Home';
      const name = (club: PlayCricketClub | undefined, side: 'Home' | 'Away') => {
        if (club) return shortClubTitle(club.title);
        return side === ourSide ? ours : opponent || title;
      };
      const matchCentre = `matchCentres/${clubFieldText(home, 'matchCentre')}`.replace(/\/$/, '');
      return {
        event,
        homeName: name(home, 'Home'),
        awayName: name(away, 'Away'),
        homeLogo: clubFieldText(home, 'logo'),
        awayLogo: clubFieldText(away, 'logo'),
        ...(centres.has(matchCentre) && { reportPage: matchCentre }),
      };
    };
    const all = await this.events.loadMatches([], 36);
    const isPart = ({ competitionId }: EventFixture) => ids.has(competitionId);
    return {
      fixtures: all.fixtures.filter(isPart).map(show),
      // A match that has just started is both in the fixtures and in the results. Show it only among the fixtures.
      results: all.results.filter((event) => isPart(event) && !all.fixtures.includes(event)).map(show),
    };
  }
}

const shortClubTitle = (title: string): string =>
  Object.hasOwn(Environment.siteExtras.shortClubTitles, title)
    ? (Environment.siteExtras.shortClubTitles[title] ?? title)
    : title;
