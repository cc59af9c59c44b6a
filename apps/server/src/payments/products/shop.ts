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
import { areaState } from '../../area-state';
import { withTeamsBelow } from '../../contacts/records';
import { refuseUnless } from '../../handlers';
import type { World } from '../../world';
import { createDemoGroups, createDemoProducts } from './demo';
import { createDemoSeasons } from './seasons';

/** Can be used in place of a season’s id, for the products of all seasons. */
export const ALL_SEASONS = -1;

/** The products and seasons of a club. To change a product, store a changed copy of it. */
export class Shop {
  readonly seasons = new Map<number, ClubSeason>();
  readonly products = new Map<number, Product>();
  readonly concessions = new Map<number, ConcessionType>();
  readonly groups = new Map<number, ProductGroup>();
  /** The names of products whose price has changed, by the id of the old price. */
  readonly formerPriceTitles = new Map<number, string>();
  /** Who has set a lower price for an existing product, and when, by the id of the new price. */
  readonly reducedPrices = new Map<number, { userId: number; time: number }>();

  constructor(
    readonly world: World,
    readonly club: string,
  ) {
    const isDemo = world.isDemo(club);
    // Every product needs a season, so a new club begins with the current one. Demo clubs also have the season before.
    const seasonCount = isDemo ? 2 : 1;
    for (const season of createDemoSeasons(world, club).slice(0, seasonCount)) {
      this.seasons.set(season.clubSeasonId, season);
    }
    if (isDemo) {
      this.addDemoProducts();
    }
  }

  private addDemoProducts(): void {
    for (const product of createDemoProducts(this.world, this.club, [...this.seasons.values()])) {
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
   * Finds the current season, or the next one if none is running. `includesDrafts` also allows seasons that aren’t live
   * yet.
   */
  currentSeason({ includesDrafts }: { includesDrafts: boolean }): ClubSeason | undefined {
    const now = Date.now();
    const isRunning = ({ startTimestamp, endTimestamp }: ClubSeason) =>
      startTimestamp <= now && (endTimestamp === -1 || endTimestamp >= now);
    const hasProducts = ({ clubSeasonId }: ClubSeason) =>
      this.productsOfSeason(clubSeasonId).some(isExistingProduct);

    const visibleSeasons = [...this.seasons.values()].filter(({ live }) => live || includesDrafts);
    const openSeasons = visibleSeasons.filter((season) => !isArchivedSeason(season));
    const liveSeasons = openSeasons.filter(({ live }) => live);
    const runningSeasons = liveSeasons.filter((season) => isRunning(season) && hasProducts(season));
    const bestSeasons = [runningSeasons, liveSeasons, openSeasons, visibleSeasons].find(
      (seasons) => seasons.length > 0,
    );
    const [latestSeason] = [...(bestSeasons ?? [])].sort((a, b) => b.startTimestamp - a.startTimestamp);
    return latestSeason;
  }

  /** The ids of all pictures that the club’s products use. */
  get pictureIds(): Set<number> {
    const productPictures = [...this.products.values()].flatMap(({ clubMedias = [] }) => clubMedias);
    const groupPictures = [...this.groups.values()].flatMap(({ clubMedia }) => clubMedia ?? []);
    return new Set([...productPictures, ...groupPictures].map(({ clubMediaId }) => clubMediaId));
  }

  getSeason(clubSeasonId: number): ClubSeason {
    const season = this.seasons.get(clubSeasonId);
    refuseUnless(season, 'We can’t find this season');
    return season;
  }

  /** The products of a season or of `ALL_SEASONS`, also deleted ones. */
  productsOfSeason(clubSeasonId: number): Product[] {
    const products = [...this.products.values()];
    if (clubSeasonId === ALL_SEASONS) return products;

    return products.filter((product) => product.clubSeasonId === clubSeasonId);
  }

  /** Finds a product by its title. Capital letters make no difference. */
  findByTitle(
    title: string,
    clubSeasonId: number,
    excludedProductId = -1,
    products: readonly Product[] = this.productsOfSeason(clubSeasonId),
  ): Product | undefined {
    const normalise = (text: string) => text.trim().toLowerCase();
    return products.find(
      (product) =>
        product.clubSeasonId === clubSeasonId &&
        isExistingProduct(product) &&
        product.stripeProductId !== excludedProductId &&
        normalise(product.title) === normalise(title),
    );
  }

  /** Finds a product by the id of its price. If this is a lower price, also returns its `concession`. */
  findByPriceId(priceId: number): { product: Product; concession?: Concession } | undefined {
    const hasPrice = ({ currentStripeInvoiceProductId }: Product | Concession) =>
      currentStripeInvoiceProductId === priceId;
    for (const product of this.products.values()) {
      const concession = product.concessionaryProducts.find(hasPrice);
      if (concession || hasPrice(product)) return { product, concession };
    }
    const formerTitle = this.formerPriceTitles.get(priceId);
    // There may be several products in the basket, so the error names this one.
    refuseUnless(!formerTitle, `Somebody has just changed “${formerTitle}”. Please check it again.`);
    return undefined;
  }

  /** The ids of these products and of all their lower prices and sizes. */
  idsWithConcessions(stripeProductIds: readonly number[]): Set<number> {
    const concessions = stripeProductIds.flatMap((id) => this.products.get(id)?.concessionaryProducts ?? []);
    return new Set([...stripeProductIds, ...concessions.map(({ stripeProductId }) => stripeProductId)]);
  }

  /** Finds a product by its own id, or by the id of one of its lower prices or sizes. */
  findSoldProduct(soldId: number): Product | undefined {
    const hasConcession = ({ concessionaryProducts }: Product) =>
      concessionaryProducts.some(({ stripeProductId }) => stripeProductId === soldId);
    return this.products.get(soldId) ?? [...this.products.values()].find(hasConcession);
  }

  /** The memberships that players of each team have to buy. A membership without teams is for all teams. */
  requiredMemberships(clubSeasonId: number): RequiredProduct[] {
    const teams = this.world.teamsOf(this.club).filter(({ kind }) => kind === 'team');
    const allTeamIds = teams.map(({ teamId }) => teamId);
    const memberships = this.productsOfSeason(clubSeasonId).filter(
      (product) => isExistingProduct(product) && isRequiredMembership(product),
    );
    return memberships.flatMap(({ stripeProductId, contactLabelIds, requiredDueDate = -1 }) => {
      const teamIds = contactLabelIds.length ? withTeamsBelow(this, contactLabelIds) : allTeamIds;
      return teamIds.map((contactLabelId) => ({ contactLabelId, stripeProductId, requiredDueDate }));
    });
  }

  /** These ids are higher than all ids in the demo data. */
  nextProductId = () => 2000 + this.world.nextId('stripeProduct');
  nextPriceId = () => 20_000 + this.world.nextId('stripeInvoiceProduct');
  nextConcessionTypeId = () => 100 + this.world.nextId('stripeConcession');
  nextProductGroupId = () => 100 + this.world.nextId('productGroup');
}

/** Whether a product, a lower price or a size isn’t deleted. */
export const isExistingProduct = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>): boolean =>
  deletedTimestamp === -1;

export const isRequiredMembership = ({ stripeProductTypeId, requiredByTeams }: Product): boolean =>
  stripeProductTypeId === ProductType.Membership && !!requiredByTeams;

/** The name of a product with its size or lower price. */
export function productName(product: Product, concession?: Concession): string {
  if (!concession) return product.title;
  return `${product.title} (${concession.displayName || concession.title})`;
}

/**
 * Copies a product and its current price for an invoice, so that later changes of the product don’t affect the invoice.
 */
export function createInvoiceProduct(product: Product, concession?: Concession): InvoiceProduct {
  const price = concession ?? product;
  const { vat, instalmentPeriod, instalmentPeriodType, autoPay } = product;
  const instalmentCost = price.instalmentCost ?? product.instalmentCost;
  const instalmentCostCash = price.instalmentCostCash ?? product.instalmentCostCash;
  // A product can have instalments at its full price, but none at a lower price.
  const hasInstalments = !!instalmentCost || !!instalmentCostCash;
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
    instalmentCount: hasInstalments ? product.instalmentCount : 1,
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

/** The shop of each club. It is created when it is first used. */
export const shopOf = areaState((world) => {
  const shops = new Map<string, Shop>();
  return (club: string): Shop => {
    const shop = shops.get(club) ?? new Shop(world, club);
    shops.set(club, shop);
    return shop;
  };
});
