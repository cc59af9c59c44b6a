/*
 * Tests what happens to a club’s products, unpaid invoices and monthly payments when its payment
 * accounts are connected, replaced or deleted. Most tests send requests through the dispatcher as
 * a named member, and then open the returned link through paths, as the outside form would. These
 * tests share one world, so changes by one are still there in the next. The test of monthly
 * payments calls the handlers directly, in a world of its own.
 */
import type { Method } from '@common/wire/wire';
import { expect, it, vi } from 'vitest';
import { eventsOf } from '../../events/state';
import { Session } from '../../handlers';
import { RequestDispatcher } from '../../request-dispatcher';
import { actionAndAttributeHandlers } from '../../sign-up/marks';
import { completeRequest } from '../../testing/whole';
import { World } from '../../world';
import { providerOf } from '../checkout/provider';
import { ledgerOf } from '../invoices/ledger';
import { shopOf } from '../products/shop';
import { clubAccountsOf } from './club-accounts';
import { paths } from './handlers';
import { paymentAccountHandlers as handlers } from './money';
import { monthlyPaymentRules, monthlyPaymentSetting } from './monthly-payment';

const world = new World();
const dispatcher = new RequestDispatcher(world);

/**
 * Sends a request as the named person. Returns the data if it succeeds and the message if it is
 * refused, so that a test can compare either one directly.
 */
async function ask(name: string, method: string, fields: object = {}) {
  const { userAccountId } = world.personNamed(name);
  const request = { method, club: 'saltmarsh', metadata: { uuid: crypto.randomUUID() } };
  // The fields of request come last, and so replace the method, club and metadata from
  // completeRequest.
  const answer = JSON.parse(
    (await dispatcher.answer(
      { ...completeRequest(method as Method, fields), ...request },
      { userId: userAccountId },
    )) ?? '',
  );
  return answer.responseType === 'success' ? answer.responseData : answer.responseMessage;
}

it.each([
  ['getClubConnectedAccounts', {}],
  ['sendConnectEmail', { stripeEmail: 'noor@club.example' }],
  ['deleteStripeConnectedAccount', { stripeConnectedAccountId: 1, replacementStripeConnectedAccountId: 0 }],
  ['goCardlessAccounts', {}],
  ['defaultGoCardlessAccount', { goCardlessAccountId: 1 }],
  ['deleteGoCardlessAccount', { goCardlessAccountId: 1, replacementId: 0 }],
  ['oauthUrl', { sandbox: false }],
])('does not let ordinary members use %s', async (method, fields) => {
  // The answer is about the role for each method, whatever the fields contain.
  expect(await ask('Noor Haddad', method, fields)).toBe('Only treasurers can do this');
});

it('moves the club’s payments to another account when an account is deleted', async () => {
  const club = world.clubs.get('saltmarsh')!;
  const first = club.stripeConnectedAccountId!;
  const { url } = await ask('Bo Li', 'sendConnectEmail', { stripeEmail: 'bo@club.example' });
  const connect = paths(world)['POST /outside/accounts/']!;
  // The last part of the link identifies the form. Opening it is what connects the account, and
  // this works only once.
  connect({ subpath: url.split('/').at(-1), language: 'en' } as never);
  expect(() => connect({ subpath: url.split('/').at(-1), language: 'en' } as never)).toThrow(
    'already been used',
  );

  // A newly connected account is the last in the list.
  const second = clubAccountsOf(world).ofClub('saltmarsh').cardAccounts.at(-1)!.stripeConnectedAccountId;
  // A next of 0 means that no account replaces the deleted one.
  const give = (id: number, next: number) =>
    ask('Bo Li', 'deleteStripeConnectedAccount', {
      stripeConnectedAccountId: id,
      replacementStripeConnectedAccountId: next,
    });
  // Connecting a second account must not change where the club’s money goes.
  expect(club.stripeConnectedAccountId).toBe(first);
  const { products } = shopOf(world)('saltmarsh');
  const [bottle] = [...products.values()];
  // Names the first account on the product itself, so that the test covers more than the club’s
  // own setting.
  products.set(bottle!.stripeProductId, { ...bottle!, stripeConnectedAccountId: first });
  // A ticket for an event that is cancelled for now is also paid to the new account once the event is reinstated.
  const ledger = ledgerOf(world)('saltmarsh');
  const [ticket] = ledger.findInvoices((one) => one.eventFixtureId > 0 && one.paidTimestamp === -1);
  const { stripeInvoiceId, eventFixtureId } = ticket!;
  ledger.changeInvoice(stripeInvoiceId, { stripeConnectedAccountId: first }, { userId: 0 });
  const events = eventsOf(world)('saltmarsh');
  events.set(eventFixtureId, { ...events.get(eventFixtureId)!, cancelledDate: Date.now() });
  // While another account is left, the treasurer has to choose it as the replacement.
  expect(await give(first, 0)).toBe('Please choose another account to replace this one');
  await give(first, second);
  expect(ledger.getInvoice(stripeInvoiceId).stripeConnectedAccountId).toBe(second);
  expect(club.stripeConnectedAccountId).toBe(second);
  expect(products.get(bottle!.stripeProductId)?.stripeConnectedAccountId).toBe(second);
  // The last account can be deleted without a replacement, and the club then has account 0.
  await give(second, 0);
  expect(club.stripeConnectedAccountId).toBe(0);
});

it('continues monthly payments with the new account, and ends them with the last account', () => {
  const tern = new World();
  const club = tern.clubs.get('tern')!;
  const { userAccountId } = tern.members('tern').find(({ isAdministrator }) => isAdministrator)!;
  const session = new Session(tern, userAccountId, 'tern');
  const before = club.stripeConnectedAccountId!;
  const ledger = ledgerOf(tern)('tern');
  // Picks an invoice that the monthly payment would take, so that the same question can be asked
  // again after the account has changed.
  const [invoice] = ledger.findInvoices((one) => monthlyPaymentRules(tern, 'tern')!.willTake(one));
  // Names the old account on the invoice’s product, because an invoice can refer to an account
  // there too.
  const named = [{ ...invoice!.invoiceProducts[0]!, stripeConnectedAccountId: before }];
  ledger.changeInvoice(invoice!.stripeInvoiceId, { invoiceProducts: named }, session);

  const { url } = handlers.sendConnectEmail!({ stripeEmail: 'new@club.example' } as never, session) as {
    url: string;
  };
  paths(tern)['POST /outside/accounts/']!({ subpath: url.split('/').at(-1), language: 'en' } as never);
  const { cardAccounts } = clubAccountsOf(tern).ofClub('tern');
  const next = cardAccounts.at(-1)!.stripeConnectedAccountId;
  const remove = (id: number, replacement: number) =>
    handlers.deleteStripeConnectedAccount!(
      { stripeConnectedAccountId: id, replacementStripeConnectedAccountId: replacement } as never,
      session,
    );
  // A payment that awaits a bank’s approval must not go to the old account.
  const card = providerOf(tern).saveCard({ number: '4000000000003220', expMonth: 1, expYear: 2040, cvc: '' });
  const payment = { amount: invoice!.amount, currency: 'gbp', account: String(before) };
  const { id: stripeTransactionId } = providerOf(tern).chargeCard(userAccountId, card.id, payment);
  // Links the open payment to the invoice, so that deleting the account can find and end it.
  ledger.saveProgress(invoice!.stripeInvoiceId, { stripeTransactionId });
  // The result isn’t awaited, so the lines below also require that the handler does its work
  // before it returns.
  void remove(before, next);
  // The payment no longer waits for the bank’s approval.
  expect(providerOf(tern).findIntent(stripeTransactionId)?.status).toBe('requires_payment_method');
  expect(monthlyPaymentRules(tern, 'tern')).toMatchObject({ accountId: next });
  // Reuses the club’s real setting and changes only its value, so that the refusal must come from
  // the foreign account id.
  const mark = monthlyPaymentSetting(tern, club)!;
  const elsewhere = { attribute: { ...mark, value: 'STRIPE:4711' } };
  expect(() => actionAndAttributeHandlers.setAttribute!(elsewhere as never, session)).toThrow(
    'doesn’t belong to your club',
  );
  // Would fail if the invoice’s product still kept the invoice out of the monthly payment after
  // the move.
  expect(monthlyPaymentRules(tern, 'tern')!.willTake(ledger.getInvoice(invoice!.stripeInvoiceId))).toBe(true);
  void remove(next, 0);
  // Without rules, chargeStatement refuses to collect anything.
  expect(monthlyPaymentRules(tern, 'tern')).toBeUndefined();
});

it('uses the club’s first account for products that were created before the club had one', async () => {
  const club = world.clubs.get('saltmarsh')!;
  // Earlier tests have used this world, so both account ids are reset to the state of a club that
  // never had an account.
  const none = { stripeConnectedAccountId: 0, goCardlessAccountId: 0 };
  Object.assign(club, none);
  const { products } = shopOf(world)('saltmarsh');
  const [bottle] = [...products.values()];
  products.set(bottle!.stripeProductId, { ...bottle!, ...none });
  // Reads the product again on each call, because a change can put a new object into the map.
  const goesTo = () => products.get(bottle!.stripeProductId);
  const connect = async (method = 'sendConnectEmail') => {
    // The two methods return their link under different names. The default makes oauthUrl hold the
    // link in both cases.
    const { url, oauthUrl = url } = await ask('Bo Li', method, { stripeEmail: 'bo@club.example' });
    paths(world)['POST /outside/accounts/']!({
      subpath: oauthUrl.split('/').at(-1),
      language: 'en',
    } as never);
  };
  await connect();
  expect(club.stripeConnectedAccountId).toBeGreaterThan(0);
  // Only the card account is filled in, and the GoCardless account stays 0 until one is connected.
  expect(goesTo()).toMatchObject({ ...none, stripeConnectedAccountId: club.stripeConnectedAccountId });
  await connect('oauthUrl');
  const { stripeConnectedAccountId, goCardlessAccountId } = club;
  expect(goCardlessAccountId).toBeGreaterThan(0);
  // The first GoCardless account is added without replacing the card account.
  expect(goesTo()).toMatchObject({ stripeConnectedAccountId, goCardlessAccountId });
  // From now on, a product without an account was set up like this on purpose, and stays as it is.
  products.set(bottle!.stripeProductId, { ...bottle!, ...none });
  await connect();
  // The club already had a card account before this connection, so the product isn’t filled in
  // again.
  expect(goesTo()).toMatchObject(none);
});

it('ends links to the club’s accounts after an hour, or when the treasurer loses the role', async () => {
  const treasurer = world.membership('saltmarsh', world.personNamed('Bo Li').userAccountId)!;
  // Gets two kinds of link, one to connect a GoCardless account and one for Xero, because both
  // have to expire.
  const links = async () => {
    const { oauthUrl } = await ask('Bo Li', 'oauthUrl', { sandbox: false });
    const { xeroAuthUrl } = await ask('Bo Li', 'getXeroConnectedAccounts', { getBankAccounts: false });
    return [oauthUrl, xeroAuthUrl] as string[];
  };
  const open = (link: string) => {
    // Splits the link after its last slash. For example, /outside/accounts/abc gives the folder
    // /outside/accounts/, which selects the handler, and the name abc.
    const [, folder, name] = /^(.*\/)([^/]+)$/.exec(link)!;
    // Returns a function, so that expect can catch what opening the link throws.
    return () => paths(world)[`POST ${folder as '/'}`]!({ subpath: name, language: 'en' } as never);
  };
  const kept = await links();
  // The links were made while the role was still there, so the role has to be checked again on
  // opening.
  treasurer.isTreasurer = false;
  for (const link of kept) {
    expect(open(link)).toThrow('no longer valid');
  }
  // Gives the role back, so that the next refusals can’t come from the missing role.
  treasurer.isTreasurer = true;
  // 3,700,000 ms are 61 minutes and 40 seconds, just over the hour.
  vi.useFakeTimers({ now: Date.now() + 3_700_000 });
  for (const link of kept) {
    expect(open(link)).toThrow('no longer valid');
  }
  vi.useRealTimers();
  // New links open with the role and the real time restored, which shows that the refusals above
  // weren’t caused by the way the test opens them.
  for (const link of await links()) {
    expect(open(link)).not.toThrow();
  }
});
