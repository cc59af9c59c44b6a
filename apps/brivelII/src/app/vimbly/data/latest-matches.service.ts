import { inject, Service } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { RequestError } from '@app/session/data/websocket.service';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { isExistingEvent } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type {
  EventInfoModifications,
  VimblyEventsSectionData,
  VimblyFixture,
  VimblyPost,
  VimblySponsor,
} from '@common/wire/vimbly';
import {
  concatMap,
  distinctUntilChanged,
  EMPTY,
  filter,
  from,
  map,
  merge,
  type Observable,
  switchMap,
} from 'rxjs';
import { EventModificationsService } from './event-modifications.service';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { filterPickedPlayers, NewPostService, updatePickedPlayers } from './new-post.service';
import { RenderModificationsService } from './render-modifications.service';
import { type PostUpdater, sectionOf, withChangedSection } from './sections';

/** Adds the latest data of a match, of its players or of the sponsors to a post. */
type PostChange = (post: VimblyPost) => VimblyPost;

/**
 * Keeps the data of an open post up to date, because the club may change a match or a sponsor's logo after the post was
 * created. The user's own changes to the post are kept.
 */
@Service()
export class LatestMatchesService {
  private readonly events = inject(EventFixtureService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly matchTexts = inject(EventModificationsService);
  private readonly newPosts = inject(NewPostService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly sponsors = inject(SponsorsService);

  /** Emits the open post whenever its matches, players or sponsors have changed. */
  watchPost(updater: PostUpdater, club: ClubRecord): Observable<VimblyPost> {
    // Brivel's staff can open posts of other clubs. They can't see the matches of these clubs.
    if (updater.value.dravoVoucherId !== club.dravoVoucherId) return EMPTY;

    const matchId = updater.pipe(
      map((post) => sectionOf(post, 'EventInfo')?.data.eventFixtureId ?? -1),
      distinctUntilChanged(),
    );
    const matchChanges = matchId.pipe(switchMap((id) => (id > 0 ? this.watchMatch(id, updater) : EMPTY)));
    const matchListChanges = this.watchMatchList(updater.value);
    const sponsorChanges = this.watchSponsors(updater.value, club);
    return merge(matchChanges, matchListChanges, sponsorChanges).pipe(
      map((change) => change(updater.value)),
      filter((changedPost) => !this.looksTheSame(changedPost, updater.value, club)),
    );
  }

  private watchMatchList(post: VimblyPost): Observable<PostChange> {
    const matchList = sectionOf(post, 'Events')?.data;
    const isSavedPost = post.vimblyPostId > 0;
    if (!isSavedPost || !matchList?.eventsList?.length) return EMPTY;
    return from(this.loadMatchListChange(matchList));
  }

  /** Updates the listed matches, and removes those that were cancelled or moved to other days. */
  private async loadMatchListChange(matchList: VimblyEventsSectionData): Promise<PostChange> {
    const { startDate, endDate } = matchList;
    if (!startDate) return noChange;
    const found = await this.fixtures.getMatchesBetween(startDate, endDate || startDate);
    if (!found) return noChange;

    return (post) => {
      const currentList = sectionOf(post, 'Events')?.data;
      const hasChosenOtherDays = currentList?.startDate !== startDate || currentList.endDate !== endDate;
      return hasChosenOtherDays ? post : withLatestMatches(post, found.fixtures);
    };
  }

  private watchSponsors(post: VimblyPost, club: ClubRecord): Observable<PostChange> {
    const sponsorsOnPost = sectionOf(post, 'Sponsors')?.data.sponsorsList;
    const isSavedPost = post.vimblyPostId > 0;
    if (!isSavedPost || !sponsorsOnPost?.length) return EMPTY;
    return from(this.loadSponsorsChange(club));
  }

  /**
   * Updates the names and logos of sponsors. Sponsors that the club has removed stay on the post until somebody removes
   * them there.
   */
  private async loadSponsorsChange(club: ClubRecord): Promise<PostChange> {
    const clubSponsors = await this.sponsors.getCachedSponsors(club);
    if (!clubSponsors) return noChange;
    const { headline, secondary } = clubSponsors;
    return (post) => withLatestSponsors(post, [...headline, ...secondary]);
  }

  private looksTheSame(firstPost: VimblyPost, secondPost: VimblyPost, club: ClubRecord): boolean {
    // Ignore the ids of rows, because they are new each time.
    const withoutIds = (key: string, value: unknown) => (key === 'id' ? '' : value);
    const describe = (post: VimblyPost) => {
      const modifications = this.renderer.buildModifications(post, club, { forPreview: true });
      return JSON.stringify(modifications, withoutIds);
    };
    return describe(firstPost) === describe(secondPost);
  }

  /** Finds sponsors on a saved post that the club has removed from its list. */
  async findRemovedSponsors(post: VimblyPost, club: ClubRecord): Promise<VimblySponsor[]> {
    const { showSponsors, sponsorsList = [] } = sectionOf(post, 'Sponsors')?.data ?? {};
    const isSavedInClub = post.vimblyPostId > 0 && post.dravoVoucherId === club.dravoVoucherId;
    if (!isSavedInClub || !showSponsors || !sponsorsList.length) return [];

    const clubSponsors = await this.sponsors.getCachedSponsors(club);
    if (!clubSponsors) return [];
    const { headline, secondary } = clubSponsors;
    const clubSponsorIds = new Set([...headline, ...secondary].map(({ uuid }) => uuid));
    return sponsorsList.filter(({ uuid }) => !clubSponsorIds.has(uuid));
  }

  /** Asks the server first, because the post may contain newer data than the calendar on this device. */
  private watchMatch(eventFixtureId: number, updater: PostUpdater): Observable<PostChange> {
    const matchFromServer = from(this.events.getEventFixture(eventFixtureId));
    const match = matchFromServer.pipe(
      switchMap((event) => (event ? this.events.getEvent(eventFixtureId) : EMPTY)),
    );
    const matchChanges = match.pipe(concatMap((event) => this.createMatchChange(event)));
    // Only a new post contains the whole match. Its players have just been loaded, so don't load them again.
    const isNewPost = !!sectionOf(updater.value, 'EventInfo')?.data.eventFixture;
    if (isNewPost) return matchChanges;
    return merge(matchChanges, from(this.loadPlayersChange(eventFixtureId, updater.value)));
  }

  private async createMatchChange(event: EventFixture | false | undefined): Promise<PostChange> {
    if (!event || !isExistingEvent(event)) return noChange;
    const latestTexts = await this.matchTexts.getEventModifications(event);
    return (post) => this.updateMatch(post, event, latestTexts);
  }

  /** Updates the match of a post. The user's own changes to its texts are kept. */
  private updateMatch(
    post: VimblyPost,
    event: EventFixture,
    latestTexts: EventInfoModifications,
  ): VimblyPost {
    const { eventFixtureId, modifications, fromCalendar } = sectionOf(post, 'EventInfo')?.data ?? {};
    const isAboutEvent = eventFixtureId === event.eventFixtureId;
    if (!isAboutEvent || !modifications) return post;

    const previousTexts = fromCalendar ?? this.matchTexts.guessCalendarTexts(modifications, latestTexts);
    // The team may have been deleted, so keep its previous name.
    const teamName = latestTexts.teamName || previousTexts.teamName;
    const currentTexts = { ...latestTexts, teamName };
    return withChangedSection(post, 'EventInfo', {
      eventFixture: event,
      modifications: this.matchTexts.mergeOwnChanges(previousTexts, modifications, currentTexts),
      fromCalendar: currentTexts,
    });
  }

  /** Removes players whom the coach has dropped from the team, and adds newly picked ones. */
  private async loadPlayersChange(
    eventFixtureId: number,
    { type, sections }: VimblyPost,
  ): Promise<PostChange> {
    const { pickedIds } = sectionOf({ sections }, 'Players')?.data ?? {};
    if (type !== 'teamsheet' || !pickedIds) return noChange;

    const invitedPlayers = await this.loadInvitedPlayers(eventFixtureId);
    const pickedPlayers = filterPickedPlayers(invitedPlayers);
    if (!pickedPlayers.length) return noChange;

    const newPickedIds = pickedPlayers.map(({ userAccountId }) => userAccountId);
    const newEntries = await this.newPosts.toTeamsheetEntries(pickedPlayers);
    return (post) => {
      const previousPlayers = { ...sectionOf(post, 'Players')?.data, pickedIds };
      const newPlayers = updatePickedPlayers(previousPlayers, newEntries, newPickedIds);
      return withChangedSection(post, 'Players', newPlayers);
    };
  }

  /** Loads the players only from the server, because those stored on the device may be outdated. */
  private async loadInvitedPlayers(eventFixtureId: number): Promise<EventUser[]> {
    try {
      const playersByEvent = await this.events.getEventFixturesUsers([eventFixtureId]);
      return playersByEvent.get(eventFixtureId) ?? [];
    } catch (error) {
      if (error instanceof RequestError) return [];
      throw error;
    }
  }
}

const noChange: PostChange = (post) => post;

/** Updates the matches that a post lists. Those that are no longer among the given matches are removed. */
function withLatestMatches(post: VimblyPost, latestMatches: readonly VimblyFixture[]): VimblyPost {
  const { eventsList = [] } = sectionOf(post, 'Events')?.data ?? {};
  const matchById = new Map(latestMatches.map((match) => [match.eventFixtureId, match]));
  const updatedList = eventsList.flatMap((entry) => {
    if (entry.type === 'subtitle') return entry;
    const latestMatch = matchById.get(entry.eventFixturedId ?? -1);
    return latestMatch ? { ...entry, eventFixture: latestMatch } : [];
  });
  return withChangedSection(post, 'Events', { eventsList: updatedList });
}

function withLatestSponsors(post: VimblyPost, clubSponsors: readonly VimblySponsor[]): VimblyPost {
  const { sponsorsList = [] } = sectionOf(post, 'Sponsors')?.data ?? {};
  const updatedSponsors = sponsorsList.map((sponsor) => {
    const latestSponsor = clubSponsors.find(({ uuid }) => uuid === sponsor.uuid) ?? sponsor;
    const { sponsorName, sponsorImage } = latestSponsor;
    return { ...sponsor, sponsorName, sponsorImage };
  });
  return withChangedSection(post, 'Sponsors', { sponsorsList: updatedSponsors });
}
