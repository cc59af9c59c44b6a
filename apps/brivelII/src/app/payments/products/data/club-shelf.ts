/*
 * Asks the server about products, concessions, product groups and required memberships, and sends
 * changes to them. Many reads go through `shared`, so that equal questions within a time window
 * can have one answer, while changes go straight to the websocket. After a change to products,
 * concessions or requirements, `productsChanged` drops the shared answers, and it must run before
 * others read again. Most failures pass through `told` and come back as false, so callers have to
 * tell false from an empty list.
 */
import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { RequestError } from '@app/session/data/websocket.service';
import type {
  ConcessionType,
  Product,
  ProductGroup,
  ProductTypeRecord,
  RequiredProduct,
  UserInvoiceMap,
} from '@common/wire/payments/products';
import type { Reply, Request } from '@common/wire/wire';
import { ClubSeasons, LONG, SHARED } from './club-seasons';
import { type EditedConcession, sentConcession, sentProduct } from './sent-product';

/** What the club sells in its seasons, and who has it. */
export abstract class ClubShelf extends ClubSeasons {
  protected readonly alerts = inject(AlertsService);
  /**
   * Set only after a successful answer, so a later failure leaves the earlier list in place.
   */
  private productTypes?: ProductTypeRecord[];

  /** What is sold in a season, or with -1 in any. With `forLong` an answer of the last minute will do. */
  async getProducts(
    clubSeasonId: number,
    includeDeleted = false,
    forLong = false,
  ): Promise<Product[] | false> {
    const fields = { clubSeasonId, includeDeleted };
    // The shared key is the season alone. A list with deleted products must therefore bypass it,
    // or readers of the normal list could be given deleted ones.
    const request = includeDeleted
      ? this.wss.request('getStripeClubProducts', fields)
      : this.shared('getStripeClubProducts', fields, clubSeasonId, forLong ? LONG : SHARED);
    const answer = await this.told(request);
    return answer && answer.products;
  }

  /** Certain products, the deleted ones too. */
  async getStripeProduct(stripeProductIds: number[]): Promise<Product[]> {
    // The order of the ids counts: [3, 5] gives "3_5" and [5, 3] gives "5_3", which are asked
    // separately.
    const key = stripeProductIds.join('_');
    const answer = await this.told(this.shared('stripeProduct', { stripeProductIds }, key, SHARED));
    return answer ? answer.stripeProducts : [];
  }

  async getCurrentClubSeasonProducts(): Promise<Product[]> {
    const season = await this.getCurrentClubSeason();
    // No season, a failed request and a season without products all end as an empty list.
    return (season && (await this.getProducts(season.clubSeasonId))) || [];
  }

  /** Says itself why a product can't be saved. */
  async saveProduct(
    product: Product,
    concessions: EditedConcession[],
    clubMediaIds: number[],
  ): Promise<Reply<'saveStripeProduct'> | false> {
    // Built outside the `try`, so an error thrown while the fields are being prepared reaches the
    // caller.
    const request = this.wss.request('saveStripeProduct', {
      stripeProduct: sentProduct(product),
      concessions: concessions.map(sentConcession),
      clubMediaIds,
      livemode: this.livemode,
    });
    try {
      const saved = await request;
      this.productsChanged();
      return saved;
    } catch (error) {
      // Only a failed request becomes false; any other error is passed on.
      if (!(error instanceof RequestError)) throw error;
      if (error.reason !== 'signedOut') await this.tellNotSaved(error.message);
      // Not awaited, so the caller gets its false without waiting for the seasons to be read
      // again.
      void this.getAllClubSeasons({ force: true });
      return false;
    }
  }

  /** Also brings them back, with `isDeleted` false. Concessions have such ids, too. */
  async markProductDeleted(stripeProductIds: number[], isDeleted: boolean): Promise<boolean> {
    const fields = { stripeProductIds, delete: isDeleted };
    const answer = await this.told(this.wss.request('markProductsDeletedField', fields));
    if (answer) this.productsChanged();
    return !!answer;
  }

  /** They are the same for long, so `remembered` ones will often do. */
  async getProductTypes(remembered = false): Promise<ProductTypeRecord[] | false> {
    // An empty remembered list doesn't count, and the server is asked again.
    if (remembered && this.productTypes?.length) return this.productTypes;
    const answer = await this.told(this.shared('getAllProductTypes', { live: true }, 'all', SHARED));
    if (answer) this.productTypes = answer.productTypes;
    return answer && answer.productTypes;
  }

  /** For what reasons the club asks for less. Quietly false when that can't be found out. */
  async getStripeConcessions(): Promise<ConcessionType[] | false> {
    // Neither this check nor the `catch` below uses `told`, which is what keeps a failure quiet.
    if (!(await this.isConnected())) return false;
    try {
      return (await this.wss.request('getStripeConcessions', {})).stripeConcessions;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  async editConcession(
    stripeConcessionId: number,
    concessionType: string,
    isDeleted: boolean,
  ): Promise<ConcessionType | false> {
    const fields = { stripeConcessionId, concessionType, delete: isDeleted };
    const answer = await this.told(this.wss.request('editConcession', fields));
    if (answer) this.productsChanged();
    return answer && answer.stripeConcession;
  }

  async saveProductGroup(productGroup: ProductGroup): Promise<Reply<'saveProductGroup'> | false> {
    // Only these two fields of each linked product are sent. The reduced list must come after the
    // spread below, or the full one would replace it.
    const linkedProducts = productGroup.linkedProducts.map(({ stripeProductId, groupDisplayName }) => ({
      ...{ stripeProductId, groupDisplayName },
    }));
    const request = this.wss.request('saveProductGroup', {
      productGroup: { ...productGroup, linkedProducts },
    });
    const saved = await this.told(request, this.after('clubProducts.errorSavingGroup'));
    if (!saved) void this.getAllClubSeasons({ force: true });
    return saved;
  }

  /** What these members were asked to pay for the products, by member; -1 for any season. */
  async getUsersHaveProduct(
    stripeProductIds: number[],
    clubSeasonId: number,
    userAccountIds: number[],
  ): Promise<{ userInvoiceMap: UserInvoiceMap; userAccountIds: number[] } | false> {
    const fields = { stripeProductIds, clubSeasonId, userAccountIds };
    // Products [4, 7], season -1 and member 12 give the key "4_7 -1 12".
    const key = [stripeProductIds.join('_'), clubSeasonId, ...userAccountIds].join(' ');
    // Only a question about a single member is shared; one about several, or none, goes to the
    // server each time.
    const request =
      userAccountIds.length === 1
        ? this.shared('getUsersHaveProduct', fields, key, SHARED)
        : this.wss.request('getUsersHaveProduct', fields);
    const answer = await this.told(request, this.after('socketErrors.requestError'));
    // The ids asked about are returned too, so the caller knows which members the map is meant to
    // cover.
    return answer && { userInvoiceMap: answer.userInvoiceMap, userAccountIds };
  }

  /** Which memberships the teams require of their members. */
  async getSeasonRequiredProducts(clubSeasonId: number): Promise<Reply<'getSeasonRequiredProducts'> | false> {
    const request = this.shared('getSeasonRequiredProducts', { clubSeasonId }, clubSeasonId, SHARED);
    return this.told(request, this.after(noRequired));
  }

  async setSeasonRequiredProducts(
    fields: Request<'setRequiredProductType'>,
  ): Promise<RequiredProduct[] | false> {
    const answer = await this.told(
      this.wss.request('setRequiredProductType', fields),
      this.after(noRequired),
    );
    // No product has changed here, but `productsChanged` also drops the shared answers of
    // `getSeasonRequiredProducts`.
    if (answer) this.productsChanged();
    return answer && answer.stripeProductLabels;
  }

  /**
   * A title that is already taken gets an alert, and `saveProduct` waits until it is presented.
   * Any other reason appears in a toast that isn't waited for.
   */
  private async tellNotSaved(message: string): Promise<void> {
    const isTwice = message.includes('duplicate key');
    if (isTwice && message.includes('stripe_product_title_sk')) {
      const alert = await this.alerts.create({
        header: 'clubProducts.errorSaving',
        message: 'clubProducts.titleTaken',
        buttons: ['Ok'],
      });
      return alert.present();
    }
    // Text before the cost complaint is cut off: in "Error: value for Cost is too low" it starts
    // at 7, which leaves "value for Cost is too low". Without that phrase the index is -1 and the
    // message stays whole, as it does for duplicates of another key.
    const cost = message.indexOf('value for Cost');
    const reason = cost < 0 || isTwice ? message : message.slice(cost);
    void this.toasts.presentToast(this.after('clubProducts.errorSaving')(reason));
  }
}

/** Several requests about money share it. */
export const noRequired = 'socketErrors.getRequiredProductsError';
