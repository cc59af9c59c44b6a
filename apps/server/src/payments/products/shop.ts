import { isArchivedSeason } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type {
  ClubSeason,
  Concession,
  ConcessionType,
  Product,
  ProductGroup,
  RequiredProduct,
} from '@common/wire/payments/products';
import { withThoseBelow } from '../../events/state';
import { refuseUnless } from '../../handlers';
import { areaState, type World } from '../../world';
import { createDemoGroups, createDemoProducts } from './demo';
import { createDemoSeasons } from './seasons';

/** The products and seasons of a club. Stored records are replaced and never changed. */
export class Shop {
  readonly seasons = new Map<number, ClubSeason>();
  readonly products = new Map<number, Product>();
  readonly concessions = new Map<number, ConcessionType>();
  readonly groups = new Map<number, ProductGroup>();
  /** The names of products by earlier ids of their prices. */
  readonly formerPriceTitles = new Map<number, string>();

  constructor(
    readonly world: World,
    readonly club: string,
  ) {
    const isDemo = world.isDemo(club);
    // Every product needs a season, so new clubs begin with the current one.
    const seasons = createDemoSeasons(world, club).slice(0, isDemo ? 2 : 1);
    for (const season of seasons) {
      this.seasons.set(season.clubSeasonId, season);
    }
    if (!isDemo) return;

    for (const product of createDemoProducts(world, club, [...this.seasons.values()])) {
      this.products.set(product.stripeProductId, product);
      for (const { concession } of product.concessionaryProducts) {
        this.concessions.set(concession.stripeConcessionId, { ...concession, deleted: -1 });
      }
    }
    for (const group of createDemoGroups([...this.products.values()])) {
      this.groups.set(group.productGroupId, group);
    }
  }

  /**
   * The current season: the running one if it has products and isn’t archived. Between two seasons, or for a new club,
   * it is the next one. `includesDrafts` includes seasons that aren’t live yet.
   */
  currentSeason(includesDrafts: boolean): ClubSeason | undefined {
    const seen = [...this.seasons.values()].filter(({ live }) => live || includesDrafts);
    const open = seen.filter((season) => !isArchivedSeason(season));
    const live = open.filter((season) => season.live);
    const running = live.filter(
      ({ startTimestamp, endTimestamp, clubSeasonId }) =>
        startTimestamp <= Date.now() &&
        (endTimestamp === -1 || endTimestamp >= Date.now()) &&
        this.productsOfSeason(clubSeasonId).some(isExistingProduct),
    );
    const [best = []] = [running, live, open, seen].filter(({ length }) => length);
    return [...best].sort((a, b) => b.startTimestamp - a.startTimestamp)[0];
  }

  /** The ids of all pictures from the club’s library that its products use. */
  get pictureIds(): Set<number> {
    const products = [...this.products.values()].flatMap(({ clubMedias = [] }) => clubMedias);
    const groups = [...this.groups.values()].flatMap(({ clubMedia }) => clubMedia ?? []);
    return new Set([...products, ...groups].map(({ clubMediaId }) => clubMediaId));
  }

  getSeason(clubSeasonId: number): ClubSeason {
    const season = this.seasons.get(clubSeasonId);
    refuseUnless(season, 'We can’t find this season');
    return season;
  }

  /** The products of a season, also deleted ones. With -1, returns those of all seasons. */
  productsOfSeason(clubSeasonId: number): Product[] {
    return [...this.products.values()].filter(
      (product) => clubSeasonId === -1 || product.clubSeasonId === clubSeasonId,
    );
  }

  findByTitle(
    title: string,
    clubSeasonId: number,
    excludedProductId = -1,
    products: readonly Product[] = this.productsOfSeason(clubSeasonId),
  ): Product | undefined {
    const same = (text: string) => text.trim().toLowerCase() === title.trim().toLowerCase();
    return products.find(
      (product) =>
        product.clubSeasonId === clubSeasonId &&
        isExistingProduct(product) &&
        product.stripeProductId !== excludedProductId &&
        same(product.title),
    );
  }

  /** Finds the product with a current price. */
  findByPriceId(priceId: number): { product: Product; concession?: Concession } | undefined {
    for (const product of this.products.values()) {
      const concession = product.concessionaryProducts.find(
        ({ currentStripeInvoiceProductId }) => currentStripeInvoiceProductId === priceId,
      );
      if (concession || product.currentStripeInvoiceProductId === priceId) return { product, concession };
    }
    const former = this.formerPriceTitles.get(priceId);
    // Name the product, because there may be several in the basket.
    refuseUnless(!former, `Somebody has just changed “${former}”. Please check it again.`);
    return undefined;
  }

  /** The ids of these products and of all their lower prices and sizes. */
  idsWithConcessions(stripeProductIds: readonly number[]): Set<number> {
    const found = stripeProductIds.flatMap((id) => this.products.get(id)?.concessionaryProducts ?? []);
    return new Set([...stripeProductIds, ...found.map(({ stripeProductId }) => stripeProductId)]);
  }

  /** Finds the product that was sold under this id, which may also be the id of a lower price or a size. */
  findSoldProduct(stripeProductId: number): Product | undefined {
    return (
      this.products.get(stripeProductId) ??
      this.productsOfSeason(-1).find((one) =>
        this.idsWithConcessions([one.stripeProductId]).has(stripeProductId),
      )
    );
  }

  /** The memberships that each team requires. A membership without teams is required for all teams. */
  requiredMemberships(clubSeasonId: number): RequiredProduct[] {
    const teams = this.world.teamsOf(this.club).filter(({ kind }) => kind === 'team');
    return this.productsOfSeason(clubSeasonId)
      .filter((product) => isExistingProduct(product) && isRequiredMembership(product))
      .flatMap(({ stripeProductId, contactLabelIds, requiredDueDate = -1 }) =>
        (contactLabelIds.length
          ? withThoseBelow(this, contactLabelIds)
          : teams.map(({ teamId }) => teamId)
        ).map((contactLabelId) => ({ contactLabelId, stripeProductId, requiredDueDate })),
      );
  }

  /** New ids start above those of the demo data. */
  nextProductId = () => 2000 + this.world.nextId('stripeProduct');
  nextPriceId = () => 20_000 + this.world.nextId('stripeInvoiceProduct');
}

export const isExistingProduct = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>) =>
  deletedTimestamp === -1;

export const isRequiredMembership = ({ stripeProductTypeId, requiredByTeams }: Product) =>
  stripeProductTypeId === ProductType.Membership && !!requiredByTeams;

/** The name of a product with its size or lower price. */
export const productName = (product: Product, concession?: Concession) =>
  product.title + (concession ? ` (${concession.displayName || concession.title})` : '');

/** A copy of the current price for an invoice, so that later changes don’t affect it. */
export function createInvoiceProduct(product: Product, concession?: Concession): InvoiceProduct {
  const price = concession ?? product;
  const { vat, instalmentPeriod, instalmentPeriodType, autoPay } = product;
  const instalmentCost = price.instalmentCost ?? product.instalmentCost;
  const instalmentCostCash = price.instalmentCostCash ?? product.instalmentCostCash;
  // A lower price may have no instalments.
  const instalmentCount = instalmentCost || instalmentCostCash ? product.instalmentCount : 1;
  return {
    stripeInvoiceProductId: price.currentStripeInvoiceProductId,
    stripeProductId: price.stripeProductId,
    stripeProductTypeId: product.stripeProductTypeId,
    title: product.title,
    displayName: price.displayName ?? undefined,
    description: price.description ?? product.description,
    cost: price.cost,
    costCash: price.costCash,
    vat,
    concession: concession?.concession ?? null,
    instalmentCount,
    instalmentPeriod,
    instalmentPeriodType,
    autoPay: !!autoPay,
    instalmentCost,
    instalmentCostCash,
    stripeConnectedAccountId: product.stripeConnectedAccountId,
    goCardlessAccountId: product.goCardlessAccountId,
    boughtContactLabelIds: price.boughtContactLabelIds ?? product.boughtContactLabelIds ?? [],
  };
}

/** The shops of all clubs. */
export const shopOf = areaState((world) => {
  const shops = new Map<string, Shop>();
  return (club: string): Shop => {
    const shop = shops.get(club) ?? new Shop(world, club);
    shops.set(club, shop);
    return shop;
  };
});
