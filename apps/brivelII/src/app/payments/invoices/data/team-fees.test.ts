/*
 * These tests run the fee list against a simulated club server: `signIn` supplies a `world` whose
 * ledger and member lists a test can change directly, and `enter` opens the club in the app.
 * Changes that the first load must already contain are made before `enter`. The results of
 * `getMemberFees` are then compared with the ledger, or with the separately calculated club total.
 * That method returns false if a request fails, so several tests replace false with an empty list,
 * which their later expectations reject.
 */
import { TestBed } from '@angular/core/testing';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import { expect, it } from 'vitest';
import { removeFromClub } from '../../../../../../server/src/contacts/leaving-club';
import { Contacts } from '../../../../../../server/src/contacts/records';
import { type StoredInvoice, ledgerOf } from '../../../../../../server/src/payments/invoices/ledger';
import { signIn } from '../../../../../../server/src/testing/device';
import { OutstandingFeesService } from './outstanding-fees.service';
import { TeamFeesService } from './team-fees.service';
import { WHOLE_CLUB } from './team-payments.service';

it('lists the same debts as the club’s total: with former members, but without credits and deferred payments', async () => {
  const { enter, world } = await signIn('Bo Li');
  const ledger = ledgerOf(world)('saltmarsh');
  const isOwed = ({ paidTimestamp, paymentDueTimestamp, goCardlessStatus }: StoredInvoice) =>
    paidTimestamp === -1 && paymentDueTimestamp <= Date.now() && !goCardlessStatus;
  // Each of the three invoices plays one part: `one` loses its member, `other` gains a credit
  // beside it, and `later` is deferred by its own payer.
  const [one, other, later] = ledger.findInvoices(isOwed) as [StoredInvoice, StoredInvoice, StoredInvoice];
  const putOff = { goCardlessStatus: 'DEFERRED', deferred: Date.now(), deferredById: later.userAccountId };
  const invoiceProducts = later.invoiceProducts.map((product) => ({ ...product, autoPay: false }));
  ledger.changeInvoice(later.stripeInvoiceId, { ...putOff, invoiceProducts }, { userId: 0 });
  // Only the member record goes. The invoice stays in the ledger, so the debt has to come back
  // through the row for a former member.
  const gone = world.members('saltmarsh').findIndex((member) => member.userAccountId === one.userAccountId);
  world.members('saltmarsh').splice(gone, 1);
  const line = { ...other.invoiceProducts[0]!, stripeProductTypeId: ProductType.Credit };
  const credit = { amount: 500, paymentType: 'CREDIT' as const, invoiceProducts: [line] };
  // The copy keeps the payer of `other` but needs its own id to count as a separate invoice.
  ledger.addInvoices([{ ...other, ...credit, stripeInvoiceId: 1 }]);
  enter('saltmarsh');
  const fees = (await TestBed.inject(TeamFeesService).getMemberFees(WHOLE_CLUB)) || [];
  const summary = TestBed.inject(OutstandingFeesService);
  await summary.getPayments();
  // Credit is already taken off `autoPay`, which stops at zero. Without monthly payments, a credit
  // of 500 gives max(0, 0 - 500) = 0, so it can't lower the total.
  const due = sumAmounts(fees.flatMap(({ amountDue, autoPay }) => [amountDue, autoPay]));
  expect(due).toBeGreaterThan(one.amount);
  const { due: asked = 0, caughtByDeferred = 0 } = summary.paymentDataObs.value || {};
  expect(caughtByDeferred).toBe(later.amount);
  // The summary's `due` still includes deferred payments, while the fee list leaves them out, so
  // they are subtracted before comparing.
  expect(due).toBe(sumAmounts([asked, -caughtByDeferred]));
  const creditor = fees.find(({ contact }) => contact.userAccountId === other.userAccountId);
  expect(creditor).toMatchObject({ credit: 500 });
});

it('lists a member only once if they have just left the club', async () => {
  const { enter, world } = await signIn('Bo Li');
  enter('saltmarsh');
  const service = TestBed.inject(TeamFeesService);
  const before = (await service.getMemberFees(WHOLE_CLUB)) || [];
  const { contact, amountDue } = before.find((one) => one.amountDue > 0)!;
  world.leaveClub('saltmarsh', contact.userAccountId);
  // The last argument forces the payments due to be requested again after the member has left.
  const after = (await service.getMemberFees(WHOLE_CLUB, undefined, undefined, true)) || [];
  const theirs = after.filter((one) => one.contact.userAccountId === contact.userAccountId);
  // Comparing the whole array checks two things at once: there is exactly one row, and its amount
  // hasn't changed.
  expect(theirs.map((one) => one.amountDue)).toEqual([amountDue]);
});

it('keeps the orders and debts of former members from all seasons', async () => {
  const { enter, world } = await signIn('Bo Li');
  const ledger = ledgerOf(world)('saltmarsh');
  const isOrder = ({ invoiceProducts: [line], paidTimestamp }: StoredInvoice) =>
    line?.stripeProductTypeId === ProductType.Merchandise && paidTimestamp > 0;
  const [order] = ledger.findInvoices(isOrder) as [StoredInvoice];
  const { userAccountId } = world.personNamed('Sami Haddad');
  // Without the copied items, the order no longer refers to the people it was first made for.
  const of = { ...order, userAccountId, stripeInvoiceItems: [] };
  const [paid, owed] = [1, 2];
  ledger.addInvoices([
    { ...of, stripeInvoiceId: paid },
    { ...of, stripeInvoiceId: owed, paidTimestamp: -1, clubSeasonId: 7 },
  ]);
  const sami = world.membership('saltmarsh', userAccountId)!;
  // The membership has to be looked up before this call, because the contact is built from it.
  removeFromClub({ world, club: 'saltmarsh' }, new Contacts(world, 'saltmarsh').contactOf(sami));
  enter('saltmarsh');
  const service = TestBed.inject(TeamFeesService);
  // Gives one pair per row of this person: the ids of the unpaid invoices, then those of the paid
  // ones.
  const told = async (kind?: 'fixed', type?: number) => {
    const found = ((await service.getMemberFees(WHOLE_CLUB, kind, type)) || []).filter(
      ({ contact }) => contact.userAccountId === userAccountId,
    );
    const ids = (invoices: { stripeInvoiceId: number }[]) =>
      invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    return found.map((one) => [ids(one.invoices), ids(one.paidInvoices)]);
  };
  expect(await told('fixed', ProductType.Merchandise)).toEqual([[[owed], [paid]]]);
  // Without a product type, only open invoices that are already due are requested for former
  // members, so the paid order isn't expected here.
  expect((await told())[0]?.[0]).toContain(owed);
});

it('waits until all members have loaded', async () => {
  const { enter, world } = await signIn('Bo Li');
  enter('saltmarsh');
  const fees = await TestBed.inject(TeamFeesService).getMemberFees(
    WHOLE_CLUB,
    'membership',
    ProductType.Membership,
  );
  const players = world.members('saltmarsh').filter(({ waiting }) => !waiting);
  // If the list didn't wait, it could contain little more than the user. The limit is below the
  // full count because the two lists aren't built by the same rules.
  expect(fees && fees.length).toBeGreaterThan(players.length * 0.9);
  expect(fees && fees.filter(({ paidInvoices }) => paidInvoices.length).length).toBeGreaterThan(20);
});

it('shows a coach the team’s fees, but not what parents owe elsewhere', async () => {
  const { enter, world } = await signIn('Oluwaseun Adébáyò-Fairweather');
  const id = (name: string) => world.personNamed(name).userAccountId;
  enter('saltmarsh');
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const fees = (await TestBed.inject(TeamFeesService).getMemberFees(team.teamId)) || [];
  const noor = fees.find(({ contact }) => contact.userAccountId === id('Noor Haddad'));
  // Somebody who is in the team only as a guardian keeps a row, but invoices that concern only
  // guardians are removed from it.
  expect(noor).toMatchObject({ invoices: [], amountDue: 0, autoPay: 0 });
});

it('says since when a member is late, but not before the first missed day', async () => {
  const { enter, world } = await signIn('Bo Li');
  const ledger = ledgerOf(world)('saltmarsh');
  const isOrder = ({ invoiceProducts: [line] }: StoredInvoice) =>
    line?.stripeProductTypeId === ProductType.Merchandise;
  const [order] = ledger.findInvoices(isOrder) as [StoredInvoice];
  enter('saltmarsh');
  // Turns the resulting timestamp back into the day offset it came from. If nothing is overdue,
  // `findIndex` gives -1 and the lookup returns undefined.
  const lateSince = (...daysFromNow: number[]) => {
    const dueDays = daysFromNow.map((days) => Date.now() + days * DAY_MS);
    const invoices = dueDays.map((paymentDueTimestamp) => ({
      ...order,
      unseen: undefined,
      paidTimestamp: -1,
      paymentDueTimestamp,
    }));
    const { overdueSince } = TestBed.inject(TeamFeesService).sumOpenAmounts(invoices, 'all');
    return daysFromNow[dueDays.findIndex((day) => day === overdueSince)];
  };
  // Of the two missed days, the earlier one has the smaller timestamp, so -40 wins over -3. The
  // invoice due in 5 days doesn't count.
  expect(lateSince(-3, -40, 5)).toBe(-40);
  expect(lateSince(0, 5)).toBeUndefined();
});
