/*
 * Checks the services for products, match fees and invoices against a fake server. `setUp()`
 * builds the real services around a fake socket that records every request and looks up its reply
 * in `answers`. A test changes `answers` between calls to imitate a change on the server, and
 * counts the recorded requests to see what came from a cache. Time is faked as well, so cached
 * data ages only when a test moves the clock.
 */
import { TestBed } from '@angular/core/testing';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import { MINUTE_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { provideTranslateService } from '@ngx-translate/core';
import { EMPTY, firstValueFrom, of, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { StripeService } from '../../checkout/data/stripe.service';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { MembershipInvoicesService } from '../../invoices/data/membership-invoices.service';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { SettlementService } from '../../invoices/data/settlement.service';
import { ClubProductsService } from './club-products.service';
import { MatchFeesService } from './match-fees.service';
import { toSentProduct } from './sent-product';

const season = (clubSeasonId: number, title = '') => ({ clubSeasonId, title, live: true }) as ClubSeason;
/**
 * A `deletedTimestamp` of -1 marks a product that isn't deleted, which the check for memberships
 * on sale requires. The given fields come last, so a test can override it.
 */
const product = (fields: Partial<Product>) => ({ deletedTimestamp: -1, ...fields }) as Product;
const membership = product({ stripeProductId: 1, stripeProductTypeId: ProductType.Membership });

/** Creates the services with a server that gives these answers. It refuses the request if the answer is a text. */
function setUp(answers: Record<string, unknown> = {}) {
  // Has to run before the services make requests, so that the ages of their cached answers follow
  // the fake clock.
  vi.useFakeTimers();
  const toasts: string[] = [];
  const alerts: string[] = [];
  const asked: [string, Record<string, unknown>][] = [];
  // Reads the reply at the time of the request, so a test can replace an entry of `answers` after
  // the setup.
  const request = async (method: string, fields: Record<string, unknown>) => {
    // Recorded before the reply is chosen, so refused requests are counted too.
    asked.push([method, fields]);
    const answer = answers[method];
    // `saveProduct()` handles only a `RequestError` and throws any other error again, so the fake
    // has to use this class.
    if (typeof answer === 'string') throw new RequestError(answer);
    // A method without an entry succeeds with an empty object. This is enough for calls such as
    // `saveStripeProduct`, where the service only passes the answer on.
    return answer ?? {};
  };
  // Keeps only the header, which is a translation key. Questions and messages end up in the same
  // list.
  const alert = async (header: string) => void alerts.push(header);
  const use = (provide: unknown, useValue: object) => ({ provide, useValue });
  // Returned to the test as the same object that the fake service hands out, so changing a field
  // changes the user's rights at once.
  const rights = { clubAdmin: false, canManagePayments: true };
  // Stands for the server's push about changed products. Pushes of other kinds never arrive,
  // because `EMPTY` completes without a value.
  const changed = new Subject<object>();
  const pushes = (method: string) => (method === 'productsChanged' ? changed : EMPTY);
  const socket = { request, superConnectCheck: () => of(true), reconnected: EMPTY, pushes };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      use(WebsocketService, socket),
      use(ToastService, {
        presentToast: async (text: string) => void toasts.push(text),
        dismiss: async () => undefined,
      }),
      use(AlertsService, { ask: alert, showMessage: alert }),
      use(LoaderService, { withLoader: (work: () => unknown) => work() }),
      use(OfflineCheckService, { checkNow: async () => ({ offline: false }) }),
      use(GotoPageService, { canOpen: () => true }),
      use(RightsService, { rights: () => rights }),
      use(ModalService, {}),
      use(StripeService, { checkLiveMode: () => true }),
      use(EventPublishService, { showPuppet: () => false }),
      use(SettlementService, { loadAutoPayData: async () => false }),
      use(UserAccountService, { getCurrentUser: () => ({ userAccountId: 7 }) }),
    ],
  });
  const clubs = TestBed.inject(ClubService);
  // The clubs get the ids 1, 2 and 3 in this order. The connected account makes
  // `isAcceptingPayments()` true, without which `hasMembership()` would return false whatever is
  // sold.
  const records = ['saltmarsh', 'tern', 'support'].map((club, index) => ({
    ...noClub,
    club,
    addressBookId: index + 1,
    dravoVoucherId: index + 1,
    stripeConnectedAccountId: 5,
  }));
  clubs.nextAllClubs(records, 'saltmarsh');
  const products = TestBed.inject(ClubProductsService);
  // Returns the fields of each request with this method, in the order in which they were sent.
  const sent = (method: string) => asked.filter(([name]) => name === method).map(([, fields]) => fields);
  const invoices = TestBed.inject(ClubInvoicesService);
  const membershipInvoices = TestBed.inject(MembershipInvoicesService);
  const payerInvoices = TestBed.inject(PayerInvoicesService);
  return {
    products,
    invoices,
    membershipInvoices,
    payerInvoices,
    clubs,
    answers,
    sent,
    toasts,
    alerts,
    changed,
    rights,
  };
}

it('shares a list of products until it is too old, the club changes, or a product is saved', async () => {
  const { products, clubs, sent } = setUp({ getStripeClubProducts: { products: [membership] } });
  const ask = (forLong = false) => products.getProducts(4, false, forLong);
  // Two calls at the same time have to share one request.
  await Promise.all([ask(), ask()]);
  // After 30 seconds the answer is too old for a normal call, but still good for one that accepts
  // the long cache.
  vi.advanceTimersByTime(30_000);
  await ask(true);
  expect(sent('getStripeClubProducts')).toHaveLength(1);
  await ask();
  // Lists with deleted products bypass the cache, so this is the third request, after the first
  // one and the normal call above.
  await products.getProducts(4, true);
  expect(sent('getStripeClubProducts')).toHaveLength(3);
  // Saving clears the cached lists, so even a call that accepts an old answer has to ask again.
  await products.saveProduct(membership, [], []);
  await ask(true);
  expect(sent('getStripeClubProducts')).toHaveLength(4);
  clubs.nextCurrentClub('tern');
  await ask(true);
  expect(sent('getStripeClubProducts')).toHaveLength(5);
});

it.each([
  ['duplicate key value violates "stripe_product_title_sk"', [], ['clubProducts.errorSaving']],
  ['duplicate key "other"', ['clubProducts.errorSaving: duplicate key "other"'], []],
  ['ERROR: value for Cost is wrong', ['clubProducts.errorSaving: value for Cost is wrong'], []],
])('shows why a product was not saved: %s', async (saveStripeProduct, toasts, alerts) => {
  // The seasons need an answer as well, because `saveProduct()` loads them again after a refusal.
  const told = setUp({ saveStripeProduct, getAllClubSeasons: { clubSeasons: [] } });
  expect(await told.products.saveProduct(membership, [], [])).toBe(false);
  // A title that is taken gives an alert, other errors a toast. In the message about the cost, the
  // text before "value for Cost" is cut off, here "ERROR: ".
  expect([told.toasts, told.alerts]).toEqual([toasts, alerts]);
});

it('sends a product in the format of the server', () => {
  const edited = product({
    displayName: ' Full ',
    instalmentPeriod: -1,
    paymentDueDateTimestamp: -1,
    clubMedias: [],
    displayOptions: { newsfeed: false, minimumAge: -1, displayOrder: [] },
  });
  // The name is trimmed and sent as `displayname`. The values of -1 for the instalments and the
  // due date are left out, but `deletedTimestamp` keeps its -1. Display options that hold nothing
  // but defaults become null.
  expect(toSentProduct(edited)).toEqual({ deletedTimestamp: -1, displayname: 'Full', displayOptions: null });
  const ordered = product({ displayOptions: { newsfeed: false, displayOrder: [2, 1] } });
  // One option with content is enough to keep the object, and only the default `newsfeed: false`
  // is dropped.
  expect(toSentProduct(ordered).displayOptions).toEqual({ displayOrder: [2, 1] });
});

it('keeps selling the products of the running season after another one was saved', async () => {
  const { products, answers } = setUp({ getAllClubSeasons: { clubSeasons: [season(1), season(2)] } });
  answers['latestClubSeason'] = { clubSeason: season(2) };
  // Fills the remembered list, so that saving has a list in which to replace the season.
  await products.getAllClubSeasons();
  answers['editClubSeason'] = { clubSeason: season(1, 'New') };
  answers['getAllClubSeasons'] = { clubSeasons: [season(1, 'New'), season(2)] };
  await products.saveClubSeason(season(1, 'New'));
  const all = (await products.getAllClubSeasons({ remembered: true })) || [];
  // Sorted because saving puts the changed season at the end of the list, so the order isn't
  // fixed.
  expect(all.map(({ clubSeasonId }) => clubSeasonId).sort()).toEqual([1, 2]);
  // Season 1 was the last one saved, but the user hadn't chosen it, so the server's latest season
  // is used.
  expect(await products.getCurrentClubSeason()).toMatchObject({ clubSeasonId: 2 });

  // Now the user has chosen season 1 themselves, so saving it must replace the selected record and
  // not return to season 2.
  products.setCurrentSeason(season(1, 'New'));
  answers['editClubSeason'] = { clubSeason: season(1, 'Newer') };
  await products.saveClubSeason(season(1, 'Newer'));
  expect(await products.getCurrentClubSeason()).toMatchObject({ title: 'Newer' });
});

it('notices that a colleague has archived a season', async () => {
  const { products, answers, changed } = setUp({ getAllClubSeasons: { clubSeasons: [season(1)] } });
  const remembered = async () => (await products.getAllClubSeasons({ remembered: true })) || [];
  expect(await remembered()).toHaveLength(1);
  answers['getAllClubSeasons'] = { clubSeasons: [{ ...season(1), archived: 5 }, season(2)] };
  // The server already has new data, but the remembered list is used until a push arrives.
  expect(await remembered()).toHaveLength(1);
  // The push drops both the remembered list and the cached answer, so the next call asks the
  // server.
  changed.next({});
  expect(await remembered()).toMatchObject([{ archived: 5 }, { clubSeasonId: 2 }]);
});

it('moves on to the next season, unless the user is looking at another one', async () => {
  const { products, answers, changed } = setUp({ latestClubSeason: { clubSeason: season(1) } });
  const current = async () => (await products.getCurrentClubSeason()) || undefined;
  // Makes season 1 both the latest and the selected season.
  expect(await current()).toMatchObject({ clubSeasonId: 1 });
  answers['latestClubSeason'] = { clubSeason: season(2) };
  // The push keeps the stored season but sets the time of its request to 0, so it counts as
  // outdated and is read again.
  changed.next({});
  // Another screen may load the new season first.
  expect(await products.getLatestClubSeason()).toMatchObject({ clubSeasonId: 2 });
  // The selected season had the id of the previous latest one, so it moved on together with it.
  expect(await current()).toMatchObject({ clubSeasonId: 2 });
  products.setCurrentSeason(season(1));
  answers['latestClubSeason'] = { clubSeason: season(3) };
  changed.next({});
  await products.getLatestClubSeason();
  // The latest season went from 2 to 3. The selected season 1 is neither of them, so it stays.
  expect(await current()).toMatchObject({ clubSeasonId: 1 });
});

it('remembers whether memberships are sold, but forgets failed requests', async () => {
  const { products, answers, sent } = setUp({ getStripeClubProducts: 'No' });
  answers['latestClubSeason'] = { clubSeason: season(1) };
  const ask = () => products.hasMembership({ dravoVoucherId: 1 });
  // The refused request gives false, but this result must not be remembered.
  expect(await ask()).toBe(false);
  answers['getStripeClubProducts'] = { products: [membership] };
  expect([await ask(), await ask()]).toEqual([true, true]);
  // One refused request and one that was answered. The third call used the remembered result.
  expect(sent('getStripeClubProducts')).toHaveLength(2);
});

it('finds the only match fee, and shows an alert if there is none', async () => {
  // The type id 1000 has no meaning of its own here: the list of product types below links it to
  // the key `matchfee`.
  const fee = product({ stripeProductId: 3, stripeProductTypeId: 1000, title: 'Fee' });
  const { answers, toasts, alerts } = setUp({ latestClubSeason: { clubSeason: season(1) } });
  // Injected only after `setUp()`, because the providers must be configured first.
  const fees = TestBed.inject(MatchFeesService);
  answers['getStripeClubProducts'] = { products: [membership] };
  answers['getAllProductTypes'] = { productTypes: [{ key: 'matchfee', stripeProductTypeId: 1000 }] };
  expect(await fees.chooseMatchFee()).toBe(false);
  expect(alerts).toEqual(['clubProducts.noProductFound']);
  answers['getStripeClubProducts'] = { products: [{ ...fee, currentStripeInvoiceProductId: 30 }] };
  // Lets the cached list without a fee grow too old. Otherwise the new answer would not be
  // requested.
  vi.advanceTimersByTime(MINUTE_MS);
  // The result holds the fee's `currentStripeInvoiceProductId`, 30, and not its product id, 3.
  expect(await fees.chooseMatchFee(3)).toEqual({ matchFeeProductId: 30, clubSeasonId: 1 });
  expect(toasts).toEqual(['clubProducts.matchFeeSet: Fee']);
});

it('counts overdue payments, without those that are being processed', async () => {
  // With the clock at 100,000, a due time of 1 has passed, while twice the current time, 200,000,
  // is still ahead.
  vi.setSystemTime(100_000);
  const due = (fields: Partial<Invoice>) =>
    ({
      paymentDueTimestamp: 1,
      paidTimestamp: -1,
      refundedTimestamp: -1,
      invoiceProducts: [],
      ...fields,
    }) as unknown as Invoice;
  // A payment with the status `requires_action` still counts as overdue, unlike the three statuses
  // below.
  const late = [due({}), due({ goCardlessStatus: 'requires_action' })];
  const others = [
    ...['PENDING', 'DEFERRED', 'PAID_OUT'].map((goCardlessStatus) => due({ goCardlessStatus })),
    due({ inProgress: true }),
    due({ paymentDueTimestamp: Date.now() * 2 }),
  ];
  const { invoices, payerInvoices, clubs, sent, answers } = setUp({
    getPaymentsDue: { paymentsDue: [...late, ...others] },
  });
  const count = async () => {
    // Lets pending promises finish, so that the count has caught up before it is read.
    await vi.advanceTimersByTimeAsync(0);
    return firstValueFrom(payerInvoices.getPaymentsDueCount());
  };
  await payerInvoices.getPaymentsDue(9);
  // The signed-in user has the id 7, so a list requested for 9 must not set their count.
  expect(await count()).toBeUndefined();
  // The list holds all 2 + 5 invoices, and only the count leaves out those that aren't overdue.
  expect(await payerInvoices.getPaymentsDue()).toHaveLength(7);
  expect(await count()).toBe(2);

  // After a payment, the list is loaded again.
  await invoices.markCashPayment({ stripeInvoiceId: 1, collectorId: 7 }, 7);
  answers['getPaymentsDue'] = { paymentsDue: [] };
  expect(await payerInvoices.getPaymentsDue()).toEqual([]);
  // One request for 9, one for the user, and one after the payment.
  expect(sent('getPaymentsDue')).toHaveLength(3);
  clubs.nextCurrentClub('support');
  expect([await count(), await payerInvoices.getPaymentsDue()]).toEqual([undefined, []]);
  // In the club "support" the list is empty without a request, so the number stays at 3.
  expect(sent('getPaymentsDue')).toHaveLength(3);
});

it('loads the report of memberships once, and then only what has changed', async () => {
  const paid = { paidTimestamp: 5, paymentType: 'CASH', paidById: 9, refundedTimestamp: -1 };
  // The edit time is ten times the id, so the newest of the first three invoices has 30.
  const invoice = (stripeInvoiceId: number, fields: object) => ({
    stripeInvoiceId,
    editedTimestamp: 10 * stripeInvoiceId,
    ...fields,
  });
  const { invoices, membershipInvoices, answers, sent, clubs, rights } = setUp({
    getMembershipInvoiceReport: {
      stripeInvoices: [
        invoice(1, { ...paid, notes: 'Kept', amount: 30 }),
        invoice(2, paid),
        invoice(3, paid),
      ],
    },
  });
  const filter = { clubSeasonId: 1, invoiceSearchField: 'created' };
  const read = () => membershipInvoices.getMembershipInvoiceReport(filter);
  const [first, same] = await Promise.all([read(), read()]);
  // Two reads at the same time get the very same result, not two equal ones.
  expect(same).toBe(first);

  answers['getMembershipInvoiceReport'] = 'Not now';
  // A refused update returns false, but the loaded report is kept for the next read.
  expect(await read()).toBe(false);
  // Undoing a payment sends null and 0, and these have to replace the stored values.
  const undone = { paidTimestamp: -1, paymentType: null, paidById: 0 };
  answers['getMembershipInvoiceReport'] = {
    stripeInvoices: [
      invoice(1, { paidTimestamp: 6, notes: '', amount: 0 }),
      invoice(2, undone),
      invoice(3, { deletedTimestamp: 8 }),
      invoice(4, paid),
    ],
  };
  // The changes are merged by id. In invoice 1 the empty note doesn't replace "Kept", but the
  // amount of 0 does replace 30. Invoice 3 is removed because it was deleted, and invoice 4 is
  // added.
  expect(await read()).toEqual([
    invoice(1, { ...paid, paidTimestamp: 6, notes: 'Kept', amount: 0 }),
    expect.objectContaining(invoice(2, undone)),
    invoice(4, paid),
  ]);
  // The app sends the server's time, because the clock of the device may be wrong.
  const times = () => sent('getMembershipInvoiceReport').map(({ syncTimestamp }) => syncTimestamp);
  // The first two reads shared a request without a time. The refused one didn't move the time on,
  // so 30 is sent twice.
  expect(times()).toEqual([undefined, 30, 30]);
  answers['deleteStripeInvoice'] = { deletedStripeInvoiceId: 4 };
  await invoices.deleteStripeInvoice({ stripeInvoiceId: 4, amount: 9 });
  answers['getMembershipInvoiceReport'] = { stripeInvoices: [] };
  // The server reports no changes, so invoice 4 is gone because deleting it also removed it from
  // the loaded report.
  expect(await read()).toHaveLength(2);
  // The time comes from invoice 4, although it has been deleted since. It doesn't fall back to
  // that of an older invoice.
  expect(times().at(-1)).toBe(40);
  // A coach gets other invoices than a treasurer, so the report is loaded again from the beginning.
  rights.canManagePayments = false;
  expect(await read()).toEqual([]);
  // No time is sent, which asks for the whole report again.
  expect(times().at(-1)).toBeUndefined();
  clubs.nextCurrentClub('tern');
  expect(await read()).toEqual([]);
});
