import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { isArchivedSeason } from '@common/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { seasonEditor, seasonOptIn } from '../products.screens';
import { ClubProductsService } from './club-products.service';

/** Opens the modals in which administrators edit and archive seasons, and ask members whether they will stay. */
@Service()
export class SeasonSettingsService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);

  /** Opens the editor for a new season, or for the given one. Returns false if the user cancels. */
  async createEditClubSeason(clubSeason?: ClubSeason): Promise<ClubSeason | false> {
    const savedSeason = await this.modals.open(seasonEditor, { clubSeason });
    return savedSeason ?? false;
  }

  /**
   * Lets an administrator ask members whether they will stay for a season. Returns the updated club, or false if
   * nothing was saved.
   */
  async editSeasonOptIn(club: string, clubSeason: ClubSeason): Promise<ClubRecord | false> {
    const [currentClub, seasons] = await this.loader.withLoader(() =>
      Promise.all([
        this.account.getLatestDravoVoucher(club),
        this.products.getAllClubSeasons({ force: true }),
      ]),
    );
    if (!currentClub) return false;

    const inputs = { currentClub, clubSeason, seasons: seasons || [clubSeason] };
    const isSaved = await this.modals.open(seasonOptIn, inputs);
    if (!isSaved) return false;

    const updatedClub = await this.account.getLatestDravoVoucher(club);
    return updatedClub ?? false;
  }

  /** Lets the user end a season and begin the next one. Returns whether that was done. */
  async archiveSeason(): Promise<boolean> {
    const seasons = await this.products.getAllClubSeasons({ force: true });
    // An archived season can't follow the current one, so the club first has to create another season.
    const activeSeasons = (seasons || []).filter((season) => !isArchivedSeason(season));
    if (activeSeasons.length === 1) {
      void this.alerts.showMessage('clubProducts.archive.header', 'clubProducts.archive.message', 'Ok', {
        subHeader: 'clubProducts.archive.first',
      });
      return false;
    }

    const { seasonArchive } = await import('@app/members-center/members-center.screens');
    const result = await this.modals.open(seasonArchive, {});
    return result === 'reload';
  }
}
