/*
 * Drives a treasurer's invoice actions through the client's services and checks their results,
 * toasts and requests. Each test signs in with `treasurer`, and most then create an invoice with
 * `buy`. No form is drawn: a mock of `ModalService.open` calls the `save` callback that the action
 * passes in, either through `types` or with steps of its own. Changes by somebody else go straight
 * into the ledger with `ledgerOf(world)`, which leaves the test's own `invoice` object out of
 * date.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { Invoice } from '@common/wire/payments/invoices';
import { beforeEach, expect, it, vi } from 'vitest';
import { ledgerOf } from '../../../../../../server/src/payments/invoices/ledger';
import { signIn } from '../../../../../../server/src/testing/device';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from './club-invoices.service';
import { InvoiceOptionsService } from './invoice-options.service';

// The clock stands still until a test advances it, so a delay of 20 seconds costs no real time.
beforeEach(() => vi.useFakeTimers());

/** Signs in a treasurer who confirms every question. */
async function treasurer(name = 'Bo Li') {
  const device = await signIn(name);
  // Runs the work directly and hands its result back, so the actions still get their answers.
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  const messages: unknown[] = [];
  // Stands in for an alert that is dismissed with the role `confirm` as soon as it is awaited. The
  // message is kept for tests that want to read it.
  vi.spyOn(TestBed.inject(AlertsService), 'create').mockImplementation((async ({
    message,
  }: {
    message: unknown;
  }) => {
    messages.push(message);
    return {
      present: async () => undefined,
      querySelector: () => null,
      onDidDismiss: async () => ({ role: 'confirm' }),
    };
  }) as never);
  // Injecting the service is enough to construct it, and this happens before the club is entered.
  TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  // Fires the timers that fall due in the 6 seconds after entering, and lets their promises
  // settle, before anything is bought.
  await vi.advanceTimersByTimeAsync(6000);
  const noor = device.world.personNamed('Noor Haddad');
  const products = TestBed.inject(ClubProductsService);
  // Orders one product for `noor` and returns every invoice made for it, because a product in
  // instalments gives several. An unknown title sends the product id 0, and a missing answer
  // becomes an empty list.
  const buy = async (title: string): Promise<Invoice[]> => {
    const product = ((await products.getCurrentClubSeasonProducts()) || []).find(
      (one) => one.title === title,
    );
    const { userAccountId } = noor;
    const made = await TestBed.inject(ClubInvoicesService).createInvoices({
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      invoiceItems: [
        { stripeInvoiceProductId: product?.currentStripeInvoiceProductId ?? 0, userAccountId, notes: '' },
      ],
    });
    return made || [];
  };
  const options = TestBed.inject(InvoiceOptionsService);
  // `me` holds nothing but the account id, which is why tests cast it where an action expects a
  // fuller type.
  return { ...device, me: { userAccountId: device.userAccountId }, messages, noor, buy, options };
}

it('records a payment only once for two taps, and marks the invoice meanwhile', async () => {
  const { asked, buy, me, options } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  // Both calls start before either is awaited, so the second one meets the first while it is still
  // running.
  const [first, second] = [options.paidCash(invoice, me), options.paidCash(invoice, me)];
  // The mark has to be set synchronously, since nothing has been awaited yet.
  expect(options.isActionRunning(invoice)).toBe(true);
  expect(await second).toBeUndefined();
  expect(await first).toMatchObject({ action: 'paid', invoice: { paymentType: 'CASH' } });
  expect(asked('markCashPayment')).toHaveLength(1);
  expect(options.isActionRunning(invoice)).toBe(false);
});

it('shows which instalments were recorded if one of them fails', async () => {
  const { buy, me, options, toasts, world } = await treasurer();
  const plan = await buy('Adult membership in instalments');
  const answers = types(plan);
  // Somebody else has just recorded this instalment.
  const [, second] = plan as [Invoice, Invoice];
  // A `paidTimestamp` above -1 counts as paid. The ledger now differs from `plan`, which still
  // shows this instalment as open.
  ledgerOf(world)('saltmarsh').changeInvoice(second.stripeInvoiceId, { paidTimestamp: 5 }, { userId: 1 });
  const result = await options.paidCashOrBACSMultiple(plan, undefined, me, 'cash');
  // The failure of one instalment must not hide the others: the result holds all except the
  // second, in the order of the plan.
  expect(result?.invoices?.map(({ stripeInvoiceId }) => stripeInvoiceId)).toEqual(
    plan.filter((one) => one !== second).map(({ stripeInvoiceId }) => stripeInvoiceId),
  );
  expect(toasts).toHaveBeenCalledWith(expect.stringContaining('instalmentsFailed'));
  // The failed instalment is no longer selected.
  expect(answers[0]).toHaveLength(plan.length);
});

/** Fills in a form, and sends it again if it stays open. */
function types(wish: object, tries = 1) {
  // Returned while still empty. It fills up with what `save` answers once an action opens the
  // form.
  const answers: unknown[] = [];
  // `vi.mocked` only changes the type, so `open` must already be a mock when this runs.
  vi.mocked(TestBed.inject(ModalService).open).mockImplementation((async (
    _: unknown,
    { save }: { save: (typed: object) => Promise<unknown> },
  ) => {
    // The number of answers is the loop's counter, so a test that empties the array lets the form
    // send again at its next opening.
    while (answers.length < tries) {
      answers.push(await save(wish));
    }
    return wish;
  }) as never);
  return answers;
}

it('keeps a refused amount in the form to try again', async () => {
  const { buy, options } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  // Only the first call is refused. The next one reaches the real method, because a spy falls back
  // to it.
  vi.spyOn(TestBed.inject(ClubInvoicesService), 'editInvoice').mockResolvedValueOnce(false);
  const answers = types({ cardCost: '6.50', cashCost: '5.00', notes: 'Came late' }, 2);
  expect(await options.editInvoice(invoice)).toMatchObject({ action: 'edited', invoice: { amount: 6.5 } });
  // `false` tells the form to stay open, and `true` that it is done.
  expect(answers).toEqual([false, true]);
});

it('keeps an amount that somebody else has changed while the form was open', async () => {
  const { buy, options, world } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  // `types` can't be used here, because the ledger has to change after the form opens and before
  // it saves.
  vi.mocked(TestBed.inject(ModalService).open).mockImplementation((async (
    _: unknown,
    { save }: { save: (typed: object) => Promise<unknown> },
  ) => {
    const changed = { amount: 3, amountCash: 2 };
    ledgerOf(world)('saltmarsh').changeInvoice(invoice.stripeInvoiceId, changed, { userId: 1 });
    // Taken from the outdated invoice, so the treasurer sends back the amounts as they were and
    // has changed only the notes.
    const amount = invoice.amount.toFixed(2);
    await save({ cardCost: amount, cashCost: amount, notes: 'Came late' });
  }) as never);
  // The untouched amounts must not overwrite the newer 3 and 2, while the notes are still saved.
  expect(await options.editInvoice(invoice)).toMatchObject({
    invoice: { amount: 3, amountCash: 2, notes: 'Came late' },
  });
});

it.each(['edit', 'credit'])(
  'lets a treasurer %s an invoice that somebody else has just changed',
  async (way) => {
    const { buy, me, options, world } = await treasurer();
    const [invoice] = (await buy('Match fee')) as [Invoice];
    const answers: unknown[] = [];
    vi.mocked(TestBed.inject(ModalService).open).mockImplementation((async (
      _: unknown,
      { save }: { save: (typed: object) => Promise<unknown> },
    ) => {
      const changed = { amount: 3, amountCash: 3 };
      ledgerOf(world)('saltmarsh').changeInvoice(invoice.stripeInvoiceId, changed, { userId: 1 });
      // One wish serves both forms. Editing sets the amount to 2.00, and a credit of 1 takes the
      // changed amount of 3 down to 2, so both ways end at 2.
      const wish = { cardCost: '2.00', cashCost: '2.00', amount: 1, notes: 'Came late' };
      // The second `save` starts only after the first has answered. The first is refused because
      // the invoice has changed, and the second succeeds with the same input.
      answers.push(await save(wish), await save(wish));
    }) as never);
    const done =
      way === 'edit' ? options.editInvoice(invoice) : options.applyCreditNote(invoice, me as never);
    const told = expect.objectContaining({ amount: 2 });
    expect(await done).toMatchObject(way === 'edit' ? { invoice: told } : { stripeInvoice: told });
    expect(answers).toEqual([false, true]);
  },
);

it('shows the result if the form was closed, and blocks the invoice until then', async () => {
  const { buy, options, toasts, trouble } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  trouble('editInvoice', { delay: 20_000 });
  // `void` drops the promise, so the form closes at once while `save` is still waiting for the
  // server.
  vi.mocked(TestBed.inject(ModalService).open).mockImplementation(
    (async (_: unknown, { save }: { save: (typed: object) => Promise<unknown> }) =>
      void save({ cardCost: '6.50', cashCost: '5.00', notes: 'Came late' })) as never,
  );
  const changing = options.editInvoice(invoice);
  // Halfway through the delay of 20 seconds: the invoice must still be blocked, and nothing may be
  // announced yet.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(options.isActionRunning(invoice)).toBe(true);
  expect(toasts).not.toHaveBeenCalled();
  // 25 seconds have now passed in total, so the delayed answer has arrived.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await changing).toMatchObject({ action: 'edited', invoice: { amount: 6.5 } });
  expect(toasts).toHaveBeenCalledWith(expect.stringContaining('doneLate'));
});

it('keeps a refused credit in the form, and gives it only once', async () => {
  const { buy, me, options, toasts, world } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  // Counted before the refused attempt, so the final difference of 1 also shows that the refusal
  // left no invoice behind.
  const others = ledgerOf(world)('saltmarsh').findInvoices(() => true).length;
  const wish = { amount: 1000, notes: 'Drove the minibus' };
  const answers = types(wish);
  expect(await options.applyCreditNote(invoice, me as never)).toBeUndefined();
  expect(toasts).toHaveBeenCalled();
  // `types` holds this same object, so the next opening sends 2 instead of 1000.
  wish.amount = 2;
  // Without this, the one answer already collected would use up the single try and the form would
  // send nothing.
  answers.length = 0;
  expect(await options.applyCreditNote(invoice, me as never)).toMatchObject({
    action: 'creditNoteApplied',
    stripeInvoice: { amount: invoice.amount - 2 },
  });
  expect(ledgerOf(world)('saltmarsh').findInvoices(() => true).length - others).toBe(1);
});

it('recognises that a credit was given although the answer got lost', async () => {
  const { buy, me, options } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  const socket = TestBed.inject(WebsocketService);
  // Bound before the spy replaces the method, so that the mock can call the real one without
  // calling itself.
  const request = socket.request.bind(socket);
  vi.spyOn(socket, 'request').mockImplementation(async (method, ...others) => {
    // The server handles the request first and the error comes afterwards, so the credit exists
    // although the client sees a failure.
    const answer = await request(method, ...others);
    if (method === 'recordPartPayment') throw new RequestError('The answer got lost', 'lost');
    return answer;
  });
  const answers = types({ amount: 2, notes: 'Drove the minibus' });
  expect(await options.applyCreditNote(invoice, me as never)).toMatchObject({
    stripeInvoice: { amount: invoice.amount - 2 },
  });
  expect(answers).toEqual([true]);
});

it('doesn’t assume that a credit was given if the invoice was settled in another way', async () => {
  const { buy, me, options, toasts, world } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  const socket = TestBed.inject(WebsocketService);
  const request = socket.request.bind(socket);
  vi.spyOn(socket, 'request').mockImplementation(async (method, ...others) => {
    // Unlike in the test before, the credit never reaches the server. The invoice is marked as
    // paid in cash instead.
    if (method !== 'recordPartPayment') return request(method, ...others);
    const paid = { paidTimestamp: Date.now(), paymentType: 'CASH' } as const;
    ledgerOf(world)('saltmarsh').changeInvoice(invoice.stripeInvoiceId, paid, { userId: 1 });
    throw new RequestError('The answer got lost', 'lost');
  });
  // A credit for the whole amount would also settle the invoice, so being settled is no proof that
  // the credit was given.
  types({ amount: invoice.amount, notes: 'Drove the minibus' });
  expect(await options.applyCreditNote(invoice, me as never)).toBeUndefined();
  expect(toasts).toHaveBeenCalled();
});

it('changes to a concession, and sends nothing if the price stays the same', async () => {
  const { asked, buy, options } = await treasurer();
  const [invoice] = (await buy('Match fee')) as [Invoice];
  const products = (await TestBed.inject(ClubProductsService).getCurrentClubSeasonProducts()) || [];
  const base = options.getBaseProduct(invoice, products)!;
  // The invoice was bought without a concession, so choosing 0 changes nothing.
  expect(await options.setConcession(0, invoice, base)).toBeUndefined();
  expect(asked('transferInvoicesProduct')).toEqual([]);
  // If the product had no concession, the fallback 0 would repeat the step above and the check
  // below would fail.
  const student = base.concessionaryProducts[0]?.concession.stripeConcessionId ?? 0;
  const changed = await options.setConcession(student, invoice, base);
  expect(changed).toMatchObject({ action: 'concessionChanged', invoice: { amount: 4 } });
});

it('lets a treasurer email a receipt without seeing the address', async () => {
  const { options, toasts, world } = await treasurer();
  const { userAccountId } = world.personNamed('Sami Haddad');
  const invoice = ledgerOf(world)('saltmarsh').findInvoices((one) => one.userAccountId === userAccountId)[0]!;
  await options.emailReceipt({ ...invoice, unseen: undefined });
  expect(toasts).toHaveBeenCalledWith('teamPayments.receiptEmailed');
  // The invoice belongs to another account, yet the newest letter goes to the address of `noor`.
  expect(world.outbox.letters.at(-1)?.to).toBe(world.personNamed('Noor Haddad').email);
});

it('emails a child’s receipt to a parent', async () => {
  const { asked, options, world } = await treasurer('Gwenllian Prys-Abercrombie');
  const { userAccountId } = world.personNamed('Sami Haddad');
  const invoice = ledgerOf(world)('saltmarsh').findInvoices((one) => one.userAccountId === userAccountId)[0]!;
  // The first instalment's id is one lower than this invoice's and the plan has 3 parts, which
  // gives "2 of 3" in the email.
  await options.emailReceipt({
    ...invoice,
    unseen: undefined,
    firstInstalmentInvoiceId: invoice.stripeInvoiceId - 1,
    invoiceProducts: [{ ...invoice.invoiceProducts[0]!, title: 'Junior', instalmentCount: 3 }],
  });
  expect(asked('cmSmartEmail').map(({ fields }) => fields)).toMatchObject([
    { email: world.personNamed('Noor Haddad').email, dataMap: { product: 'Junior, Instal.: 2 of 3' } },
  ]);
});
