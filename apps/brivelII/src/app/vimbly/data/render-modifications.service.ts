import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { Environment } from '@common/environment';
import { hasRefusedPhotos } from '@common/members';
import { hasMatchResult, isGoal, parseCricketScore, scoreText } from '@common/scores';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type {
  EventInfoModifications,
  VimblyBrandingData,
  VimblyEventEntry,
  VimblyEventInfoData,
  VimblyLayoutData,
  VimblyMediaSectionData,
  VimblyMediaSettings,
  VimblyPlayersData,
  VimblyPost,
  VimblyTeamsheetPerson,
} from '@common/wire/vimbly';
import { createComposition, formatName, playerRows, type RowStyle, staffRows, text } from './player-rows';
import { sectionOf, sponsorPlacementOf } from './sections';

type Modifications = Record<string, unknown>;

/** Converts a post into the modifications of its template, for the render service. */
@Injectable({ providedIn: 'root' })
export class RenderModificationsService {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly dates = inject(DateTimeService);

  /** The preview uses smaller files than the final result. */
  buildModifications(post: VimblyPost, club: ClubRecord, forPreview: boolean): Modifications {
    const data = <T extends Parameters<typeof sectionOf>[1]>(type: T) => sectionOf(post, type)?.data;
    const players = data('Players');
    const captions = data('Captions');
    const title = data('VideoTitle');
    return {
      output_format: post.playMode === 'play' ? 'mp4' : 'png',
      'clubName.text': club.title,
      // Used until a match or a team is chosen.
      'teamName.text': club.title,
      'clubCrest.source': club.branding.logo ? this.toAbsoluteUrl(club.branding.logo) : '',
      ...branding(post, data('Branding')),
      ...this.describeLayout(data('Layout')),
      ...this.describeMatch(data('EventInfo')),
      ...this.describeEvents(data('Events')),
      ...(players && this.describePlayers(players, post, forPreview)),
      ...this.describeProfile(post, forPreview),
      ...this.describeMediaSection(post, forPreview),
      ...this.describeSponsors(post),
      ...(title && {
        'title.text': title.showIntro === false ? '' : title.title,
        'about.text': title.about ?? '',
        'website.text': title.website ?? '',
      }),
      ...(captions && { 'Captions.elements': createCaptionRows(captions.captions) }),
    };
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

  /** For example "Haddad 12, 40 · Okafor 77" */
  private formatScorers({ statistics = [] }: EventInfoModifications, style: VimblyEventInfoData): string {
    const goals = new Map<string, string[]>();
    for (const goal of statistics.filter(isGoal)) {
      const contact = goal.userAccountId ? this.addressBook.getContactSync(goal.userAccountId) : undefined;
      if (!contact) continue;
      const name = formatName(contact, style, '').trim().replace(/\s+/g, ' ');
      goals.set(name, [...(goals.get(name) ?? []), String(goal.time)]);
    }
    return (
      [...goals]
        // Non-breaking spaces keep a name and its minutes on one line.
        .map(([name, minutes]) =>
          [name, minutes.filter(Boolean).join(',\u00a0')].filter(Boolean).join('\u00a0'),
        )
        .join('\u00a0· ')
    );
  }

  private describeEvents(data?: {
    eventsList?: VimblyEventEntry[];
    subHeading?: string;
    showDayWithTime?: boolean;
  }): Modifications {
    if (!data) return {};
    const rows = (data.eventsList ?? []).flatMap(({ type, subtitle, eventFixture: event }, index) => {
      if (type === 'subtitle')
        return [
          createComposition(`EventRow${index}`, index + 1, [
            text(`EventSubtitle${index}`, 1, subtitle ?? ''),
          ]),
        ];
      if (!event || event.sectionHidden) return [];

      const { startDate, matchTime, homeFixture, homeScore, awayScore } = event;
      const scores = [scoreText(homeScore), scoreText(awayScore)];
      if (homeFixture === 'Away') {
        scores.reverse();
      }
      const words: [string, string][] = [
        ['EventDay', this.dates.toFormat(startDate, 'ccc d')],
        [
          'EventTime',
          matchTime > 0
            ? this.dates.toFormat(matchTime, 'HH:mm')
            : this.language.text('Vimbly.builder.components.tbc'),
        ],
        ['EventTeam', event.teamName ?? event.contactLabels?.[0]?.name ?? ''],
        ['EventOpponent', event.opponent || event.title],
        ['EventScore', hasMatchResult(event) && scores.some(Boolean) ? scores.join('–') : ''],
        ['EventHomeAway', homeFixture],
        [
          'EventPlace',
          homeFixture === 'Unknown'
            ? ''
            : this.language.text(`Vimbly.builder.components.homeAway.${homeFixture}`),
        ],
      ];
      const elements = words.map(([name, value], place) => text(name + index, place + 1, value));
      return [createComposition(`EventRow${index}`, index + 1, elements)];
    });
    return {
      'date.text': data.subHeading ?? '',
      'Events.elements': rows,
      'Events.showDay': String(data.showDayWithTime !== false),
    };
  }

  private describePlayers(data: VimblyPlayersData, post: VimblyPost, forPreview: boolean): Modifications {
    const style: RowStyle = {
      settings: data,
      format: post.format,
      captain: this.language.text('captAbrev'),
      photo: (person) => this.describePortrait(person, forPreview),
    };
    return {
      'Players.elements': playerRows(data.teamsheet ?? [], style),
      'SubsStaff.elements': staffRows(data.subStaff ?? [], style),
      'staffHeading.text': data.staffHeading ?? '',
      ...(post.type === 'squad' && { 'Players.duration': data.profileDuration ?? 2.5 }),
    };
  }

  private describePortrait(
    { clubMedia, mediaSettings, contact, userAccountId = 0 }: VimblyTeamsheetPerson,
    forPreview: boolean,
  ): Modifications | undefined {
    if (clubMedia) return this.describeMedia('', clubMedia, mediaSettings, forPreview);
    const known =
      contact ?? (userAccountId ? this.addressBook.getContactSync(userAccountId, true) : undefined);
    const { hasProfileImage, portraitSource } = known && !hasRefusedPhotos(known) ? known : {};
    return hasProfileImage && portraitSource ? { source: this.toAbsoluteUrl(portraitSource) } : undefined;
  }

  private describeProfile(post: VimblyPost, forPreview: boolean): Modifications {
    const player = sectionOf(post, 'Profile')?.data.modifications;
    if (!player) return {};
    const { clubMedia, mediaSettings, firstName, lastName } = player;
    return {
      // If the person has only one name, it is shown in the large font.
      'firstName.text': lastName && firstName,
      'lastName.text': lastName || firstName,
      'shirtNumber.text': player.shirtNumber ?? '',
      'tagLine.text': player.tagLine ?? '',
      ...(clubMedia && {
        'Media.visible': 'true',
        ...this.describeMedia('Media', clubMedia, mediaSettings, forPreview),
        // The duration of the video within the graphic, not of the whole graphic.
        ...(mediaSettings?.duration && { 'Media.duration': `${mediaSettings.duration} s` }),
      }),
    };
  }

  private describeLayout(layout?: VimblyLayoutData): Modifications {
    if (!layout) return {};
    const { headlinePosition = 0, headlineScale = 100, alignment } = layout;
    return {
      'headline.text': layout.showHeadline === false ? '' : (layout.headline ?? ''),
      ...(headlinePosition && { 'headline.y': `${headlinePosition}%` }),
      ...(headlineScale !== 100 && { 'headline.y_scale': `${headlineScale}%` }),
      ...(alignment && { 'headline.x_alignment': alignment === 'Right' ? '100%' : '0%' }),
      ...(layout.title && { 'teamName.text': layout.title }),
      ...(layout.hasIntro && {
        'introHeadline.text': layout.showIntro ? (layout.introHeadline ?? '') : '',
        'introSubHeading.text': layout.showIntro ? (layout.introSubHeading ?? '') : '',
      }),
    };
  }

  private describeSponsors(post: VimblyPost): Modifications {
    const data = sectionOf(post, 'Sponsors')?.data;
    const shown = data?.showSponsors ? (data.sponsorsList ?? []) : [];
    const marks = shown.map(({ sponsorImage, sponsorName }, index) =>
      sponsorImage
        ? [`Sponsor${index + 1}.source`, this.toAbsoluteUrl(sponsorImage)]
        : [`Sponsor${index + 1}.text`, sponsorName],
    );
    return {
      'Sponsors.visible': String(!!shown.length),
      'Sponsors.placement': sponsorPlacementOf(post),
      ...Object.fromEntries(marks),
    };
  }

  private describeMediaSection(post: VimblyPost, forPreview: boolean): Modifications {
    const data = sectionOf(post, 'Media')?.data;
    if (!data) return {};
    if (data.multipleMaxLength) return this.describeMediaList(data, forPreview);

    const { mediaPlacement, clubMedia, mediaSettings, showAsPolaroid, filePathMp4 } = data;
    if (filePathMp4 && !clubMedia) {
      const source = this.toAbsoluteUrl(filePathMp4);
      return {
        'Media.visible': 'true',
        'Media.source': source,
        ...describePosition('Media', true, mediaSettings),
      };
    }

    const visible = (media: boolean, background: boolean) => ({
      'Media.visible': String(media),
      'BackgroundImage.visible': String(background),
      'BGSecondaryColour.visible': String(!background),
    });
    if (mediaPlacement === 'None') return visible(false, false);
    if (mediaPlacement === 'Foreground' && showAsPolaroid) {
      const { polaroidFormat = 'Landscape' } = data;
      const [frame, picture] = [`Polaroid_${polaroidFormat}`, `PolaroidImage_${polaroidFormat}`];
      return {
        ...visible(false, false),
        [`${frame}.visible`]: 'true',
        [`${frame}.clip`]: 'true',
        [`${frame}.duration`]: `${roundToHundredths(post.durationWithoutSponsors - 1.32)} s`,
        ...(clubMedia && this.describeMedia(picture, clubMedia, mediaSettings, forPreview)),
      };
    }
    if (mediaPlacement === 'Foreground') {
      return {
        ...visible(true, false),
        ...(clubMedia && this.describeMedia('Media', clubMedia, mediaSettings, forPreview)),
      };
    }
    if (mediaPlacement === 'Background' && clubMedia) {
      return {
        ...visible(false, true),
        ...this.describeMedia('BackgroundImage', clubMedia, mediaSettings, forPreview),
      };
    }
    return { 'Media.visible': 'false' };
  }

  /** Several pictures and videos, which are shown one after another. */
  private describeMediaList({ mediaList = [] }: VimblyMediaSectionData, forPreview: boolean): Modifications {
    const rows = mediaList.flatMap(({ clubMedia, mediaSettings, caption }, index) => {
      if (!clubMedia) return [];
      const photo = {
        ...createComposition(`Photo${index}`, index + 1, [text(`PhotoCaption${index}`, 2, caption)]),
        duration: mediaSettings.duration ?? 4,
      };
      return [{ ...photo, ...this.describeMedia('', clubMedia, mediaSettings, forPreview) }];
    });
    return { 'Photos.elements': rows };
  }

  /** The modifications for a picture or video in a layer, with the person's settings. */
  private describeMedia(
    layer: string,
    item: ClubMedia,
    settings: Partial<VimblyMediaSettings> = {},
    forPreview: boolean,
  ): Modifications {
    const isVideo = item.mimeType.includes('video');
    const { maskFilename } = settings;
    return {
      [layerProperty(layer, 'source')]: this.getMediaUrl(
        item,
        forPreview && (isVideo || layer !== 'BackgroundImage'),
      ),
      ...describePosition(layer, isVideo, settings),
      ...(maskFilename && { [layerProperty(layer, 'mask_source')]: this.toAbsoluteUrl(maskFilename) }),
    };
  }

  private getMediaUrl(item: ClubMedia, forPreview: boolean): string {
    return `${Environment.mediaStorage}/${this.clubMedia.isSafariSwapper(forPreview, item)}`;
  }

  private toAbsoluteUrl(path: string): string {
    return new URL(toMediaUrl(path), Environment.mediaHost).href;
  }
}

/** The elements of a list have no layer, because they contain the property directly. */
const layerProperty = (layer: string, property: string) => (layer ? `${layer}.${property}` : property);

/** The position of a picture or video in its layer, and the settings for playing a video. */
function describePosition(
  layer: string,
  isVideo: boolean,
  settings: Partial<VimblyMediaSettings> = {},
): Modifications {
  const key = (property: string) => layerProperty(layer, property);
  const { positionX, positionY, mediaScale, brightness, volume, videoStart } = settings;
  const isBehind = layer === 'BackgroundImage';
  return {
    ...(brightness && { [key('color_filter')]: 'brighten', [key('color_filter_value')]: `${brightness}%` }),
    // Zero has to be sent, too. Otherwise the template would use its own position.
    ...(mediaScale !== undefined && {
      [key('x_scale')]: `${mediaScale}%`,
      [key('y_scale')]: `${mediaScale}%`,
    }),
    ...(positionX !== undefined && { [key('x')]: `${positionX}%` }),
    ...(positionY !== undefined && { [key('y')]: `${positionY}%` }),
    ...(isVideo && !isBehind && { [key('type')]: 'video' }),
    ...(volume !== undefined && (isVideo || isBehind) && { [key('volume')]: `${volume}%` }),
    ...(isVideo && videoStart && { [key('trim_start')]: `${videoStart} s` }),
  };
}

const roundToHundredths = (value: number) => Math.round(value * 100) / 100;

function branding({ type }: VimblyPost, data: VimblyBrandingData = {}): Modifications {
  const { colours, background = 'white', showStripes } = data;
  if (!colours) return {};
  const own: Record<string, string> = { primary: colours.primary, secondary: colours.secondary };
  const chosen = own[background] ?? { white: '#ffffff', black: '#0d100e' }[background];
  return {
    ...Object.fromEntries(Object.entries(colours).map(([name, colour]) => [`${name}.fill_color`, colour])),
    ...(type === 'squad' && { 'Background.fill_color': chosen }),
    ...(showStripes === false && { 'Stripes.visible': 'false' }),
  };
}

/** Creates captions that appear one after another. */
function createCaptionRows(captions: readonly { caption: string; duration: number; height: number }[]) {
  let time = 0;
  return captions.flatMap(({ caption, duration, height }, index) => {
    if (!caption.trim()) return [];
    const row = {
      ...text(`Caption${index}`, index + 1, caption),
      time: `${time} s`,
      duration,
      rows: height,
    };
    time += duration;
    return [row];
  });
}
