import { inject, Injectable } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { ClubSeason, Product, ProductTypeRecord } from '@common/wire/payments/products';
import { chooseProduct } from '../../invoices/invoices.screens';
import { ClubProductsService } from './club-products.service';

/** The match fees of a season. */
export interface MatchFees {
  season: ClubSeason;
  productTypes: ProductTypeRecord[];
  products: Product[];
  matchFeeProducts: Product[];
}

/** Finds the club's match fees, and lets the user choose one. */
@Injectable({ providedIn: 'root' })
export class MatchFeesService {
  private readonly products = inject(ClubProductsService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /** Whether the user has seen the explanation of match fees since the app was started. */
  seenHowToAssignMatchFeesToday = false;
  private endLastCheck?: () => void;

  /**
   * Returns the club's match fees, or only the one with the given id. If there are none, it explains how to create
   * them.
   */
  async checkHasMatchFees(stripeProductId?: number): Promise<MatchFees | false> {
    if ((await this.offlineCheck.checkNow()).offline) return false;

    this.endLastCheck?.();
    const ended = new Promise<'ended'>((end) => (this.endLastCheck = () => end('ended')));
    const fees = await this.loader.withLoader(() => Promise.race([this.findMatchFees(), ended]), undefined, {
      spinner: 'bubbles',
    });
    if (fees === 'ended') return false;

    this.endLastCheck = undefined;
    if (!fees) {
      if (fees === undefined) {
        await this.noMatchFeesSetup();
      }
      return false;
    }

    const given = fees.matchFeeProducts.filter((product) => product.stripeProductId === stripeProductId);
    return given.length ? { ...fees, matchFeeProducts: given } : fees;
  }

  async hasMatchFees(): Promise<boolean> {
    return !!(await this.findMatchFees());
  }

  /** Returns the match fee to use. If the club has several, the user chooses one. */
  async chooseMatchFee(
    stripeProductId?: number,
  ): Promise<{ matchFeeProductId: number; clubSeasonId: number } | false> {
    const fees = await this.checkHasMatchFees(stripeProductId);
    if (!fees) return false;

    const { matchFeeProducts, season } = fees;
    const [first] = matchFeeProducts;
    let chosen = matchFeeProducts.length === 1 ? first : undefined;
    if (chosen && stripeProductId) {
      const text = this.language.text('clubProducts.matchFeeSet');
      void this.toasts.presentToast(`${text}: ${chosen.title}`);
    }
    if (!chosen) {
      const inputs = { products: matchFeeProducts, productTypeId: ProductType.MatchFee, event: {} };
      const [id] = (await this.modals.open(chooseProduct, inputs, sidePanel))?.selectedProductIds ?? [];
      chosen = matchFeeProducts.find((product) => product.stripeProductId === id);
    }
    const matchFeeProductId = chosen?.currentStripeInvoiceProductId;
    return matchFeeProductId ? { matchFeeProductId, clubSeasonId: season.clubSeasonId } : false;
  }

  /**
   * Explains that the club has no match fees. Administrators can then create one, and others can contact an
   * administrator.
   */
  async noMatchFeesSetup(): Promise<void> {
    const isAdministrator = this.rights().clubAdmin;
    const way = { appPath: isAdministrator ? '/app/manage/products' : '/app/contacts/contactAdmins' };
    const go = isAdministrator ? 'clubProducts.goToClubProducts' : 'clubProducts.showMeAdmins';
    const message = isAdministrator ? 'clubProducts.productsMoreInfo' : 'clubProducts.contactClubAdmin';
    const ways = { go };
    if (await this.alerts.ask('clubProducts.noProductFound', message, ways)) {
      await this.pageOpener.open(way);
    }
  }

  /** Returns undefined if the club has no match fees, and false if a request failed, which shows a message. */
  private async findMatchFees(): Promise<MatchFees | false | undefined> {
    const [season, productTypes] = await Promise.all([
      this.products.getLatestClubSeason(),
      this.products.getProductTypes(),
    ]);
    if (season === false || !productTypes) return false;

    const fee = productTypes.find(({ key }) => key === 'matchfee');
    if (!season || !fee) return undefined;

    const products = await this.products.getProducts(season.clubSeasonId, false, true);
    if (!products) return false;

    const matchFeeProducts = products.filter(
      ({ stripeProductTypeId }) => stripeProductTypeId === fee.stripeProductTypeId,
    );
    return matchFeeProducts.length ? { season, productTypes, products, matchFeeProducts } : undefined;
  }
}
