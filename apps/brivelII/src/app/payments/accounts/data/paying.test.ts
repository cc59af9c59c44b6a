/*
 * Runs the app's payment services against the server's own code in one process, and checks what
 * ends up paid, deferred or refused. `person` signs somebody in and replaces HTTP, alerts, modals,
 * the loader and the offline check, so that the mutable `ways` answers for the user and the bank.
 * `lose` lets the server handle a request and then withholds its answer. A test usually places an
 * order, pays it, and compares the returned result with the stored invoice and the requests that
 * were `asked`. Time is fake, so a call that waits for a timer has to be started, the clock
 * advanced, and only then awaited.
 */
import { HttpClient } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { CardDetails, IntentRequest } from '@common/card-provider';
import { MINUTE_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import { type BehaviorSubject, defer } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../../server/src/contacts/state';
import { calendarOf } from '../../../../../../server/src/events/state';
import { Session } from '../../../../../../server/src/handlers';
import { paths as accountPaths } from '../../../../../../server/src/payments/accounts/handlers';
import { paths as checkoutPaths } from '../../../../../../server/src/payments/checkout/handlers';
import { providerOf } from '../../../../../../server/src/payments/checkout/provider';
import { ownWallet } from '../../../../../../server/src/payments/checkout/wallet';
import { ledgerOf, statementsOf } from '../../../../../../server/src/payments/invoices/ledger';
import { shopOf } from '../../../../../../server/src/payments/products/shop';
import { requestSender } from '../../../../../../server/src/testing/asking';
import { signIn } from '../../../../../../server/src/testing/device';
import { completeRequest } from '../../../../../../server/src/testing/whole';
import { bankCheck, cardEntry } from '../../checkout/checkout.screens';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { UnpaidOrdersService } from '../../invoices/data/unpaid-orders.service';
import { deferredPayments } from '../accounts.screens';
import { AutoPayPaymentService } from './auto-pay-payment.service';
import { AutoPaySetUpService } from './auto-pay-set-up.service';
import { GoCardlessService } from './go-cardless.service';
import { StripeAccountService } from './stripe-account.service';

/**
 * The product that `order` buys unless it is given another one. Tests below rely on its invoice
 * amounting to 25, for example when they compare it with a deferral limit of 50.
 */
const ticket = 10_001;
/**
 * Stripe's test number for a card that is accepted without questions. It is also the text that
 * must not turn up in the requests to the server.
 */
const usual = '4242424242424242';
/**
 * Stripe's test number for a card whose payments need the bank's confirmation. With it, a payment
 * opens `bankCheck`, where `ways.isOwner` decides the answer.
 */
const bankAsks = '4000000000003220';

// `Date.now()` stands still as well, until a test advances the clock.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Signs in a person who can pay. The returned `ways` decide which card they enter, and how they answer the bank and the
 * alerts.
 */
async function person(name: string, world?: Awaited<ReturnType<typeof signIn>>['world']) {
  // A given world makes two people share one server, which the test about paying for others needs.
  const device = await signIn(name, { world });
  // The mocks below read this object at the moment they are called, so a test can change it
  // between two steps. `alerts` is a queue of scripted answers, while `said` and `opened` record
  // the messages and screens in the order they appeared.
  const ways = {
    card: usual,
    isOwner: true,
    isCutOff: false,
    isCutOffAfterwards: false,
    alerts: [] as object[],
    said: [] as string[],
    opened: [] as unknown[],
  };
  const paths = { ...checkoutPaths(device.world), ...accountPaths(device.world) };
  // Calls the server's handler directly instead of going through the network. An address without a
  // handler makes the destructuring fail, so a wrong path rejects instead of passing unnoticed.
  const visit = async (method: 'GET' | 'POST', address: string, fields: unknown = {}) => {
    // The base only matters for relative addresses. Host and query are dropped, since handlers are
    // found by the path alone.
    const { pathname } = new URL(address, 'http://local');
    // Keys combine method and path, and the first one that is a prefix of the request wins. With a
    // key `GET /a/`, a request for `/a/b` matches and leaves `b` as the subpath.
    const [found, answer] = Object.entries(paths).find(([path]) => `${method} ${pathname}`.startsWith(path))!;
    const rest = `${method} ${pathname}`.slice(found.length);
    const body = JSON.stringify(fields);
    return answer({ fields, body, subpath: rest, origin: 'http://local', language: 'en' } as never);
  };
  // `defer` waits for the subscription, as the real `HttpClient` does, so `isCutOff` is read when
  // the request is sent. A request that is cut off doesn't reach the server at all, unlike one
  // whose answer is lost through `lose`.
  vi.spyOn(TestBed.inject(HttpClient), 'post').mockImplementation((address: string, body: unknown) =>
    defer(() => (ways.isCutOff ? Promise.reject(new Error('No connection')) : visit('POST', address, body))),
  );
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  // Plays the user in front of an alert: it notes the message, presses the last button and reports
  // how the alert was closed.
  const create = vi.spyOn(TestBed.inject(AlertsService), 'create').mockImplementation((async ({
    buttons,
    message,
    inputs: [first] = [],
  }: {
    message?: string;
    buttons: { handler?: () => void; role?: string }[];
    inputs?: { type: string; value: unknown }[];
  }) => {
    ways.said.push(String(message));
    // The last button's handler runs even if the answer chosen below is to cancel. It gets no
    // values, so a test that needs typed input has to replace this mock, as the one about email
    // addresses does.
    buttons.at(-1)?.handler?.();
    // Only an alert with a `pay` button or a radio list is agreed to by default. Others, such as
    // one with a text field, are cancelled unless the test has queued an answer.
    const asks = buttons.some(({ role }) => role === 'pay') || first?.type === 'radio';
    const agreed = first ? { role: 'confirm', data: { values: first.value } } : { role: 'pay' };
    // A queued answer is used up by the next alert, whatever that alert is about, so the queue has
    // to follow the order in which alerts appear.
    const answer = ways.alerts.shift() ?? (asks ? agreed : { role: 'cancel' });
    return { present: async () => undefined, onDidDismiss: async () => answer };
  }) as never);
  // Plays the user on a modal screen. Screens other than the two handled here close at once
  // without a result, but are still recorded in `opened`.
  const open = async (screen: unknown, inputs: never) => {
    ways.opened.push(screen);
    if (screen === cardEntry) {
      const { save, billing } = inputs as { save: (...card: unknown[]) => Promise<string>; billing: object };
      const card: CardDetails = { number: ways.card, expMonth: 3, expYear: 2099, cvc: '123' };
      // `save` returns a message if the card was refused. The screen then closes without a result,
      // as if the user had given up; an empty message counts as success.
      return (await save(card, billing)) ? undefined : true;
    }
    // The page is loaded before it is answered, as in a browser. Both visits bypass the mocked
    // `HttpClient`, so they work even while the app is cut off.
    if (screen === bankCheck) {
      const { address } = inputs as { address: string; intent: IntentRequest };
      await visit('GET', address);
      await visit('POST', address, { answer: ways.isOwner ? 'yes' : 'no' });
      // The connection is cut only after the bank has its answer. From here on the app's own posts
      // fail, although the outcome is already settled.
      ways.isCutOff = ways.isCutOffAfterwards;
    }
    return undefined;
  };
  // `vi.mocked` only changes the type, so `open` must already be a mock at this point.
  vi.mocked(TestBed.inject(ModalService).open).mockImplementation(open as never);
  const offline = vi.spyOn(TestBed.inject(OfflineCheckService), 'checkNow');
  // The device is online by default. Tests queue single answers in front of this one to go offline
  // at a chosen check.
  offline.mockResolvedValue({ offline: false });
  // The club is entered once the mocks are in place. A test that changes the club's settings later
  // enters it again.
  device.enter('saltmarsh');

  const { userAccountId } = device;
  const invoices = TestBed.inject(ClubInvoicesService);
  return {
    ...device,
    ways,
    visit,
    create,
    offline,
    accounts: TestBed.inject(StripeAccountService),
    // Orders one item for the signed-in person and leaves it unpaid. A failed order gives an empty
    // list, so tests can check the length without a separate case.
    order: async (stripeInvoiceProductId = ticket): Promise<Invoice[]> => {
      const item = { stripeInvoiceProductId, userAccountId, notes: '' };
      const wish = { targetUserAccountId: userAccountId, eventFixtureId: -1, description: 'Ball' };
      return (await invoices.createInvoices({ ...wish, paymentDueDate: -1, invoiceItems: [item] })) || [];
    },
    /** The invoice as it is stored on the server. */
    kept: ([invoice]: Invoice[]) => ledgerOf(device.world)('saltmarsh').getInvoice(invoice!.stripeInvoiceId),
    // Starts the payment, lets a minute pass and hands back its result. The payment can't be
    // awaited first, because the timers it may wait for would not run.
    pay: async (invoices: Invoice[]) => {
      const paying = TestBed.inject(StripeAccountService).checkCardsAndPay(invoices, userAccountId);
      // A minute has to outlast the waiting in the service, including the time until it gives up
      // on an answer that doesn't come.
      await vi.advanceTimersByTimeAsync(MINUTE_MS);
      return paying;
    },
  };
}

/** Lets the server handle a request, but loses its answer. With `isConnected`, the request just never ends. */
function lose(method: string, isConnected = false) {
  const socket = TestBed.inject(WebsocketService);
  // Keeps the real method, bound to its socket, before the spy replaces it. Calling
  // `socket.request` inside the mock would call the mock again.
  const request = socket.request.bind(socket);
  // Other methods pass through unchanged. The loss lasts for each later call of `method` too,
  // until the returned spy is restored.
  return vi.spyOn(socket, 'request').mockImplementation(async (asked, ...others) => {
    // The server finishes its work before the answer is dropped, so its data has changed although
    // the app sees a failure.
    const answer = await request(asked, ...others);
    if (asked === method && isConnected) {
      // This promise doesn't settle, so the caller gets on only if it has a time limit of its own.
      await new Promise(() => undefined);
    }
    if (asked === method) throw new RequestError('The answer got lost', 'lost');
    return answer;
  });
}

it('tells users that the payment they want to make is already in progress', async () => {
  const { accounts, order, userAccountId } = await person('Noor Haddad');
  const toast = vi.spyOn(TestBed.inject(ToastService), 'presentToast');
  const invoices = await order();
  let answer = () => {};
  const socket = TestBed.inject(WebsocketService);
  const request = socket.request.bind(socket);
  // Holds the request back before the server sees it, so the first payment is still open when the
  // second is tried.
  vi.spyOn(socket, 'request').mockImplementation(async (asked, ...others) => {
    if (asked === 'makePayments') {
      // Hands the promise's resolver to the test, which releases the request by calling `answer`.
      await new Promise<void>((answered) => (answer = answered));
    }
    return request(asked, ...others);
  });
  const paying = accounts.checkCardsAndPay(invoices, userAccountId);
  // Gives the first payment time to get as far as the request that is held back.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await accounts.checkCardsAndPay(invoices, userAccountId)).toBe(false);
  expect(toast).toHaveBeenLastCalledWith('checkout.underWay');
  // Must come before `paying` is awaited, or the test would wait for a request that is still held.
  answer();
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(await paying).toMatchObject({ paymentsMade: [{}] });
});

it('asks for a card only once, and pays with it', async () => {
  const { ways, order, pay, kept, asked } = await person('Wren Ito');
  // The spy has no implementation of its own, so the real refresh still runs and is merely
  // counted.
  const changed = vi.spyOn(TestBed.inject(PayerInvoicesService), 'refreshInvoices');
  const first = await order();
  expect(await pay(first)).toMatchObject({ paymentsMade: [{ paymentType: 'STRIPE' }], needsReload: false });
  await pay(await order());
  // The cached lists of payments were cleared.
  expect(changed).toHaveBeenCalledTimes(2);

  expect(kept(first).paidTimestamp).toBeGreaterThan(0);
  // There were two payments but one card screen: this person starts without a card, and the second
  // payment uses the saved one.
  expect(ways.opened).toEqual([cardEntry]);
  // No request to Brivel's server contains the card number.
  expect(JSON.stringify(asked())).not.toContain(usual);
});

it('pays nothing if the card is refused or the user cancels', async () => {
  const { ways, order, pay, kept, asked } = await person('Wren Ito');
  const invoices = await order();
  // Stripe's test number for a card that is declined. It is refused on saving, so the flow ends
  // before `makePayments` is sent.
  ways.card = '4000000000000002';
  expect(await pay(invoices)).toBe(false);
  expect(asked('makePayments')).toEqual([]);
  // An unpaid invoice has -1 here, not 0 or null, so checks for a paid one compare with zero.
  expect(kept(invoices).paidTimestamp).toBe(-1);
});

it('doesn’t charge an expired card, and lets the user choose another one', async () => {
  const { ways, order, pay, kept, world, userAccountId } = await person('Noor Haddad');
  const wallet = ownWallet(new Session(world, userAccountId, 'saltmarsh'));
  const [old] = wallet.cards;
  wallet.addCard(providerOf(world).saveCard({ number: usual, expMonth: 3, expYear: 2099, cvc: '123' }));
  // The old card has to be the default before the next line, which gives an expired date to
  // whichever card is the default.
  wallet.makeDefault(old!.stripeCardId);
  wallet.cards = wallet.cards.map((card) => (card.defaultCard ? { ...card, expiry: '01/2020' } : card));
  const choose = vi.spyOn(TestBed.inject(SheetsService), 'choose');
  // Picks the first card offered. The default afterwards is the one valid until 03/2099, which
  // shows that the expired card was not used.
  choose.mockImplementation(async (_, [first]) => first!.value);
  ways.alerts.push({ role: 'another' });
  const invoices = await order();
  await pay(invoices);
  expect(ways.said.join()).toContain('cardExpired');
  expect(ways.opened).toEqual([]);
  expect(kept(invoices)).toMatchObject({ paymentType: 'STRIPE' });
  expect(wallet.defaultCard?.expiry).toBe('03/2099');
});

it('asks for a new card if the saved one has expired when a user agrees to monthly payments', async () => {
  const { ways, world, userAccountId } = await person('Noor Haddad');
  const wallet = ownWallet(new Session(world, userAccountId, 'saltmarsh'));
  // No usable card is left, so the service has to ask for a new one instead of offering a choice.
  wallet.cards = wallet.cards.map((card) => ({ ...card, expiry: '01/2020' }));
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const monthly = TestBed.inject(AutoPayPaymentService);
  monthly.autoPayAccount = 'STRIPE:1';
  const adding = monthly.alertActions();
  await vi.advanceTimersByTimeAsync(10_000);
  await adding;
  expect(ways.opened).toEqual([cardEntry]);
  expect(wallet.defaultCard?.expiry).toBe('03/2099');
});

it('asks members to agree again if the club changes from cards to direct debits or back', async () => {
  const { enter, world, userAccountId } = await signIn('Wren Ito');
  enter('tern');
  const { addresses } = directoryOf(world);
  const { addressId } = world.membership('tern', userAccountId)!;
  const clubData = { autoPay: { paymentMethod: 'GOCARDLESS' } };
  // Stores on the server that this member agreed to monthly payments by direct debit.
  addresses.set(addressId, { ...addresses.get(addressId), autoPayerId: userAccountId, clubData });
  // The agreement was written straight into the server's data, so the app has to load the contact
  // again to see it.
  await TestBed.inject(AddressBookService).reloadContact(userAccountId);
  const monthly = TestBed.inject(AutoPayPaymentService);
  // Returns which card the news feed would show for the club's account. `GOCARDLESS:1` fits the
  // stored agreement and hides it, while `STRIPE:1` doesn't and brings it up.
  const missing = async (account: string) => {
    await monthly.checkPaymentMethod(TestBed.inject(ClubService).getCurrentClub(), account);
    return monthly.showNewsfeedCardObs.value;
  };
  expect(await missing('GOCARDLESS:1')).toBe('hideCard');
  expect(await missing('STRIPE:1')).toBe('isAutoPayer');
});

it('can turn off monthly payments after the failed ones were paid in another way', async () => {
  const { world, enter } = await signIn('Wren Ito');
  enter('tern');
  const setUp = TestBed.inject(AutoPaySetUpService);
  const switchOff = async () => {
    const ending = setUp.switchOff();
    await vi.advanceTimersByTimeAsync(10_000);
    return ending;
  };
  expect(await switchOff()).toBe(false);
  // Clearing the direct debit status along with the payment leaves no trace of the failed
  // collection on the invoice.
  const cash = { paymentType: 'CASH', paidTimestamp: Date.now(), goCardlessStatus: null } as const;
  const ledger = ledgerOf(world)('tern');
  for (const { stripeInvoices, paid } of statementsOf(world).values()) {
    // Only statements with nothing paid are settled; for the others the loop runs over an empty
    // list.
    for (const { stripeInvoiceId } of paid <= 0 ? stripeInvoices : []) {
      // The statements cover the whole world, so invoices that aren't in this club's ledger are
      // passed over.
      if (ledger.findInvoice(stripeInvoiceId)) {
        ledger.changeInvoice(stripeInvoiceId, cash, { userId: 0 });
      }
    }
  }
  expect(await switchOff()).toBe(true);
});

it('sends only one payment for two taps, and none while a paid one still has to be confirmed', async () => {
  const { order, pay, asked } = await person('Noor Haddad');
  const invoices = await order();
  // Both payments start before either gets an answer, like two quick taps. One returns a result
  // and the other false.
  const outcomes = await Promise.all([pay(invoices), pay(invoices)]);
  expect(outcomes.filter(Boolean)).toHaveLength(1);
  expect(asked('makePayments')).toHaveLength(1);

  const next = await order();
  const stripeInvoiceIds = next.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const { persistedQueue } = TestBed.inject(WebsocketService);
  // Looks like a confirmation that still waits to be sent: the bank has taken the money, but the
  // server doesn't know yet. Paying now would charge twice.
  const kept = { wsSendData: { method: 'confirmPaidViaClient', stripeInvoiceIds } };
  (persistedQueue as unknown as BehaviorSubject<object[]>).next([kept]);
  // Nothing is paid, but the result still asks for a reload, and the number of payment requests
  // stays at one.
  expect(await pay(next)).toMatchObject({ paymentsMade: [], needsReload: true });
  expect(asked('makePayments')).toHaveLength(1);
});

it('asks for a valid email address before the card if the user has none', async () => {
  const { accounts, create, toasts, user, ways } = await person('Sami Haddad');
  let end: (by: { role: string }) => void = () => undefined;
  const dismissed = new Promise<{ role: string }>((resolve) => (end = resolve));
  const dismiss = async (_: undefined, role: string) => end({ role });
  // Replaces only the first alert. The usual mock would close it at once, while this one stays
  // open until `dismiss` is called.
  create.mockResolvedValueOnce({ present: vi.fn(), dismiss, onDidDismiss: () => dismissed } as never);
  const adding = accounts.addNewStripeAccount();
  await vi.advanceTimersByTimeAsync(10);
  // The second button of the first alert is the one that saves the address. The test presses it by
  // hand to pass the typed values.
  const update = (create.mock.calls[0]![0].buttons![1] as { handler: (values: object) => unknown }).handler;
  // In Ionic, a handler that returns false keeps the alert open, so the user can correct the
  // address.
  expect(update({ email: 'sami@club' })).toBe(false);
  expect(toasts).toHaveBeenCalledWith('payments.stripeService.invalidEmail');
  expect(ways.opened).toEqual([]);

  // The capital letter and the umlaut in the domain are deliberate: the address is accepted and
  // stored in lower case.
  update({ email: 'Sami@fc-köln.example' });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await adding).toBeTruthy();
  expect(user.value.email).toBe('sami@fc-köln.example');
});

it.each([false, true])(
  'checks a payment whose answer got lost, and never pays twice',
  async (isConnected) => {
    const { order, pay, asked } = await person('Noor Haddad');
    const invoices = await order();
    const trouble = lose('makePayments', isConnected);
    // `expect.any(Number)` would also accept the -1 of an unpaid invoice, so the check further
    // down asks for a value above zero.
    const paymentsMade = invoices.map((invoice) => ({
      ...invoice,
      paidTimestamp: expect.any(Number) as number,
    }));
    const answer = await pay(invoices);
    expect(answer).toMatchObject({ paymentsMade, needsReload: true });
    expect(answer && answer.paymentsMade?.every(({ paidTimestamp }) => paidTimestamp > 0)).toBe(true);
    // The outcome was looked up with another request; sending the payment again would make this
    // two.
    expect(asked('makePayments')).toHaveLength(1);

    // The server now knows that the invoice has been paid.
    trouble.mockRestore();
    // The invoice in hand still looks unpaid, so the refusal comes from what the server says.
    expect(await pay(invoices)).toBe(false);
  },
);

it('finds out what was paid for a child who has left the club', async () => {
  const { order, pay, world } = await person('Noor Haddad');
  const [invoice] = await order();
  const { userAccountId } = world.personNamed('Sami Haddad');
  const { stripeInvoiceId } = invoice!;
  // Turns the order into one for the child, so that the payer and the person on the invoice
  // differ.
  ledgerOf(world)('saltmarsh').changeInvoice(stripeInvoiceId, { userAccountId }, { userId: 0 });
  const gone = { targetUserAccountId: userAccountId };
  await requestSender(world)(
    'Gwenllian Prys-Abercrombie',
    'deleteContact',
    completeRequest('deleteContact', gone),
  );
  // The loss starts only after the child is gone, so the service has to find the payment without
  // that contact.
  lose('makePayments');
  // The app's copy of the invoice still names the payer and needs the same change as the one on
  // the server.
  expect(await pay([{ ...invoice!, userAccountId }])).toMatchObject({ paymentsMade: [{ stripeInvoiceId }] });
});

it('says that a payment was deferred, even if the answer got lost', async () => {
  const { world, ways, order, pay, enter } = await person('Noor Haddad');
  // The order of 25 stays below the limit of 50, so it is put off instead of being charged.
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  // `person` entered the club before these limits were set, so it is entered again.
  enter('saltmarsh');
  const invoices = await order();
  lose('makePayments');
  expect(await pay(invoices)).toMatchObject({ paymentsMade: [], deferredInvoices: [{ amount: 25 }] });
  expect(ways.opened).toEqual([deferredPayments]);
});

it.each([false, true])('says that a payment deferred on another device is collected now', async (isLost) => {
  const { accounts, world, ways, order, pay, enter, userAccountId } = await person('Noor Haddad');
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 100, deferredPaymentDays: 30 });
  enter('saltmarsh');
  await accounts.addNewStripeAccount();
  const invoices = await order();
  const putOff = { goCardlessStatus: 'DEFERRED', deferred: Date.now(), deferredById: userAccountId };
  // Only the server's ledger is changed, so the invoice held by the app doesn't show that it was
  // deferred.
  ledgerOf(world)('saltmarsh').saveProgress(invoices[0]!.stripeInvoiceId, putOff);
  if (isLost) {
    lose('makePayments');
  }
  // At 25 of 100 the limit isn't reached. The payment is collected all the same, because it had
  // been deferred before.
  expect(await pay(invoices)).toMatchObject({ paymentsMade: [{ amount: 25 }], deferredInvoices: [] });
  expect(ways.said.join()).not.toContain('payments.stripeService.putOff');
});

it.each([false, true])('orders only once if the answer gets lost', async (isConnected) => {
  const { order, kept, asked } = await person('Noor Haddad');
  // An earlier order for the same product. The search for the lost one must not mistake this for
  // the new order.
  const [before] = await order();
  lose('createInvoices', isConnected);
  const ordering = order();
  await vi.advanceTimersByTimeAsync(20_000);
  const made = await ordering;
  expect(made).toHaveLength(1);
  expect(made[0]?.stripeInvoiceId).not.toBe(before?.stripeInvoiceId);
  expect(kept(made).paidTimestamp).toBe(-1);
  // One request for each of the two orders: the lost one was found, not sent again.
  expect(asked('createInvoices')).toHaveLength(2);
});

it('removes the message about a lost answer when the user tries again', async () => {
  const { order } = await person('Noor Haddad');
  const standing = new Set<string>();
  const toasts = TestBed.inject(ToastService);
  // The set stands for the messages on the screen. An entry disappears only if `dismiss` gets the
  // same key that `presentError` was given.
  vi.spyOn(toasts, 'presentError').mockImplementation(async (what) => standing.add(what) as never);
  vi.spyOn(toasts, 'dismiss').mockImplementation(async (what) => void standing.delete(what));
  const request = vi.spyOn(TestBed.inject(WebsocketService), 'request');
  // Fails the next request without passing it on, so here the server has no order to find.
  request.mockRejectedValueOnce(new RequestError('The answer got lost', 'lost'));
  expect(await order()).toEqual([]);
  expect(standing.size).toBe(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await order()).toHaveLength(1);
  expect(standing.size).toBe(0);
});

it('finds out what a coach has charged and collected if the answers got lost', async () => {
  const { world, asked, userAccountId: collectorId } = await person('Hamza Osei');
  // Looks for a fixture of one group that starts no earlier than seven days ago: 7 × 86,400,000 ms
  // is 604,800,000.
  const match = [...calendarOf(world, 'saltmarsh').events.values()].find(
    ({ eventType, contactLabelIds, startDate }) =>
      eventType === 'Fixture' && contactLabelIds.includes(3) && startDate > Date.now() - 604_800_000,
  )!;
  const { eventFixtureId } = match;
  const [fee] = [...shopOf(world)('saltmarsh').products.values()].filter(
    ({ title }) => title === 'Match fee',
  );
  const stripeInvoiceProductId = fee!.currentStripeInvoiceProductId;
  const players = [...calendarOf(world, 'saltmarsh').inviteesOf(match).keys()].slice(0, 2);
  const trouble = lose('confirmMatchFees');
  const confirmFeesJson = players.map((userAccountId) => ({ userAccountId, stripeInvoiceProductId }));
  const wish = { eventFixtureId, clubSeasonId: fee!.clubSeasonId, sendNotifications: false, confirmFeesJson };
  const invoices = TestBed.inject(ClubInvoicesService);
  const charged = await invoices.confirmMatchFees(wish);
  const [first] = (charged && charged.stripeInvoices) || [];
  expect(charged && charged.stripeInvoices).toHaveLength(2);
  // Restores the socket first, so that the next call loses only the answers about cash.
  trouble.mockRestore();
  lose('markCashPayment');
  const taken = { stripeInvoiceId: first!.stripeInvoiceId, collectorId };
  expect(await invoices.markCashPayment(taken, players[0]!)).toMatchObject({ paymentType: 'CASH' });
  // One request for the fees and one for the cash. Neither was repeated, although both answers
  // were lost.
  expect([...asked('confirmMatchFees'), ...asked('markCashPayment')]).toHaveLength(2);
});

it('charges the latest amount, and nothing that has been paid meanwhile', async () => {
  const { accounts, order, pay, asked, create, world } = await person('Noor Haddad');
  await accounts.addNewStripeAccount();
  // Changes the invoice on the server alone, so the copy that is then passed to `pay` is out of
  // date.
  const change = ([invoice]: Invoice[], fields: object) =>
    ledgerOf(world)('saltmarsh').changeInvoice(invoice!.stripeInvoiceId, fields, { userId: 1 });
  const first = await order();
  change(first, { amount: 12 });
  // The app's copy says 25 and the server's 12. The lower, current amount is charged, and an alert
  // mentions the change.
  expect(await pay(first)).toMatchObject({ paymentsMade: [{ amount: 12 }] });
  const message = expect.stringContaining('payments.stripeService.changed') as string;
  expect(create).toHaveBeenCalledWith(expect.objectContaining({ message }));

  const second = await order();
  change(second, { paidTimestamp: 5, paymentType: 'CASH' });
  expect(await pay(second)).toBe(false);
  // The single request belongs to the first order; the second was found to be paid before anything
  // was sent.
  expect(asked('makePayments')).toHaveLength(1);
});

it('asks again if the club changes the amount while the user enters their card', async () => {
  const { ways, order, pay, kept, world } = await person('Wren Ito');
  const invoices = await order();
  const [{ stripeInvoiceId, invoiceProducts }] = invoices as [Invoice];
  const change = (fields: object) =>
    ledgerOf(world)('saltmarsh').changeInvoice(stripeInvoiceId, fields, { userId: 1 });
  // This change comes before the payment starts. The card screen must therefore name the product
  // as the server has it, not as it was ordered.
  change({ invoiceProducts: [{ ...invoiceProducts[0], title: 'Another ball' }] });
  const add = vi.spyOn(TestBed.inject(StripeAccountService), 'addNewStripeAccount');
  // The replacement serves one call only, so the call inside it reaches the real method instead of
  // itself.
  add.mockImplementationOnce(async (paying) => {
    // The amount goes from 25 to 40 after the payment has started but before the card is entered.
    change({ amount: 40 });
    return TestBed.inject(StripeAccountService).addNewStripeAccount(paying);
  });
  ways.alerts.push({ role: 'cancel' });
  expect(await pay(invoices)).toBe(false);
  expect(add).toHaveBeenCalledWith(expect.objectContaining({ invoiceNames: 'Another ball' }));
  expect(ways.said.at(-1)).toContain('payments.stripeService.changed');
  expect(kept(invoices)).toMatchObject({ amount: 40, paidTimestamp: -1 });
});

it('doesn’t keep a payment for later, and says so if the result is unknown', async () => {
  const { order, pay, asked, offline, create } = await person('Noor Haddad');
  const invoices = await order();
  // The first check already says offline, so this attempt ends there.
  offline.mockResolvedValueOnce({ offline: true });
  expect(await pay(invoices)).toBe(false);
  // The connection can also get lost while the user confirms the payment.
  offline.mockResolvedValueOnce({ offline: false }).mockResolvedValueOnce({ offline: true });
  expect(await pay(invoices)).toBe(false);
  expect(asked('makePayments')).toEqual([]);

  lose('makePayments');
  // The look-up that would settle the matter hangs too, so the service has to give up and say that
  // it is unsure.
  vi.spyOn(TestBed.inject(PayerInvoicesService), 'getPaymentsDue').mockReturnValue(
    new Promise(() => undefined),
  );
  expect(await pay(invoices)).toMatchObject({ paymentsMade: [], needsReload: true });
  expect(create).toHaveBeenCalledWith(expect.objectContaining({ message: 'checkout.unsure' }));
});

it('lets the bank ask for confirmation, and counts the payment even if the answer gets lost', async () => {
  const { ways, order, pay, kept, accounts } = await person('Wren Ito');
  ways.card = bankAsks;
  await accounts.addNewStripeAccount();
  const invoices = await order();
  ways.isOwner = false;
  expect(await pay(invoices)).toBe(false);
  expect(kept(invoices).paidTimestamp).toBe(-1);

  // The refused attempt leaves its transaction on the invoice. The second attempt has to carry on
  // with the same one, so that there is only one that can charge the card.
  const before = kept(invoices).stripeTransactionId;
  ways.isOwner = true;
  // The bank agrees, but the answer to the confirmation is lost. The payment must still be
  // reported as made.
  lose('confirmPaidViaClient');
  expect(await pay(invoices)).toMatchObject({ paymentsMade: [{ amount: 25 }] });
  expect(kept(invoices)).toMatchObject({
    stripeTransactionId: before,
    paidById: kept(invoices).userAccountId,
  });
});

it('pays with another card after the bank refuses, and never charges both', async () => {
  const { ways, order, pay, kept, accounts, world } = await person('Wren Ito');
  ways.card = bankAsks;
  await accounts.addNewStripeAccount();
  const invoices = await order();
  ways.isOwner = false;
  await pay(invoices);
  // Keeps the provider's own object, so that its status can be read again after the second
  // payment.
  const first = providerOf(world).findIntent(kept(invoices).stripeTransactionId!);
  // The refused payment is still waiting for the bank, so it could be confirmed later.
  expect(first?.status).toBe('requires_action');

  ways.card = usual;
  await accounts.addNewStripeAccount();
  expect(await pay(invoices)).toMatchObject({ paymentsMade: [{ paymentType: 'STRIPE' }] });
  // Paying with the other card has taken the first payment out of the state in which the bank can
  // confirm it.
  expect(first?.status).toBe('requires_payment_method');
});

it.each([true, false])(
  'lets the server check the payment if the bank’s answer got lost: %s',
  async (isOwner) => {
    const { ways, order, pay, kept, accounts } = await person('Wren Ito');
    ways.card = bankAsks;
    await accounts.addNewStripeAccount();
    const invoices = await order();
    // The bank gets its answer, and then the app loses the connection. Whether the invoice counts
    // as paid has to follow the bank's answer in both cases.
    Object.assign(ways, { isOwner, isCutOffAfterwards: true });
    expect(!!(await pay(invoices))).toBe(isOwner);
    expect(kept(invoices).paidTimestamp > 0).toBe(isOwner);
  },
);

it('doesn’t let users pay for others, or mark their invoices as paid', async () => {
  const noor = await person('Noor Haddad');
  const invoices = await noor.order();
  const [{ stripeInvoiceId }] = invoices as [Invoice];
  // The second person joins the same world, so the first one's invoice exists on the server that
  // is asked.
  const wren = await person('Wren Ito', noor.world);
  expect(await wren.pay(invoices)).toBe(false);
  const word = { intentId: 'mine', stripeInvoiceIds: [stripeInvoiceId], stripeCustomerId: '', paidById: 1 };
  // Sends the claim straight over the socket, past the app's own checks, so it is the server that
  // has to refuse the made-up payment.
  const claim = TestBed.inject(WebsocketService).request('confirmPaidViaClient', {
    ...word,
    stripeConnectedAccountId: 1,
    livemode: true,
    objectData: { sentTime: 1 },
  });
  await expect(claim).rejects.toThrow('We can’t find this payment');
  expect(noor.kept(invoices).paidTimestamp).toBe(-1);
});

it('defers payments until they reach the club’s limit', async () => {
  const { world, ways, order, pay, kept, enter, trouble } = await person('Noor Haddad');
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  enter('saltmarsh');
  const first = await order();
  // The balance of 25 is below the limit of 50, so nothing is charged yet.
  expect(await pay(first)).toMatchObject({ paymentsMade: [], deferredBalances: [{ balance: 25 }] });
  expect(kept(first)).toMatchObject({ goCardlessStatus: 'DEFERRED', paidTimestamp: -1 });
  expect(ways.opened).toEqual([deferredPayments]);
  expect(ways.said.at(-1)).toContain('stripeService.putOff');

  const second = await order();
  // Without the balances, the app can't say that the first payment will be collected as well.
  trouble('deferredBalances', { refuse: 'Not today' });
  // The refusal counts for one request. This attempt stops without charging, and the next one gets
  // the balances.
  expect(await pay(second)).toBe(false);
  expect(kept(second).paidTimestamp).toBe(-1);
  // 25 deferred and 25 new make 50, which reaches the limit, so both invoices are collected
  // together.
  expect(await pay(second)).toMatchObject({ paymentsMade: [{ amount: 25 }, { amount: 25 }] });
  expect(ways.said.at(-1)).toContain('stripeService.takenWith');
  expect(kept(first).paidTimestamp).toBeGreaterThan(0);
});

it.each([
  ['another one of a thing that its buyer keeps for later', 'Water bottle', 3],
  ['no second pass beside such a one', '10-session training pass', 1],
])('offers an unpaid order again, and orders %s', async (_, title, count) => {
  const { userAccountId, world } = await person('Noor Haddad');
  const wishes = TestBed.inject(UnpaidOrdersService);
  const product = [...shopOf(world)('saltmarsh').products.values()].find((one) => one.title === title)!;
  // The notes are a parameter because an order can be told apart by them, as the third one below
  // shows.
  const order = async (notes = 'Purchased by Noor Haddad') => {
    const item = { stripeInvoiceProductId: product.currentStripeInvoiceProductId, userAccountId, notes };
    const wish = { targetUserAccountId: userAccountId, eventFixtureId: -1, description: 'Ball' };
    const invoices = wishes.placeOrder({ ...wish, paymentDueDate: -1, invoiceItems: [item] }, product);
    await vi.advanceTimersByTimeAsync(5000);
    return ((await invoices) || [])[0]!;
  };
  const first = await order();
  // An unpaid order for the same thing is offered again, so no second invoice appears.
  expect((await order()).stripeInvoiceId).toBe(first.stripeInvoiceId);
  const offer = wishes.offerToCancelOrders(first);
  await vi.advanceTimersByTimeAsync(5000);
  // The offer to cancel returns false here, and what the next order does depends on the product.
  expect(await offer).toBe(false);
  const second = await order();
  expect((await order()).stripeInvoiceId).toBe(second.stripeInvoiceId);
  const third = await order('Comprado por Noor Haddad');
  // For the bottle, the second order is new after the offer, and the third is new because its
  // notes differ, which makes three. For the pass, all three lead to the same invoice.
  expect(new Set([first, second, third].map(({ stripeInvoiceId }) => stripeInvoiceId)).size).toBe(count);
});

it('defers payments for concessions as well', async () => {
  const { world, ways, order, pay, enter } = await person('Noor Haddad');
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const { products } = shopOf(world)('saltmarsh');
  const evening = [...products.values()].find(({ title }) => title === 'Social evening')!;
  // Deferral is allowed on the main product only. The reduced one ordered below has to take it
  // over.
  products.set(evening.stripeProductId, { ...evening, canDefer: true });
  enter('saltmarsh');
  const [lower] = evening.concessionaryProducts;
  const ordered = await order(lower!.currentStripeInvoiceProductId);
  // The concession costs 6, well below the limit of 50.
  expect(await pay(ordered)).toMatchObject({ deferredBalances: [{ balance: 6 }] });
  expect(ways.said.at(-1)).toContain('stripeService.putOff');
});

it('sets up a direct debit outside the app, and pays with it afterwards', async () => {
  const { ways, order, kept, userAccountId, visit } = await person('Noor Haddad');
  const debits = TestBed.inject(GoCardlessService);
  const openTab = vi.spyOn(TestBed.inject(SafariViewControllerService), 'sysAppOpenUrl').mockResolvedValue();
  const invoices = await order();
  // The alert has a text field and no queued answer, so it is cancelled and no page is opened.
  expect(await debits.checkMandateAndPay(invoices, userAccountId)).toBe(false);
  expect(openTab).not.toHaveBeenCalled();

  ways.alerts.push({ role: 'confirm', data: { values: { text: 'Joint account' } } });
  // Confirming only opens the page outside the app. The mandate doesn't exist yet, so this attempt
  // pays nothing either.
  expect(await debits.checkMandateAndPay(invoices, userAccountId)).toBe(false);
  // Completes the page at the address the app opened, as the user would in the browser.
  await visit('POST', openTab.mock.calls[0]![0]);
  const paying = debits.checkMandateAndPay(invoices, userAccountId);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await paying).toMatchObject({ paymentsMade: [{ goCardlessStatus: 'PENDING' }] });
  // A direct debit takes time to be collected: the invoice already has its payment type but stays
  // unpaid while the debit is pending.
  expect(kept(invoices)).toMatchObject({ paymentType: 'GOCARDLESS', paidTimestamp: -1 });
});
