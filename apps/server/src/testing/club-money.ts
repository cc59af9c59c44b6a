import type { Product, SentConcession, SentProduct } from '@common/wire/payments/products';
import { World } from '../world';
import { requestSender } from './asking';

export const treasurer = 'Bo Li';
export const administrator = 'Gwenllian Prys-Abercrombie';
export const coach = 'Oluwaseun Adébáyò-Fairweather';

/** Prepares a test about payments. The returned functions do what such tests often need. */
export async function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = requestSender(world);
  const { clubSeason } = await ask(treasurer, 'latestClubSeason', {});
  const clubSeasonId = clubSeason?.clubSeasonId ?? 0;
  const products = async (season = clubSeasonId) => {
    const request = { clubSeasonId: season, includeDeleted: false };
    const reply = await ask(treasurer, 'getStripeClubProducts', request);
    return reply.products;
  };
  const findProduct = async (title: string) => {
    const allProducts = await products();
    return allProducts.find((product) => product.title === title) as Product;
  };
  const save = async (stripeProduct: Partial<SentProduct>, concessions: SentConcession[] = []) => {
    const fields = { displayname: null, ...stripeProduct };
    const request = { stripeProduct: fields, concessions, clubMediaIds: [], livemode: true };
    const reply = await ask(administrator, 'saveStripeProduct', request);
    return reply.stripeProduct;
  };
  /** Sends somebody a request to pay for a product. `by` is the person who sends this request. */
  const charge = async (product: Product, payer: string, { by = payer, amount = 0 } = {}) => {
    const payerId = id(payer);
    const stripeInvoiceProductId = product.currentStripeInvoiceProductId;
    const item = { userAccountId: payerId, notes: '', stripeInvoiceProductId };
    const { stripeInvoices } = await ask(by, 'createInvoices', {
      targetUserAccountId: payerId,
      eventFixtureId: -1,
      description: 'Test',
      paymentDueDate: -1,
      invoiceItems: [amount ? { ...item, amount } : item],
      livemode: true,
    });
    return stripeInvoices;
  };
  return { world, id, ask, clubSeasonId, products, findProduct, save, charge };
}
