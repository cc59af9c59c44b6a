import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeepEqual } from '@common/merge-changes';
import { hasScore } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import type { EventInfoModifications, VimblyEventInfoData } from '@common/wire/vimbly';

type Words = EventInfoModifications;

/** What belongs together: whoever writes a score means both sides of it, and who scored. */
const parts: (keyof Words)[][] = [
  ...(['teamName', 'opponent', 'startDate', 'matchTime', 'homeFixture'] as const).map((field) => [field]),
  ['homeScore', 'awayScore', 'statistics'],
  ['location'],
  ['competition'],
];

/** Some matches have only a title, such as a tournament. */
export const opponentOf = ({ opponent, title }: Pick<EventFixture, 'opponent' | 'title'>): string =>
  opponent || title.replace(/^vs /, '');

/** Tells a match of the club as a graphic shows it. */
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

  /** The section's data for a match, which may have a result that only somebody's post tells. */
  async chosen(event: EventFixture, inCalendar = event): Promise<VimblyEventInfoData> {
    const modifications = await this.getEventModifications(event);
    const fromCalendar = inCalendar === event ? modifications : await this.getEventModifications(inCalendar);
    const { eventFixtureId } = event;
    return { eventFixtureId, eventFixture: event, modifications, fromCalendar };
  }

  /**
   * What the calendar had said, of a post that didn't keep it. Hardly anybody writes another time or place than theirs;
   * names may be their own, and so may a score.
   */
  assumed(written: Words, now: Words): Words {
    const { startDate, matchTime, homeFixture, location, homeScore, awayScore, statistics } = written;
    const score = hasScore(written) ? {} : { homeScore, awayScore, statistics };
    return { ...now, startDate, matchTime, homeFixture, location, ...score };
  }

  /** The match as it is `now`, with what somebody wrote themselves since it was `before`. */
  withOwn(before: Words, written: Words, now: Words): Words {
    const [known, own] = [this.shown(before), this.shown(written)];
    const kept = parts.filter((fields) => fields.some((field) => !isDeepEqual(known[field], own[field])));
    return { ...now, ...Object.fromEntries(kept.flat().map((field) => [field, written[field]])) };
  }

  /** A form knows the day and the hour, each for itself. */
  private shown(words: Words): Record<keyof Words, unknown> {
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
