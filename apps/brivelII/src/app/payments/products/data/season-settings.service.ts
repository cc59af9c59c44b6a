import { inject, Injectable } from '@angular/core';
import { seasonArchive } from '@app/members-center/members-center.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { isArchivedSeason } from '@common/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { seasonEditor, seasonOptIn } from '../products.screens';
import { ClubProductsService } from './club-products.service';

/** The club's seasons: when each is, and in which one members have to say whether they go on. */
@Injectable({ providedIn: 'root' })
export class SeasonSettingsService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);

  /** Makes a season, or changes the given one. False when the person turned back. */
  async createEditClubSeason(clubSeason?: ClubSeason): Promise<ClubSeason | false> {
    return (await this.modals.open(seasonEditor, { clubSeason })) ?? false;
  }

  /** Answers with the club as the server has it afterwards; false when nothing was to be changed, or known. */
  async editSeasonOptIn(club: string, clubSeason: ClubSeason): Promise<ClubRecord | false> {
    const [currentClub, seasons] = await this.loader.withLoader(() =>
      Promise.all([this.account.getLatestDravoVoucher(club), this.cps.getAllClubSeasons({ force: true })]),
    );
    if (!currentClub) return false;
    const inputs = { currentClub, clubSeason, seasons: seasons || [clubSeason] };
    const isSaved = await this.modals.open(seasonOptIn, inputs);
    return isSaved ? ((await this.account.getLatestDravoVoucher(club)) ?? false) : false;
  }

  /** Ends a season and begins a prepared one. True once that was done. */
  async archiveSeason(): Promise<boolean> {
    const seasons = await this.cps.getAllClubSeasons({ force: true });
    // Those of the past are no way on.
    if (seasons && seasons.filter((season) => !isArchivedSeason(season)).length === 1) {
      void this.alerts.tell('clubProducts.archive.header', 'clubProducts.archive.message', 'Ok', {
        subHeader: 'clubProducts.archive.first',
      });
      return false;
    }
    return (await this.modals.open(seasonArchive, {})) === 'reload';
  }
}
