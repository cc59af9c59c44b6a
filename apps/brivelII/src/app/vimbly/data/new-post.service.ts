import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { roleOfUserType } from '@app/events/data/event-roles';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { MediaListService } from '@app/shared/data/media/media-list.service';
import { eventStart, isDraftSelected, isSelected } from '@common/events';
import { isDeletedMember, isLive, isWaiting } from '@common/members';
import { templateId, type Theme } from '@common/posts/templates';
import { hasMatchResult, isCricketMatch } from '@common/scores';
import { withTimeout } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type {
  VimblyEventsSectionData,
  VimblyFixture,
  VimblyFormat,
  VimblyMediaSectionData,
  VimblyMediaSettings,
  VimblyPlayersData,
  VimblyPost,
  VimblyPostType,
  VimblySection,
  VimblyTeamsheetPerson,
} from '@common/wire/vimbly';
import { firstValueFrom } from 'rxjs';
import { EventModificationsService } from './event-modifications.service';
import { createFixtureRow, MAX_ROWS, toEventEntries } from './fixtures-list';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { addPeople } from './organised-lists';
import { teamsheetEntryOf } from './player-search';
import { PostMatchService } from './post-match.service';
import { sectionOf } from './sections';

/** How long a new post waits for its photo. */
const PHOTO_TIMEOUT_MS = 1500;
/**
 * How long a new post waits for the members' names, or for the club's matches. After that, the user can add them in the
 * post.
 */
const DATA_TIMEOUT_MS = 10_000;

/** What the user has already chosen for a new post. */
export interface StartData {
  clubMedia?: ClubMedia;
  event?: EventFixture;
  /** The match as it is in the calendar, if `event` contains a result that was entered only for this post. */
  eventInCalendar?: EventFixture;
  team?: Pick<ContactLabel, 'contactLabelId' | 'name'>;
  format?: VimblyFormat;
  theme?: Theme;
}

/** The data of a post that changes if the user chooses another match for it. */
interface MatchData {
  Media: VimblyMediaSectionData;
  Players: Pick<VimblyPlayersData, 'teamsheet' | 'subStaff' | 'pickedIds' | 'pickedFor'>;
}

/** The default settings of a picture or video, with `fields` in place of some of them. */
export const mediaSettings = (fields: Partial<VimblyMediaSettings> = {}): VimblyMediaSettings => ({
  positionX: 50,
  positionY: 50,
  mediaScale: 100,
  brightness: 0,
  contrast: 0,
  volume: 0,
  ...fields,
});

/** Creates new posts, and fills in as much as possible. */
@Service()
export class NewPostService {
  private readonly matchTexts = inject(EventModificationsService);
  private readonly events = inject(EventFixtureService);
  private readonly addressBook = inject(AddressBookService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly language = inject(LanguageService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly mediaList = inject(MediaListService);
  private readonly postMatches = inject(PostMatchService);

  async createPost(
    type: VimblyPostType,
    { dravoVoucherId, sportCodeId }: ClubRecord,
    { userAccountId }: CurrentUser,
    start: StartData = {},
  ): Promise<VimblyPost> {
    const isReel = type === 'polaroidReel' || type === 'drillReel';
    return {
      vimblyPostId: -1,
      userAccountId,
      dravoVoucherId,
      type,
      format: start.format ?? (isReel ? 'Reel' : 'Post'),
      status: 'Draft',
      sections: await this.createSections(type, start, sportCodeId),
      postTemplateId: templateId(type, 'Post', start.theme),
      reelTemplateId: templateId(type, 'Reel', start.theme),
      showFormatOptions: true,
      playMode: 'play',
      imageTimeoffset: defaultImageSecond(type),
      durationBeforeSponsors: 10,
      durationWithoutSponsors: 10,
      directory: null,
      thumbnailFileName: null,
      generatedClubMediaId: -1,
      socialHandles: {},
      joinGallery: false,
      resourceTags: [],
      modified: -1,
      created: Date.now(),
    };
  }

  /** Creates the sections of a post, in the order in which the builder shows them. */
  private async createSections(
    type: VimblyPostType,
    start: StartData,
    sportCodeId: number,
  ): Promise<VimblySection[]> {
    const contentSections = await this.createContentSections(type, start, sportCodeId);
    const isUnknownType = !contentSections.length;
    if (isUnknownType) return [];

    const branding: VimblySection = {
      type: 'Branding',
      data: type === 'squad' ? { background: 'secondary' } : {},
    };
    const sponsors: VimblySection = {
      type: 'Sponsors',
      data: { showSponsors: false, sponsorPlacement: 'Static', sponsorsList: [] },
    };
    return [...contentSections, branding, sponsors];
  }

  private async createContentSections(
    type: VimblyPostType,
    start: StartData,
    sportCodeId: number,
  ): Promise<VimblySection[]> {
    const photo = type === 'result' && start.event ? await this.findMatchPhoto(start.event) : undefined;
    const media = this.createMediaSection(type, start.clubMedia ?? photo);
    const createLayout = (title?: string) => this.createLayoutSection(type, start.event, sportCodeId, title);
    switch (type) {
      case 'teamsheet': {
        const match = await this.createMatchSection(start);
        const players = await this.createPlayersSection(type, start);
        return [match, players, media, createLayout()];
      }
      case 'result':
        return [await this.createMatchSection(start), media, createLayout()];
      case 'profile': {
        const profile = await this.createProfile(start.clubMedia);
        return [{ type: 'Profile', data: profile }, createLayout()];
      }
      case 'fixtures':
      case 'results': {
        const matches = await this.getWeekendMatches(type === 'results');
        return [{ type: 'Events', data: matches }, media, createLayout()];
      }
      case 'squad': {
        const players = await this.createPlayersSection(type, start);
        const teamName = start.team?.name ?? (await this.getTeamName(start.event));
        return [players, createLayout(teamName)];
      }
      case 'polaroidReel':
        return [media, { type: 'VideoTitle', data: { title: '', showIntro: true } }];
      case 'drillReel':
        return [
          media,
          { type: 'VideoTitle', data: { title: '', about: '', website: '' } },
          { type: 'Captions', data: { captions: [] } },
        ];
      default:
        return [];
    }
  }

  private createLayoutSection(
    type: VimblyPostType,
    event: EventFixture | undefined,
    sportCodeId: number,
    title?: string,
  ): VimblySection {
    // Cricket has no "full time", so it needs another headline.
    const matchWithoutScore = { homeScore: null, awayScore: null };
    const isCricket = isCricketMatch(event ?? matchWithoutScore, sportCodeId);
    const isCricketResult = type === 'result' && isCricket;
    const headlineKey = isCricketResult ? 'cricket' : type;
    const headline = this.language.text(`Vimbly.builder.headlines.${headlineKey}`);
    const hasBaseHeadline = type !== 'fixtures' && type !== 'results' && type !== 'squad';
    const data: VimblySection<'Layout'>['data'] = {
      headline: type === 'profile' ? '' : headline,
      showHeadline: true,
      headlineBase: hasBaseHeadline,
    };
    if (title !== undefined) {
      data.title = title;
    }
    return { type: 'Layout', data };
  }

  private async createMatchSection({ event, eventInCalendar }: StartData): Promise<VimblySection> {
    const matchData = event && (await this.matchTexts.createMatchData(event, eventInCalendar));
    return { type: 'EventInfo', data: { nameFormat: 'surnames', ...matchData } };
  }

  private async createPlayersSection(type: VimblyPostType, start: StartData): Promise<VimblySection> {
    const people = await this.createTeamsheet(type, start);
    return {
      type: 'Players',
      data: {
        ...createUneditedList(people),
        subStaff: [],
        nameFormat: type === 'squad' ? 'fullNames' : 'surnames',
        displayCol: 'shirtNo',
        profileDuration: 2.5,
        mediaDefaults: mediaSettings({ duration: 2.5 }),
      },
    };
  }

  /**
   * Creates the profile of the player whom the photo or video shows. If nobody is tagged, the profile contains only the
   * photo or video until the user chooses a player.
   */
  private async createProfile(clubMedia?: ClubMedia): Promise<VimblySection<'Profile'>['data']> {
    if (!clubMedia) return {};

    const person = await this.findTaggedPerson(clubMedia);
    return {
      modifications: {
        baseUserAccountId: person?.userAccountId ?? 0,
        firstName: person?.firstName ?? '',
        lastName: person?.lastName ?? '',
        shirtNumber: person?.shirtNumber,
        clubMedia,
        mediaSettings: mediaSettings({ duration: 8 }),
      },
    };
  }

  /** The matches for a new post. The list is empty if loading takes too long, for example without a network. */
  private async getWeekendMatches(isPast: boolean): Promise<VimblyEventsSectionData> {
    const loadedMatches = await withTimeout(this.loadWeekendMatches(isPast), DATA_TIMEOUT_MS);
    return loadedMatches ?? this.createEventsData(this.fixtures.getWeekend(isPast), []);
  }

  private async getTeamName(match?: EventFixture): Promise<string> {
    if (!match) return '';
    const { teamName } = await this.matchTexts.getEventModifications(match);
    return teamName;
  }

  /** The matches of the weekend, as many as fit on a post. If there are none, the matches of the whole week. */
  private async loadWeekendMatches(isPast: boolean): Promise<VimblyEventsSectionData> {
    const weekend = await this.getMatchesOfDays(this.fixtures.getWeekend(isPast), isPast);
    if (weekend.eventsList?.length) return weekend;
    const week = await this.getMatchesOfDays(this.fixtures.getWeek(isPast), isPast);
    return week.eventsList?.length ? week : weekend;
  }

  private async getMatchesOfDays(
    days: { startDate: string; endDate: string },
    needsResults: boolean,
  ): Promise<VimblyEventsSectionData> {
    const found = await this.fixtures.getMatchesBetween(days.startDate, days.endDate);
    const matches = found ? found.fixtures : [];
    const suitableMatches = needsResults ? matches.filter(hasMatchResult) : matches;
    return this.createEventsData(days, suitableMatches);
  }

  /** The players of a team sheet or squad. In a squad, a given photo or video is added to the player whom it shows. */
  private async createTeamsheet(
    type: VimblyPostType,
    { event, team, clubMedia }: StartData,
  ): Promise<VimblyTeamsheetPerson[]> {
    const pickedPlayers = event ? await this.getPickedPlayers(event) : [];
    // If nobody is picked for the match yet, a squad lists the whole team.
    const isSquad = type === 'squad';
    const teamId = isSquad && event ? event.contactLabelIds[0] : team?.contactLabelId;
    const players = pickedPlayers.length ? pickedPlayers : await this.getTeamPlayers(teamId);
    return isSquad && clubMedia ? this.addMediaToTaggedPlayer(players, clubMedia) : players;
  }

  private async getTeamPlayers(teamId?: number): Promise<VimblyTeamsheetPerson[]> {
    if (!teamId) return [];

    const playsInTeam = ({ addressLabels }: Contact) =>
      addressLabels.some(
        (membership) =>
          isLive(membership) && membership.contactLabelId === teamId && membership.clubRole.isPlayer,
      );
    await this.waitForMembers();
    const members = this.addressBook
      .getViewAddressBook()
      .filter((member) => !isDeletedMember(member) && !isWaiting(member));
    return members.filter(playsInTeam).map(teamsheetEntryOf);
  }

  /** Adds a photo or video to the player whom it shows. A player who isn't on the list is added to it. */
  private async addMediaToTaggedPlayer(
    players: VimblyTeamsheetPerson[],
    clubMedia: ClubMedia,
  ): Promise<VimblyTeamsheetPerson[]> {
    const taggedPerson = await this.findTaggedPerson(clubMedia);
    if (!taggedPerson) return players;

    const personWithMedia = {
      ...taggedPerson,
      clubMedia,
      mediaSettings: mediaSettings({ duration: 2.5 }),
    };
    const isTaggedPerson = (player: VimblyTeamsheetPerson) =>
      player.userAccountId === taggedPerson.userAccountId;
    const isOnList = players.some(isTaggedPerson);
    if (!isOnList) return [...players, personWithMedia];
    return players.map((player) => (isTaggedPerson(player) ? { ...player, ...personWithMedia } : player));
  }

  private async findTaggedPerson({ resourceTags }: ClubMedia): Promise<VimblyTeamsheetPerson | undefined> {
    const tag = resourceTags.find(({ targetType }) => targetType === 'USER_ACCOUNT');
    if (!tag) return undefined;
    await this.waitForMembers();
    const contact = this.addressBook.getContactSync(tag.targetId);
    return contact && teamsheetEntryOf(contact);
  }

  private createMediaSection(type: VimblyPostType, clubMedia?: ClubMedia): VimblySection {
    if (type === 'polaroidReel') {
      const settings = mediaSettings({ duration: 4 });
      const firstItem = { clubMedia, mediaSettings: settings, caption: '', mediaOptionsOpen: false };
      return { type: 'Media', data: { multipleMaxLength: 10, mediaList: clubMedia ? [firstItem] : [] } };
    }

    const isInBackground = type === 'fixtures' || type === 'results';
    const placement = isInBackground ? 'Background' : 'Foreground';
    const data: VimblyMediaSectionData = {
      mediaPlacement: clubMedia ? placement : 'None',
      clubMedia,
      mediaSettings: mediaSettings({ videoStart: 0, duration: 10 }),
      durationMin: 2,
      durationMax: 10,
    };
    if (!isInBackground && type !== 'drillReel') {
      data.showWalkonOption = true;
    }
    return { type: 'Media', data };
  }

  /**
   * The data that a post gets when its match changes: the players on a team sheet, or the photo of a result. A photo
   * that the user has chosen stays. `previousPost` is the post with its previous match.
   */
  async getDataForMatch(
    newMatch: EventFixture | undefined,
    previousPost: VimblyPost,
  ): Promise<Partial<MatchData>> {
    const { type } = previousPost;
    const previousMatchId = sectionOf(previousPost, 'EventInfo')?.data.eventFixtureId ?? -1;
    const players = sectionOf(previousPost, 'Players')?.data;
    if (type === 'teamsheet' && players) {
      return { Players: await this.getPlayersForMatch(newMatch, players, previousMatchId) };
    }
    const media = sectionOf(previousPost, 'Media')?.data;
    if (type !== 'result' || !media) return {};

    const hasChosenPhoto = await this.hasPersonChosenPhoto(media.clubMedia, previousPost, previousMatchId);
    if (hasChosenPhoto) return {};
    const photo = newMatch && (await this.findMatchPhoto(newMatch));
    return { Media: this.createMediaSection(type, photo).data as VimblyMediaSectionData };
  }

  /**
   * True if the photo wasn't added automatically. If a post has a match but no photo, the user has removed the photo.
   */
  private async hasPersonChosenPhoto(
    photo: ClubMedia | undefined,
    post: VimblyPost,
    matchId: number,
  ): Promise<boolean> {
    const hasMatch = matchId > 0;
    if (!photo) return hasMatch;
    const wasAddedAutomatically = await this.wasAddedForMatch(photo, post, matchId);
    return !wasAddedAutomatically;
  }

  /** The players of a post after its match has changed. The user's own changes of the list are kept if possible. */
  async getPlayersForMatch(
    newMatch: EventFixture | undefined,
    players: VimblyPlayersData,
    previousMatchId: number,
  ): Promise<MatchData['Players']> {
    let { pickedIds } = players;
    if (!pickedIds) {
      const previousPlayers = await this.getPickedPlayers({ eventFixtureId: previousMatchId });
      pickedIds = userIdsOf(previousPlayers);
    }
    const { pickedFor = previousMatchId } = players;
    const listedPlayers = { ...players, pickedIds, pickedFor };
    if (newMatch) return this.replacePickedPlayers(listedPlayers, newMatch);
    return isUnedited(listedPlayers) ? createUneditedList([]) : { pickedIds, pickedFor };
  }

  /** Replaces the players who were picked for the previous match with those of the new one. */
  private async replacePickedPlayers(
    players: VimblyPlayersData & { pickedIds: number[]; pickedFor: number },
    newMatch: EventFixture,
  ): Promise<MatchData['Players']> {
    const { teamsheet = [], subStaff = [], pickedIds, pickedFor } = players;
    const listedIds = userIdsOf([...teamsheet, ...subStaff]);
    // Forget which players the user has removed from the list, because they may play in the new match.
    const listedPickedIds = pickedIds.filter((id) => listedIds.includes(id));
    const wereAllAddedByHand = listedIds.length > 0 && !listedPickedIds.length;
    if (wereAllAddedByHand) return { pickedIds: undefined, pickedFor: undefined };

    const newPlayers = await this.getPickedPlayers(newMatch);
    const isNobodyPickedYet = !newPlayers.length;
    if (isNobodyPickedYet && !isUnedited(players)) {
      // If the new match is the same team's, keep the edited list until its players are picked.
      const isSameTeam = await this.isOfSameTeam(newMatch, pickedFor);
      if (isSameTeam) return { pickedIds: listedPickedIds, pickedFor };
    }
    return updatePickedPlayers({ ...players, pickedIds: listedPickedIds }, newPlayers);
  }

  private async isOfSameTeam({ contactLabelIds }: EventFixture, otherMatchId: number): Promise<boolean> {
    const otherMatch = await this.postMatches.findMatch(otherMatchId);
    return !!otherMatch?.contactLabelIds.some((teamId) => contactLabelIds.includes(teamId));
  }

  /**
   * Whether a photo was added automatically for the match: it shows the match, or it was the latest photo of the team.
   */
  private async wasAddedForMatch(
    { clubMediaId, resourceTags }: ClubMedia,
    post: VimblyPost,
    matchId: number,
  ): Promise<boolean> {
    const showsMatch = resourceTags.some(
      ({ targetType, targetId }) => targetType === 'EVENT_FIXTURE' && Number(targetId) === matchId,
    );
    if (showsMatch) return true;

    const match = await this.postMatches.getMatch(post);
    const matchPhoto = match && (await this.findMatchPhoto(match));
    return matchPhoto?.clubMediaId === clubMediaId;
  }

  /** The latest photo of a match. If there is none, the latest photo of its team that was added after the match. */
  private async findMatchPhoto(match: EventFixture): Promise<ClubMedia | undefined> {
    const newestFirst = await this.loadNewestPhotos();
    const showsAnyOf = (photo: ClubMedia, type: string, ids: number[]) =>
      photo.resourceTags.some(({ targetType, targetId }) => targetType === type && ids.includes(targetId));
    const photoOfMatch = newestFirst.find((photo) =>
      showsAnyOf(photo, 'EVENT_FIXTURE', [match.eventFixtureId]),
    );
    if (photoOfMatch) return photoOfMatch;

    const photosSinceMatch = newestFirst.filter(({ created }) => created > eventStart(match));
    return photosSinceMatch.find((photo) => showsAnyOf(photo, 'CONTACT_LABEL', match.contactLabelIds));
  }

  /**
   * Loads the photos of the media library, with the newest first. If this takes too long, returns those that the app
   * already has.
   */
  private async loadNewestPhotos(): Promise<ClubMedia[]> {
    const loading = this.mediaList.loadAllItems().catch(() => undefined);
    let items = await withTimeout(loading, PHOTO_TIMEOUT_MS);
    items ??= await firstValueFrom(this.clubMedia.allMediaSub());
    const photos = (items ?? []).filter(
      ({ mimeType, mediaDirectory }) => mimeType.startsWith('image/') && mediaDirectory,
    );
    return photos.sort((first, second) => second.created - first.created);
  }

  private createEventsData(
    days: { startDate: string; endDate: string },
    matches: readonly VimblyFixture[],
  ): VimblyEventsSectionData {
    const rows = matches.slice(0, MAX_ROWS.Post).map(createFixtureRow);
    const subHeading = this.fixtures.formatDateRange(days.startDate, days.endDate);
    return { ...days, subHeading, eventsList: toEventEntries(rows) };
  }

  /**
   * Waits until all members are loaded, because the app knows only a few right after the start. Without a connection,
   * this ends after a timeout.
   */
  private async waitForMembers(): Promise<void> {
    await withTimeout(this.addressBook.waitForAllMembers(), DATA_TIMEOUT_MS);
  }

  /** The players who are picked for a match, or an empty list. */
  private async getPickedPlayers({
    eventFixtureId,
  }: Pick<EventFixture, 'eventFixtureId'>): Promise<VimblyTeamsheetPerson[]> {
    if (eventFixtureId < 1) return [];
    const invitedPeople = await this.events.loadInvitedOrStored(eventFixtureId);
    return this.toTeamsheetEntries(filterPickedPlayers(invitedPeople));
  }

  /** Converts players into entries of a team sheet. Players whose names the device doesn't know are left out. */
  async toTeamsheetEntries(players: readonly EventUser[]): Promise<VimblyTeamsheetPerson[]> {
    await this.waitForMembers();
    return players.flatMap((player) => {
      const contact = this.addressBook.getContactSync(player.userAccountId);
      return contact ? teamsheetEntryOf({ ...player, contact }) : [];
    });
  }
}

/** The time in the video, in seconds, of the frame that is used as the post's image. */
function defaultImageSecond(type: VimblyPostType): number {
  // At this time, a reel shows its title over the first photo.
  if (type === 'polaroidReel' || type === 'drillReel') return 2;
  return type === 'squad' ? 2.5 : 7.5;
}

/**
 * The picked players, without drivers, scorers and other helpers. If nobody is picked yet, the players in the coach's
 * draft.
 */
export function filterPickedPlayers(invitedPeople: readonly EventUser[]): EventUser[] {
  const players = invitedPeople.filter(isInvitedAsPlayer);
  const pickedPlayers = players.filter(isSelected);
  return pickedPlayers.length ? pickedPlayers : players.filter(isDraftSelected);
}

function isInvitedAsPlayer({ userType, roleInTeam }: EventUser): boolean {
  const roleInEvent = roleOfUserType(userType);
  return roleInEvent ? roleInEvent.player : roleInTeam !== 'Guardian';
}

/** Creates a list of players that the user hasn't edited. */
const createUneditedList = (teamsheet: VimblyTeamsheetPerson[]) => ({
  teamsheet,
  pickedIds: userIdsOf(teamsheet),
  pickedFor: undefined,
});

/**
 * True if the user hasn't changed the list: it contains the picked players in their original order, and nobody else.
 */
const isUnedited = ({ teamsheet = [], subStaff = [], pickedIds = [] }: VimblyPlayersData) =>
  !subStaff.length && teamsheet.map(({ userAccountId }) => userAccountId).join() === pickedIds.join();

/**
 * Updates a list after the coach has changed the team. Remaining players keep their place and number, and people whom
 * the user has added stay. `newPickedIds` may contain players whose names the device doesn't know.
 */
export function updatePickedPlayers(
  players: VimblyPlayersData,
  newPlayers: readonly VimblyTeamsheetPerson[],
  newPickedIds = userIdsOf(newPlayers),
): MatchData['Players'] {
  const { teamsheet = [], subStaff = [], pickedIds: previousPickedIds = [] } = players;
  const wasPicked = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    previousPickedIds.includes(userAccountId);
  const isPickedNow = ({ userAccountId = 0 }: VimblyTeamsheetPerson) => newPickedIds.includes(userAccountId);
  const withoutDroppedPlayers = (people: readonly VimblyTeamsheetPerson[]) =>
    people.filter((person) => isPickedNow(person) || !wasPicked(person));
  const remainingLists = {
    teamsheet: withoutDroppedPlayers(teamsheet),
    subStaff: withoutDroppedPlayers(subStaff),
  };
  const addedPlayers = newPlayers.filter((player) => !wasPicked(player));
  const newTeamsheet = addPeople(remainingLists, addedPlayers);
  // `isUnedited` compares the order of the ids. Store them in the order of the list if only the app has changed it.
  const pickedIds = isUnedited(players)
    ? [...new Set([...userIdsOf(newTeamsheet), ...newPickedIds])]
    : newPickedIds;
  return {
    teamsheet: newTeamsheet,
    subStaff: remainingLists.subStaff,
    pickedIds,
    pickedFor: undefined,
  };
}

export const userIdsOf = (people: readonly VimblyTeamsheetPerson[]) =>
  people.flatMap(({ userAccountId = 0 }) => userAccountId || []);
