import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { Loadable } from '@common/loadable';
import { ProductType } from '@common/product-type';
import { HOUR_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type {
  ClubSeason,
  ConcessionType,
  Product,
  ProductGroup,
  ProductTypeRecord,
  RequiredProduct,
  UserInvoiceMap,
} from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import type { Reply, Request } from '@common/wire/wire';
import { BehaviorSubject, map, type Observable, Subject } from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import {
  LONG_CACHE_MS,
  MoneyRequestsService,
  requiredProductsErrorKey,
  SHORT_CACHE_MS,
} from './money-requests.service';
import { sortPictures } from './product-picture';
import { type EditedConcession, toSentConcession, toSentProduct } from './sent-product';

/** A member who has to choose one of several required products. */
export interface ProductNeed {
  id: number;
  contact: Contact;
  productsRequired: Product[];
}

/** A selected row of a table: a member, or a record that belongs to a member, such as invoices. */
export type SelectedRow = Contact | { contact: Contact; invoices?: readonly Invoice[] };

export interface SeasonOptions {
  /** Returns the seasons that were loaded before, if there are any. */
  remembered?: boolean;
  /** Returns an empty list, and not false, if there is no connection. */
  emptyOffline?: boolean;
  /** Sends a new request, even if the last answer has only just arrived. */
  force?: boolean;
}

const SEASONS_CACHE_MS = 10_000;
/** The latest season is read again after this time, because the app can stay open for weeks. */
const LATEST_SEASON_CACHE_MS = HOUR_MS;
/** A shorter time limit for reading a price again, because the buyer is waiting for it. */
const PRICE_TIMEOUT_MS = 5000;
const seasonErrorKey = 'socketErrors.errorGettingLatestClubSeason';

/** The club's seasons, and the products that it sells in them. */
@Service()
export class ClubProductsService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);

  private readonly seasons = this.clubs.createClubState<ClubSeason[]>();
  private readonly latestSeason = this.clubs.createClubState<ClubSeason>();
  private latestSeasonRequestedAt = 0;
  private readonly currentSeason = this.clubs.createClubState<ClubSeason | false | null>();
  private productTypes?: ProductTypeRecord[];
  /** Whether the club sells memberships, remembered only for the club that was checked last. */
  private membershipSales?: { dravoVoucherId: number; areSold: boolean };

  private readonly productChangeSubject = new Subject<void>();
  /** Emits when the club's products have changed, on this device or elsewhere. */
  readonly productChanges = this.productChangeSubject.asObservable();

  /** The season that the user is looking at: null if the club has none, and undefined until it was first loaded. */
  readonly currentClubSeason: Observable<Loadable<ClubSeason | null>> = this.currentSeason;

  /**
   * Returns the season that the user is looking at, or null if the club has none. If the request fails, it shows a
   * message and returns false.
   */
  async getCurrentClubSeason(): Promise<ClubSeason | null | false> {
    const selectedSeason = this.currentSeason.value;
    // The user has chosen another season than the latest one, so keep it.
    if (selectedSeason && selectedSeason !== this.latestSeason.value) return selectedSeason;

    const { club } = this.clubs.getCurrentClub();
    const latestSeason = await this.getLatestClubSeason();
    const hasNewSeason = latestSeason !== false && latestSeason !== selectedSeason;
    if (selectedSeason && !hasNewSeason) return selectedSeason;

    // If the user has switched to another club meanwhile, this season belongs to the previous club.
    const isSameClub = this.clubs.getCurrentClub().club === club;
    if (isSameClub) {
      this.currentSeason.next(latestSeason);
    }
    return latestSeason;
  }

  setCurrentSeason(season: ClubSeason): void {
    this.currentSeason.next(season);
  }

  /** Returns to the latest season after the user has looked at another one. */
  returnToLatestSeason(): void {
    this.currentSeason.next(this.latestSeason.value);
  }

  /** Returns the club's latest season, or null if it has none. With `forceReload`, it always asks the server. */
  async getLatestClubSeason(forceReload = false): Promise<ClubSeason | null | false> {
    const cachedSeason = this.latestSeason.value;
    if (cachedSeason && !forceReload) {
      const canReload = this.isLatestSeasonOutdated(cachedSeason) && (await this.requests.isConnected());
      if (!canReload) return cachedSeason;
    }

    const maxAge = forceReload ? 0 : SHORT_CACHE_MS;
    const request = this.requests.requestCached('latestClubSeason', {}, 'latest', maxAge);
    const answer = await this.requests.toastOnError(request, this.requests.prefixErrorWith(seasonErrorKey));
    if (!answer) return false;

    this.latestSeasonRequestedAt = Date.now();
    this.updateLatestSeason(answer.clubSeason);
    return answer.clubSeason ?? null;
  }

  /** Stores the latest season. If the user was looking at the previous one, they now see the new one. */
  private updateLatestSeason(latestSeason: ClubSeason | undefined): void {
    const previousSeason = this.latestSeason.value;
    const selectedSeason = this.currentSeason.value;
    this.latestSeason.next(latestSeason);
    if (!selectedSeason) return;

    const latestSeasonIds = [previousSeason?.clubSeasonId, latestSeason?.clubSeasonId];
    if (latestSeasonIds.includes(selectedSeason.clubSeasonId)) {
      this.currentSeason.next(latestSeason ?? null);
    }
  }

  private isLatestSeasonOutdated(season: ClubSeason): boolean {
    const now = Date.now();
    const isOver = season.endTimestamp > 0 && season.endTimestamp < now;
    const wasRunningWhenRequested = this.latestSeasonRequestedAt <= season.endTimestamp;
    const isCacheExpired = this.latestSeasonRequestedAt < now - LATEST_SEASON_CACHE_MS;
    return isCacheExpired || (isOver && wasRunningWhenRequested);
  }

  /** Returns all seasons of the club. If they can't be loaded, it shows a message and returns false. */
  async getAllClubSeasons(options: SeasonOptions = {}): Promise<ClubSeason[] | false> {
    const cachedSeasons = this.seasons.value;
    if (options.remembered && cachedSeasons?.length) return cachedSeasons;

    const isConnected = await this.requests.isConnected();
    if (!isConnected) return options.emptyOffline ? [] : false;

    const maxAge = options.force ? 0 : SEASONS_CACHE_MS;
    const request = this.requests.requestCached('getAllClubSeasons', {}, 'all', maxAge);
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;

    this.seasons.next(answer.clubSeasons);
    return answer.clubSeasons;
  }

  /**
   * Creates or changes a season. The user still sees the latest season, or the one that they have chosen. Otherwise the app
   * would sell nothing after somebody has created the next season.
   */
  async saveClubSeason(season: ClubSeason): Promise<ClubSeason | false> {
    const { clubSeasonId, title, description = '', live, startTimestamp, endTimestamp } = season;
    const fields = { clubSeasonId, description, live, startDate: startTimestamp, endDate: endTimestamp };
    const isExistingSeason = clubSeasonId > 0;
    const request = isExistingSeason
      ? this.socket.request('editClubSeason', { ...fields, title })
      : this.socket.request('createClubSeason', fields);
    const answer = await this.requests.toastOnError(request, this.requests.prefixErrorWith(seasonErrorKey));
    if (!answer) return false;

    const savedSeason = answer.clubSeason;
    this.updateCachedSeasons(savedSeason);
    const selectedSeason = this.currentSeason.value;
    if (selectedSeason === this.latestSeason.value) {
      // The saved season may be the latest one now, so the server is asked again.
      this.currentSeason.next(undefined);
    } else if (selectedSeason && selectedSeason.clubSeasonId === savedSeason.clubSeasonId) {
      this.currentSeason.next(savedSeason);
    }
    this.latestSeason.next(undefined);
    this.requests.clearCache('latestClubSeason');
    void this.getAllClubSeasons({ force: true });
    return savedSeason;
  }

  private updateCachedSeasons(savedSeason: ClubSeason): void {
    const cachedSeasons = this.seasons.value;
    if (!cachedSeasons) return;

    const otherSeasons = cachedSeasons.filter((season) => season.clubSeasonId !== savedSeason.clubSeasonId);
    this.seasons.next([...otherSeasons, savedSeason]);
  }

  /**
   * Ends a season. With `copy`, its products are copied to the next one. Returns the products that weren't copied,
   * because the next season already has one with the same title.
   */
  async archiveSeason(
    oldClubSeasonId: number,
    clubSeasonId: number,
    copy: boolean,
  ): Promise<Product[] | false> {
    const request = this.socket.request('archiveSeason', { oldClubSeasonId, clubSeasonId, copy });
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;

    this.seasons.next(undefined);
    this.latestSeason.next(undefined);
    this.currentSeason.next(undefined);
    this.requests.clearCache('latestClubSeason', 'getAllClubSeasons');
    this.invalidateProducts();
    return answer.skippedProducts;
  }

  /**
   * Copies the products of a season to another one. Returns the products that weren't copied, because the other season
   * already has one with the same title.
   */
  async copyProducts(oldClubSeasonId: number, clubSeasonId: number): Promise<Product[] | false> {
    const request = this.socket.request('copySeasonProducts', { oldClubSeasonId, clubSeasonId });
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;

    this.invalidateProducts();
    return answer.skippedProducts;
  }

  /**
   * Returns the products of a season, or of all seasons if `clubSeasonId` is -1. With `useLongCache`, the answer can be
   * up to a minute old.
   */
  async getProducts(
    clubSeasonId: number,
    includeDeleted = false,
    useLongCache = false,
  ): Promise<Product[] | false> {
    const fields = { clubSeasonId, includeDeleted };
    const maxAge = useLongCache ? LONG_CACHE_MS : SHORT_CACHE_MS;
    const request = includeDeleted
      ? this.socket.request('getStripeClubProducts', fields)
      : this.requests.requestCached('getStripeClubProducts', fields, clubSeasonId, maxAge);
    const answer = await this.requests.toastOnError(request);
    return answer ? answer.products : false;
  }

  /** Like `getProducts()` without deleted products, but the answer can be up to a minute old. */
  getCachedProducts(clubSeasonId: number): Promise<Product[] | false> {
    return this.getProducts(clubSeasonId, false, true);
  }

  /**
   * Returns the products with these ids, including deleted ones. If the request fails, it shows a message and returns
   * false.
   */
  async getStripeProduct(
    stripeProductIds: number[],
    { forceReload = false } = {},
  ): Promise<Product[] | false> {
    if (forceReload) {
      this.requests.clearCache('stripeProduct');
    }
    const cacheKey = stripeProductIds.join('_');
    const request = this.requests.requestCached(
      'stripeProduct',
      { stripeProductIds },
      cacheKey,
      SHORT_CACHE_MS,
    );
    const answer = await this.requests.toastOnError(request);
    return answer ? answer.stripeProducts : false;
  }

  /**
   * Reads a product again after a purchase has failed, because its price may have changed. Returns undefined if it
   * can't be read.
   */
  async reloadProduct({ stripeProductId }: Product): Promise<Product | undefined> {
    this.invalidateProducts();
    const fields = { stripeProductIds: [stripeProductId] };
    const request = this.socket.request('stripeProduct', fields, { timeLimit: PRICE_TIMEOUT_MS });
    const answer = await this.requests.falseOnError(request);
    return answer ? answer.stripeProducts[0] : undefined;
  }

  async getCurrentClubSeasonProducts(): Promise<Product[] | false> {
    const season = await this.getCurrentClubSeason();
    if (season === false) return false;
    return season ? this.getProducts(season.clubSeasonId) : [];
  }

  /** Saves a product. If that fails, it shows the reason and returns false. */
  async saveProduct(
    product: Product,
    concessions: EditedConcession[],
    clubMediaIds: number[],
  ): Promise<Reply<'saveStripeProduct'> | false> {
    const request = this.socket.request('saveStripeProduct', {
      stripeProduct: toSentProduct(product),
      concessions: concessions.map(toSentConcession),
      clubMediaIds,
      livemode: this.stripeKeys.checkLiveMode(),
    });
    try {
      const answer = await request;
      this.invalidateProducts();
      return answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason !== 'signedOut') {
        await this.showSaveError(error.message);
      }
      void this.getAllClubSeasons({ force: true });
      return false;
    }
  }

  private async showSaveError(message: string): Promise<void> {
    const isDuplicate = message.includes('duplicate key');
    const isTitleTaken = isDuplicate && message.includes('stripe_product_title_sk');
    if (isTitleTaken) {
      void this.alerts.showMessage('clubProducts.errorSaving', 'clubProducts.titleTaken');
      return;
    }

    const costErrorStart = message.indexOf('value for Cost');
    const isCostError = costErrorStart >= 0 && !isDuplicate;
    const reason = isCostError ? message.slice(costErrorStart) : message;
    const addErrorPrefix = this.requests.prefixErrorWith('clubProducts.errorSaving');
    void this.toasts.presentToast(addErrorPrefix(reason));
  }

  /**
   * Changes some fields of a product. Reads it again first, so that no newer change, such as another price, gets lost.
   */
  async changeProduct({ stripeProductId }: Product, changes: Partial<Product>): Promise<boolean> {
    const products = await this.getStripeProduct([stripeProductId], { forceReload: true });
    const [latestProduct] = products || [];
    if (!latestProduct) return false;

    const changedProduct = { ...latestProduct, ...changes };
    const pictureIds = sortPictures(latestProduct.clubMedias).map(({ clubMediaId }) => clubMediaId);
    const answer = await this.saveProduct(changedProduct, [], pictureIds);
    return !!answer;
  }

  /** Deletes products or concessions by their ids, or restores them if `isDeleted` is false. */
  async markProductDeleted(stripeProductIds: number[], isDeleted: boolean): Promise<boolean> {
    const request = this.socket.request('markProductsDeletedField', { stripeProductIds, delete: isDeleted });
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;

    this.invalidateProducts();
    return true;
  }

  /** Returns all types of products. They hardly ever change, so most callers can set `useCached`. */
  async getProductTypes(useCached = false): Promise<ProductTypeRecord[] | false> {
    if (useCached && this.productTypes?.length) return this.productTypes;

    const request = this.requests.requestCached('getAllProductTypes', { live: true }, 'all', SHORT_CACHE_MS);
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;

    this.productTypes = answer.productTypes;
    return answer.productTypes;
  }

  /**
   * Returns the club's types of concessions, such as "Student". Returns false without a message if they can't be
   * loaded.
   */
  async getStripeConcessions(): Promise<ConcessionType[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    const answer = await this.requests.falseOnError(this.socket.request('getStripeConcessions', {}));
    return answer ? answer.stripeConcessions : false;
  }

  renameConcession({ stripeConcessionId }: ConcessionType, newName: string): Promise<ConcessionType | false> {
    return this.editConcession(stripeConcessionId, newName, false);
  }

  deleteConcession({ stripeConcessionId, concessionType }: ConcessionType): Promise<ConcessionType | false> {
    return this.editConcession(stripeConcessionId, concessionType, true);
  }

  /** Renames a type of concession, such as "Student", or deletes it. */
  async editConcession(
    stripeConcessionId: number,
    concessionType: string,
    isDeleted: boolean,
  ): Promise<ConcessionType | false> {
    const fields = { stripeConcessionId, concessionType, delete: isDeleted };
    const answer = await this.requests.toastOnError(this.socket.request('editConcession', fields));
    if (!answer) return false;

    this.invalidateProducts();
    return answer.stripeConcession;
  }

  /** Saves a group. `before` is the group as it was opened, so that the server keeps the changes of other people. */
  async saveProductGroup(
    productGroup: ProductGroup,
    before?: ProductGroup,
  ): Promise<Reply<'saveProductGroup'> | false> {
    const request = this.socket.request('saveProductGroup', {
      productGroup: toSentGroup(productGroup),
      before: before ? toSentGroup(before) : undefined,
    });
    const addErrorPrefix = this.requests.prefixErrorWith('clubProducts.errorSavingGroup');
    const answer = await this.requests.toastOnError(request, addErrorPrefix);
    if (!answer) {
      void this.getAllClubSeasons({ force: true });
    }
    return answer;
  }

  /**
   * Returns the invoices of these members for these products, by member. A `clubSeasonId` of -1 stands for all seasons.
   */
  async getUsersHaveProduct(
    stripeProductIds: number[],
    clubSeasonId: number,
    userAccountIds: number[],
  ): Promise<{ userInvoiceMap: UserInvoiceMap; userAccountIds: number[] } | false> {
    const fields = { stripeProductIds, clubSeasonId, userAccountIds };
    const cacheKey = [stripeProductIds.join('_'), clubSeasonId, ...userAccountIds].join(' ');
    const isForOneMember = userAccountIds.length === 1;
    const request = isForOneMember
      ? this.requests.requestCached('getUsersHaveProduct', fields, cacheKey, SHORT_CACHE_MS)
      : this.socket.request('getUsersHaveProduct', fields);
    const addErrorPrefix = this.requests.prefixErrorWith('socketErrors.requestError');
    const answer = await this.requests.toastOnError(request, addErrorPrefix);
    return answer ? { userInvoiceMap: answer.userInvoiceMap, userAccountIds } : false;
  }

  /** Returns which teams require a membership of their members. */
  async getSeasonRequiredProducts(clubSeasonId: number): Promise<Reply<'getSeasonRequiredProducts'> | false> {
    const request = this.requests.requestCached(
      'getSeasonRequiredProducts',
      { clubSeasonId },
      clubSeasonId,
      SHORT_CACHE_MS,
    );
    return this.requests.toastOnError(request, this.requests.prefixErrorWith(requiredProductsErrorKey));
  }

  /** Sets the date until which members need the memberships that their teams require. */
  async setSeasonRequiredProducts(
    fields: Request<'setRequiredProductType'>,
  ): Promise<RequiredProduct[] | false> {
    const request = this.socket.request('setRequiredProductType', fields);
    const addErrorPrefix = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.requests.toastOnError(request, addErrorPrefix);
    if (!answer) return false;

    this.invalidateProducts();
    return answer.stripeProductLabels;
  }

  readonly personNeedingProduct = this.clubs.createClubState<ProductNeed>();
  private readonly selectedUsers = new BehaviorSubject<readonly SelectedRow[]>([]);

  constructor() {
    this.clubs.beforeClubChange.subscribe(() => this.selectedUsers.next([]));
    this.socket.pushes('productsChanged').subscribe(() => {
      // The club may have started its next season, in which the products have new ids.
      this.latestSeasonRequestedAt = 0;
      this.seasons.next(undefined);
      this.requests.clearCache('latestClubSeason', 'getAllClubSeasons');
      this.invalidateProducts();
    });
  }

  /** Stores the selected rows of a table, so that the user can write to these members. */
  setSelectedUsers(rows: readonly SelectedRow[]): void {
    this.selectedUsers.next(rows);
  }

  /** The ids of the invoices in the table rows that the user has selected. */
  selectedInvoiceIds(): ReadonlySet<number> {
    const invoices = this.selectedUsers.value.flatMap((row) =>
      'contact' in row ? (row.invoices ?? []) : [],
    );
    return new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  }

  /** Emits the members of the selected rows, without duplicates. */
  getSelectedUsers(): Observable<Contact[]> {
    return this.selectedUsers.pipe(
      map((rows) => {
        const members = rows.map((row) => ('contact' in row ? row.contact : row));
        const memberById = new Map(members.map((member) => [member.userAccountId, member]));
        return [...memberById.values()];
      }),
    );
  }

  getCurrentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** Whether the club has an account that can receive payments. */
  isAcceptingPayments(): boolean {
    const { stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.getCurrentClub();
    return stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
  }

  /** Whether the club sells memberships and can receive payments. */
  async hasMembership({ dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Promise<boolean> {
    // This is also requested if the club can't receive payments yet, so that the answer is already known when it can.
    const sellsMemberships = this.sellsMemberships(dravoVoucherId);
    return this.isAcceptingPayments() ? sellsMemberships : false;
  }

  /** Clears the cached products, and tells other parts of the app that they have changed. */
  private invalidateProducts(): void {
    this.requests.clearCache('getStripeClubProducts', 'stripeProduct', 'getSeasonRequiredProducts');
    this.membershipSales = undefined;
    this.productChangeSubject.next();
  }

  /**
   * Checks whether the club sells memberships. If a request fails, it shows no message, because the menu checks this
   * without being asked by the user.
   */
  private async sellsMemberships(dravoVoucherId: number): Promise<boolean> {
    if (this.membershipSales?.dravoVoucherId === dravoVoucherId) return this.membershipSales.areSold;

    let season = this.latestSeason.value;
    if (!season) {
      const request = this.requests.requestCached('latestClubSeason', {}, 'latest', SHORT_CACHE_MS);
      const seasonAnswer = await this.requests.falseOnError(request);
      season = seasonAnswer ? seasonAnswer.clubSeason : undefined;
    }
    if (!season) return false;

    const { clubSeasonId } = season;
    const fields = { clubSeasonId, includeDeleted: false };
    const answer = await this.requests.falseOnError(
      this.requests.requestCached('getStripeClubProducts', fields, clubSeasonId, LONG_CACHE_MS),
    );
    if (!answer) return false;

    const areSold = answer.products.some(isMembershipOnSale);
    this.membershipSales = { dravoVoucherId, areSold };
    return areSold;
  }
}

const isMembershipOnSale = (product: Product): boolean =>
  product.stripeProductTypeId === ProductType.Membership && product.deletedTimestamp === -1;

/** Removes the products from the links of a group, because the server only needs their ids. */
const toSentGroup = (group: ProductGroup): ProductGroup => ({
  ...group,
  linkedProducts: group.linkedProducts.map(({ stripeProductId, groupDisplayName }) => ({
    stripeProductId,
    groupDisplayName,
  })),
});
