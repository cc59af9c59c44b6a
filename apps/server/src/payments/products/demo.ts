import { ProductType } from '@common/product-type';
import type { Concession, Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { World } from '../../world';
import { seasonsOf } from './seasons';

export const productTypes: ProductTypeRecord[] = [
  type(ProductType.Membership, 'membership', 'Membership', 'What members pay for a season'),
  type(ProductType.MatchFee, 'matchfee', 'Match Fee', 'What players pay for a match'),
  type(ProductType.Ticket, 'ticket', 'Ticket', 'For trainings and socials'),
  type(ProductType.Fine, 'fine', 'Fine', 'For a red card, or boots in the clubhouse'),
  type(ProductType.Merchandise, 'fixed', 'Fixed', 'Shirts, balls and bottles'),
  type(ProductType.Donation, 'donation', 'Donation', 'What people give'),
  type(ProductType.Pass, 'pass', 'Pass', 'For several events'),
];

function type(
  stripeProductTypeId: number,
  key: ProductTypeRecord['key'],
  title: string,
  description: string,
) {
  return { stripeProductTypeId, key, title, description };
}

/** What the demo's clubs sell. The first is the ticket of the winter ball. */
export function demoProducts(world: World, club: string): Product[] {
  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  if (!teams.length) return [];
  const juniors = teams.filter(({ name }) => /Under|Year|Mini/.test(name)).map(({ teamId }) => teamId);
  const [now, before] = seasonsOf(club);
  const currency = world.clubs.get(club)?.currency ?? 'gbp';
  const products: Product[] = [];
  const add = (kind: ProductType, title: string, cost: number, fields: Partial<Product> = {}) => {
    const stripeProductId = products.length + 1;
    products.push({
      ...{ stripeProductId, stripeProductTypeId: kind, title, description: '', currency, vat: 0 },
      ...{ cost, costCash: cost, clubSeasonId: now?.clubSeasonId ?? 0 },
      ...{ instalmentCount: 1, instalmentCost: 0, instalmentPeriod: -1, instalmentPeriodType: 'MONTHS' },
      ...{ availableFromTimestamp: -1, availableUntilTimestamp: -1, treasurerProduct: false },
      ...{ contactLabelIds: [], concessionaryProducts: [] },
      currentStripeInvoiceProductId: 10_000 + stripeProductId,
      createdTimestamp: now?.startTimestamp ?? -1,
      deletedTimestamp: -1,
      ...fields,
    });
  };
  const lessFor = (concessionType: string, cost: number): { concessionaryProducts: Concession[] } => {
    const baseProductId = products.length + 1;
    const stripeProductId = 1000 + baseProductId;
    const price = { cost, costCash: cost, currentStripeInvoiceProductId: 10_000 + stripeProductId };
    const concession = { stripeConcessionId: 1, concessionType };
    const row = { stripeProductId, baseProductId, title: concessionType, ...price, deletedTimestamp: -1 };
    return { concessionaryProducts: [{ ...row, concession }] };
  };
  add(ProductType.Ticket, 'Winter ball ticket', 25, { canDefer: true });
  add(ProductType.MatchFee, 'Match fee', 8, lessFor('Student', 4));
  if (juniors.length) add(ProductType.MatchFee, 'Junior match fee', 3, { contactLabelIds: juniors });
  add(ProductType.Ticket, 'Social evening', 12, lessFor('Under 16', 6));
  add(ProductType.Ticket, 'Training session', 5);
  add(ProductType.Pass, 'Ten trainings', 40);
  add(ProductType.Fine, 'Late for kick-off', 2);
  add(ProductType.Fine, 'Red card', 15);
  add(ProductType.Membership, 'Adult membership', 180, lessFor('Student', 90));
  add(ProductType.Membership, 'Junior membership', 95, { contactLabelIds: juniors });
  const archived = { clubSeasonId: before?.clubSeasonId ?? 0 };
  add(ProductType.MatchFee, 'Match fee', 7, archived);
  return products;
}
