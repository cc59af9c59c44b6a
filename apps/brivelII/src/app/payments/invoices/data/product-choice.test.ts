/*
 * Checks which fees productsForEvent offers for a match whose team belongs to a larger section.
 */
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { expect, it } from 'vitest';
import { productsForEvent } from './product-choice';

const [juniors, seniors, under12] = [1, 2, 3];

it('offers for a match the fees for the section of its team', () => {
  const fee = (title: string, ...contactLabelIds: number[]) =>
    ({ title, contactLabelIds, stripeProductTypeId: 1000 }) as Product;
  // The under-12 team has the juniors as its parent, so label 3 also admits fees for label 1. A
  // fee without labels suits every team, and only the seniors' fee drops out.
  const fees = [fee('Juniors', juniors), fee('Seniors', seniors), fee('Everybody'), fee('Team', under12)];
  const labels = [
    { contactLabelId: juniors },
    { contactLabelId: under12, parentContactLabelId: juniors },
  ] as ContactLabel[];
  const offered = productsForEvent(fees, 1000, { contactLabelIds: [under12] }, labels);
  expect(offered.map(({ title }) => title)).toEqual(['Juniors', 'Everybody', 'Team']);
});
