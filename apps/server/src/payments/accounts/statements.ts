import { ProductType } from '@common/product-type';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { at } from '../../demo/tools';
import { areaState, type World } from '../../world';
import { seasonId } from '../products/seasons';

/** All statements by their id. In the demo Noor objects to one line of hers. */
export const statementsOf = areaState((world) => {
  const disputed = demoStatement(world, 'saltmarsh', world.personNamed('Noor Haddad').userAccountId);
  return new Map([[disputed.autoPayStatementId, disputed]]);
});

function demoStatement(world: World, club: string, userAccountId: number): AutoPayStatement {
  const invoices = [
    invoice(world, club, userAccountId, ProductType.Merchandise, 'Club Hoodie Fixed', 32),
    invoice(world, club, userAccountId, ProductType.Membership, 'Adult membership', 18.5),
  ];
  const month = new Date();
  month.setDate(1);
  month.setHours(0, 0, 0, 0);
  const message = 'I only have one hoodie, and it was a present. Could you have a look?';
  return {
    autoPayStatementId: world.nextId('autoPayStatement'),
    linked: month.getTime(),
    dravoVoucherId: world.clubs.get(club)?.dravoVoucherId ?? 0,
    userAccountId,
    invoiceTotal: 5050,
    paymentDue: at(6, 9),
    ...{ paid: -1, failed: -1, resolved: -1, disputed: at(-7, 19) },
    disputeData: { message, stripeInvoiceIds: invoices.slice(0, 1).map((line) => line.stripeInvoiceId) },
    stripeInvoices: invoices,
  };
}

function invoice(
  world: World,
  club: string,
  userAccountId: number,
  stripeProductTypeId: number,
  title: string,
  cost: number,
): Invoice {
  const time = at(-20, 10);
  const product = { stripeInvoiceProductId: 1, stripeProductId: 1, stripeProductTypeId, title, cost };
  const stripeInvoiceId = world.nextId('stripeInvoice');
  return {
    stripeInvoiceId,
    reference: `S${stripeInvoiceId}`,
    userAccountId,
    description: title,
    amount: cost,
    currency: world.clubs.get(club)?.currency ?? 'gbp',
    paymentType: null,
    ...{ paidTimestamp: -1, refundedTimestamp: -1, paymentDueTimestamp: time },
    ...{ createdTimestamp: time, editedTimestamp: time, eventFixtureId: 0 },
    clubSeasonId: seasonId(club),
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: product }],
  };
}
