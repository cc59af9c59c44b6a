import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { roleOfUserType } from '@app/events/data/event-roles';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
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
import { teamsheetEntryOf } from './player-search';
import { PostMatchService } from './post-match.service';
import { sectionOf } from './sections';

/** How long a new post waits for its photo, and for the members' names, in milliseconds. */
const PHOTO_TIMEOUT_MS = 1500;
const MEMBERS_TIMEOUT_MS = 10_000;

/** What a new post is started from. */
export interface StartData {
  clubMedia?: ClubMedia;
  event?: EventFixture;
  /** The match as it is in the calendar, if `event` contains a result that was entered only for this post. */
  inCalendar?: EventFixture;
  team?: Pick<ContactLabel, 'contactLabelId' | 'name'>;
  format?: VimblyFormat;
  theme?: Theme;
}

/** The parts of a post that change with its match. */
interface MatchData {
  Media: VimblyMediaSectionData;
  Players: Pick<VimblyPlayersData, 'teamsheet' | 'subStaff' | 'pickedIds' | 'pickedFor'>;
}

/** The default settings place a picture in the centre of its frame. */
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
@Injectable({ providedIn: 'root' })
export class NewPostService {
  private readonly matchTexts = inject(EventModificationsService);
  private readonly events = inject(EventFixtureService);
  private readonly addressBook = inject(AddressBookService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly language = inject(LanguageService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly postMatches = inject(PostMatchService);

  async createPost(
    type: VimblyPostType,
    { dravoVoucherId, sportCodeId }: ClubRecord,
    { userAccountId }: CurrentUser,
    start: StartData = {},
  ): Promise<VimblyPost> {
    const id = (format: 'Post' | 'Reel') => templateId(type, format, start.theme);
    const isReel = type === 'polaroidReel' || type === 'drillReel';
    return {
      vimblyPostId: -1,
      userAccountId,
      dravoVoucherId,
      type,
      format: start.format ?? (isReel ? 'Reel' : 'Post'),
      status: 'Draft',
      sections: await this.createSections(type, start, sportCodeId),
      postTemplateId: id('Post'),
      reelTemplateId: id('Reel'),
      showFormatOptions: true,
      playMode: 'play',
      // As an image, a reel shows its title over the first photo.
      imageTimeoffset: isReel ? 2 : type === 'squad' ? 2.5 : 7.5,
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

  private async createSections(
    type: VimblyPostType,
    start: StartData,
    sportCodeId: number,
  ): Promise<VimblySection[]> {
    const photo = type === 'result' && start.event ? await this.findMatchPhoto(start.event) : undefined;
    const media = this.createMediaSection(type, start.clubMedia ?? photo);
    const branding: VimblySection = {
      type: 'Branding',
      data: type === 'squad' ? { background: 'secondary' } : {},
    };
    const sponsors: VimblySection = {
      type: 'Sponsors',
      data: { showSponsors: false, sponsorPlacement: 'Static', sponsorsList: [] },
    };
    // Cricket has no "full time", so it needs another headline.
    const isInnings =
      type === 'result' && isCricketMatch(start.event ?? { homeScore: null, awayScore: null }, sportCodeId);
    const layout = (fields: VimblySection<'Layout'>['data'] = {}): VimblySection => ({
      type: 'Layout',
      data: {
        headline: this.language.text(`Vimbly.builder.headlines.${isInnings ? 'cricket' : type}`),
        showHeadline: true,
        headlineBase: true,
        ...fields,
      },
    });
    const match = async (): Promise<VimblySection> => ({
      type: 'EventInfo',
      data: {
        nameFormat: 'surnames',
        ...(start.event && (await this.matchTexts.createMatchData(start.event, start.inCalendar))),
      },
    });
    const players = async (): Promise<VimblySection> => ({
      type: 'Players',
      data: {
        ...picked(await this.createTeamsheet(type, start)),
        subStaff: [],
        nameFormat: type === 'squad' ? 'fullNames' : 'surnames',
        displayCol: 'shirtNo',
        profileDuration: 2.5,
        mediaDefaults: mediaSettings({ duration: 2.5 }),
      },
    });
    switch (type) {
      case 'teamsheet':
        return [await match(), await players(), media, layout(), branding, sponsors];
      case 'result':
        return [await match(), media, layout(), branding, sponsors];
      case 'profile':
        return [
          { type: 'Profile', data: await this.createProfile(start.clubMedia) },
          layout({ headline: '' }),
          branding,
          sponsors,
        ];
      case 'fixtures':
      case 'results':
        return [
          { type: 'Events', data: await this.getWeekendMatches(type === 'results') },
          media,
          layout({ headlineBase: false }),
          branding,
          sponsors,
        ];
      case 'squad':
        return [
          await players(),
          layout({ title: start.team?.name ?? (await this.getTeamName(start.event)), headlineBase: false }),
          branding,
          sponsors,
        ];
      case 'polaroidReel':
        return [media, { type: 'VideoTitle', data: { title: '', showIntro: true } }, branding, sponsors];
      case 'drillReel':
        return [
          media,
          { type: 'VideoTitle', data: { title: '', about: '', website: '' } },
          { type: 'Captions', data: { captions: [] } },
          branding,
          sponsors,
        ];
      default:
        return [];
    }
  }

  /** The players of a team sheet or squad. In a squad, a given photo or video is added to the player whom it shows. */
  private async createTeamsheet(type: VimblyPostType, { event, team, clubMedia }: StartData) {
    const picked = event ? await this.picked(event) : [];
    // If nobody is picked for the match yet, a squad lists the whole team.
    const ofTeam = event && type === 'squad' ? event.contactLabelIds[0] : team?.contactLabelId;
    const people = picked.length ? picked : await this.getTeamPlayers(ofTeam);
    const shown = type === 'squad' && clubMedia && (await this.findTaggedPerson(clubMedia));
    if (!shown) return people;

    const filmed = { ...shown, clubMedia, mediaSettings: mediaSettings({ duration: 2.5 }) };
    const isOther = ({ userAccountId }: VimblyTeamsheetPerson) => userAccountId !== shown.userAccountId;
    return people.every(isOther)
      ? [...people, filmed]
      : people.map((person) => (isOther(person) ? person : { ...person, ...filmed }));
  }

  /** The player whom the photo or video shows. If nobody is tagged, it is kept for the player who is chosen later. */
  private async createProfile(clubMedia?: ClubMedia): Promise<VimblySection<'Profile'>['data']> {
    if (!clubMedia) return {};
    const shown = await this.findTaggedPerson(clubMedia);
    const { userAccountId: baseUserAccountId = 0, firstName = '', lastName = '', shirtNumber } = shown ?? {};
    const who = { baseUserAccountId, firstName, lastName, shirtNumber };
    return { modifications: { ...who, clubMedia, mediaSettings: mediaSettings({ duration: 8 }) } };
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
      const first = {
        clubMedia,
        mediaSettings: mediaSettings({ duration: 4 }),
        caption: '',
        mediaOptionsOpen: false,
      };
      return { type: 'Media', data: { multipleMaxLength: 10, mediaList: clubMedia ? [first] : [] } };
    }
    const isBehind = type === 'fixtures' || type === 'results';
    return {
      type: 'Media',
      data: {
        mediaPlacement: !clubMedia ? 'None' : isBehind ? 'Background' : 'Foreground',
        clubMedia,
        mediaSettings: mediaSettings({ videoStart: 0, duration: 10 }),
        durationMin: 2,
        durationMax: 10,
        // For these posts, a player can walk into the picture.
        ...(!isBehind && type !== 'drillReel' && { showWalkonOption: true }),
      },
    };
  }

  /**
   * The players and the photo of another match. Without a match, those of the previous match are removed. Anything that
   * the person chose themselves is kept. `before` is the post with its previous match.
   */
  async getDataForMatch(event: EventFixture | undefined, before: VimblyPost): Promise<Partial<MatchData>> {
    const { eventFixtureId = -1 } = sectionOf(before, 'EventInfo')?.data ?? {};
    const players = before.type === 'teamsheet' ? sectionOf(before, 'Players')?.data : undefined;
    const media = before.type === 'result' ? sectionOf(before, 'Media')?.data : undefined;
    const isTheirs = media?.clubMedia
      ? await this.wasAddedForMatch(media.clubMedia, before, eventFixtureId)
      : eventFixtureId < 1;
    const photo =
      media && isTheirs && this.createMediaSection(before.type, event && (await this.findMatchPhoto(event)));
    return {
      ...(photo && { Media: photo.data as MatchData['Media'] }),
      ...(players && { Players: await this.getPlayersForMatch(event, players, eventFixtureId) }),
    };
  }

  /** The players of a post after its match has changed. The person may have edited the list before. */
  async getPlayersForMatch(
    event: EventFixture | undefined,
    players: VimblyPlayersData,
    formerId: number,
  ): Promise<MatchData['Players']> {
    const pickedIds = players.pickedIds ?? userIdsOf(await this.picked({ eventFixtureId: formerId }));
    const shown = userIdsOf([...(players.teamsheet ?? []), ...(players.subStaff ?? [])]);
    const isTouched = !isUnedited({ ...players, pickedIds });
    const { pickedFor = formerId } = players;
    if (!event) return isTouched ? { pickedIds, pickedFor } : picked([]);

    // A player whom the person removed for the previous match may play in this one.
    const former = pickedIds.filter((id) => shown.includes(id));
    // The person has chosen all players themselves.
    if (shown.length && !former.length) return { pickedIds: undefined, pickedFor: undefined };

    const next = await this.picked(event);
    // Keep an edited list until the same team is picked for the new match.
    if (!next.length && isTouched && (await this.isOfSameTeam(event, pickedFor))) {
      return { pickedIds: former, pickedFor };
    }
    return updatePickedPlayers({ ...players, pickedIds: former }, next);
  }

  private async isOfSameTeam({ contactLabelIds }: EventFixture, formerId: number): Promise<boolean> {
    const former = await this.postMatches.findMatch(formerId);
    return !!former?.contactLabelIds.some((id) => contactLabelIds.includes(id));
  }

  /**
   * Whether a photo was added automatically for the match: it shows the match, or it was the latest photo of the team.
   */
  private async wasAddedForMatch(
    { clubMediaId, resourceTags }: ClubMedia,
    post: VimblyPost,
    matchId: number,
  ) {
    const isTagged = resourceTags.some(
      ({ targetType, targetId }) => targetType === 'EVENT_FIXTURE' && Number(targetId) === matchId,
    );
    const match = isTagged ? undefined : await this.postMatches.getMatch(post);
    return isTagged || (!!match && (await this.findMatchPhoto(match))?.clubMediaId === clubMediaId);
  }

  /** The latest photo of a match, or of its team since the match. Gives up after a short time. */
  private async findMatchPhoto({ eventFixtureId, contactLabelIds, ...event }: EventFixture) {
    const latest = this.clubMedia.loadAllItems().catch(() => undefined);
    const all =
      (await withTimeout(latest, PHOTO_TIMEOUT_MS)) ?? (await firstValueFrom(this.clubMedia.allMediaSub()));
    const photos = (all ?? [])
      .filter(({ mimeType, mediaDirectory }) => mimeType.startsWith('image/') && mediaDirectory)
      .sort((one, other) => other.created - one.created);
    const shows = (item: ClubMedia, type: string, ids: number[]) =>
      item.resourceTags.some(({ targetType, targetId }) => targetType === type && ids.includes(targetId));
    return (
      photos.find((item) => shows(item, 'EVENT_FIXTURE', [eventFixtureId])) ??
      photos.find((item) => item.created > eventStart(event) && shows(item, 'CONTACT_LABEL', contactLabelIds))
    );
  }

  /** The weekend's matches, as many as fit on a post. If there are none, those of the week are used. */
  private async getWeekendMatches(past: boolean): Promise<VimblyEventsSectionData> {
    const weekend = await this.getMatchesOfDays(this.fixtures.getWeekend(past), past);
    if (weekend.eventsList?.length) return weekend;
    const week = await this.getMatchesOfDays(this.fixtures.getWeek(past), past);
    return week.eventsList?.length ? week : weekend;
  }

  private async getMatchesOfDays(
    days: { startDate: string; endDate: string },
    past: boolean,
  ): Promise<VimblyEventsSectionData> {
    const found = await this.fixtures.getMatchesBetween(days.startDate, days.endDate);
    const shown = found ? found.fixtures.filter((event) => !past || hasMatchResult(event)) : [];
    const subHeading = this.fixtures.formatDateRange(days.startDate, days.endDate);
    return {
      ...days,
      subHeading,
      eventsList: toEventEntries(shown.slice(0, MAX_ROWS.Post).map(createFixtureRow)),
    };
  }

  private async getTeamName(event?: EventFixture): Promise<string> {
    return event ? (await this.matchTexts.getEventModifications(event)).teamName : '';
  }

  private async getTeamPlayers(teamId?: number): Promise<VimblyTeamsheetPerson[]> {
    if (!teamId) return [];
    const isOnTeam = ({ addressLabels }: Contact) =>
      addressLabels.some(
        (place) => isLive(place) && place.contactLabelId === teamId && place.clubRole.isPlayer,
      );
    await this.waitForMembers();
    return this.addressBook
      .getViewAddressBook()
      .filter((contact) => !isDeletedMember(contact) && !isWaiting(contact) && isOnTeam(contact))
      .map(teamsheetEntryOf);
  }

  /**
   * Waits until all members are loaded, because only a few are known right after the start. Without a connection, the
   * known ones are used.
   */
  private async waitForMembers(): Promise<void> {
    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
  }

  /** The players who are picked for a match, or an empty list. */
  private async picked({
    eventFixtureId,
  }: Pick<EventFixture, 'eventFixtureId'>): Promise<VimblyTeamsheetPerson[]> {
    if (eventFixtureId < 1) return [];
    return this.toTeamsheetEntries(
      filterPickedPlayers(await this.events.loadInvitedOrStored(eventFixtureId)),
    );
  }

  /** Converts players into entries of a team sheet. Players whose names the device doesn't know are left out. */
  async toTeamsheetEntries(players: readonly EventUser[]): Promise<VimblyTeamsheetPerson[]> {
    await this.waitForMembers();
    return players.flatMap((invited) => {
      const contact = this.addressBook.getContactSync(invited.userAccountId);
      return contact ? teamsheetEntryOf({ ...invited, contact }) : [];
    });
  }
}

/** The picked players, without drivers, scorers and other helpers. */
export function filterPickedPlayers(invited: readonly EventUser[]): EventUser[] {
  const playing = invited.filter(
    ({ userType, roleInTeam }) => roleOfUserType(userType)?.player ?? roleInTeam !== 'Guardian',
  );
  return playing.filter(playing.some(isSelected) ? isSelected : isDraftSelected);
}

/** A list of players that the person hasn't edited. */
const picked = (teamsheet: VimblyTeamsheetPerson[]) => ({
  teamsheet,
  pickedIds: userIdsOf(teamsheet),
  pickedFor: undefined,
});

/** Whether the list is still as it was picked: not reordered, and without people who were added by hand. */
const isUnedited = ({ teamsheet = [], subStaff = [], pickedIds = [] }: VimblyPlayersData) =>
  !subStaff.length && teamsheet.map(({ userAccountId }) => userAccountId).join() === pickedIds.join();

/**
 * Updates a list after the team has changed: players who were dropped are removed, and new ones are added. The others
 * keep their place and number, and people who were added by hand stay. `ids` may contain players whose names the device
 * doesn't know.
 */
export function updatePickedPlayers(
  players: VimblyPlayersData,
  people: readonly VimblyTeamsheetPerson[],
  ids = userIdsOf(people),
): MatchData['Players'] {
  const { teamsheet = [], subStaff = [], pickedIds: before = [] } = players;
  const shown = userIdsOf([...teamsheet, ...subStaff]);
  const stays = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    !before.includes(userAccountId) || ids.includes(userAccountId);
  const isNew = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    !before.includes(userAccountId) && !shown.includes(userAccountId);
  const next = [...teamsheet.filter(stays), ...people.filter(isNew)];
  // If only the app has changed the list, it still counts as unedited.
  const pickedIds = isUnedited(players) ? [...new Set([...userIdsOf(next), ...ids])] : ids;
  return { teamsheet: next, subStaff: subStaff.filter(stays), pickedIds, pickedFor: undefined };
}

export const userIdsOf = (people: readonly VimblyTeamsheetPerson[]) =>
  people.flatMap(({ userAccountId = 0 }) => userAccountId || []);
