import { type ApplicationRef, inject, Injectable } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ShareToService } from '@app/shared/data/share-to.service';
import { PublishedPeopleService } from '@app/vimbly/data/published-people.service';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import { type ChartType, type LeagueRow, startOfDay } from './fitness-league';

/** Leaves time to load the photos on the card. */
const PHOTO_LOADING_MS = 2000;

/** The best three members of a week. */
export function podium(rows: readonly LeagueRow[], type: ChartType) {
  const [gold, silver, bronze] = rows.slice(0, 3).map((row) => (row[type] > 0 ? row : undefined));
  return {
    ...(gold && { gold: gold.contact, goldScore: gold[type] }),
    ...(silver && { silver: silver.contact, silverScore: silver[type] }),
    ...(bronze && { bronze: bronze.contact, bronzeScore: bronze[type] }),
  };
}

/** Shares an image with the best three members of a team. */
@Injectable({ providedIn: 'root' })
export class ShareLeagueService {
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);
  private readonly published = inject(PublishedPeopleService);
  private readonly sharing = inject(ShareToService);

  async share(
    contactLabel: ContactLabel,
    rows: readonly LeagueRow[],
    type: ChartType,
    start: number,
    application: ApplicationRef,
  ): Promise<void> {
    const winners = podium(rows, type);
    const shown = [winners.gold, winners.silver, winners.bronze].flatMap((winner) => winner ?? []);
    const photographed = shown.filter(({ hasProfileImage }) => hasProfileImage);
    const ids = (people: typeof shown) => people.map(({ userAccountId }) => userAccountId);
    const about = { isMade: true, photographed: ids(photographed) };
    if (!(await this.published.mayShow(ids(shown), about))) return;

    const format = (time: number, as: string) => this.dates.toFormat(time, as);
    const dates = `${format(start, 'd LLL')} - ${format(startOfDay(start, 6), 'd LLL yy')}`;
    const results = { contactLabel, dates, ...winners };
    const draw = async () => {
      const drawn = await this.sharing.strivoLeaderBoard(results, type, application);
      await wait(PHOTO_LOADING_MS);
      return drawn;
    };
    const card = await this.loader.withLoader(draw, undefined, { offline: true });
    const loader = { dismiss: () => Promise.resolve() };
    await this.sharing.shareNow(card, `strivo_${contactLabel.name}`, loader);
  }
}
