/*
 * Plays through disputes about monthly statements from request to result. Each test builds its own
 * `World`, picks a statement from the data in it by its state rather than by a fixed id, sends
 * requests as particular people, and checks the replies or the world's stored statements and
 * chats. The steps of a test build on each other: a later check relies on the invoices, roles or
 * payment day that earlier requests left behind.
 */
import { DAY_MS } from '@common/time';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Method } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { chatsOf } from '../../chats/state';
import { RequestDispatcher } from '../../request-dispatcher';
import { requestSender } from '../../testing/asking';
import { completeRequest } from '../../testing/whole';
import { World } from '../../world';
import { statementsOf } from '../invoices/ledger';

it('updates a disputed monthly payment when a treasurer changes its invoices', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const { userAccountId: userId } = world.personNamed('Bo Li');
  // `request` is spread last, so its method, club and new uuid win over whatever `completeRequest`
  // filled in.
  const ask = async (method: string, fields: object) => {
    const request = { method, club: 'saltmarsh', metadata: { uuid: crypto.randomUUID() } };
    return JSON.parse(
      (await dispatcher.answer({ ...completeRequest(method as Method, fields), ...request }, { userId })) ??
        '',
    ).responseData;
  };
  // Asks again on each call, so every check sees the statement as the server reports it at that
  // moment.
  const disputed = async (): Promise<AutoPayStatement> => {
    const wish = { targetUserAccountId: -1, includeDependants: true, onlyPending: false, onlyPaid: false };
    return (await ask('autoPayStatements', { ...wish, onlyDisputed: true })).autoPayStatements[0];
  };
  const [hoodie, membership] = (await disputed()).stripeInvoices.map((line) => line.stripeInvoiceId);
  await ask('editInvoice', { stripeInvoiceId: membership, amount: 10.5, amountCash: 10.5, notes: '' });
  // Totals are in pence or cents: the membership's 10.50 counts as 1050, which leaves 3200 for the
  // hoodie.
  expect(await disputed()).toMatchObject({ invoiceTotal: 4250 });
  await ask('deleteStripeInvoice', { stripeInvoiceId: hoodie });
  const { invoiceTotal, stripeInvoices } = await disputed();
  // `deleted` is -1 until an invoice is deleted. The deleted hoodie no longer counts, so the total
  // drops from 4250 to 1050.
  expect([invoiceTotal, stripeInvoices[0]?.deleted === -1]).toEqual([1050, false]);
  // The rest is collected only on a valid day.
  const { autoPayStatementId } = await disputed();
  // A negative time, a fraction of a millisecond and a number far beyond what a `Date` can hold.
  // `resolved` must stay -1 each time, which keeps the dispute open for the next step.
  for (const paymentDue of [-1, 0.5, 1e300]) {
    await ask('resolveAutoPayStatement', { autoPayStatementId, paymentDue });
    expect(await disputed()).toMatchObject({ resolved: -1 });
  }
  await ask('markCashPayment', { stripeInvoiceId: membership, paymentType: 'CASH' });
  expect(await disputed()).toMatchObject({ invoiceTotal: 0 });
});

it('sends a dispute exactly as typed to the person who manages the monthly payments', async () => {
  const world = new World();
  const statement = [...statementsOf(world).values()].find(
    ({ disputed, paid }) => disputed <= 0 && paid <= 0,
  );
  const { autoPayStatementId = 0, userAccountId = 0, dravoVoucherId = 0 } = statement ?? {};
  // A statement doesn't name its club, so the club is found by the `dravoVoucherId` that both
  // share.
  const record = [...world.clubs.values()].find((known) => known.dravoVoucherId === dravoVoucherId)!;
  const { club } = record;
  const others = world.members(club).filter((member) => member.userAccountId !== userAccountId);
  const handler = others.at(-1)!;
  record.autoPayManagerId = handler.userAccountId;
  const disputeData = { message: 'I paid the <first> one', stripeInvoiceIds: [] };
  const request = { method: 'disputeAutoPayStatement', club, autoPayStatementId, disputeData };
  const dispatcher = new RequestDispatcher(world);
  const object = (uuid: string) =>
    dispatcher.answer({ ...request, metadata: { uuid } }, { userId: userAccountId });
  // If nobody can read the dispute, the member can send it later.
  for (const member of others) {
    // This includes the handler, so being `autoPayManagerId` isn't enough to receive the dispute
    // without a role.
    Object.assign(member, { isTreasurer: false, isAdministrator: false });
  }
  expect(await object('one')).toContain('The club has no treasurer');
  Object.assign(handler, { isTreasurer: true });
  await object('two');
  // The angle brackets are stored as character references, so the search has to use the escaped
  // text.
  const chat = [...chatsOf(world).all.values()].find(
    ({ messages }) => messages.at(-1)?.message === 'I paid the &#60;first&#62; one',
  );
  expect(chat?.members.map((member) => member.userAccountId)).toContain(handler.userAccountId);
});

it('keeps the day that one treasurer agreed if another one settles the same dispute', async () => {
  const world = new World();
  const [{ autoPayStatementId, paymentDue } = { autoPayStatementId: 0, paymentDue: 0 }] = [
    ...statementsOf(world).values(),
  ].filter(({ disputed, resolved }) => disputed > 0 && resolved <= 0);
  const settle = (name: string, due: number) =>
    requestSender(world)(
      name,
      'resolveAutoPayStatement',
      { autoPayStatementId, paymentDue: due },
      { club: 'saltmarsh' },
    );
  // The agreed day must differ from the old `paymentDue`, which the refused requests below send.
  const agreed = paymentDue + 40 * DAY_MS;
  await settle('Bo Li', agreed);
  // The first treasurer gets the same message on another device.
  for (const name of ['Gwenllian Prys-Abercrombie', 'Bo Li']) {
    // Bo Li is refused too, because this request names another day than the one he agreed.
    await expect(settle(name, paymentDue)).rejects.toThrow('Bo Li has already settled this dispute');
  }
  // A repeated request succeeds, because only the reply may have been lost.
  expect(await settle('Bo Li', agreed)).toMatchObject({ autoPayStatement: { paymentDue: agreed } });
});
