import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeepEqual } from '@common/merge-changes';
import { hasScore } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import type { EventInfoModifications, VimblyEventInfoData } from '@common/wire/vimbly';

type MatchTexts = EventInfoModifications;

/**
 * Fields that belong together. If the user has changed one field of a group on the post, the whole group is no longer
 * updated from the calendar.
 */
const fieldGroups: (keyof MatchTexts)[][] = [
  ['teamName'],
  ['opponent'],
  ['startDate'],
  ['matchTime'],
  ['homeFixture'],
  ['homeScore', 'awayScore', 'statistics'],
  ['location'],
  ['competition'],
];

/** The opponent of a match. Some events, such as a tournament, only have a title. */
export const opponentOf = ({ opponent, title }: Pick<EventFixture, 'opponent' | 'title'>): string =>
  opponent || title.replace(/^vs /, '');

/** Converts a match of the club into the texts for a graphic. */
@Service()
export class EventModificationsService {
  private readonly labels = inject(ContactLabelService);
  private readonly competitions = inject(CompetitionsService);
  private readonly dates = inject(DateTimeService);

  async getEventModifications(event: EventFixture): Promise<EventInfoModifications> {
    const { locationAddress, matchLocation, competitionId, contactLabelIds } = event;
    const competition = await this.getCompetitionTitle(competitionId);
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const team = labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0]);
    const location = locationAddress
      ? [locationAddress.venueName, matchLocation].filter(Boolean).join(', ')
      : matchLocation;
    return {
      platformData: event.platformData,
      homeScore: event.homeScore,
      awayScore: event.awayScore,
      statistics: event.statistics,
      opponent: opponentOf(event),
      startDate: event.startDate,
      matchTime: event.matchTime,
      homeFixture: event.homeFixture,
      teamName: team?.name ?? '',
      location: location || ' ',
      competition,
    };
  }

  private async getCompetitionTitle(competitionId: number): Promise<string> {
    if (competitionId < 0) return '';
    const competitions = await firstDefinedValue(this.competitions.watchCompetitions);
    return competitions.find((competition) => competition.competitionId === competitionId)?.title ?? '';
  }

  /**
   * Creates the data of the builder's match section. If `event` contains a result that was entered only for this post,
   * `eventInCalendar` is the match without that result.
   */
  async createMatchData(event: EventFixture, eventInCalendar = event): Promise<VimblyEventInfoData> {
    const modifications = await this.getEventModifications(event);
    const fromCalendar =
      eventInCalendar === event ? modifications : await this.getEventModifications(eventInCalendar);
    return { eventFixtureId: event.eventFixtureId, eventFixture: event, modifications, fromCalendar };
  }

  /**
   * Older posts don't contain the texts that the calendar had when they were created. This guesses them. People rarely
   * change the time or place on a post, so these are taken from the post, and other texts from the calendar.
   */
  guessCalendarTexts(textsOnPost: MatchTexts, currentTexts: MatchTexts): MatchTexts {
    const { startDate, matchTime, homeFixture, location } = textsOnPost;
    const guessedTexts = { ...currentTexts, startDate, matchTime, homeFixture, location };
    const mayHaveTypedScore = hasScore(textsOnPost);
    // `guessedTexts` has the calendar's current score. If the post has another score, it counts as the user's own, and
    // is kept.
    if (mayHaveTypedScore) return guessedTexts;

    const { homeScore, awayScore, statistics } = textsOnPost;
    return { ...guessedTexts, homeScore, awayScore, statistics };
  }

  /** Returns the current texts of a match, with the changes that the user has made to them on the post. */
  mergeOwnChanges(originalTexts: MatchTexts, textsOnPost: MatchTexts, currentTexts: MatchTexts): MatchTexts {
    const original = this.toComparableTexts(originalTexts);
    const onPost = this.toComparableTexts(textsOnPost);
    const changedGroups = fieldGroups.filter((fields) =>
      fields.some((field) => !isDeepEqual(original[field], onPost[field])),
    );
    const changedFields = changedGroups.flat();
    const ownChanges = Object.fromEntries(changedFields.map((field) => [field, textsOnPost[field]]));
    return { ...currentTexts, ...ownChanges };
  }

  /**
   * Converts times into the texts that the form shows. Differences that nobody can see, such as seconds, then don't
   * count as changes.
   */
  private toComparableTexts(texts: MatchTexts): Record<keyof MatchTexts, unknown> {
    const format = (time: number, pattern: string) => (time > 0 ? this.dates.toFormat(time, pattern) : '');
    return {
      platformData: undefined,
      statistics: undefined,
      ...texts,
      startDate: format(texts.startDate, 'yyyy-MM-dd'),
      matchTime: format(texts.matchTime, 'HH:mm'),
      location: texts.location.trim(),
    };
  }
}
