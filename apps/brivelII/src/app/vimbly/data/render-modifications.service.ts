import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { Environment } from '@common/environment';
import { hasRefusedPhotos } from '@common/members';
import { hasMatchResult, isGoal, parseCricketScore, scoreText } from '@common/scores';
import type { MatchStatistic } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type {
  EventInfoModifications,
  VimblyCaption,
  VimblyEventEntry,
  VimblyEventInfoData,
  VimblyEventsSectionData,
  VimblyFixture,
  VimblyLayoutData,
  VimblyMediaSectionData,
  VimblyMediaSettings,
  VimblyPost,
  VimblyTeamsheetPerson,
} from '@common/wire/vimbly';
import {
  createComposition,
  createText,
  formatName,
  playerRows,
  type RenderElement,
  type RowStyle,
  staffRows,
} from './player-rows';
import { sectionOf, sponsorPlacementOf } from './sections';

/** The second of the video at which the instant photo appears. */
const POLAROID_START = 1.32;

/** The changes to a template, by the names of its layers and their properties, such as "teamName.text". */
type Modifications = Record<string, unknown>;

/** Converts a post into the modifications of its template, for the render service. */
@Service()
export class RenderModificationsService {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly dates = inject(DateTimeService);

  /** Describes a post for the render service. The preview uses smaller files than the final result. */
  buildModifications(post: VimblyPost, club: ClubRecord, { forPreview = false } = {}): Modifications {
    return {
      output_format: post.playMode === 'play' ? 'mp4' : 'png',
      'clubName.text': club.title,
      // The club's name is replaced below if the post has a match or a team.
      'teamName.text': club.title,
      'clubCrest.source': club.branding.logo ? this.toAbsoluteUrl(club.branding.logo) : '',
      ...describeBranding(post),
      ...this.describeLayout(sectionOf(post, 'Layout')?.data),
      ...this.describeMatch(sectionOf(post, 'EventInfo')?.data),
      ...this.describeEvents(sectionOf(post, 'Events')?.data),
      ...this.describePlayers(post, forPreview),
      ...this.describeProfile(post, forPreview),
      ...this.describeMediaSection(post, forPreview),
      ...this.describeSponsors(post),
      ...describeVideoTitle(post),
      ...describeCaptions(post),
    };
  }

  /** Describes the headline, and the texts at the beginning of a video. */
  private describeLayout(layout?: VimblyLayoutData): Modifications {
    if (!layout) return {};

    const { headlinePosition = 0, headlineScale = 100, alignment } = layout;
    const modifications: Modifications = {
      'headline.text': layout.showHeadline === false ? '' : (layout.headline ?? ''),
    };
    if (headlinePosition) {
      modifications['headline.y'] = `${headlinePosition}%`;
    }
    if (headlineScale !== 100) {
      modifications['headline.y_scale'] = `${headlineScale}%`;
    }
    if (alignment) {
      modifications['headline.x_alignment'] = alignment === 'Right' ? '100%' : '0%';
    }
    if (layout.title) {
      modifications['teamName.text'] = layout.title;
    }
    if (layout.hasIntro) {
      modifications['introHeadline.text'] = layout.showIntro ? (layout.introHeadline ?? '') : '';
      modifications['introSubHeading.text'] = layout.showIntro ? (layout.introSubHeading ?? '') : '';
    }
    return modifications;
  }

  private describeMatch(info?: VimblyEventInfoData): Modifications {
    const match = info?.modifications;
    if (!match) return {};
    return {
      'teamName.text': match.teamName,
      'teamName.wrap': String(!info.wrapTeamName),
      'opponent.text': match.opponent,
      'date.text': match.startDate > 0 ? this.dates.toFormat(match.startDate, 'ccc d LLL') : '',
      'matchTime.text': match.matchTime > 0 ? this.dates.toFormat(match.matchTime, 'HH:mm') : '',
      'location.text': match.location.trim(),
      'competition.text': match.competition,
      'homeFixture.text': match.homeFixture,
      'homeScore.text': scoreText(match.homeScore),
      'awayScore.text': scoreText(match.awayScore),
      // Some results need a sentence such as "Won by 3 wickets (DLS)", because the numbers alone would be misleading.
      'scorers.text':
        parseCricketScore(match.homeScore)?.override?.sentence || this.formatScorers(match, info),
    };
  }

  /** Describes the pictures and videos of a post, and where they are shown. */
  private describeMediaSection(post: VimblyPost, forPreview: boolean): Modifications {
    const data = sectionOf(post, 'Media')?.data;
    if (!data) return {};
    const hasSeveralItems = !!data.multipleMaxLength;
    if (hasSeveralItems) return this.describeMediaList(data, forPreview);
    const isDrillVideo = !!data.filePathMp4 && !data.clubMedia;
    if (isDrillVideo) return this.describeDrillVideo(data);

    switch (data.mediaPlacement) {
      case 'None':
        return showLayers({ media: false, background: false });
      case 'Foreground':
        return data.showAsPolaroid
          ? this.describePolaroid(post, data, forPreview)
          : this.describeForeground(data, forPreview);
      case 'Background':
        return this.describeBackground(data, forPreview);
      default:
        return { 'Media.visible': 'false' };
    }
  }

  /** Describes several pictures and videos, which are shown one after another. */
  private describeMediaList({ mediaList = [] }: VimblyMediaSectionData, forPreview: boolean): Modifications {
    const rows = mediaList.flatMap(({ clubMedia, mediaSettings, caption }, index) => {
      if (!clubMedia) return [];
      const captionElement = createText(`PhotoCaption${index}`, 2, caption);
      return {
        ...createComposition(`Photo${index}`, index + 1, [captionElement]),
        duration: mediaSettings.duration ?? 4,
        ...this.describeMedia('', clubMedia, mediaSettings, forPreview),
      };
    });
    return { 'Photos.elements': rows };
  }

  /** Describes a video from the drill library, which isn't an item of the club's media library. */
  private describeDrillVideo({ filePathMp4 = '', mediaSettings }: VimblyMediaSectionData): Modifications {
    return {
      'Media.visible': 'true',
      'Media.source': this.toAbsoluteUrl(filePathMp4),
      ...describePosition('Media', { isVideo: true, ...mediaSettings }),
    };
  }

  /** Describes a picture or video in a white frame, like an instant photo. */
  private describePolaroid(
    post: VimblyPost,
    { polaroidFormat = 'Landscape', clubMedia, mediaSettings }: VimblyMediaSectionData,
    forPreview: boolean,
  ): Modifications {
    const frameLayer = `Polaroid_${polaroidFormat}`;
    const pictureLayer = `PolaroidImage_${polaroidFormat}`;
    const duration = roundToHundredths(post.durationWithoutSponsors - POLAROID_START);
    const media = clubMedia && this.describeMedia(pictureLayer, clubMedia, mediaSettings, forPreview);
    return {
      ...showLayers({ media: false, background: false }),
      [`${frameLayer}.visible`]: 'true',
      [`${frameLayer}.clip`]: 'true',
      [`${frameLayer}.duration`]: `${duration} s`,
      ...media,
    };
  }

  private describeForeground(
    { clubMedia, mediaSettings }: VimblyMediaSectionData,
    forPreview: boolean,
  ): Modifications {
    const layers = showLayers({ media: true, background: false });
    if (!clubMedia) return layers;
    return { ...layers, ...this.describeMedia('Media', clubMedia, mediaSettings, forPreview) };
  }

  private describeBackground(
    { clubMedia, mediaSettings }: VimblyMediaSectionData,
    forPreview: boolean,
  ): Modifications {
    if (!clubMedia) return { 'Media.visible': 'false' };
    const layers = showLayers({ media: false, background: true });
    return { ...layers, ...this.describeMedia('BackgroundImage', clubMedia, mediaSettings, forPreview) };
  }

  /** Lists the scorers with the minutes of their goals, for example "Haddad 12, 40 · Okafor 77". */
  private formatScorers(
    { statistics = [] }: EventInfoModifications,
    nameSettings: VimblyEventInfoData,
  ): string {
    const goals = statistics.filter(isGoal);
    const minutesByName = this.groupMinutesByScorer(goals, nameSettings);
    // Non-breaking spaces keep a name and its minutes on one line.
    const space = '\u00a0';
    const scorers = [...minutesByName].map(([name, minutes]) => {
      const knownMinutes = minutes.filter(Boolean).join(`,${space}`);
      return [name, knownMinutes].filter(Boolean).join(space);
    });
    return scorers.join(`${space}· `);
  }

  /** The minutes of the goals, by the name of the player who scored them. */
  private groupMinutesByScorer(
    goals: readonly MatchStatistic[],
    nameSettings: VimblyEventInfoData,
  ): Map<string, string[]> {
    const minutesByName = new Map<string, string[]>();
    for (const { userAccountId, time } of goals) {
      const scorer = userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
      if (!scorer) continue;

      const name = formatName(scorer, nameSettings, '').trim().replace(/\s+/g, ' ');
      const previousMinutes = minutesByName.get(name) ?? [];
      minutesByName.set(name, [...previousMinutes, String(time)]);
    }
    return minutesByName;
  }

  private describeEvents(data?: VimblyEventsSectionData): Modifications {
    if (!data) return {};
    return {
      'date.text': data.subHeading ?? '',
      'Events.elements': (data.eventsList ?? []).flatMap((entry, index) => this.createEventRow(entry, index)),
      'Events.showDay': String(data.showDayWithTime !== false),
    };
  }

  private createEventRow({ type, subtitle, eventFixture }: VimblyEventEntry, index: number): RenderElement[] {
    const rowName = `EventRow${index}`;
    if (type === 'subtitle') {
      const subtitleElement = createText(`EventSubtitle${index}`, 1, subtitle ?? '');
      return [createComposition(rowName, index + 1, [subtitleElement])];
    }
    if (!eventFixture || eventFixture.sectionHidden) return [];

    const elements = this.getEventTexts(eventFixture).map(([name, value], textIndex) =>
      createText(`${name}${index}`, textIndex + 1, value),
    );
    return [createComposition(rowName, index + 1, elements)];
  }

  private describePlayers(post: VimblyPost, forPreview: boolean): Modifications {
    const data = sectionOf(post, 'Players')?.data;
    if (!data) return {};

    const style: RowStyle = {
      settings: data,
      format: post.format,
      captainLetter: this.language.text('captAbrev'),
      describePhoto: (person) => this.describePortrait(person, forPreview),
    };
    const modifications: Modifications = {
      'Players.elements': playerRows(data.teamsheet ?? [], style),
      'SubsStaff.elements': staffRows(data.subStaff ?? [], style),
      'staffHeading.text': data.staffHeading ?? '',
    };
    if (post.type === 'squad') {
      modifications['Players.duration'] = data.profileDuration ?? 2.5;
    }
    return modifications;
  }

  /** Describes the picture or video of a player. If there is none, the member's portrait is used. */
  private describePortrait(
    { clubMedia, mediaSettings, contact, userAccountId }: VimblyTeamsheetPerson,
    forPreview: boolean,
  ): Modifications | undefined {
    if (clubMedia) return this.describeMedia('', clubMedia, mediaSettings, forPreview);

    let member = contact;
    if (!member && userAccountId) {
      member = this.addressBook.getLoadedContact(userAccountId);
    }
    const canShowPortrait = !!member?.hasProfileImage && !hasRefusedPhotos(member);
    if (!canShowPortrait || !member?.portraitSource) return undefined;
    return { source: this.toAbsoluteUrl(member.portraitSource) };
  }

  private describeProfile(post: VimblyPost, forPreview: boolean): Modifications {
    const player = sectionOf(post, 'Profile')?.data.modifications;
    if (!player) return {};

    const { clubMedia, mediaSettings, firstName, lastName } = player;
    // If the player has only one name, it is shown in the large font.
    const textInSmallFont = lastName ? firstName : '';
    const textInLargeFont = lastName || firstName;
    const texts = {
      'firstName.text': textInSmallFont,
      'lastName.text': textInLargeFont,
      'shirtNumber.text': player.shirtNumber ?? '',
      'tagLine.text': player.tagLine ?? '',
    };
    if (!clubMedia) return texts;

    const media = this.describeMedia('Media', clubMedia, mediaSettings, forPreview);
    const modifications: Modifications = { ...texts, 'Media.visible': 'true', ...media };
    if (mediaSettings?.duration) {
      // The duration of the video within the graphic, not of the whole graphic.
      modifications['Media.duration'] = `${mediaSettings.duration} s`;
    }
    return modifications;
  }

  /** Describes the sponsors. Those without a logo are shown by name. */
  private describeSponsors(post: VimblyPost): Modifications {
    const data = sectionOf(post, 'Sponsors')?.data;
    const shownSponsors = data?.showSponsors ? (data.sponsorsList ?? []) : [];
    const modifications: Modifications = {
      'Sponsors.visible': String(shownSponsors.length > 0),
      'Sponsors.placement': sponsorPlacementOf(post),
    };
    for (const [index, { sponsorImage, sponsorName }] of shownSponsors.entries()) {
      const layer = `Sponsor${index + 1}`;
      if (sponsorImage) {
        modifications[`${layer}.source`] = this.toAbsoluteUrl(sponsorImage);
      } else {
        modifications[`${layer}.text`] = sponsorName;
      }
    }
    return modifications;
  }

  /** The texts in the row of a match, with the names of their elements. */
  private getEventTexts(event: VimblyFixture): [elementName: string, value: string][] {
    const { startDate, matchTime, homeFixture } = event;
    const components = 'Vimbly.builder.components';
    const time =
      matchTime > 0 ? this.dates.toFormat(matchTime, 'HH:mm') : this.language.text(`${components}.tbc`);
    const homeOrAway =
      homeFixture === 'Unknown' ? '' : this.language.text(`${components}.homeAway.${homeFixture}`);
    return [
      ['EventDay', this.dates.toFormat(startDate, 'ccc d')],
      ['EventTime', time],
      ['EventTeam', event.teamName ?? event.contactLabels?.[0]?.name ?? ''],
      ['EventOpponent', event.opponent || event.title],
      ['EventScore', formatEventScore(event)],
      ['EventHomeAway', homeFixture],
      ['EventPlace', homeOrAway],
    ];
  }

  /**
   * The modifications that show a picture or video in a layer. `settings` are its position, size, brightness and sound.
   */
  private describeMedia(
    layer: string,
    item: ClubMedia,
    settings: Partial<VimblyMediaSettings> = {},
    forPreview: boolean,
  ): Modifications {
    const isVideo = item.mimeType.includes('video');
    const isBackgroundPicture = layer === 'BackgroundImage' && !isVideo;
    const usesSmallFile = forPreview && !isBackgroundPicture;
    const modifications: Modifications = {
      [layerProperty(layer, 'source')]: this.getMediaUrl(item, usesSmallFile),
      ...describePosition(layer, { isVideo, ...settings }),
    };
    if (settings.maskFilename) {
      modifications[layerProperty(layer, 'mask_source')] = this.toAbsoluteUrl(settings.maskFilename);
    }
    return modifications;
  }

  private getMediaUrl(item: ClubMedia, forPreview: boolean): string {
    return `${Environment.mediaStorage}/${this.clubMedia.isSafariSwapper(forPreview, item)}`;
  }

  private toAbsoluteUrl(path: string): string {
    return new URL(toMediaUrl(path), Environment.mediaHost).href;
  }
}

/** The full name of a layer's property. Elements in a list have no layer, so their properties have no prefix. */
const layerProperty = (layer: string, property: string) => (layer ? `${layer}.${property}` : property);

/** Shows or hides the layers for the picture or video. Without a background picture, there is a plain colour. */
const showLayers = ({ media, background }: { media: boolean; background: boolean }): Modifications => ({
  'Media.visible': String(media),
  'BackgroundImage.visible': String(background),
  'BGSecondaryColour.visible': String(!background),
});

/** The position of a picture or video in its layer, and the settings for playing a video. */
function describePosition(
  layer: string,
  media: Partial<VimblyMediaSettings> & { isVideo: boolean },
): Modifications {
  const { isVideo, positionX, positionY, mediaScale, brightness, volume, videoStart } = media;
  const isBackground = layer === 'BackgroundImage';
  const modifications: Modifications = {};
  const set = (property: string, value: string) => {
    modifications[layerProperty(layer, property)] = value;
  };
  if (brightness) {
    set('color_filter', 'brighten');
    set('color_filter_value', `${brightness}%`);
  }
  // Also send a value of zero. Otherwise the template uses its own position.
  if (mediaScale !== undefined) {
    set('x_scale', `${mediaScale}%`);
    set('y_scale', `${mediaScale}%`);
  }
  if (positionX !== undefined) {
    set('x', `${positionX}%`);
  }
  if (positionY !== undefined) {
    set('y', `${positionY}%`);
  }
  if (isVideo && !isBackground) {
    set('type', 'video');
  }
  if (volume !== undefined && (isVideo || isBackground)) {
    set('volume', `${volume}%`);
  }
  if (isVideo && videoStart) {
    set('trim_start', `${videoStart} s`);
  }
  return modifications;
}

const roundToHundredths = (value: number) => Math.round(value * 100) / 100;

function describeBranding(post: VimblyPost): Modifications {
  const { colours, background = 'white', showStripes } = sectionOf(post, 'Branding')?.data ?? {};
  if (!colours) return {};

  const modifications: Modifications = {};
  for (const [name, colour] of Object.entries(colours)) {
    modifications[`${name}.fill_color`] = colour;
  }
  if (post.type === 'squad') {
    const backgroundColours: Record<string, string> = {
      primary: colours.primary,
      secondary: colours.secondary,
      white: '#ffffff',
      black: '#0d100e',
    };
    modifications['Background.fill_color'] = backgroundColours[background];
  }
  if (showStripes === false) {
    modifications['Stripes.visible'] = 'false';
  }
  return modifications;
}

function describeVideoTitle(post: VimblyPost): Modifications {
  const data = sectionOf(post, 'VideoTitle')?.data;
  if (!data) return {};
  return {
    'title.text': data.showIntro === false ? '' : data.title,
    'about.text': data.about ?? '',
    'website.text': data.website ?? '',
  };
}

function describeCaptions(post: VimblyPost): Modifications {
  const data = sectionOf(post, 'Captions')?.data;
  return data ? { 'Captions.elements': createCaptionRows(data.captions) } : {};
}

/** The score with the club's team first, for example "3–1". */
function formatEventScore(event: VimblyFixture): string {
  const scores = [scoreText(event.homeScore), scoreText(event.awayScore)];
  const isClubAway = event.homeFixture === 'Away';
  if (isClubAway) {
    scores.reverse();
  }
  return hasMatchResult(event) && scores.some(Boolean) ? scores.join('–') : '';
}

/** Creates captions that appear one after another. */
function createCaptionRows(captions: readonly VimblyCaption[]): RenderElement[] {
  const rows: RenderElement[] = [];
  let startTime = 0;
  for (const [index, { caption, duration, height }] of captions.entries()) {
    const isEmpty = !caption.trim();
    if (isEmpty) continue;

    const text = createText(`Caption${index}`, index + 1, caption);
    rows.push({ ...text, time: `${startTime} s`, duration, rows: height });
    startTime += duration;
  }
  return rows;
}
