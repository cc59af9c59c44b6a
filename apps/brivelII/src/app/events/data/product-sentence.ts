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
  { seasons, currentSeason, formatPrice, notFound }: SentenceOptions,
): string {
  const texts = stripeProductIds.flatMap((id) => {
    const product = products.find(({ stripeProductId }) => stripeProductId === id);
    if (!product) return [];

    const season = seasons.find(({ clubSeasonId }) => clubSeasonId === product.clubSeasonId);
    const isOld = !!season && season.archived > 0 && season.clubSeasonId !== currentSeason?.clubSeasonId;
    const prices = [
      product.cost,
      ...product.concessionaryProducts.filter(isNotDeleted).map(({ cost }) => cost),
    ].map((amount) => formatPrice?.(amount, product.currency));
    return `${product.title}${isOld ? ` (${season.title})` : ''}${formatPrice ? ` - ${prices.join(', ')}` : ''}`;
  });
  if (texts.length || !stripeProductIds.length) return texts.join(', ');
  const couldTell = products.some(
    ({ stripeProductTypeId: kind }) =>
      kind === ProductType.Ticket || (kind === ProductType.MatchFee && eventType === 'Fixture'),
  );
  return couldTell ? notFound : '';
}

const isNotDeleted = ({ deletedTimestamp }: { deletedTimestamp: number }) => deletedTimestamp === -1;
