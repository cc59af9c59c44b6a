import type { Product } from '@common/wire/payments/products';
import { areaState } from '../../world';
import { demoProducts } from './demo';

/** By their club. */
export const productsOf = areaState((world) => {
  const shelves = new Map<string, Product[]>();
  return (club: string) => {
    const known = shelves.get(club) ?? demoProducts(world, club);
    shelves.set(club, known);
    return known;
  };
});
