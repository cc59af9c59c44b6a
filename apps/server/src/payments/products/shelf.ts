import type { Product } from '@common/wire/payments/products';
import type { World } from '../../world';
import { shopOf } from './shop';

/** All that a club sells or ever sold, and each of its concessions as a product of its own. */
export const productsOf =
  (world: World) =>
  (club: string): Product[] =>
    [...shopOf(world)(club).products.values()].flatMap((product) => [
      product,
      ...product.concessionaryProducts.map((row) => ({ ...product, ...row, concessionaryProducts: [] })),
    ]);
