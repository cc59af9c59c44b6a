import { type ApplicationRef, inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { type LeaderboardResults, ShareToService } from '@app/shared/data/share-to.service';
import { PublishedPeopleService } from '@app/vimbly/data/published-people.service';
import { wait } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { type ChartType, type LeagueRow, startOfDay } from './fitness-league';

/** How long to wait until the photos on the card are loaded. */
const PHOTO_LOADING_MS = 2000;

type Podium = Omit<LeaderboardResults, 'contactLabel' | 'dates'>;

/** The best three members of a week. */
export function findWinners(rows: readonly LeagueRow[], type: ChartType): Podium {
  const [first, second, third] = rows;
  const podium: Podium = {};
  if (first && first[type] > 0) {
    podium.gold = first.contact;
    podium.goldScore = first[type];
  }
  if (second && second[type] > 0) {
    podium.silver = second.contact;
    podium.silverScore = second[type];
  }
  if (third && third[type] > 0) {
    podium.bronze = third.contact;
    podium.bronzeScore = third[type];
  }
  return podium;
}

/** Shares an image with the best three members of a team. */
@Service()
export class ShareLeagueService {
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);
  private readonly published = inject(PublishedPeopleService);
  private readonly sharing = inject(ShareToService);

  async share(
    contactLabel: ContactLabel,
    rows: readonly LeagueRow[],
    type: ChartType,
    startOfWeek: number,
    application: ApplicationRef,
  ): Promise<void> {
    const winners = findWinners(rows, type);
    const canPublish = await this.confirmPublication(winners);
    if (!canPublish) return;

    const results = { contactLabel, dates: this.describeWeek(startOfWeek), ...winners };
    const drawCard = async () => {
      const card = await this.sharing.strivoLeaderBoard(results, type, application);
      await wait(PHOTO_LOADING_MS);
      return card;
    };
    const card = await this.loader.withLoader(drawCard, undefined, { offline: true });
    // `shareNow()` closes a loading indicator, but this one is already closed.
    const alreadyClosedLoader = { dismiss: () => Promise.resolve() };
    await this.sharing.shareNow(card, `strivo_${contactLabel.name}`, alreadyClosedLoader);
  }

  /**
   * Checks whether the winners have agreed to be published, and warns if one hasn't. Returns false if the image
   * shouldn't be shared.
   */
  private confirmPublication({ gold, silver, bronze }: Podium): Promise<boolean> {
    const winners = [gold, silver, bronze].flatMap((winner) => winner ?? []);
    const winnersWithPhoto = winners.filter(({ hasProfileImage }) => hasProfileImage);
    const idsOf = (people: Contact[]) => people.map(({ userAccountId }) => userAccountId);
    return this.published.confirmPublication(idsOf(winners), {
      isSharing: true,
      canChangePeople: false,
      photographedIds: idsOf(winnersWithPhoto),
    });
  }

  /** For example "3 Jun - 9 Jun 24". */
  private describeWeek(monday: number): string {
    const firstDay = this.dates.toFormat(monday, 'd LLL');
    const lastDay = this.dates.toFormat(startOfDay(monday, 6), 'd LLL yy');
    return `${firstDay} - ${lastDay}`;
  }
}
