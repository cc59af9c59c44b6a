/*
 * Tests how a club collects monthly payments: who may be charged, up to which amount, by card or
 * direct debit, and what happens to credits, failures and disputes. Each test calls month for a
 * world of its own and gets functions that all work on the same statement and its first invoice. A
 * typical test changes the agreement or the amount, collects, and then reads the invoice again
 * from the ledger. Where time matters, the test moves the world’s clock forward instead of
 * waiting.
 */
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import { expect, it } from 'vitest';
import { clockOf } from '../../clock';
import { directoryOf } from '../../contacts/state';
import { Session } from '../../handlers';
import { notificationsOf } from '../../newsfeed/notifications';
import { actionsAndAttributesOf } from '../../sign-up/marks';
import { requestSender } from '../../testing/asking';
import { completeRequest } from '../../testing/whole';
import { World } from '../../world';
import { chargeCard } from '../checkout/payments';
import { providerOf } from '../checkout/provider';
import { walletOfMember } from '../checkout/wallet';
import { ledgerOf, statementsOf } from '../invoices/ledger';
import { chargeStatement } from './collecting';
import { mandatesOf } from './mandates';
import { monthlyPaymentRules } from './monthly-payment';
import { withCurrentInvoices } from './statements';

/** Sets up the monthly payment of a child whose second parent has agreed to pay, in a club that collects up to 60. */
function month() {
  const world = new World();
  const club = 'tern';
  // Looks for a statement whose latest attempt failed and whose member has a guardian, so that
  // there is still something to collect and a parent who could pay it.
  const found = [...statementsOf(world).values()].find(
    ({ failed, paid, userAccountId }) =>
      failed > paid && world.membership(club, userAccountId)?.guardianIds.length,
  )!;
  const child = world.membership(club, found.userAccountId)!;
  const [first] = child.guardianIds as [number];
  // Any member other than the first guardian will do, because the next line makes this person a
  // guardian by naming them.
  const second = world.members(club).find(({ userAccountId }) => userAccountId !== first)!.userAccountId;
  child.namedGuardianIds.push(second);
  const { addresses } = directoryOf(world);
  // An agreement has two halves. The payment method goes into the address of the second parent,
  // whoever is named as payer, while the payer’s id and the limit go into the child’s address. An
  // id of 0 names nobody.
  const agree = (autoPayerId: number, upTo = 60, paymentMethod = 'STRIPE') => {
    const { addressId } = world.membership(club, second)!;
    addresses.set(addressId, { ...addresses.get(addressId), clubData: { autoPay: { paymentMethod } } });
    const agreed = { autoPayerId, autoPayAgreed: { upTo, currency: 'gbp' } };
    addresses.set(child.addressId, { ...addresses.get(child.addressId), ...agreed });
  };
  agree(second);
  const { userAccountId: treasurer } = world.members(club).find(({ isAdministrator }) => isAdministrator)!;
  const session = new Session(world, treasurer, club);
  // Both parents get a card. A test that expects the second parent to pay would therefore notice
  // if the first parent’s card were charged instead.
  for (const id of [first, second]) {
    const card = providerOf(world).saveCard({
      number: '4242424242424242',
      expMonth: 1,
      expYear: 2040,
      cvc: '',
    });
    walletOfMember(session, id).addCard(card);
  }
  const ledger = ledgerOf(world)(club);
  const statement = withCurrentInvoices(found, session);
  const [line] = statement.stripeInvoices;
  const ask = (amount: number) =>
    ledger.changeInvoice(line!.stripeInvoiceId, { amount, amountCash: amount }, session);
  // Brings the invoices up to date at each call, so changes made through ask and give since the
  // last attempt count.
  const take = () => chargeStatement(withCurrentInvoices(found, session), session);
  const kept = () => ledger.getInvoice(line!.stripeInvoiceId);
  // Adds a credit for the same member by copying the invoice and changing its product type. The
  // credit has the fixed id 1, by which the tests find it later, so this can be called once per
  // world.
  const give = (amount: number) => {
    const invoiceProducts = [{ ...line!.invoiceProducts[0]!, stripeProductTypeId: ProductType.Credit }];
    const credit = { ...kept(), stripeInvoiceId: 1, amount, goCardlessStatus: null, invoiceProducts };
    found.stripeInvoices.push(...ledger.addInvoices([credit]));
  };
  return { agree, ask, child, first, second, give, kept, ledger, take, world };
}

it('collects a monthly payment only from the person who agreed, and only up to the agreed amount', () => {
  const { agree, ask, kept, second, take, world } = month();
  agree(0);
  expect(take).toThrow('Nobody has agreed');
  agree(second);
  ask(4000);
  expect(take).toThrow('more than the monthly limit');
  // Exactly the limit is still allowed: 60 is collected below once the payer has agreed to 60
  // again, but not while they have agreed to 50.
  ask(60);
  // The payer’s own limit applies, even if the club’s is higher.
  agree(second, 50);
  expect(take).toThrow('more than the monthly limit');
  // A limit of 0 counts as no agreement at all, so the error is a different one from that for too
  // high an amount.
  agree(second, 0);
  expect(take).toThrow('Nobody has agreed');
  agree(second);
  expect(take().paid).toBeGreaterThan(0);
  const payment = providerOf(world).findIntent(kept().stripeTransactionId!);
  expect(payment).toMatchObject({ userAccountId: second, payment: { amount: 60 } });
});

it('keeps the parent whose card pays for a child until that parent ends it', async () => {
  const { agree, child, first, second, world } = month();
  const { addresses } = directoryOf(world);
  const { addressId, userAccountId: targetUserAccountId } = child;
  const say = (id: number, autoPayerId: number) => {
    const { addressBookId } = world.clubs.get('tern')!;
    const fields = {
      addressId,
      addressBookId,
      targetUserAccountId,
      updateFields: { address: { autoPayerId } },
    };
    return requestSender(world)(fullName(world.accounts.get(id)!), 'updateProfile', fields, { club: 'tern' });
  };
  const payer = () => addresses.get(addressId)?.autoPayerId;
  // The first parent can’t take over while the second one has a valid agreement, not even to pay
  // for their own child.
  await expect(say(first, first)).rejects.toThrow('Somebody else already pays');
  expect(payer()).toBe(second);
  // The second parent ends the payments by naming nobody, which frees the place for the first.
  await say(second, 0);
  await say(first, first);
  expect(payer()).toBe(first);
  // A parent who never agreed to an amount does not prevent the other one from paying.
  agree(second, 0);
  await say(first, first);
  expect(payer()).toBe(first);
});

it('asks a payer to agree again after they stopped paying for a child or became its guardian again', async () => {
  const { agree, child, first, second, world } = month();
  const { userAccountId: dependantUserId } = child;
  const ask = requestSender(world);
  const name = (autoPayerId: number, by = 'Wren Ito') => {
    const wish = { targetUserAccountId: dependantUserId, updateFields: { address: { autoPayerId } } };
    return ask(by, 'updateProfile', completeRequest('updateProfile', wish), { club: 'tern' });
  };
  const limit = () => monthlyPaymentRules(world, 'tern')!.agreementFor(dependantUserId).limit;
  expect(limit()).toBe(60);
  await name(0, fullName(world.accounts.get(second)!));
  // Naming the same payer again must not bring back the old limit of 60, because the payer has not
  // agreed a second time.
  await name(second);
  expect(limit()).toBe(0);
  agree(second);
  const link = { guardianUserId: second, dependantUserId };
  await ask('Wren Ito', 'deleteUserRelation', link, { club: 'tern' });
  expect(limit()).toBe(0);
  const relation = { ...link, guardian: true, relationshipType: 'Father' };
  // Ending the relation may have left the second parent without a membership, which they need
  // before they become a guardian again.
  if (!world.membership('tern', second)) {
    world.joinClub('tern', second);
  }
  await ask('Wren Ito', 'addUserRelation', relation, { club: 'tern' });
  // The parent is now both guardian and payer again, but the limit stays at 0 until they agree
  // anew.
  await name(second);
  expect([limit(), child.guardianIds]).toEqual([0, [first, second]]);
});

it('promises no monthly payment for an invoice whose collection failed, even after further failed attempts', () => {
  const { kept, second, take, world } = month();
  const isTaken = () => monthlyPaymentRules(world, 'tern')!.willTake(kept());
  const session = new Session(world, second, 'tern');
  const empty = { number: '4000000000009995', expMonth: 3, expYear: 2040, cvc: '' };
  // The charge below fails for lack of funds, so it is this new card that gets charged and not the
  // one that month saved.
  walletOfMember(session, second).addCard(providerOf(world).saveCard(empty));
  expect(isTaken()).toBe(false);
  expect(() => chargeCard([kept()], session)).toThrow('no funds');
  expect(isTaken()).toBe(false);
  // Unlike chargeCard, collecting the statement does not throw when the card is declined. It
  // returns the statement with the reason in its info.
  expect(take().info).toContain('no funds');
  expect(isTaken()).toBe(false);
});

/** Changes the club to direct debits. */
function byDebit({ agree, second, world }: ReturnType<typeof month>): void {
  const marks = [...actionsAndAttributesOf(world).attributes.values()].filter(
    ({ name }) => name === 'AUTO_PAY',
  );
  for (const mark of marks) {
    // Swaps just the provider inside the text, so the rest of the club’s setting, such as its
    // limit, stays as it was.
    mark.value = mark.value.replace('STRIPE', 'GOCARDLESS');
  }
  // The club’s setting is not enough: the payer has to agree to direct debits too, or nobody
  // counts as having agreed.
  agree(second, 60, 'GOCARDLESS');
}

it('collects a monthly payment from a bank account if the club uses direct debits', async () => {
  const given = month();
  const { ask, give, kept, second, take, world } = given;
  const mandates = mandatesOf(world);
  byDebit(given);
  ask(60);
  give(20);
  // The card that month saved does not help here, because a direct debit needs an active mandate.
  expect(take).toThrow('no bank account');
  mandates.activateMandate(mandates.createMandate(second, 'Joint account'));
  // The statement already counts as paid although the bank has yet to deliver the money. The
  // invoice itself stays pending, without a payment time, until the clock has moved on.
  expect(take().paid).toBeGreaterThan(0);
  expect(kept()).toMatchObject({ goCardlessStatus: 'PENDING', paidById: second, paidTimestamp: -1 });
  clockOf(world).advanceBy(5 * DAY_MS);
  // The credit covers 20 of the 60, so the bank collects 40, and that is the club’s income.
  expect(kept()).toMatchObject({ goCardlessStatus: 'PAID', clubIncome: 40 });
});

it('charges no card if the payer agreed only to direct debits, and nobody after the club ended monthly payments', () => {
  const { agree, second, take, world } = month();
  // The club still collects by card here, so an agreement to direct debits does not match its
  // setting.
  agree(second, 60, 'GOCARDLESS');
  expect(take).toThrow('Nobody has agreed');
  agree(second);
  const marks = [...actionsAndAttributesOf(world).attributes.values()].filter(
    ({ name }) => name === 'AUTO_PAY',
  );
  for (const mark of marks) {
    mark.value = '';
  }
  expect(take).toThrow('yourself');
});

it('returns a credit if the bank mandate is cancelled before the payment arrives', () => {
  const given = month();
  const { ask, give, kept, ledger, second, take, world } = given;
  byDebit(given);
  ask(60);
  give(20);
  mandatesOf(world).activateMandate(mandatesOf(world).createMandate(second, 'Joint account'));
  // Uses up the credit at once, although the bank’s part of the payment is still pending.
  take();
  expect(ledger.getInvoice(1).paidTimestamp).toBeGreaterThan(0);
  // Cancelling must undo both parts: the invoice fails, and the credit of 20 becomes available
  // again.
  ledger.cancelDirectDebits(kept().goCardlessMandateId!);
  // The report does not count a credit as an unpaid amount.
  expect(ledger.getInvoice(1)).toMatchObject({ amount: 20, paymentType: 'CREDIT', paidTimestamp: -1 });
  expect(kept()).toMatchObject({ goCardlessStatus: 'FAILED', paidTimestamp: -1 });
});

it('collects nothing that a bank is already collecting', () => {
  const { kept, ledger, second, take } = month();
  // With a direct debit already under way for the invoice, collecting again would take the same
  // money twice.
  ledger.startDirectDebit(kept().stripeInvoiceId, 7, second);
  expect(take).toThrow('nothing left to charge');
});

it('collects nothing while a credit covers the month, and keeps the rest of the credit for the member', async () => {
  const { give, kept, ledger, take, world } = month();
  give(500);
  // Reads the amount before collecting, to work out the rest of the credit. If 60 were due, 440 of
  // the 500 would remain.
  const due = kept().amount;
  expect(take().invoiceTotal).toBe(0);
  // Clearing the payment is refused, because the invoice was settled with a credit that has been
  // used up and not with money that could be given back.
  const undone = requestSender(world)('Wren Ito', 'clearPaymentData', kept(), { club: 'tern' });
  await expect(undone).rejects.toThrow('used up');
  expect(kept()).toMatchObject({ paymentType: 'CREDIT', clubIncome: 0 });
  expect(kept().paidTimestamp).toBeGreaterThan(0);
  // The app subtracts the rest from the next month’s payment.
  expect(ledger.getInvoice(1)).toMatchObject({ amount: 500 - due, paidTimestamp: -1, autoPayStatementId: 0 });
});

it('counts only the collected money as income, not the credit, even after the payment is moved', async () => {
  const { ask, give, kept, ledger, take, world } = month();
  ask(60);
  give(20);
  // The card pays 60 - 20 = 40. The fee is 0.60 + 0.20 = 0.80, which leaves an income of 39.20.
  take();
  // The provider keeps 1.5% and 20p.
  expect(kept()).toMatchObject({ paymentType: 'STRIPE', stripeFee: 0.8, clubIncome: 39.2 });

  const { stripeInvoiceId: existingStripeInvoiceId, userAccountId } = kept();
  const asked = { stripeInvoiceId: 2, amount: 100, amountCash: 100 };
  const open = { ...asked, paymentType: null, paidTimestamp: -1, stripeTransactionId: undefined };
  // Adds a second, unpaid invoice of 100 to which the payment can be moved. It is a copy, so the
  // traces of the first payment have to be removed from it.
  ledger.addInvoices([{ ...kept(), ...open, usedCredits: undefined, goCardlessStatus: null }]);
  // The amounts of -1 in the request have no effect on the result: the answer below has 60 and 40,
  // worked out from the existing payment.
  const move = { stripeInvoiceId: 2, existingStripeInvoiceId, amount: -1, clubIncome: -1, notes: '' };
  const treasurer = requestSender(world);
  const { creditStripeInvoice } = await treasurer('Wren Ito', 'recordPartPayment', move, { club: 'tern' });
  // The credit moves too, because it belonged to the member.
  expect(creditStripeInvoice).toMatchObject({ userAccountId, amount: 60, clubIncome: 40 });
  // The moved payment covers 60 of the 100, so 40 stays open on the second invoice.
  expect(ledger.getInvoice(2).amount).toBe(40);
  // Deleting the moved part reverses the move, so the first invoice gets its payment back, with
  // the fee deducted from the income as before.
  await treasurer('Wren Ito', 'deleteStripeInvoice', creditStripeInvoice!, { club: 'tern' });
  expect(kept()).toMatchObject({ amount: 60, refundedTimestamp: -1, clubIncome: 39.2 });

  // Now the payment is exactly as large as the invoice. The move then marks the invoice itself as
  // paid instead of splitting off a part, and this second way has to be reversible too.
  ledger.changeInvoice(2, { amount: 60, amountCash: 60 }, { userId: 0 });
  const { stripeInvoice } = await treasurer('Wren Ito', 'recordPartPayment', move, { club: 'tern' });
  expect(stripeInvoice).toMatchObject({ paymentType: 'STRIPE', clubIncome: 40 });
  await treasurer('Wren Ito', 'clearPaymentData', stripeInvoice, { club: 'tern' });
  // The credit of 20 has to return to the first invoice along with the payment, and the second
  // invoice must keep no trace of it.
  expect(kept()).toMatchObject({ refundedTimestamp: -1, clubIncome: 39.2, usedCredits: { sum: 20 } });
  expect(ledger.getInvoice(2)).toMatchObject({ paidTimestamp: -1, usedCredits: undefined });
});

/** Returns a function for what the app has told somebody since then. */
function watchNews(world: World, userAccountId: number) {
  const findAll = () => notificationsOf(world).visibleFor(userAccountId);
  // Remembers just how many notifications there were, so this relies on new ones being listed
  // after the old ones.
  const seenCount = findAll().length;
  return () =>
    findAll()
      .slice(seenCount)
      .map(({ contentType, interactionType }) => `${contentType} ${interactionType.name}`);
}

it('collects no more than the treasurer saw before trying again, and tells the payer', async () => {
  const { ask, kept, second, world } = month();
  ask(20);
  const { autoPayStatementId = 0 } = kept();
  const treasurer = requestSender(world);
  const retry = (invoiceTotal: number) => {
    const wish = { autoPayStatementId, invoiceTotal, livemode: true, makeCharges: true } as const;
    return treasurer('Wren Ito', 'retryAutoPayStatement', wish, { club: 'tern' });
  };
  // Makes sure that no dispute blocks the attempt, since that would be refused for another reason
  // than the one tested here.
  const statement = { ...statementsOf(world).get(autoPayStatementId)!, disputed: -1 };
  statementsOf(world).set(autoPayStatementId, statement);
  const { invoiceTotal } = withCurrentInvoices(statement, { world, club: 'tern' });
  // Stands for a treasurer who saw a total that was lower by 1. The attempt is refused, so the
  // payer is not charged more than the treasurer saw.
  await expect(retry(invoiceTotal - 1)).rejects.toThrow('changed this amount');
  // Starts watching after the refused attempt, so the one notification expected below belongs to
  // the successful one.
  const newsForPayer = watchNews(world, second);
  expect((await retry(invoiceTotal)).autoPayStatement.paid).toBeGreaterThan(0);
  expect(newsForPayer()).toEqual(['StripeInvoice created']);
});

it('collects the rest of a failed month on the day that the treasurer chose after a dispute', async () => {
  const { ask, kept, second, world } = month();
  ask(20);
  const { autoPayStatementId = 0 } = kept();
  const statement = statementsOf(world).get(autoPayStatementId)!;
  statementsOf(world).set(autoPayStatementId, { ...statement, disputed: Date.now() });
  const again = { autoPayStatementId, livemode: true, makeCharges: true } as const;
  const early = requestSender(world)('Wren Ito', 'retryAutoPayStatement', again, { club: 'tern' });
  // While the dispute is open, even a treasurer can’t start the collection by hand.
  await expect(early).rejects.toThrow('settle the dispute first');
  const settled = { autoPayStatementId, paymentDue: Date.now() + 2 * DAY_MS };
  const newsForPayer = watchNews(world, second);
  await requestSender(world)('Wren Ito', 'resolveAutoPayStatement', settled, { club: 'tern' });
  expect(newsForPayer()).toEqual(['AutoPayStatement resolved']);
  clockOf(world).advanceBy(DAY_MS);
  // One day has passed and the payment is due after two, so nothing may have been collected yet.
  expect(kept().paidTimestamp).toBe(-1);
  // Brings the total to three days, past the chosen day, and the payment is collected without
  // another request.
  clockOf(world).advanceBy(2 * DAY_MS);
  expect(kept()).toMatchObject({ paymentType: 'STRIPE', paidById: second });
});
