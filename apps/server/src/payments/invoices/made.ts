import { ProductType } from '@common/product-type';
import type { CreateInvoicesRequest, Invoice } from '@common/wire/payments/invoices';
import type { Price } from '@common/wire/payments/products';
import { insist, type Session } from '../../handlers';
import { areaState } from '../../world';
import { productsOf } from '../products/shelf';

/** Those that members made since the server started, by club. */
export const madeInvoices = areaState(() => {
  const clubs = new Map<string, Invoice[]>();
  return (club: string) => {
    const known = clubs.get(club) ?? [];
    clubs.set(club, known);
    return known;
  };
});

const freeAmount: number[] = [ProductType.Fine, ProductType.Donation];

/** Asks a member to pay for one thing. */
export function createInvoice(wish: CreateInvoicesRequest, session: Session): Invoice {
  const { world, club, userId, clubRecord } = session;
  const { targetUserAccountId: userAccountId, eventFixtureId, description, paymentDueDate } = wish;
  const [item] = wish.invoiceItems;
  const target = world.membership(club, userAccountId);
  insist(item && target, 'There is no such member');
  const isPrice = ({ currentStripeInvoiceProductId: id }: Price) => id === item.stripeInvoiceProductId;
  const product = productsOf(world)(club).find(
    (one) => isPrice(one) || one.concessionaryProducts.some(isPrice),
  );
  insist(product, 'The club does not sell this');
  const price = product.concessionaryProducts.find(isPrice) ?? product;
  const managesTarget = target.roles.some(({ teamId }) => session.manages(teamId));
  const isOwn = session.speaksFor(userAccountId) && product.stripeProductTypeId !== ProductType.Fine;
  insist(isOwn || session.treasurer || managesTarget, 'You may not ask this member to pay');
  const amount = (freeAmount.includes(product.stripeProductTypeId) && item.amount) || price.cost;
  insist(amount > 0, 'Please enter an amount');

  const { stripeProductId, stripeProductTypeId, title } = product;
  const line = {
    ...{ stripeInvoiceProductId: item.stripeInvoiceProductId, stripeProductId, stripeProductTypeId },
    ...{ title, cost: amount },
  };
  const now = Date.now();
  const stripeInvoiceId = 900_000 + world.nextId('invoice');
  const invoice: Invoice = {
    ...{ stripeInvoiceId, reference: `M${stripeInvoiceId}`, userAccountId, creatorId: userId },
    ...{ description, notes: item.notes, amount, amountCash: amount, currency: clubRecord.currency },
    ...{ paymentType: null, paidTimestamp: -1, refundedTimestamp: -1, paymentDueTimestamp: paymentDueDate },
    ...{ createdTimestamp: now, editedTimestamp: now, clubSeasonId: product.clubSeasonId, eventFixtureId },
    invoiceProducts: [line],
    stripeInvoiceItems: [
      { userAccountId: item.userAccountId, notes: item.notes, stripeInvoiceProduct: line },
    ],
  };
  madeInvoices(world)(club).push(invoice);
  const account = world.accounts.get(userAccountId);
  if (wish.sendNotification && account?.email) {
    world.outbox.mail(account.email, description, `${item.notes}\n\nTo pay: ${amount.toFixed(2)}`);
  }
  return invoice;
}
