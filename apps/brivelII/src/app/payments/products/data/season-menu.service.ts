/*
 * Opens the menu of a season, carries out the chosen action and tells the caller what to refresh.
 * Control runs from the offline check through loading the seasons to the menu, and then to one
 * private method or modal for each choice. The results of those modals are narrowed to a season,
 * "products" or "archived", and undefined means that the caller has nothing new to show. The
 * service keeps no state of its own between calls.
 */
import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { ClubSeason } from '@common/wire/payments/products';
import { concessionList, copyProducts, deferredLimits, seasonMenu } from '../products.screens';
import { ClubProductsService } from './club-products.service';
import type { ProductSection } from './product-sections';
import { ProductTeamsService } from './product-teams.service';
import { createProductsTable } from './products-table';
import { SeasonSettingsService } from './season-settings.service';

/** The season to show after the menu has closed, or what the user has changed. */
export type SeasonMenuResult = ClubSeason | 'products' | 'archived' | undefined;

/** The menu of a season, for example to copy its products or to archive it. */
@Service()
export class SeasonMenuService {
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  /**
   * This holds the function and not its result, so the rights are read each time the menu opens.
   */
  private readonly rights = inject(RightsService).rights;
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly teams = inject(ProductTeamsService);

  /**
   * Opens the menu. Returns the season to show now, "products" if the products have changed, or "archived" if the
   * season has ended.
   */
  async open(
    event: Event,
    currentSeason: ClubSeason | undefined,
    sections: readonly ProductSection[],
  ): Promise<SeasonMenuResult> {
    // Checked before anything is loaded or opened. When offline, the menu stays closed and the
    // caller gets undefined, just as if nothing had been chosen.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return undefined;

    const seasons = await this.products.getAllClubSeasons();
    if (!seasons) return undefined;

    // Groups count too, because a group without products is still listed in a section.
    const hasProducts = sections.some(({ allProducts, groups }) => allProducts.length || groups.length);
    const inputs = {
      seasonCount: seasons.length,
      showDeferred: hasProducts && this.rights().canEditProducts,
    };
    const choice = await this.modals.open(seasonMenu, inputs, { openedBy: event });
    // The cases must match the values with which the menu closes. Anything else, including
    // undefined, ends in the default and changes nothing.
    switch (choice) {
      case 'createNewSeason':
        return this.createSeason();
      case 'archiveSeason':
        return this.archiveSeason();
      case 'editSeason':
        // Editing and copying need a season to work on, so without a current one these choices do
        // nothing.
        return currentSeason ? this.editSeason(currentSeason) : undefined;
      case 'copyProducts':
        return currentSeason ? this.copyProductsInto(currentSeason, seasons) : undefined;
      case 'editConcessionList':
        await this.modals.open(concessionList, {}, sidePanel);
        return undefined;
      case 'download':
        // Writes the sections that the caller passed in; the products aren't loaded again for the
        // download.
        await this.downloadProducts(sections);
        return undefined;
      case 'setDeferredLimits':
        await this.modals.open(deferredLimits, {});
        return undefined;
      default:
        return undefined;
    }
  }

  /** Lets the user copy products from another season, because clubs sell mostly the same every year. */
  async copyProductsInto(currentSeason: ClubSeason, seasons: ClubSeason[]): Promise<'products' | undefined> {
    // Any truthy result of the modal counts as a change, and the caller then gets "products" as
    // the sign to refresh.
    const result = await this.modals.open(copyProducts, { currentSeason, seasons });
    return result ? 'products' : undefined;
  }

  private async editSeason(season: ClubSeason): Promise<ClubSeason | undefined> {
    // The editor gets a shallow copy, so replacing a field there leaves the caller's season as it
    // was. A cancelled edit comes back as false and is turned into undefined.
    const editedSeason = await this.seasonSettings.createEditClubSeason({ ...season });
    return editedSeason || undefined;
  }

  private async archiveSeason(): Promise<'archived' | undefined> {
    // The settings service returns false both when the user cancels and when there is no other
    // active season to move on to.
    const isArchived = await this.seasonSettings.archiveSeason();
    return isArchived ? 'archived' : undefined;
  }

  private async createSeason(): Promise<ClubSeason | undefined> {
    const translate = (key: string) => this.language.text(`clubProducts.newSeason.${key}`);
    // The header and button are passed as keys, but the message is joined from three texts and so
    // has to be looked up here first.
    const isConfirmed = await this.alerts.confirm(
      'clubProducts.newSeason.header',
      markup`${translate('message')}<br /><br />${translate('support')}<br /><br />${translate('note')}`,
      'clubProducts.continue',
    );
    if (!isConfirmed) return undefined;

    // Without an argument the editor starts a new season instead of changing an existing one.
    const newSeason = await this.seasonSettings.createEditClubSeason();
    return newSeason || undefined;
  }

  private async downloadProducts(sections: readonly ProductSection[]): Promise<void> {
    // The labels must have arrived before the table is built, because the formatters are called
    // synchronously and can't wait for them.
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const { header, rows } = createProductsTable(sections, {
      // Ids without a label are skipped: if only the first of two ids is known, the cell holds
      // that one name without a comma.
      formatTeams: (ids) => this.teams.getTeamNames(ids, labels).join(', '),
      formatDate: (time) => this.dates.toFormat(time, 'dd/MM/yy'),
    });
    // The time in milliseconds gives repeated downloads different file names.
    await this.downloads.makeCVS(header, rows, `club_products${Date.now()}`);
  }
}
