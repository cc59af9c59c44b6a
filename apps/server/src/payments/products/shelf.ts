import type { Product } from '@common/wire/payments/products';
import type { World } from '../../world';
import { shopOf } from './shop';

/** All products of a club, also deleted ones. Each lower price or size is listed as a separate product. */
export const productsAndConcessionsOf =
  (world: World) =>
  (club: string): Product[] => {
    const products = [...shopOf(world)(club).products.values()];
    return products.flatMap((product) => {
      const concessions = product.concessionaryProducts.map((concession) => ({
        ...product,
        ...concession,
        concessionaryProducts: [],
      }));
      return [product, ...concessions];
    });
  };
