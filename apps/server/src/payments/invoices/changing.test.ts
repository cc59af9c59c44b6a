/*
 * Checks what happens to due dates, letters, receiving accounts, currency and teams when invoices
 * move to another membership or are paid and undone. Each test builds its own club with
 * `memberships`, charges a person, then sends requests as the treasurer, the coach or the member.
 * Invoices returned by a charge serve mainly as ids, and `kept` reads the current record from the
 * ledger. The order of steps within a test matters, because later ones build on what earlier ones
 * have stored.
 */
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product, SentProduct } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { removeFromTeam } from '../../contacts/roles';
import { coach, setUp, treasurer } from '../../testing/club-money';
import { clubAccountsOf } from '../accounts/club-accounts';
import { ledgerOf } from './ledger';

const wren = 'Wren Ito';

async function memberships() {
  const club = await setUp();
  const { ask, id, save, world } = club;
  const ledger = ledgerOf(world)('saltmarsh');
  const team = (name: string) => world.teamsOf('saltmarsh').find((one) => one.name === name)!.teamId;
  // `plan` spreads these defaults before its own `fields`, so a test can override them:
  // `instalmentCount: 1` turns the three monthly instalments of 45 into one.
  const price = { cost: 45, instalmentCount: 3, instalmentCost: 45, instalmentPeriodType: 'MONTHS' as const };
  return {
    ...club,
    ledger,
    team,
    plan: (title: string, fields: Partial<SentProduct> = {}, concessions?: Parameters<typeof save>[1]) =>
      save({ title, stripeProductTypeId: ProductType.Membership, ...price, ...fields }, concessions),
    // Only the id of the invoice is read, so an outdated invoice object works here. The new
    // membership is named by its `currentStripeInvoiceProductId`, which lets a test pass a
    // concession in place of a whole product. No team choice is sent.
    change: async (
      { stripeInvoiceId }: Invoice,
      to: Pick<Product, 'currentStripeInvoiceProductId'>,
      by = treasurer,
      notifyUser = false,
    ) =>
      (
        await ask(by, 'transferInvoicesProduct', {
          stripeInvoiceId,
          stripeInvoiceProductId: to.currentStripeInvoiceProductId,
          targetUserAccountId: id(wren),
          notifyUser,
          livemode: true,
        })
      ).updatedInvoices,
    // Sends no `amount`, so `recordPayment` skips its comparison with the current price, and the
    // payment goes through even after a change of price.
    pay: ({ stripeInvoiceId }: Invoice, method: 'paidByBACS' | 'markCashPayment' = 'paidByBACS') =>
      ask(treasurer, method, { stripeInvoiceId, collectorId: 0 }),
    undo: ({ stripeInvoiceId }: Invoice) => ask(treasurer, 'clearPaymentData', { stripeInvoiceId }),
    kept: ({ stripeInvoiceId }: Invoice) => ledger.getInvoice(stripeInvoiceId),
    isOn: (teamId: number) =>
      world.membership('saltmarsh', id(wren))!.roles.some((role) => role.teamId === teamId),
    leave: (teamId: number) => {
      const member = world.membership('saltmarsh', id(wren))!;
      for (const role of member.roles.filter((one) => one.teamId === teamId)) {
        removeFromTeam(world, member, role);
      }
    },
  };
}

/**
 * Gives the gaps between neighbouring due dates, one fewer than there are invoices: months 0, 4
 * and 8 give [4, 4]. The caller passes the club’s time zone, so that months are counted by its
 * calendar and not by that of the test machine.
 */
const monthsBetween = (invoices: readonly { paymentDueTimestamp: number }[], zone: string) =>
  invoices.slice(1).map(({ paymentDueTimestamp }, at) => {
    const [one, other] = [invoices[at]!.paymentDueTimestamp, paymentDueTimestamp].map((time) =>
      DateTime.fromMillis(time, { zone }),
    );
    // Luxon returns fractions for incomplete months, for example if a due date had to move to an
    // earlier day in a shorter month, so round to whole months.
    return Math.round(other!.diff(one!, 'months').months);
  });

it('uses the due dates of a new membership, and keeps them if only the rate changes', async () => {
  const { change, charge, kept, pay, plan, world } = await memberships();
  const zone = world.clubs.get('saltmarsh')!.timezone!;
  const student = { displayname: null, stripeConcessionId: -1, concessionType: 'Between jobs' };
  const monthly = await plan('Monthly', { instalmentPeriod: 1 });
  const rarely = await plan('Every 4 months', { instalmentPeriod: 4 }, [
    { ...student, cost: 20, instalmentCost: 20 },
  ]);
  const made = await charge(monthly, wren, { by: treasurer });
  expect(monthsBetween(await change(made[0]!, rarely), zone)).toEqual([4, 4]);
  const days = made.map((one) => kept(one).paymentDueTimestamp);
  const cheaper = await change(made[0]!, rarely.concessionaryProducts[0]!);
  // The concession belongs to the membership that the invoices already have, so the three amounts
  // fall from 45 to 20 while the dates stay.
  expect(cheaper.map(({ amount, paymentDueTimestamp }) => [amount, paymentDueTimestamp])).toEqual(
    days.map((day) => [20, day]),
  );

  // The remaining instalments follow the paid one.
  await change(made[0]!, monthly);
  await pay(made[0]!);
  expect(await change(made[1]!, rarely)).toHaveLength(2);
  // Includes the paid invoice, so the first gap shows that the two moved instalments are counted
  // from its due date: months 0, 4 and 8.
  expect(monthsBetween(made.map(kept), zone)).toEqual([4, 4]);
});

it('tells the member which membership the new one replaces', async () => {
  const { change, charge, kept, plan, world } = await memberships();
  // Invoices that these tests create have the description “Test”.
  const [monthly, rarely] = [await plan('Test'), await plan('Rarely')];
  const once = await plan('Once', { instalmentCount: 1 });
  const [first] = (await charge(monthly, wren, { by: treasurer })) as [Invoice];
  const letter = () => world.outbox.letters.at(-1)?.text;
  await change(first, rarely, treasurer, true);
  expect(letter()).toContain('This replaces “Test”');
  // The change has emptied the description, so the next letter can’t take the name “Rarely” from
  // there.
  expect(kept(first).description).toBe('');
  await change(first, once, treasurer, true);
  expect(letter()).toContain('This replaces “Rarely”');
});

it('sends payments for a new membership to its own account, and leaves moved money where it is', async () => {
  const { ask, change, charge, kept, findProduct, pay, plan, undo, world } = await memberships();
  const { cardAccounts } = clubAccountsOf(world).ofClub('saltmarsh');
  const usual = cardAccounts[0]!.stripeConnectedAccountId;
  const juniors = usual + 1000;
  cardAccounts.push({ ...cardAccounts[0]!, stripeConnectedAccountId: juniors });
  const own = await plan('Juniors', { stripeConnectedAccountId: juniors });
  const clubs = await plan('Everybody');
  const [first] = (await charge(clubs, wren, { by: treasurer })) as [Invoice];
  const account = (one: Invoice) => kept(one).stripeConnectedAccountId;
  await change(first, own);
  expect(account(first)).toBe(juniors);

  await pay(first);
  const [bottle] = (await charge(await findProduct('Water bottle'), wren)) as [Invoice];
  const [hoodie] = (await charge(await findProduct('Club hoodie'), wren)) as [Invoice];
  const move = ({ stripeInvoiceId }: Invoice) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: first.stripeInvoiceId,
      amount: -1,
      clubIncome: -1,
      notes: 'Moved',
    });
  await move(bottle);
  expect(account(bottle)).toBe(juniors);
  // A price of 50 is more than the whole payment of 45, so the move can only cover a part, and the
  // reply contains a credit.
  await ask(treasurer, 'editInvoice', { ...hoodie, amount: 50, amountCash: 50, notes: '' });
  const { creditStripeInvoice } = await move(hoodie);
  expect(creditStripeInvoice?.stripeConnectedAccountId).toBe(juniors);
  // Undoing goes through `currentReceivingAccounts`, which looks up the account for the bottle’s
  // own product again. So the invoice no longer follows the moved money.
  await undo(bottle);
  expect(account(bottle)).toBe(usual);
});

it('charges a new membership in the club’s current currency, which payments in another currency can’t cover', async () => {
  const { ask, change, charge, kept, ledger, pay, plan, world } = await memberships();
  const { stripeInvoiceId: old } = (await charge(await plan('Old'), wren, { by: treasurer }))[0]!;
  const [paid] = (await charge(await plan('Paid'), wren, { by: treasurer })) as [Invoice];
  await pay(paid);
  world.clubs.get('saltmarsh')!.currency = 'eur';
  const changed = await change({ stripeInvoiceId: old } as Invoice, await plan('New'));
  expect(changed.map(({ currency }) => currency)).toEqual(['eur', 'eur', 'eur']);
  const move = { existingStripeInvoiceId: paid.stripeInvoiceId, amount: -1, clubIncome: -1, notes: '' };
  await expect(ask(treasurer, 'recordPartPayment', { stripeInvoiceId: old, ...move })).rejects.toThrow(
    'another currency',
  );
  expect(kept(paid).currency).toBe('gbp');
  // Some invoices name the currency in capital letters.
  ledger.changeInvoice(old, { currency: 'GBP' }, { userId: 0 });
  // The same request as before now succeeds, so the comparison of currencies has to ignore case.
  // Both amounts are 45, which pays the invoice in full and replaces the -1 that `paidTimestamp`
  // has while an invoice is unpaid.
  const { stripeInvoice } = await ask(treasurer, 'recordPartPayment', { stripeInvoiceId: old, ...move });
  expect(stripeInvoice.paidTimestamp).toBeGreaterThan(0);
});

it('adds a member who pays for another membership to that membership’s team', async () => {
  const { ask, change, charge, id, isOn, ledger, pay, plan, team } = await memberships();
  const [herons, veterans, seconds] = [team('Under 14 Herons'), team('Veterans'), team('Men’s 2nds')];
  const young = await plan('Young', { boughtContactLabelIds: [herons] });
  const old = await plan('Old', { boughtContactLabelIds: [veterans] });
  const either = await plan('Either', { boughtContactLabelIds: [veterans, seconds] });
  // Offers the same two teams in the opposite order and with one instalment, so neither the order
  // nor the number of payments may count as a difference.
  const alike = await plan('Either, by the year', {
    boughtContactLabelIds: [seconds, veterans],
    instalmentCount: 1,
  });
  const made = (await charge(young, wren, { by: treasurer })) as [Invoice, Invoice, Invoice];
  // Store a choice of the old team first. Without it, the test wouldn’t show that a choice is
  // dropped when the new membership doesn’t offer that team.
  ledger.saveProgress(made[0].stripeInvoiceId, { userTeams: [{ userAccountId: id(wren), teams: [herons] }] });
  await change(made[0], old);
  await pay(made[0]);
  expect([herons, veterans].map(isOn)).toEqual([false, true]);

  // A member who changes in the middle of a plan joins the team of the remaining instalments.
  await change(made[1], young);
  await pay(made[1]);
  expect(isOn(herons)).toBe(true);

  // The chosen team is kept if the new membership offers the same teams.
  const [other] = (await charge(either, wren, { by: treasurer })) as [Invoice];
  // The member asks directly, because `change` sends no `userTeams`. The product stays the same,
  // so the choice of team is what this request adds.
  await ask(wren, 'transferInvoicesProduct', {
    stripeInvoiceId: other.stripeInvoiceId,
    stripeInvoiceProductId: either.currentStripeInvoiceProductId,
    targetUserAccountId: id(wren),
    notifyUser: false,
    livemode: true,
    userTeams: [{ userAccountId: id(wren), teams: [seconds] }],
  });
  const [yearly] = (await change(other, alike)) as [Invoice];
  await pay(yearly);
  expect(isOn(seconds)).toBe(true);
});

it('does not put a member back on a team when the next instalment is paid or a payment is corrected', async () => {
  const { charge, isOn, leave, pay, plan, team, undo } = await memberships();
  const herons = team('Under 14 Herons');
  const joins = await plan('Joins', { boughtContactLabelIds: [herons] });
  const [first, second] = (await charge(joins, wren, { by: treasurer })) as [Invoice, Invoice];
  await pay(first, 'markCashPayment');
  expect(isOn(herons)).toBe(true);
  // From here on, at least one instalment is paid at any time: the second one stays paid while the
  // first is undone and paid again.
  leave(herons);
  await pay(second);
  await undo(first);
  await pay(first);
  expect(isOn(herons)).toBe(false);

  // The member also stays off the team if the payment that added them was undone while another instalment stays paid.
  const parts = (await charge(joins, wren, { by: treasurer })) as [Invoice, Invoice, Invoice];
  await pay(parts[0]);
  await pay(parts[1]);
  await undo(parts[0]);
  leave(herons);
  await pay(parts[2]);
  expect(isOn(herons)).toBe(false);

  // A member who was removed while nothing was paid returns to the team with the payment.
  const [later] = (await charge(joins, wren, { by: treasurer })) as [Invoice];
  await pay(later);
  await undo(later);
  // The order matters: the member leaves after the undo, when none of the three instalments is
  // paid. In the case above, `parts[1]` was still paid at this point.
  leave(herons);
  await pay(later);
  expect(isOn(herons)).toBe(true);
});

it('leaves it to the treasurer to change what a coach has to pay, except for what the coach has charged', async () => {
  const { ask, charge, findProduct, id, plan } = await memberships();
  const membership = await plan('Coaches');
  const [fee] = await charge(membership, coach, { by: treasurer });
  const hoodie = await findProduct('Club hoodie');
  const { stripeInvoiceId } = fee!;
  // An amount of 0 marks an invoice as paid, so accepting this edit would let the coach clear
  // their own debt.
  const noAmount = { stripeInvoiceId, amount: 0, amountCash: 0, notes: '' };
  const attempts = [
    ask(coach, 'deleteStripeInvoice', { stripeInvoiceId }),
    ask(coach, 'editInvoice', noAmount),
  ];
  // Deleting reaches the refusal through `cancelOwnOrder` and editing through a check of its own,
  // but both have to give the same message.
  for (const attempt of attempts) {
    await expect(attempt).rejects.toThrow('Only a treasurer can change');
  }
  const replacement = {
    stripeInvoiceId,
    stripeInvoiceProductId: hoodie.currentStripeInvoiceProductId,
    targetUserAccountId: id(coach),
    notifyUser: false,
    livemode: true,
  };
  await expect(ask(coach, 'transferInvoicesProduct', replacement)).rejects.toThrow('of the same kind');
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });

  const [ownCharge] = await charge(await findProduct('Match fee'), coach);
  await ask(coach, 'deleteStripeInvoice', { stripeInvoiceId: ownCharge!.stripeInvoiceId });
});
