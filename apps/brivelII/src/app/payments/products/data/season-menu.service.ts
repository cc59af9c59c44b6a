import { inject, Injectable } from '@angular/core';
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
import { concessionList, copyProducts, deferredLimits, productOptions } from '../products.screens';
import { ClubProductsService } from './club-products.service';
import type { ProductSection } from './product-sections';
import { ProductTeamsService } from './product-teams.service';
import { productsTable } from './products-table';
import { SeasonSettingsService } from './season-settings.service';

/** The menu of a season, for example to copy its products or to archive it. */
@Injectable({ providedIn: 'root' })
export class SeasonMenuService {
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly rights = inject(RightsService).rights;
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly teams = inject(ProductTeamsService);

  /**
   * Opens the menu. Returns the season to show now, "products" if the products have changed, or "archived" if the
   * season has ended.
   */
  async open(
    at: Event,
    current: ClubSeason | undefined,
    sections: readonly ProductSection[],
  ): Promise<ClubSeason | 'products' | 'archived' | undefined> {
    if ((await this.offlineCheck.checkNow()).offline) return undefined;

    const seasons = await this.cps.getAllClubSeasons();
    if (!seasons) return undefined;

    const hasProducts = sections.some(({ all, groups }) => all.length || groups.length);
    const inputs = {
      seasonCount: seasons.length,
      showDeferred: hasProducts && this.rights().canEditProducts,
    };
    const choice = await this.modals.open(productOptions, inputs, { openedBy: at });
    if (choice === 'createNewSeason') return this.createSeason();
    if (choice === 'editSeason' && current) {
      return (await this.seasonSettings.createEditClubSeason({ ...current })) || undefined;
    }
    if (choice === 'copyProducts' && current) return this.copyInto(current, seasons);
    if (choice === 'archiveSeason')
      return (await this.seasonSettings.archiveSeason()) ? 'archived' : undefined;

    if (choice === 'editConcessionList') {
      await this.modals.open(concessionList, {}, sidePanel);
    }
    if (choice === 'download') {
      await this.download(sections);
    }
    if (choice === 'setDeferredLimits') {
      await this.modals.open(deferredLimits, {});
    }
    return undefined;
  }

  /** Lets the user copy products from another season, because clubs sell mostly the same every year. */
  async copyInto(currentSeason: ClubSeason, seasons: ClubSeason[]): Promise<'products' | undefined> {
    return (await this.modals.open(copyProducts, { currentSeason, seasons })) && 'products';
  }

  private async createSeason(): Promise<ClubSeason | undefined> {
    const text = (key: string) => this.language.text(`clubProducts.newSeason.${key}`);
    const isSure = await this.alerts.confirm(
      'clubProducts.newSeason.header',
      markup`${text('message')}<br /><br />${text('support')}<br /><br />${text('note')}`,
      'clubProducts.continue',
    );
    return (isSure && (await this.seasonSettings.createEditClubSeason())) || undefined;
  }

  private async download(sections: readonly ProductSection[]): Promise<void> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const { header, rows } = productsTable(sections, {
      teamSentence: (ids) => this.teams.getTeamNames(ids, labels).join(', '),
      date: (time) => this.dates.toFormat(time, 'dd/MM/yy'),
    });
    await this.downloads.makeCVS(header, rows, `club_products${Date.now()}`);
  }
}
