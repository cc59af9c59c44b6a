/*
 * Turns the product ids of an event into one line of text. Ids are looked up among the known
 * products, and each match becomes a title with an optional season and optional prices. If nothing
 * matches, the text depends on whether suitable products are there at all, which separates unknown
 * products from a list that hasn't arrived.
 */
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { ClubSeason, Product } from '@common/wire/payments/products';

interface SentenceOptions {
  seasons: readonly ClubSeason[];
  currentSeason: ClubSeason | undefined;
  /** Formats an amount. If this function is missing, the text has no prices. */
  formatPrice?: (amount: number, currency: string) => string;
  /** The text if none of the products is known any more. */
  notFound: string;
}

/** Describes what an event sells, for example "U12 Match Fee (2022/23), Adult Ticket - £5.00, £3.00". */
export function productSentence(
  { stripeProductIds = [], eventType }: Pick<EventFixture, 'stripeProductIds' | 'eventType'>,
  products: readonly Product[],
  options: SentenceOptions,
): string {
  // Keeps the order of the event's ids and drops unknown ones: with ids 7, 8, 9 and no product 8,
  // the text names 7 and 9.
  const soldProducts = stripeProductIds.flatMap(
    (id) => products.find(({ stripeProductId }) => stripeProductId === id) ?? [],
  );
  if (soldProducts.length) return soldProducts.map((product) => productText(product, options)).join(', ');
  if (!stripeProductIds.length) return '';

  const canBeSold = ({ stripeProductTypeId: type }: Product) =>
    type === ProductType.Ticket || (type === ProductType.MatchFee && eventType === 'Fixture');
  // Without any product that this event could sell, the list may still be loading, so the text
  // stays empty instead of claiming that nothing was found.
  const areProductsLoaded = products.some(canBeSold);
  return areProductsLoaded ? options.notFound : '';
}

function productText(product: Product, { seasons, currentSeason, formatPrice }: SentenceOptions): string {
  const season = seasons.find(({ clubSeasonId }) => clubSeasonId === product.clubSeasonId);
  // Both conditions are needed: an archived season that is still the current one adds nothing to
  // the title.
  const isFromPastSeason =
    !!season && season.archived > 0 && season.clubSeasonId !== currentSeason?.clubSeasonId;
  const title = isFromPastSeason ? `${product.title} (${season.title})` : product.title;
  if (!formatPrice) return title;

  const concessions = product.concessionaryProducts.filter(isNotDeleted);
  // The product's own price comes first, then those of its concessions, all in the product's
  // currency.
  const costs = [product.cost, ...concessions.map(({ cost }) => cost)];
  const prices = costs.map((cost) => formatPrice(cost, product.currency));
  return `${title} - ${prices.join(', ')}`;
}

const isNotDeleted = ({ deletedTimestamp }: { deletedTimestamp: number }) => deletedTimestamp === -1;
