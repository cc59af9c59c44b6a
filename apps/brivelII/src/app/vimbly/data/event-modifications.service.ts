import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeepEqual } from '@common/merge-changes';
import { hasScore } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import type { EventInfoModifications, VimblyEventInfoData } from '@common/wire/vimbly';

type MatchTexts = EventInfoModifications;

/** Fields that are changed together. If somebody edits a score, both sides' scores and the scorers are theirs. */
const fieldGroups: (keyof MatchTexts)[][] = [
  ...(['teamName', 'opponent', 'startDate', 'matchTime', 'homeFixture'] as const).map((field) => [field]),
  ['homeScore', 'awayScore', 'statistics'],
  ['location'],
  ['competition'],
];

/** Some events, such as a tournament, only have a title. */
export const opponentOf = ({ opponent, title }: Pick<EventFixture, 'opponent' | 'title'>): string =>
  opponent || title.replace(/^vs /, '');

/** Converts a match of the club into the texts for a graphic. */
@Injectable({ providedIn: 'root' })
export class EventModificationsService {
  private readonly labels = inject(ContactLabelService);
  private readonly competitions = inject(CompetitionsService);
  private readonly dates = inject(DateTimeService);

  async getEventModifications(event: EventFixture): Promise<EventInfoModifications> {
    const { locationAddress, matchLocation, competitionId, contactLabelIds } = event;
    const competition =
      competitionId > -1
        ? (await firstDefinedValue(this.competitions.watchCompetitions)).find(
            (one) => one.competitionId === competitionId,
          )?.title
        : '';
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const place = locationAddress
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
      teamName: labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name ?? '',
      location: place || ' ',
      competition: competition ?? '',
    };
  }

  /** The data of the builder's match section. `event` may contain a result that was entered only for this post. */
  async createMatchData(event: EventFixture, inCalendar = event): Promise<VimblyEventInfoData> {
    const modifications = await this.getEventModifications(event);
    const fromCalendar = inCalendar === event ? modifications : await this.getEventModifications(inCalendar);
    const { eventFixtureId } = event;
    return { eventFixtureId, eventFixture: event, modifications, fromCalendar };
  }

  /**
   * Guesses the calendar's data for older posts, which didn't store it. People rarely change the time or place on a
   * post, so those are taken from the post. Names and scores may be their own.
   */
  guessCalendarTexts(written: MatchTexts, now: MatchTexts): MatchTexts {
    const { startDate, matchTime, homeFixture, location, homeScore, awayScore, statistics } = written;
    const score = hasScore(written) ? {} : { homeScore, awayScore, statistics };
    return { ...now, startDate, matchTime, homeFixture, location, ...score };
  }

  /** Returns the current match, with the changes that the person made on the post since `before`. */
  mergeOwnChanges(before: MatchTexts, written: MatchTexts, now: MatchTexts): MatchTexts {
    const [known, own] = [this.toComparableTexts(before), this.toComparableTexts(written)];
    const kept = fieldGroups.filter((fields) =>
      fields.some((field) => !isDeepEqual(known[field], own[field])),
    );
    return { ...now, ...Object.fromEntries(kept.flat().map((field) => [field, written[field]])) };
  }

  /** Converts times into separate texts for day and hour, as in the form, to compare them. */
  private toComparableTexts(words: MatchTexts): Record<keyof MatchTexts, unknown> {
    const { startDate, matchTime, location } = words;
    const as = (time: number, format: string) => (time > 0 ? this.dates.toFormat(time, format) : '');
    return {
      platformData: undefined,
      statistics: undefined,
      ...words,
      startDate: as(startDate, 'yyyy-MM-dd'),
      matchTime: as(matchTime, 'HH:mm'),
      location: location.trim(),
    };
  }
}
