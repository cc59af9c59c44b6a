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
import { composition, nameText, playerRows, type RowStyle, staffRows, text } from './player-rows';
import { sectionOf, sponsorPlacementOf } from './sections';

type Changes = Record<string, unknown>;

/** Converts a post into the modifications of its template, for the render service. */
@Injectable({ providedIn: 'root' })
export class RenderModificationsService {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly dates = inject(DateTimeService);

  /** The preview uses smaller files than the final result. */
  build(post: VimblyPost, club: ClubRecord, forPreview: boolean): Changes {
    const data = <T extends Parameters<typeof sectionOf>[1]>(type: T) => sectionOf(post, type)?.data;
    const players = data('Players');
    const captions = data('Captions');
    const title = data('VideoTitle');
    return {
      output_format: post.playMode === 'play' ? 'mp4' : 'png',
      'clubName.text': club.title,
      // Used until a match or a team is chosen.
      'teamName.text': club.title,
      'clubCrest.source': club.branding.logo ? this.absolute(club.branding.logo) : '',
      ...branding(post, data('Branding')),
      ...this.layout(data('Layout')),
      ...this.match(data('EventInfo')),
      ...this.events(data('Events')),
      ...(players && this.players(players, post, forPreview)),
      ...this.profile(post, forPreview),
      ...this.mediaSection(post, forPreview),
      ...this.sponsors(post),
      ...(title && {
        'title.text': title.showIntro === false ? '' : title.title,
        'about.text': title.about ?? '',
        'website.text': title.website ?? '',
      }),
      ...(captions && { 'Captions.elements': captionRows(captions.captions) }),
    };
  }

  private match(info?: VimblyEventInfoData): Changes {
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
      'scorers.text': parseCricketScore(match.homeScore)?.override?.sentence || this.scorers(match, info),
    };
  }

  /** For example "Haddad 12, 40 · Okafor 77" */
  private scorers({ statistics = [] }: EventInfoModifications, style: VimblyEventInfoData): string {
    const goals = new Map<string, string[]>();
    for (const goal of statistics.filter(isGoal)) {
      const contact = goal.userAccountId ? this.addressBook.getContactSync(goal.userAccountId) : undefined;
      if (!contact) continue;
      const name = nameText(contact, style, '').trim().replace(/\s+/g, ' ');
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

  private events(data?: {
    eventsList?: VimblyEventEntry[];
    subHeading?: string;
    showDayWithTime?: boolean;
  }): Changes {
    if (!data) return {};
    const rows = (data.eventsList ?? []).flatMap(({ type, subtitle, eventFixture: event }, index) => {
      if (type === 'subtitle')
        return [
          composition(`EventRow${index}`, index + 1, [text(`EventSubtitle${index}`, 1, subtitle ?? '')]),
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
      return [composition(`EventRow${index}`, index + 1, elements)];
    });
    return {
      'date.text': data.subHeading ?? '',
      'Events.elements': rows,
      'Events.showDay': String(data.showDayWithTime !== false),
    };
  }

  private players(data: VimblyPlayersData, post: VimblyPost, forPreview: boolean): Changes {
    const style: RowStyle = {
      settings: data,
      format: post.format,
      captain: this.language.text('captAbrev'),
      photo: (person) => this.portrait(person, forPreview),
    };
    return {
      'Players.elements': playerRows(data.teamsheet ?? [], style),
      'SubsStaff.elements': staffRows(data.subStaff ?? [], style),
      'staffHeading.text': data.staffHeading ?? '',
      ...(post.type === 'squad' && { 'Players.duration': data.profileDuration ?? 2.5 }),
    };
  }

  private portrait(
    { clubMedia, mediaSettings, contact, userAccountId = 0 }: VimblyTeamsheetPerson,
    forPreview: boolean,
  ): Changes | undefined {
    if (clubMedia) return this.medium('', clubMedia, mediaSettings, forPreview);
    const known =
      contact ?? (userAccountId ? this.addressBook.getContactSync(userAccountId, true) : undefined);
    const { hasProfileImage, portraitSource } = known && !hasRefusedPhotos(known) ? known : {};
    return hasProfileImage && portraitSource ? { source: this.absolute(portraitSource) } : undefined;
  }

  private profile(post: VimblyPost, forPreview: boolean): Changes {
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
        ...this.medium('Media', clubMedia, mediaSettings, forPreview),
        // The duration of the video within the graphic, not of the whole graphic.
        ...(mediaSettings?.duration && { 'Media.duration': `${mediaSettings.duration} s` }),
      }),
    };
  }

  private layout(layout?: VimblyLayoutData): Changes {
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

  private sponsors(post: VimblyPost): Changes {
    const data = sectionOf(post, 'Sponsors')?.data;
    const shown = data?.showSponsors ? (data.sponsorsList ?? []) : [];
    const marks = shown.map(({ sponsorImage, sponsorName }, index) =>
      sponsorImage
        ? [`Sponsor${index + 1}.source`, this.absolute(sponsorImage)]
        : [`Sponsor${index + 1}.text`, sponsorName],
    );
    return {
      'Sponsors.visible': String(!!shown.length),
      'Sponsors.placement': sponsorPlacementOf(post),
      ...Object.fromEntries(marks),
    };
  }

  private mediaSection(post: VimblyPost, forPreview: boolean): Changes {
    const data = sectionOf(post, 'Media')?.data;
    if (!data) return {};
    if (data.multipleMaxLength) return this.mediaList(data, forPreview);

    const { mediaPlacement, clubMedia, mediaSettings, showAsPolaroid, filePathMp4 } = data;
    if (filePathMp4 && !clubMedia) {
      const source = this.absolute(filePathMp4);
      return { 'Media.visible': 'true', 'Media.source': source, ...placed('Media', true, mediaSettings) };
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
        [`${frame}.duration`]: `${round(post.durationWithoutSponsors - 1.32)} s`,
        ...(clubMedia && this.medium(picture, clubMedia, mediaSettings, forPreview)),
      };
    }
    if (mediaPlacement === 'Foreground') {
      return {
        ...visible(true, false),
        ...(clubMedia && this.medium('Media', clubMedia, mediaSettings, forPreview)),
      };
    }
    if (mediaPlacement === 'Background' && clubMedia) {
      return {
        ...visible(false, true),
        ...this.medium('BackgroundImage', clubMedia, mediaSettings, forPreview),
      };
    }
    return { 'Media.visible': 'false' };
  }

  /** Several pictures and videos, which are shown one after another. */
  private mediaList({ mediaList = [] }: VimblyMediaSectionData, forPreview: boolean): Changes {
    const rows = mediaList.flatMap(({ clubMedia, mediaSettings, caption }, index) => {
      if (!clubMedia) return [];
      const photo = {
        ...composition(`Photo${index}`, index + 1, [text(`PhotoCaption${index}`, 2, caption)]),
        duration: mediaSettings.duration ?? 4,
      };
      return [{ ...photo, ...this.medium('', clubMedia, mediaSettings, forPreview) }];
    });
    return { 'Photos.elements': rows };
  }

  /** The modifications for a picture or video in a layer, with the person's settings. */
  private medium(
    layer: string,
    item: ClubMedia,
    settings: Partial<VimblyMediaSettings> = {},
    forPreview: boolean,
  ): Changes {
    const isVideo = item.mimeType.includes('video');
    const { maskFilename } = settings;
    return {
      [keyOf(layer, 'source')]: this.source(item, forPreview && (isVideo || layer !== 'BackgroundImage')),
      ...placed(layer, isVideo, settings),
      ...(maskFilename && { [keyOf(layer, 'mask_source')]: this.absolute(maskFilename) }),
    };
  }

  private source(item: ClubMedia, forPreview: boolean): string {
    return `${Environment.mediaStorage}/${this.clubMedia.isSafariSwapper(forPreview, item)}`;
  }

  private absolute(path: string): string {
    return new URL(toMediaUrl(path), Environment.mediaHost).href;
  }
}

/** The elements of a list have no layer, because they contain the property directly. */
const keyOf = (layer: string, property: string) => (layer ? `${layer}.${property}` : property);

/** The position of a picture or video in its layer, and the settings for playing a video. */
function placed(layer: string, isVideo: boolean, settings: Partial<VimblyMediaSettings> = {}): Changes {
  const key = (property: string) => keyOf(layer, property);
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

const round = (value: number) => Math.round(value * 100) / 100;

function branding({ type }: VimblyPost, data: VimblyBrandingData = {}): Changes {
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
function captionRows(captions: readonly { caption: string; duration: number; height: number }[]) {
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
