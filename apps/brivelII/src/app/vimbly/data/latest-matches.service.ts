import { inject, Injectable } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { RequestError } from '@app/session/data/websocket.service';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { isExistingEvent } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyEventsSectionData, VimblyPost, VimblySponsor } from '@common/wire/vimbly';
import { concatMap, distinctUntilChanged, EMPTY, from, map, merge, type Observable, switchMap } from 'rxjs';
import { EventModificationsService } from './event-modifications.service';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { filterPickedPlayers, NewPostService, updatePickedPlayers } from './new-post.service';
import { RenderModificationsService } from './render-modifications.service';
import { type PostUpdater, sectionOf, withChangedSection } from './sections';

type PostChange = (post: VimblyPost) => VimblyPost;

/**
 * Keeps the data of an open post up to date, because the club may change a match or a sponsor's logo after the post was
 * created. The person's own changes to the post are kept.
 */
@Injectable({ providedIn: 'root' })
export class LatestMatchesService {
  private readonly events = inject(EventFixtureService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly matchTexts = inject(EventModificationsService);
  private readonly newPosts = inject(NewPostService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly sponsors = inject(SponsorsService);

  /** Emits the open post whenever its matches, players or sponsors have changed. */
  watchPost(updater: PostUpdater, club: ClubRecord): Observable<VimblyPost> {
    // Brivel's staff can open posts of clubs whose matches they can't see.
    if (updater.value.dravoVoucherId !== club.dravoVoucherId) return EMPTY;

    // Ignore the ids of rows, because each build creates new ones.
    const drawn = (post: VimblyPost) =>
      JSON.stringify(this.renderer.buildModifications(post, club, true), (key, value) =>
        key === 'id' ? '' : value,
      );
    const chosen = updater.pipe(
      map((post) => sectionOf(post, 'EventInfo')?.data.eventFixtureId ?? -1),
      distinctUntilChanged(),
    );
    const ofMatch = chosen.pipe(switchMap((id) => (id > 0 ? this.watchMatch(id, updater) : EMPTY)));
    const ofOthers = [this.watchMatchList(updater.value), this.watchSponsors(updater.value, club)];
    return merge(ofMatch, ...ofOthers).pipe(
      switchMap((change) => {
        const post = change(updater.value);
        return drawn(post) === drawn(updater.value) ? EMPTY : [post];
      }),
    );
  }

  /** Sponsors on a saved post that the club has removed since. */
  async findRemovedSponsors(post: VimblyPost, club: ClubRecord): Promise<VimblySponsor[]> {
    const { showSponsors, sponsorsList = [] } = sectionOf(post, 'Sponsors')?.data ?? {};
    const isOwn = post.vimblyPostId > 0 && post.dravoVoucherId === club.dravoVoucherId;
    if (!isOwn || !showSponsors || !sponsorsList.length) return [];

    const list = await this.sponsors.getCachedSponsors(club);
    const known = list && new Set([...list.headline, ...list.secondary].map(({ uuid }) => uuid));
    return known ? sponsorsList.filter(({ uuid }) => !known.has(uuid)) : [];
  }

  /** Asks the server first, because the match on the device may be older than the one on the post. */
  private watchMatch(eventFixtureId: number, updater: PostUpdater): Observable<PostChange> {
    const asked = from(this.events.getEventFixture(eventFixtureId));
    const match = asked.pipe(switchMap((event) => (event ? this.events.getEvent(eventFixtureId) : EMPTY)));
    const isSaved = !sectionOf(updater.value, 'EventInfo')?.data.eventFixture;
    return merge(
      match.pipe(
        concatMap(async (event) =>
          event && isExistingEvent(event) ? this.createMatchChange(event) : noChange,
        ),
      ),
      isSaved ? from(this.loadPlayersChange(eventFixtureId, updater.value)) : EMPTY,
    );
  }

  private async createMatchChange(event: EventFixture): Promise<PostChange> {
    const found = await this.matchTexts.getEventModifications(event);
    return (post) => {
      const { eventFixtureId, modifications, fromCalendar } = sectionOf(post, 'EventInfo')?.data ?? {};
      if (eventFixtureId !== event.eventFixtureId || !modifications) return post;
      const before = fromCalendar ?? this.matchTexts.guessCalendarTexts(modifications, found);
      // The team may have been deleted, so keep its previous name.
      const now = { ...found, teamName: found.teamName || before.teamName };
      return withChangedSection(post, 'EventInfo', {
        eventFixture: event,
        modifications: this.matchTexts.mergeOwnChanges(before, modifications, now),
        fromCalendar: now,
      });
    };
  }

  /** Removes players who were dropped from the team, and adds those who were picked since. */
  private async loadPlayersChange(
    eventFixtureId: number,
    { type, sections }: VimblyPost,
  ): Promise<PostChange> {
    const { pickedIds } = sectionOf({ sections }, 'Players')?.data ?? {};
    if (type !== 'teamsheet' || !pickedIds) return noChange;

    const invited = await this.loadInvitedPlayers(eventFixtureId);
    const picked = filterPickedPlayers(invited);
    if (!picked.length) return noChange;

    const ids = picked.map(({ userAccountId }) => userAccountId);
    const people = await this.newPosts.toTeamsheetEntries(picked);
    return (post) => {
      const players = sectionOf(post, 'Players')?.data;
      return withChangedSection(post, 'Players', updatePickedPlayers({ ...players, pickedIds }, people, ids));
    };
  }

  /** Asks only the server, because the players stored on the device may be outdated. */
  private async loadInvitedPlayers(eventFixtureId: number): Promise<EventUser[]> {
    try {
      return (await this.events.getEventFixturesUsers([eventFixtureId])).get(eventFixtureId) ?? [];
    } catch (error) {
      if (error instanceof RequestError) return [];
      throw error;
    }
  }

  private watchMatchList(post: VimblyPost): Observable<PostChange> {
    const data = sectionOf(post, 'Events')?.data;
    return post.vimblyPostId > 0 && data?.eventsList?.length ? from(this.loadMatchListChange(data)) : EMPTY;
  }

  /** Updates the listed matches, and removes those that were cancelled or moved to other days. */
  private async loadMatchListChange({
    startDate = '',
    endDate,
  }: VimblyEventsSectionData): Promise<PostChange> {
    const found = !!startDate && (await this.fixtures.getMatchesBetween(startDate, endDate || startDate));
    if (!found) return noChange;
    const byId = new Map(found.fixtures.map((fixture) => [fixture.eventFixtureId, fixture]));
    return (post) => {
      const data = sectionOf(post, 'Events')?.data;
      // The person has chosen other days in the meantime.
      if (data?.startDate !== startDate || data.endDate !== endDate) return post;
      const eventsList = (data.eventsList ?? []).flatMap((entry) => {
        const eventFixture = byId.get(entry.eventFixturedId ?? -1);
        if (entry.type === 'subtitle') return entry;
        return eventFixture ? { ...entry, eventFixture } : [];
      });
      return withChangedSection(post, 'Events', { eventsList });
    };
  }

  private watchSponsors(post: VimblyPost, club: ClubRecord): Observable<PostChange> {
    const chosen = sectionOf(post, 'Sponsors')?.data.sponsorsList;
    return post.vimblyPostId > 0 && chosen?.length ? from(this.loadSponsorsChange(club)) : EMPTY;
  }

  /**
   * Updates the names and logos of sponsors. Sponsors that the club has removed stay on the post until somebody removes
   * them there.
   */
  private async loadSponsorsChange(club: ClubRecord): Promise<PostChange> {
    const { headline = [], secondary = [] } = (await this.sponsors.getCachedSponsors(club)) ?? {};
    const byId = new Map([...headline, ...secondary].map((sponsor) => [sponsor.uuid, sponsor]));
    return (post) => {
      const { sponsorsList = [] } = sectionOf(post, 'Sponsors')?.data ?? {};
      const latest = sponsorsList.map((sponsor) => {
        const { sponsorName, sponsorImage } = byId.get(sponsor.uuid) ?? sponsor;
        return { ...sponsor, sponsorName, sponsorImage };
      });
      return withChangedSection(post, 'Sponsors', { sponsorsList: latest });
    };
  }
}

const noChange: PostChange = (post) => post;
