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

/** What players can be asked to pay for a match. */
export interface MatchFees {
  season: ClubSeason;
  productTypes: ProductTypeRecord[];
  products: Product[];
  matchFeeProducts: Product[];
}

/** Whether the club takes money for matches, and which of its prices. */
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

  /** The person saw how match fees are assigned since the app was started. */
  seenHowToAssignMatchFeesToday = false;
  private endLastCheck?: () => void;

  /** What the club asks for matches, of several only the given one. Who is told that there is nothing hears what to do. */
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

  /** The price that a match costs, chosen by the person where the club has several. */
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

  /** Says that there are no match fees, and who can change that. */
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

  /** Undefined without any, and false when they couldn't be loaded, which the person was told. */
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
