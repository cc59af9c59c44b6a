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

/** Who is to choose one of some products. */
export interface ProductNeed {
  id: number;
  contact: Contact;
  productsRequired: Product[];
}

/** A member in a table, or something about one, such as an invoice. */
export type SelectedRow = Contact | { contact: Contact; invoices?: readonly Invoice[] };

const SEASONS_HOLD = 10_000;
/** Apps stay open for weeks, and the club may have gone on to its next season meanwhile. */
const LATEST_HOLDS = HOUR_MS;
/** Nobody waits longer to see a price again. */
const SHORT = 5000;
const noSeason = 'socketErrors.errorGettingLatestClubSeason';

/** The club's seasons, and what it sells in them. */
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
  /** Of the club that was looked at last. */
  private memberships?: { dravoVoucherId: number; areSold: boolean };

  private readonly changes = new Subject<void>();
  /** Something is sold now that wasn't, or is no more, as somebody here or elsewhere has said. */
  readonly changed = this.changes.asObservable();

  /** The season in which the club sells, null when it has none. Nobody knows until somebody has asked for it. */
  readonly currentClubSeason: Observable<Loadable<ClubSeason | null>> = this.current;

  /** False after a failure, which the person is told of. So with all that follow. */
  async getCurrentClubSeason(): Promise<ClubSeason | null | false> {
    const known = this.current.value;
    // Who looks into another season stays there.
    if (known && known !== this.latest.value) return known;

    const { club } = this.clubs.getCurrentClub();
    const season = await this.getLatestClubSeason();
    if (known && (season === known || season === false)) return known;

    // Nobody hears of another club's season, or that it has none.
    if (this.clubs.getCurrentClub().club === club) {
      this.current.next(season);
    }
    return season;
  }

  setCurrentSeason(season: ClubSeason): void {
    this.current.next(season);
  }

  /** After a look into another season. Whoever asks next goes on in the one that runs. */
  leaveSeason(): void {
    this.current.next(this.latest.value);
  }

  /** With `force` it is read again. */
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
    // Whoever is in the season that ran goes on with the club, whichever screen has asked for the next one.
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

  /** False after a failure, which the person is told of, and without a connection, unless an empty list will do. */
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

  /** Makes a season, or changes it, and goes on with it. */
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

  /** Ends a season, and with `copy` sells the same in the next. Answers with what that has under the same title. */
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

  /** What is sold in a season, or with -1 in any. With `forLong` an answer of the last minute will do. */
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

  /** Certain products, the deleted ones too. False after a failure, which the person is told of. */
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
   * After something couldn't be bought: somebody may have given it another price meanwhile. Undefined when that can't be
   * told.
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

  /** Says itself why a product can't be saved. */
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

  /** Changes one thing about a product as it is now: since it was listed, somebody may have given it another price. */
  async changeProduct({ stripeProductId }: Product, changes: Partial<Product>): Promise<boolean> {
    const found = await this.getStripeProduct([stripeProductId], true);
    const [latest] = found || [];
    if (!latest) return false;
    const medias = inOrder(latest.clubMedias).map(({ clubMediaId }) => clubMediaId);
    return !!(await this.saveProduct({ ...latest, ...changes }, [], medias));
  }

  /** Also brings them back, with `isDeleted` false. Concessions have such ids, too. */
  async markProductDeleted(stripeProductIds: number[], isDeleted: boolean): Promise<boolean> {
    const fields = { stripeProductIds, delete: isDeleted };
    const answer = await this.requests.told(this.wss.request('markProductsDeletedField', fields));
    if (answer) {
      this.productsChanged();
    }
    return !!answer;
  }

  /** They are the same for long, so `remembered` ones will often do. */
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

  /** For what reasons the club asks for less. Quietly false when that can't be found out. */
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

  /** What these members were asked to pay for the products, by member; -1 for any season. */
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

  /** Which memberships the teams require of their members. */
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
      // The club may have gone on to its next season, in which it sells the same under other numbers.
      this.latestAsked = 0;
      this.requests.forget('latestClubSeason');
      this.productsChanged();
    });
  }

  /** The rows that are ticked in a table, to write to their members. */
  setSelectedUsers(rows: readonly SelectedRow[]): void {
    this.selectedUsers.next(rows);
  }

  /** What the table says that the ticked members were asked to pay. */
  shownInvoices(): ReadonlySet<number> {
    const invoices = this.selectedUsers.value.flatMap((row) =>
      'contact' in row ? (row.invoices ?? []) : [],
    );
    return new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  }

  /** The members of the ticked rows, each once, now and after every change. */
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

  /** The money needs somewhere to go. */
  isAcceptingPayments(): boolean {
    const { stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.getCurrentClub();
    return stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
  }

  /** Whether people can become members of the club here, for money. */
  async hasMembership({ dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Promise<boolean> {
    const found = this.sellsMemberships(dravoVoucherId);
    return this.isAcceptingPayments() && found;
  }

  /** Whoever asks next gets what the club sells now. */
  private productsChanged(): void {
    this.requests.forget('getStripeClubProducts', 'stripeProduct', 'getSeasonRequiredProducts');
    this.memberships = undefined;
    this.changes.next();
  }

  /** Only a real answer is kept. The menu asks by itself, so nobody is told of a failure. */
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
      return void this.alerts.tell('clubProducts.errorSaving', 'clubProducts.titleTaken');
    }
    const cost = message.indexOf('value for Cost');
    const reason = cost < 0 || isTwice ? message : message.slice(cost);
    void this.toasts.presentToast(this.requests.after('clubProducts.errorSaving')(reason));
  }
}
