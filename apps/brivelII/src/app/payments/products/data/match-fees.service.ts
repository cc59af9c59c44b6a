/*
 * Looks up the match fees of the latest club season and settles on one of them, asking the user if
 * there are several. The private lookup tells "none" (undefined) from "failed" (false). The public
 * check explains the first case in a dialog and returns false for both, so its callers only have
 * to test for a result. Checks share one cancel function, through which a newer check ends the
 * wait of an older one.
 */
import { inject, Service } from '@angular/core';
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
  /**
   * All products of the season, including the match fees.
   */
  products: Product[];
  /**
   * Holds at least one product, because an empty list is reported as undefined instead.
   */
  matchFeeProducts: Product[];
}

/** Finds the club's match fees, and lets the user choose one. */
@Service()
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
  private cancelPreviousCheck?: () => void;

  /**
   * Returns the club's match fees, or only the one with the given id. If there are none, it explains how to create
   * them.
   */
  async checkHasMatchFees(stripeProductId?: number): Promise<MatchFees | false> {
    // This comes before the cancellation, so an offline attempt leaves an earlier check running.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    // The earlier check then returns false without a dialog. Its requests still run to their end,
    // but their result is ignored.
    this.cancelPreviousCheck?.();
    const cancellation = new Promise<'cancelled'>((resolve) => {
      this.cancelPreviousCheck = () => resolve('cancelled');
    });
    const fees = await this.loader.withLoader(
      () => Promise.race([this.findMatchFees(), cancellation]),
      undefined,
      { spinner: 'bubbles' },
    );
    // The field now holds the cancel function of the newer check. Returning before it is cleared
    // keeps that check cancellable.
    if (fees === 'cancelled') return false;

    this.cancelPreviousCheck = undefined;
    // Only undefined leads to the explanation. After a failed request, which gives false, it would
    // wrongly claim that there are no match fees.
    if (fees === undefined) {
      await this.noMatchFeesSetup();
    }
    if (!fees) return false;

    // Without an id, or with one that isn't a match fee, nothing matches and all fees are
    // returned. With fees 5, 7 and 9, id 7 gives only 7, but id 4 gives all three.
    const requestedFees = fees.matchFeeProducts.filter(
      (product) => product.stripeProductId === stripeProductId,
    );
    return requestedFees.length ? { ...fees, matchFeeProducts: requestedFees } : fees;
  }

  /**
   * Asks without the loader, the offline check or the explanation. A failed request also counts as
   * false.
   */
  async hasMatchFees(): Promise<boolean> {
    const fees = await this.findMatchFees();
    return !!fees;
  }

  /** Returns the match fee to use. If the club has several, the user chooses one. */
  async chooseMatchFee(
    stripeProductId?: number,
  ): Promise<{ matchFeeProductId: number; clubSeasonId: number } | false> {
    const fees = await this.checkHasMatchFees(stripeProductId);
    if (!fees) return false;

    const { matchFeeProducts, season } = fees;
    // A single fee is used without asking, whether the club has just one or the id narrowed the
    // list down to it.
    let selectedFee = matchFeeProducts.length === 1 ? matchFeeProducts[0] : undefined;
    // The toast names the fee because the user didn't pick it here. It isn't awaited, so the
    // result doesn't wait for it.
    if (selectedFee && stripeProductId) {
      const text = this.language.text('clubProducts.matchFeeSet');
      void this.toasts.presentToast(`${text}: ${selectedFee.title}`);
    }
    if (!selectedFee) {
      selectedFee = await this.askForMatchFee(matchFeeProducts);
    }
    // Fees are selected by stripeProductId, but callers get this other id. It is undefined if
    // nothing was chosen, which makes the result false.
    const matchFeeProductId = selectedFee?.currentStripeInvoiceProductId;
    return matchFeeProductId ? { matchFeeProductId, clubSeasonId: season.clubSeasonId } : false;
  }

  private async askForMatchFee(matchFeeProducts: Product[]): Promise<Product | undefined> {
    const inputs = { products: matchFeeProducts, productTypeId: ProductType.MatchFee, event: {} };
    const result = await this.modals.open(chooseProduct, inputs, sidePanel);
    // Only the first selected id counts. Without a result or a selection it is undefined, so no
    // product is found.
    const [selectedId] = result?.selectedProductIds ?? [];
    return matchFeeProducts.find((product) => product.stripeProductId === selectedId);
  }

  /**
   * Explains that the club has no match fees. Administrators can then create one, and others can contact an
   * administrator.
   */
  async noMatchFeesSetup(): Promise<void> {
    const suggestion = this.rights().clubAdmin
      ? {
          message: 'clubProducts.productsMoreInfo',
          button: 'clubProducts.goToClubProducts',
          appPath: '/app/manage/products',
        }
      : {
          message: 'clubProducts.contactClubAdmin',
          button: 'clubProducts.showMeAdmins',
          appPath: '/app/contacts/contactAdmins',
        };
    const buttons = { openPage: suggestion.button };
    const answer = await this.alerts.ask('clubProducts.noProductFound', suggestion.message, buttons);
    if (answer) {
      await this.pageOpener.open({ appPath: suggestion.appPath });
    }
  }

  /** Returns undefined if the club has no match fees, and false if a request failed, which shows a message. */
  private async findMatchFees(): Promise<MatchFees | false | undefined> {
    // Neither request needs the other, so they run together. The products have to wait for the
    // season's id.
    const [season, productTypes] = await Promise.all([
      this.products.getLatestClubSeason(),
      this.products.getProductTypes(),
    ]);
    // False means a failure here, while another empty season means that there is none. This test
    // must come first, or a failure would pass for a club without match fees.
    if (season === false || !productTypes) return false;

    const matchFeeType = productTypes.find(({ key }) => key === 'matchfee');
    if (!season || !matchFeeType) return undefined;

    const products = await this.products.getCachedProducts(season.clubSeasonId);
    if (!products) return false;

    const matchFeeProducts = products.filter(
      (product) => product.stripeProductTypeId === matchFeeType.stripeProductTypeId,
    );
    return matchFeeProducts.length ? { season, productTypes, products, matchFeeProducts } : undefined;
  }
}
