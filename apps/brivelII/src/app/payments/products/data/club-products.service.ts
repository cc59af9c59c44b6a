import { inject, Injectable } from '@angular/core';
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
import { LONG, MoneyRequestsService, noRequired, SHARED } from './money-requests.service';
import { inOrder } from './product-picture';
import { type EditedConcession, sentConcession, sentProduct } from './sent-product';

/** A member who has to choose one of several required products. */
export interface ProductNeed {
  id: number;
  contact: Contact;
  productsRequired: Product[];
}

/** A selected row of a table: a member, or a record that belongs to a member, such as invoices. */
export type SelectedRow = Contact | { contact: Contact; invoices?: readonly Invoice[] };

const SEASONS_HOLD = 10_000;
/** The latest season is read again after this time, because the app can stay open for weeks. */
const LATEST_HOLDS = HOUR_MS;
/** A shorter time limit for reading a price again, because the buyer is waiting for it. */
const SHORT = 5000;
const noSeason = 'socketErrors.errorGettingLatestClubSeason';

/** The club's seasons, and the products that it sells in them. */
@Injectable({ providedIn: 'root' })
export class ClubProductsService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly stripe = inject(StripeService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);

  private readonly seasons = this.clubs.createClubState<ClubSeason[]>();
  private readonly latest = this.clubs.createClubState<ClubSeason>();
  private latestAsked = 0;
  private readonly current = this.clubs.createClubState<ClubSeason | false | null>();
  private productTypes?: ProductTypeRecord[];
  /** Whether a club sells memberships. Remembered for one club only. */
  private memberships?: { dravoVoucherId: number; areSold: boolean };

  private readonly changes = new Subject<void>();
  /** Emits when the club's products have changed, on this device or elsewhere. */
  readonly changed = this.changes.asObservable();

  /** The season that the user is looking at: null if the club has none, and undefined until it was first loaded. */
  readonly currentClubSeason: Observable<Loadable<ClubSeason | null>> = this.current;

  /** Returns the season that the user is looking at, or false after a failed request, which shows a message. */
  async getCurrentClubSeason(): Promise<ClubSeason | null | false> {
    const known = this.current.value;
    // The user has opened another season than the latest one, so they stay there.
    if (known && known !== this.latest.value) return known;

    const { club } = this.clubs.getCurrentClub();
    const season = await this.getLatestClubSeason();
    if (known && (season === known || season === false)) return known;

    // If the user has changed to another club meanwhile, the season isn't theirs.
    if (this.clubs.getCurrentClub().club === club) {
      this.current.next(season);
    }
    return season;
  }

  setCurrentSeason(season: ClubSeason): void {
    this.current.next(season);
  }

  /** Returns to the latest season after the user has looked at another one. */
  leaveSeason(): void {
    this.current.next(this.latest.value);
  }

  /** Returns the club's latest season. With `force` it is always read from the server. */
  async getLatestClubSeason(force = false): Promise<ClubSeason | null | false> {
    const known = this.latest.value;
    if (!force && known && !(this.mayBeOver(known) && (await this.requests.isConnected()))) return known;

    const request = this.requests.shared('latestClubSeason', {}, 'latest', force ? 0 : SHARED);
    const answer = await this.requests.told(request, this.requests.after(noSeason));
    if (!answer) return false;

    const { clubSeason } = answer;
    const before = this.latest.value;
    const current = this.current.value;
    this.latestAsked = Date.now();
    this.latest.next(clubSeason);
    // The club has begun its next season. Users who were looking at the latest one move on to it.
    if (current && [before, clubSeason].some((one) => one?.clubSeasonId === current.clubSeasonId)) {
      this.current.next(clubSeason ?? null);
    }
    return clubSeason ?? null;
  }

  private mayBeOver({ endTimestamp }: ClubSeason): boolean {
    const now = Date.now();
    const hasEnded = endTimestamp > 0 && endTimestamp < now && this.latestAsked <= endTimestamp;
    return hasEnded || this.latestAsked < now - LATEST_HOLDS;
  }

  /**
   * Returns all seasons. If the request fails, it returns false and shows a message. Offline, it returns false without
   * one or, with `emptyOffline`, an empty list.
   */
  async getAllClubSeasons({ remembered = false, emptyOffline = false, force = false } = {}): Promise<
    ClubSeason[] | false
  > {
    if (remembered && this.seasons.value?.length) return this.seasons.value;
    if (!(await this.requests.isConnected())) return emptyOffline && [];
    const answer = await this.requests.told(
      this.requests.shared('getAllClubSeasons', {}, 'all', force ? 0 : SEASONS_HOLD),
    );
    if (answer) {
      this.seasons.next(answer.clubSeasons);
    }
    return answer && answer.clubSeasons;
  }

  /** Creates or changes a season, and makes it the current one. */
  async saveClubSeason(season: ClubSeason): Promise<ClubSeason | false> {
    const { clubSeasonId, title, description = '', live } = season;
    const fields = {
      clubSeasonId,
      description,
      live,
      startDate: season.startTimestamp,
      endDate: season.endTimestamp,
    };
    const request =
      clubSeasonId > 0
        ? this.wss.request('editClubSeason', { ...fields, title })
        : this.wss.request('createClubSeason', fields);
    const answer = await this.requests.told(request, this.requests.after(noSeason));
    if (!answer) return false;

    const saved = answer.clubSeason;
    const others = this.seasons.value?.filter((other) => other.clubSeasonId !== saved.clubSeasonId);
    if (others) {
      this.seasons.next([...others, saved]);
    }
    this.latest.next(undefined);
    this.requests.forget('latestClubSeason');
    this.setCurrentSeason(saved);
    void this.getAllClubSeasons({ force: true });
    return saved;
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
    const request = this.wss.request('archiveSeason', { oldClubSeasonId, clubSeasonId, copy });
    const answer = await this.requests.told(request);
    if (!answer) return false;

    for (const held of [this.seasons, this.latest, this.current]) {
      held.next(undefined);
    }
    this.requests.forget('latestClubSeason', 'getAllClubSeasons');
    this.productsChanged();
    return answer.skippedProducts;
  }

  async copyProducts(oldClubSeasonId: number, clubSeasonId: number): Promise<Product[] | false> {
    const request = this.wss.request('copySeasonProducts', { oldClubSeasonId, clubSeasonId });
    const answer = await this.requests.told(request);
    if (answer) {
      this.productsChanged();
    }
    return answer && answer.skippedProducts;
  }

  /**
   * Returns the products of a season, or of all seasons for -1. With `forLong`, an answer may be reused for a minute.
   */
  async getProducts(
    clubSeasonId: number,
    includeDeleted = false,
    forLong = false,
  ): Promise<Product[] | false> {
    const fields = { clubSeasonId, includeDeleted };
    const request = includeDeleted
      ? this.wss.request('getStripeClubProducts', fields)
      : this.requests.shared('getStripeClubProducts', fields, clubSeasonId, forLong ? LONG : SHARED);
    const answer = await this.requests.told(request);
    return answer && answer.products;
  }

  /**
   * Returns these products, even if they were deleted. After a failed request, it returns false and shows a message.
   */
  async getStripeProduct(stripeProductIds: number[], fresh = false): Promise<Product[] | false> {
    if (fresh) {
      this.requests.forget('stripeProduct');
    }
    const key = stripeProductIds.join('_');
    const answer = await this.requests.told(
      this.requests.shared('stripeProduct', { stripeProductIds }, key, SHARED),
    );
    return answer && answer.stripeProducts;
  }

  /**
   * Reads a product again after a purchase has failed, because its price may have changed. Returns undefined if it
   * can't be read.
   */
  async soldNow({ stripeProductId }: Product): Promise<Product | undefined> {
    this.productsChanged();
    const fields = { stripeProductIds: [stripeProductId] };
    const request = this.wss.request('stripeProduct', fields, { timeLimit: SHORT });
    const answer = await this.requests.quietly(request);
    return answer ? answer.stripeProducts[0] : undefined;
  }

  async getCurrentClubSeasonProducts(): Promise<Product[] | false> {
    const season = await this.getCurrentClubSeason();
    return season ? this.getProducts(season.clubSeasonId) : (season ?? []);
  }

  /** Saves a product. If that fails, it shows the reason and returns false. */
  async saveProduct(
    product: Product,
    concessions: EditedConcession[],
    clubMediaIds: number[],
  ): Promise<Reply<'saveStripeProduct'> | false> {
    const request = this.wss.request('saveStripeProduct', {
      stripeProduct: sentProduct(product),
      concessions: concessions.map(sentConcession),
      clubMediaIds,
      livemode: this.stripe.checkLiveMode(),
    });
    try {
      const saved = await request;
      this.productsChanged();
      return saved;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason !== 'signedOut') {
        await this.tellNotSaved(error.message);
      }
      void this.getAllClubSeasons({ force: true });
      return false;
    }
  }

  /**
   * Changes some fields of a product. Reads it again first, so that no newer change, such as another price, gets lost.
   */
  async changeProduct({ stripeProductId }: Product, changes: Partial<Product>): Promise<boolean> {
    const found = await this.getStripeProduct([stripeProductId], true);
    const [latest] = found || [];
    if (!latest) return false;
    const medias = inOrder(latest.clubMedias).map(({ clubMediaId }) => clubMediaId);
    return !!(await this.saveProduct({ ...latest, ...changes }, [], medias));
  }

  /** Deletes products or concessions by their ids, or restores them if `isDeleted` is false. */
  async markProductDeleted(stripeProductIds: number[], isDeleted: boolean): Promise<boolean> {
    const fields = { stripeProductIds, delete: isDeleted };
    const answer = await this.requests.told(this.wss.request('markProductsDeletedField', fields));
    if (answer) {
      this.productsChanged();
    }
    return !!answer;
  }

  /** Returns all types of products. They hardly ever change, so most callers can use the `remembered` ones. */
  async getProductTypes(remembered = false): Promise<ProductTypeRecord[] | false> {
    if (remembered && this.productTypes?.length) return this.productTypes;
    const answer = await this.requests.told(
      this.requests.shared('getAllProductTypes', { live: true }, 'all', SHARED),
    );
    if (answer) {
      this.productTypes = answer.productTypes;
    }
    return answer && answer.productTypes;
  }

  /**
   * Returns the club's types of concessions, such as "Student". Returns false without a message if they can't be
   * loaded.
   */
  async getStripeConcessions(): Promise<ConcessionType[] | false> {
    if (!(await this.requests.isConnected())) return false;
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
    const answer = await this.requests.told(this.wss.request('editConcession', fields));
    if (answer) {
      this.productsChanged();
    }
    return answer && answer.stripeConcession;
  }

  async saveProductGroup(
    productGroup: ProductGroup,
    before?: ProductGroup,
  ): Promise<Reply<'saveProductGroup'> | false> {
    const sent = (group: ProductGroup): ProductGroup => ({
      ...group,
      linkedProducts: group.linkedProducts.map(({ stripeProductId, groupDisplayName }) => ({
        stripeProductId,
        groupDisplayName,
      })),
    });
    const request = this.wss.request('saveProductGroup', {
      productGroup: sent(productGroup),
      before: before && sent(before),
    });
    const saved = await this.requests.told(request, this.requests.after('clubProducts.errorSavingGroup'));
    if (!saved) {
      void this.getAllClubSeasons({ force: true });
    }
    return saved;
  }

  /** Returns these members' invoices for the products, by member. Use -1 for all seasons. */
  async getUsersHaveProduct(
    stripeProductIds: number[],
    clubSeasonId: number,
    userAccountIds: number[],
  ): Promise<{ userInvoiceMap: UserInvoiceMap; userAccountIds: number[] } | false> {
    const fields = { stripeProductIds, clubSeasonId, userAccountIds };
    const key = [stripeProductIds.join('_'), clubSeasonId, ...userAccountIds].join(' ');
    const request =
      userAccountIds.length === 1
        ? this.requests.shared('getUsersHaveProduct', fields, key, SHARED)
        : this.wss.request('getUsersHaveProduct', fields);
    const answer = await this.requests.told(request, this.requests.after('socketErrors.requestError'));
    return answer && { userInvoiceMap: answer.userInvoiceMap, userAccountIds };
  }

  /** Returns which teams require a membership of their members. */
  async getSeasonRequiredProducts(clubSeasonId: number): Promise<Reply<'getSeasonRequiredProducts'> | false> {
    const request = this.requests.shared('getSeasonRequiredProducts', { clubSeasonId }, clubSeasonId, SHARED);
    return this.requests.told(request, this.requests.after(noRequired));
  }

  async setSeasonRequiredProducts(
    fields: Request<'setRequiredProductType'>,
  ): Promise<RequiredProduct[] | false> {
    const answer = await this.requests.told(
      this.wss.request('setRequiredProductType', fields),
      this.requests.after(noRequired),
    );
    if (answer) {
      this.productsChanged();
    }
    return answer && answer.stripeProductLabels;
  }

  readonly personNeedingProduct = this.clubs.createClubState<ProductNeed>();
  private readonly selectedUsers = new BehaviorSubject<readonly SelectedRow[]>([]);

  constructor() {
    this.clubs.beforeClubChange.subscribe(() => this.selectedUsers.next([]));
    this.wss.pushes('productsChanged').subscribe(() => {
      // The club may have begun its next season, where the same products have other ids.
      this.latestAsked = 0;
      this.requests.forget('latestClubSeason');
      this.productsChanged();
    });
  }

  /** Stores the selected rows of a table, so that the user can write to these members. */
  setSelectedUsers(rows: readonly SelectedRow[]): void {
    this.selectedUsers.next(rows);
  }

  /** The ids of the invoices in the selected rows. */
  shownInvoices(): ReadonlySet<number> {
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
        return [...new Map(members.map((member) => [member.userAccountId, member])).values()];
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
    const found = this.sellsMemberships(dravoVoucherId);
    return this.isAcceptingPayments() && found;
  }

  /** Clears the cached products, and tells other parts of the app that they have changed. */
  private productsChanged(): void {
    this.requests.forget('getStripeClubProducts', 'stripeProduct', 'getSeasonRequiredProducts');
    this.memberships = undefined;
    this.changes.next();
  }

  /**
   * Looks up whether the club sells memberships. Failures are neither shown nor remembered, because the menu asks for
   * this by itself.
   */
  private async sellsMemberships(dravoVoucherId: number): Promise<boolean> {
    if (this.memberships?.dravoVoucherId === dravoVoucherId) return this.memberships.areSold;

    const { requests } = this;
    const latest = this.latest.value
      ? { clubSeason: this.latest.value }
      : await requests.quietly(requests.shared('latestClubSeason', {}, 'latest', SHARED));
    if (!latest || !latest.clubSeason) return false;

    const { clubSeasonId } = latest.clubSeason;
    const fields = { clubSeasonId, includeDeleted: false };
    const answer = await requests.quietly(
      requests.shared('getStripeClubProducts', fields, clubSeasonId, LONG),
    );
    if (!answer) return false;

    const areSold = answer.products.some(
      ({ stripeProductTypeId, deletedTimestamp }) =>
        stripeProductTypeId === ProductType.Membership && deletedTimestamp === -1,
    );
    this.memberships = { dravoVoucherId, areSold };
    return areSold;
  }

  private async tellNotSaved(message: string): Promise<void> {
    const isTwice = message.includes('duplicate key');
    if (isTwice && message.includes('stripe_product_title_sk')) {
      return void this.alerts.showMessage('clubProducts.errorSaving', 'clubProducts.titleTaken');
    }
    const cost = message.indexOf('value for Cost');
    const reason = cost < 0 || isTwice ? message : message.slice(cost);
    void this.toasts.presentToast(this.requests.after('clubProducts.errorSaving')(reason));
  }
}
