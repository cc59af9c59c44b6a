import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import {
  calcBackgroundImage,
  calcEvContactLabels,
  calcSportCode,
  isPublicEvent,
  isSelected,
  isUpcoming,
} from '@common/events';
import { fullName } from '@common/members';
import { isGoal, sortByMinute } from '@common/scores';
import { eventReportPath, isPublicPage } from '@common/site-pages';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventUser } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { withoutLeadingSlash } from '../data/site-links';
import { WebPagesService } from '../data/web-pages.service';
import { DrawnMembersService, hasAgreedToBeNamed } from './drawn-members.service';
import { waitForData } from './loaded';

/** The public data of an event. It only names people who have agreed to be named. */
export interface OpenEvent {
  event: EventFixture;
  teams: ContactLabel[];
  sportCodeId: number;
  /** The background picture. Undefined if it would be the same as the club's own picture. */
  teamBG?: string;
  /** The map of the venue, only for upcoming events. */
  mapUrl?: string;
  competition?: Competition;
  /**
   * The names of the club's scorers, with one entry for each goal. The entry is empty if the person hasn't agreed to be
   * named.
   */
  goalScorers: string[];
  /**
   * The selected players in their order. An entry is undefined if the player hasn't agreed to be named. The list is
   * empty if the club doesn't publish the team.
   */
  selectedTeam: (Contact | undefined)[];
  /** A public article about the event. */
  linkedArticle?: SitePage;
}

@Service()
export class SiteOpenEventService {
  private readonly competitions = inject(CompetitionsService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly members = inject(DrawnMembersService);
  private readonly webPages = inject(WebPagesService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly socket = inject(WebsocketService);

  /** Loads the public data of an event. Returns undefined if it was deleted or isn't public. */
  async loadPublicEvent(eventFixtureId: number, club: ClubRecord): Promise<OpenEvent | undefined> {
    const event = await this.events.getEventFixture(eventFixtureId);
    if (!event) throw new Error('website.reason.noEvent');
    if (!isPublicEvent(event)) return undefined;

    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const teams = calcEvContactLabels(event, labels);
    const isMatch = event.eventType === 'Fixture';
    const selectedPlayers = isMatch ? await this.loadSelectedPlayers(eventFixtureId) : [];
    const scorerIds = scorerIdsOf(event);
    const playerIds = selectedPlayers.map(({ userAccountId }) => userAccountId);
    // If the server refuses to send the members, show the event without any names.
    const members = await this.members.loadMembers([...scorerIds, ...playerIds]).catch(noMembersAfterRefusal);
    const sortedPlayers = this.sortSelectedPlayers(event, selectedPlayers, [...members.values()], club);
    const isTeamPublished = !!event.publishOptions?.teamsheetVisible;
    return {
      event,
      teams,
      sportCodeId: calcSportCode(club, teams),
      teamBG: this.backgroundPicture(event, teams, club),
      mapUrl: this.venueMapUrl(event, club),
      competition: await this.loadCompetition(event),
      goalScorers: scorerIds.map((id) => publicNameOf(members.get(id))),
      selectedTeam: isTeamPublished ? sortedPlayers.map(({ contact }) => hideUnlessAgreed(contact)) : [],
      linkedArticle: await this.loadPublicReport(eventFixtureId),
    };
  }

  private async loadSelectedPlayers(eventFixtureId: number): Promise<EventUser[]> {
    const { eventUsers } = await this.socket.request('eventFixtureUsers', { eventFixtureId });
    return eventUsers.filter(isSelected);
  }

  /** The selected players in their order. Players who are only in a draft of the team are left out. */
  private sortSelectedPlayers(
    event: EventFixture,
    players: EventUser[],
    members: Contact[],
    club: ClubRecord,
  ): EventUser[] {
    const invitations = { data: players };
    const { teamSheetList } = this.eventUtils.checkInviteData(event, invitations, club.addressBookId, {
      members,
    });
    const rows = teamSheetList
      .filter(isSelected)
      .map((eventUser) => ({ eventStatus: 'selected', eventUser, listOrder: 0 }));
    return this.eventUtils.sortSelectionManagerData(rows).map(({ eventUser }) => eventUser);
  }

  private backgroundPicture(
    event: EventFixture,
    teams: ContactLabel[],
    club: ClubRecord,
  ): string | undefined {
    const onlyTeam = teams.length === 1 ? teams[0] : undefined;
    const picture = calcBackgroundImage(event, onlyTeam, club);
    return picture === club.bannerImage ? undefined : picture;
  }

  private venueMapUrl(event: EventFixture, club: ClubRecord): string | undefined {
    const venue = event.locationAddress;
    if (!venue || !isUpcoming(event)) return undefined;

    const hasCoordinates = !!venue.latitude && !!venue.longitude;
    // With a key, Google Maps also finds venues by their postal address.
    const canFindByAddress = !!Environment.googleMapsApiKey;
    const isSmall = false;
    return hasCoordinates || canFindByAddress ? this.eventUtils.setUpTheMap(venue, isSmall, club) : undefined;
  }

  private async loadCompetition({ competitionId }: EventFixture): Promise<Competition | undefined> {
    const hasCompetition = competitionId >= 1;
    if (!hasCompetition) return undefined;

    await waitForData(this.competitions.watchCompetitions, 'The competitions');
    return this.competitions.getCompetitionById(competitionId) || undefined;
  }

  private async loadPublicReport(eventFixtureId: number): Promise<SitePage | undefined> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const reportPath = eventReportPath(eventFixtureId);
    return pages.find((page) => withoutLeadingSlash(page.url) === reportPath && isPublicPage(page));
  }
}

/** The ids of the club's scorers, with one entry for each goal. */
function scorerIdsOf({ statistics }: EventFixture): number[] {
  const goals = sortByMinute(statistics ?? []).filter(isGoal);
  return goals.map(({ userAccountId }) => userAccountId).filter((id): id is number => !!id);
}

const hideUnlessAgreed = (contact: Contact | undefined): Contact | undefined =>
  hasAgreedToBeNamed(contact) ? contact : undefined;

const publicNameOf = (contact: Contact | undefined): string =>
  hasAgreedToBeNamed(contact) ? fullName(contact) : ' ';

/** Returns an empty map if the server has refused to send the members. Throws all other errors again. */
function noMembersAfterRefusal(error: unknown): ReadonlyMap<number, Contact> {
  if (error instanceof RequestError) return new Map();
  throw error;
}
