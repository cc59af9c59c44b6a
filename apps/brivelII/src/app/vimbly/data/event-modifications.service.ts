import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { firstKnown } from '@common/first-known';
import type { EventFixture } from '@common/wire/events';
import type { EventInfoModifications, VimblyEventInfoData } from '@common/wire/vimbly';

/** Tells a match of the club as a graphic shows it. */
@Injectable({ providedIn: 'root' })
export class EventModificationsService {
  private readonly labels = inject(ContactLabelService);
  private readonly competitions = inject(CompetitionsService);

  async getEventModifications(event: EventFixture): Promise<EventInfoModifications> {
    const { locationAddress, matchLocation, competitionId, contactLabelIds } = event;
    const competition =
      competitionId > -1
        ? (await firstKnown(this.competitions.watchCompetitions)).find(
            (one) => one.competitionId === competitionId,
          )?.title
        : '';
    const labels = await firstKnown(this.labels.allContactLabels);
    const place = locationAddress
      ? [locationAddress.venueName, matchLocation].filter(Boolean).join(', ')
      : matchLocation;
    return {
      platformData: event.platformData,
      homeScore: event.homeScore,
      awayScore: event.awayScore,
      statistics: event.statistics,
      opponent: event.opponent,
      startDate: event.startDate,
      matchTime: event.matchTime,
      homeFixture: event.homeFixture,
      teamName: labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name ?? '',
      location: place || ' ',
      competition: competition ?? '',
    };
  }

  /** The section's data for a match. */
  async chosen(event: EventFixture): Promise<VimblyEventInfoData> {
    return {
      eventFixtureId: event.eventFixtureId,
      eventFixture: event,
      modifications: await this.getEventModifications(event),
    };
  }
}
