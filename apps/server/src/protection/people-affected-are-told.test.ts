import { ProductType } from '@common/product-type';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { CodeProof } from '@common/wire/sign-up';
import type { SitePage } from '@common/wire/website';
import type { Method, Request } from '@common/wire/wire';
import { DateTime } from 'luxon';
import { expect, it, onTestFinished, vi } from 'vitest';
import { clockOf } from '../clock';
import { directoryOf } from '../contacts/state';
import { calendarOf } from '../events/state';
import { type PathRequest, Session } from '../handlers';
import { notificationsOf } from '../newsfeed/notifications';
import { paths } from '../payments/accounts/handlers';
import { ledgerOf, statementsOf } from '../payments/invoices/ledger';
import { createInvoices } from '../payments/invoices/making';
import { shopOf } from '../payments/products/shop';
import { questionsOfClub } from '../registration/questions';
import { mayNeedGuardian } from '../sign-up/accounts';
import { qrPaths } from '../sign-up/qr';
import { requestSender } from '../testing/asking';
import { administrator, setUp, treasurer } from '../testing/club-money';
import { completeRequest } from '../testing/whole';
import { siteOf } from '../website/demo';
import { type Member, World } from '../world';

// Whoever is affected is told: about their money, their account, their rights as an administrator, or a new guardian of
// their child.

const club = 'saltmarsh';

/** Prepares a test like `setUp`, but fills in the fields of requests that don’t matter here. */
async function setUpClub() {
  const { ask: sendRequest, ...money } = await setUp();
  const ask = <M extends Method>(name: string, method: M, fields: Partial<Request<M>> = {}) =>
    sendRequest(name, method, completeRequest(method, fields) as Request<M>);
  return { ...money, ask };
}

/** Returns the emails that were sent since the last call, as the address and the text. */
function watchEmails({ outbox }: World) {
  let seen = outbox.letters.length;
  return () => {
    const newLetters = outbox.letters.slice(seen);
    seen = outbox.letters.length;
    return newLetters.map(({ to, text }) => ({ to, text }));
  };
}

/** Returns a function that waits some minutes, because some news is collected in one email. */
function fakeTimeouts() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  return (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);
}

/**
 * Returns a function for what the app has told somebody about payments since then, with the ids of the relatives whom it
 * is about.
 */
function watchPaymentNews(world: World, userAccountId: number) {
  const findAll = () =>
    notificationsOf(world)
      .visibleFor(userAccountId)
      .filter(({ contentType }) => ['StripeInvoice', 'AutoPayStatement'].includes(contentType ?? ''));
  const seenIds = new Set(findAll().map(({ interactionNotificationId }) => interactionNotificationId));
  return () =>
    findAll()
      .filter(({ interactionNotificationId }) => !seenIds.has(interactionNotificationId))
      .map(({ contentType, interactionType, dependants = [] }) =>
        [contentType, interactionType.name, ...dependants].join(' '),
      );
}

it('tells everybody who manages the club’s money when a treasurer changes where it goes', async () => {
  const { world, id, ask } = await setUpClub();
  const managersAddresses = [administrator, treasurer].map((name) => world.accounts.get(id(name))!.email);
  const newEmails = watchEmails(world);
  const expectEmails = (...words: string[]) => {
    const emails = newEmails();
    expect(emails.map(({ to }) => to).sort()).toEqual([...managersAddresses].sort());
    for (const word of ['Bo Li', ...words]) {
      expect(emails.every(({ text }) => text.includes(word))).toBe(true);
    }
  };
  const connect = (url = '') =>
    paths(world)['POST /outside/accounts/']!({ subpath: url.split('/').at(-1), language: 'en' } as never);

  const { url } = await ask(treasurer, 'sendConnectEmail', {
    stripeEmail: 'private@bo.example',
  });
  newEmails();
  connect(url);
  expectEmails('private@bo.example', 'card payments');

  const { stripeConnectedAccounts } = await ask(treasurer, 'getClubConnectedAccounts');
  const [clubAccount, privateAccount] = stripeConnectedAccounts;
  await ask(treasurer, 'deleteStripeConnectedAccount', {
    stripeConnectedAccountId: clubAccount!.stripeConnectedAccountId,
    replacementStripeConnectedAccountId: privateAccount!.stripeConnectedAccountId,
  });
  expectEmails(clubAccount!.stripeEmail, 'now go to private@bo.example');

  connect((await ask(treasurer, 'oauthUrl')).oauthUrl);
  expectEmails('direct debits');
  const { goCardlessAccounts } = await ask(treasurer, 'goCardlessAccounts');
  const newDebitAccount = goCardlessAccounts.at(-1)!;
  const { goCardlessAccountId } = newDebitAccount;
  await ask(treasurer, 'defaultGoCardlessAccount', { goCardlessAccountId });
  expectEmails(newDebitAccount.email);
});

it('tells the other administrators if only one person manages the club’s money', async () => {
  const { world, id, ask } = await setUpClub();
  const welfareOfficer = 'Maëlle Kowalczyk';
  world.membership(club, id(treasurer))!.isTreasurer = false;
  const member = world.membership(club, id(welfareOfficer))!;
  Object.assign(member, { isAdministrator: true, noPayments: true });
  const clubAccesses = { roleRef: 'safeGuarding', access: { noPayments: true, noClubAdmin: true } } as const;
  directoryOf(world).addresses.set(member.addressId, { clubAccesses });

  const newEmails = watchEmails(world);
  const { oauthUrl } = await ask(administrator, 'oauthUrl');
  paths(world)['POST /outside/accounts/']!({ subpath: oauthUrl.split('/').at(-1), language: 'en' } as never);
  expect(newEmails().map(({ to }) => to)).toContain(world.accounts.get(id(welfareOfficer))!.email);
});

it.each<[string, Method, object]>([
  ['ends their rights', 'clubAdmin', { action: 'remove' }],
  ['gives them fewer rights', 'updateProfile', { clubAccesses: { access: { noClubAdmin: true } } }],
  [
    'puts them back into the waiting room',
    'updateProfile',
    { acceptedById: 0, waitingData: { registered: 1 } },
  ],
  ['deletes them', 'deleteContact', {}],
])('tells all administrators when one of them adds another, and then %s', async (_, method, fields) => {
  const { world, id, ask } = await setUpClub();
  const [second, third] = ['Wren Ito', 'Hamza Osei'];
  const addressesOf = (...names: string[]) => names.map((name) => world.personNamed(name).email).sort();
  const targetUserAccountId = id(third);
  await ask(administrator, 'clubAdmin', { targetUserAccountId: id(second), action: 'add' });
  const newEmails = watchEmails(world);
  const expectEmails = (text: string) => {
    const emails = newEmails().filter((email) => email.text.includes('All administrators get this email'));
    expect(emails.map(({ to }) => to).sort()).toEqual(addressesOf(administrator, second, third));
    expect(emails.find(({ to }) => to === addressesOf(third)[0])?.text).toContain(text);
  };
  await ask(administrator, 'clubAdmin', { targetUserAccountId, action: 'add' });
  expectEmails('Gwenllian Prys-Abercrombie has made you an administrator');
  const changes = method === 'updateProfile' ? { updateFields: { address: fields } } : fields;
  await ask(administrator, method, { targetUserAccountId, ...changes } as never);
  expectEmails('You are no longer an administrator');
});

it('tells a treasurer and all administrators when one of them appoints her, and dismisses her', async () => {
  const { world, id, ask } = await setUpClub();
  const newEmails = watchEmails(world);
  const readers = ['Noor Haddad', administrator].map((name) => world.personNamed(name).email);
  const save = (clubAccesses: object) => {
    const fields = { targetUserAccountId: id('Noor Haddad'), updateFields: { address: { clubAccesses } } };
    return ask(administrator, 'updateProfile', fields as never);
  };
  const change = async (clubAccesses: object) => {
    await save(clubAccesses);
    const emails = newEmails();
    expect(emails.map(({ to }) => to).sort()).toEqual([...readers].sort());
    return emails.find(({ to }) => to === readers[0])?.text;
  };
  const treasurerAccesses = { roleRef: 'treasurer', access: { isTreasurer: true, noClubAdmin: true } };
  expect(await change(treasurerAccesses)).toContain('has made you a treasurer');
  expect(await change({})).toContain('You are no longer a treasurer');

  // One email is enough if she gets all rights instead.
  await change(treasurerAccesses);
  world.membership(club, id('Noor Haddad'))!.isAdministrator = true;
  expect(await change({})).toContain('has made you an administrator');

  // An administrator with all rights manages the money, whatever else is stored about her.
  await save({ access: { isTreasurer: true } });
  await save({});
  expect(newEmails()).toEqual([]);
});

it('tells all administrators when one of them appoints a safeguarding officer, and dismisses her', async () => {
  const { world, id, ask } = await setUpClub();
  const officer = 'Noor Haddad';
  const targetUserAccountId = id(officer);
  const newEmails = watchEmails(world);
  const expectEmails = (text: string) => {
    const to = [administrator, officer].map((name) => world.personNamed(name).email);
    const emails = newEmails();
    expect(emails.map((email) => email.to).sort()).toEqual(to.sort());
    expect(emails.find((email) => email.to === world.personNamed(officer).email)?.text).toContain(text);
  };
  const clubAccesses = { roleRef: 'safeGuarding', access: { noPayments: true, noClubAdmin: true } };
  const updateFields = { address: { clubAccesses } };
  await ask(administrator, 'updateProfile', { targetUserAccountId, updateFields } as never);
  await ask(administrator, 'clubAdmin', { targetUserAccountId, action: 'add' });
  expectEmails('Gwenllian Prys-Abercrombie has made you a safeguarding officer');
  await ask(administrator, 'clubAdmin', { targetUserAccountId, action: 'remove' });
  expectEmails('You are no longer a safeguarding officer');
});

it.each([
  ['the name of another member', 'Tomasz', 'Quill', true],
  ['a new name', 'Tamsin', 'Quill', false],
  ['another spelling of their own name', 'WREN', 'Ito', false],
])('tells administrators if somebody takes %s: %s %s, %s', async (_, firstName, lastName, isTold) => {
  const { world, id, ask } = await setUpClub();
  const teammate = world.addAccount({
    firstName: 'Wren',
    lastName: 'Ito',
    email: 'other-wren@people.example',
  });
  world.joinClub(club, teammate.userAccountId);
  const newEmails = watchEmails(world);
  const updateFields = { firstName, lastName };
  await ask('Wren Ito', 'updateProfile', { targetUserAccountId: id('Wren Ito'), updateFields });
  const administratorsEmail = world.accounts.get(id(administrator))!.email;
  const isAdministratorTold = newEmails().some(
    ({ to, text }) => to === administratorsEmail && text.includes('has the same name'),
  );
  expect(isAdministratorTold).toBe(isTold);
});

it('tells a mother each time that her card pays for her grown-up son', () => {
  const world = new World();
  const tern = 'tern';
  statementsOf(world);
  const adults = world
    .members(tern)
    .filter(({ userAccountId }) => !mayNeedGuardian(world.accounts.get(userAccountId)!));
  const [mother, son] = adults.filter(({ userAccountId }) => userAccountId % 5) as [Member, Member];
  son.namedGuardianIds = [mother.userAccountId];
  const { addresses } = directoryOf(world);
  const agreement = { autoPayerId: mother.userAccountId, autoPayAgreed: { upTo: 60, currency: 'gbp' } };
  addresses.set(son.addressId, { ...addresses.get(son.addressId), ...agreement });

  const administratorId = world.members(tern).find(({ isAdministrator }) => isAdministrator)!.userAccountId;
  const bottle = [...shopOf(world)(tern).products.values()].find(({ title }) => title === 'Water bottle')!;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = bottle;
  const { userAccountId } = son;
  const request = {
    targetUserAccountId: userAccountId,
    eventFixtureId: -1,
    description: '',
    paymentDueDate: -1,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
  };
  createInvoices(request, new Session(world, administratorId, tern));

  const nextMonth = DateTime.now().startOf('month').plus({ months: 1 });
  const newsForMother = watchPaymentNews(world, mother.userAccountId);
  clockOf(world).advanceTo(nextMonth.plus({ days: 1 }).toMillis());
  expect(newsForMother()).toEqual([`AutoPayStatement created ${userAccountId}`]);
  clockOf(world).advanceTo(nextMonth.plus({ days: 5 }).toMillis());
  expect(newsForMother()).toContainEqual(expect.stringMatching(`^StripeInvoice .* ${userAccountId}`));
});

it.each<[string, { dueIn?: number; paidAgo?: number; isReturned?: boolean }, string | undefined]>([
  ['a late payment', { dueIn: -10 * DAY_MS }, 'StripeInvoice overdue'],
  ['a payment that isn’t due yet', { dueIn: 10 * DAY_MS }, 'StripeInvoice created'],
  ['nothing, if it was recorded by mistake a moment ago', { paidAgo: 0 }, undefined],
  ['nothing, if they got the money back', { isReturned: true }, undefined],
])('tells a member whose cash no longer counts: %s', async (_, payment, expectedNews) => {
  const { dueIn = -10 * DAY_MS, paidAgo = HOUR_MS, isReturned = false } = payment;
  const { world, id, ask, charge, findProduct } = await setUpClub();
  const payer = 'Tomasz Quill';
  const [invoice] = await charge(await findProduct('Club hoodie'), payer, { by: treasurer });
  const { stripeInvoiceId } = invoice!;
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId });
  const times = { paymentDueTimestamp: Date.now() + dueIn, paidTimestamp: Date.now() - paidAgo };
  ledgerOf(world)(club).changeInvoice(stripeInvoiceId, times, { userId: 0 });

  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const newsForPayer = watchPaymentNews(world, id(payer));
  const newEmails = watchEmails(world);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  if (isReturned) {
    await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
  }
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(newsForPayer()).toEqual(expectedNews ? [expectedNews] : []);
  // The email proves that the money was taken, and by whom.
  const proofs = newEmails().filter(({ text }) =>
    text.includes(`${treasurer} had recorded that you paid £32`),
  );
  expect(proofs).toHaveLength(expectedNews ? 1 : 0);
});

it.each([
  ['deletes the invoice', 'deleteStripeInvoice'],
  ['reduces it to nothing', 'editInvoice'],
] as const)(
  'asks a member whether she has got her money back if the treasurer undoes her payment and %s',
  async (_, method) => {
    const { world, ask, charge, findProduct } = await setUpClub();
    const payer = 'Noor Haddad';
    const [invoice] = await charge(await findProduct('Club hoodie'), payer, { by: treasurer });
    const { stripeInvoiceId } = invoice!;
    await ask(treasurer, 'markCashPayment', { stripeInvoiceId });
    const paidTimestamp = Date.now() - HOUR_MS;
    ledgerOf(world)(club).changeInvoice(stripeInvoiceId, { paidTimestamp }, { userId: 0 });

    const newEmails = watchEmails(world);
    await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
    expect(newEmails()).toEqual([]);
    const nothing = { amount: 0, amountCash: 0, notes: '' };
    await ask(treasurer, method, { stripeInvoiceId, ...nothing });
    expect(newEmails()).toEqual([
      { to: world.personNamed(payer).email, text: expect.stringContaining('If you haven’t, please tell') },
    ]);
  },
);

const nothingElse = { existingStripeInvoiceId: -1, clubIncome: -1, notes: '' };

it.each<[string, Method, object, string]>([
  ['deletes it', 'deleteStripeInvoice', {}, '£32.00, deleted'],
  ['reduces it', 'editInvoice', { amount: 1, amountCash: 1 }, '£32.00, changed to £1.00'],
  ['marks it as paid', 'markCashPayment', {}, '£32.00, marked as paid in cash'],
  ['waives a part of it', 'recordPartPayment', { ...nothingElse, amount: 12 }, 'changed to £20.00'],
  ['waives it', 'recordPartPayment', { ...nothingElse, amount: 32 }, 'doesn’t have to be paid any more'],
  [
    'gives them a credit',
    'recordPartPayment',
    { ...nothingElse, stripeInvoiceId: -1, amount: 10 },
    'a new credit of £10.00',
  ],
])(
  'tells the others who manage the money if a treasurer changes what his wife owes: he %s',
  async (_, method, fields, expectedText) => {
    const { world, id, ask, charge, findProduct } = await setUpClub();
    const wait = fakeTimeouts();
    const [wife, child] = ['Harriet Marsh', 'Mei Marsh'];
    // They are both guardians of the same child.
    world.membership(club, id(child))!.namedGuardianIds = [id(wife), id(treasurer)];
    const [invoice] = await charge(await findProduct('Club hoodie'), wife, { by: administrator });
    const { stripeInvoiceId } = invoice!;
    const newEmails = watchEmails(world);
    const request = { stripeInvoiceId, targetUserAccountId: id(wife), notes: '', ...fields };
    await ask(treasurer, method, request as Partial<Request<Method>>);
    await wait(15);
    const to = world.accounts.get(id(administrator))!.email;
    expect(newEmails()).toEqual([{ to, text: expect.stringContaining(expectedText) }]);
  },
);

it('tells the others in one email if a treasurer gives a discount to both of his children', async () => {
  const { world, id, ask, charge, findProduct } = await setUpClub();
  const wait = fakeTimeouts();
  const children = ['Mei Marsh', 'Aisha Marsh'];
  const hoodie = await findProduct('Club hoodie');
  const newEmails = watchEmails(world);
  for (const child of children) {
    world.membership(club, id(child))!.namedGuardianIds = [id(treasurer)];
    const [invoice] = await charge(hoodie, child, { by: administrator });
    const { stripeInvoiceId } = invoice!;
    await ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: 25, amountCash: 25, notes: '' });
    await wait(5);
  }
  await wait(15);
  const to = world.personNamed(administrator).email;
  const emails = newEmails().filter((email) => email.to === to);
  expect(emails).toEqual([{ to, text: expect.stringMatching(/Mei Marsh.*£25\.00\nAisha Marsh.*£25\.00\n/) }]);
});

it('tells the others who manage the money if a treasurer buys something cheaper after reducing its price', async () => {
  const { world, id, ask, charge, findProduct, save } = await setUpClub();
  const wait = fakeTimeouts();
  const hoodie = await findProduct('Club hoodie');
  const { updatedInvoices } = await ask(treasurer, 'transferInvoicesProduct', {
    stripeInvoiceId: (await charge(hoodie, treasurer, { by: administrator }))[0]!.stripeInvoiceId,
    stripeInvoiceProductId: (await findProduct('Water bottle')).currentStripeInvoiceProductId,
    targetUserAccountId: id(treasurer),
  });
  expect(updatedInvoices).toMatchObject([{ amount: 6.5 }]);
  await wait(15);
  expect(world.outbox.letters.at(-1)?.text).toContain('£32.00, changed to £6.50');

  const newEmails = watchEmails(world);
  await charge(hoodie, administrator);
  expect(newEmails()).toEqual([]);
  const { stripeProductId } = hoodie;
  const cheapHoodie = await save({ stripeProductId, cost: 2, costCash: 2 });
  await charge(cheapHoodie, administrator);
  await wait(15);
  const to = world.accounts.get(id(treasurer))!.email;
  expect(newEmails()).toEqual([{ to, text: expect.stringContaining('£2.00, after reducing the price') }]);
});

it('tells the others who manage the money if a treasurer removes his child, who is waiting to join and owes money', async () => {
  const { world, id, ask, charge, findProduct } = await setUpClub();
  const wait = fakeTimeouts();
  const child = 'Mei Marsh';
  const membership = world.membership(club, id(child))!;
  membership.namedGuardianIds = [id(administrator)];
  await charge(await findProduct('Junior membership'), child, { by: treasurer });
  membership.waiting = { since: Date.now() } as NonNullable<Member['waiting']>;
  const newEmails = watchEmails(world);
  await ask(administrator, 'deleteContact', { targetUserAccountId: id(child), sameAs: -1 });
  await wait(15);
  const to = world.accounts.get(id(treasurer))!.email;
  expect(newEmails()).toContainEqual({ to, text: expect.stringMatching(/Junior membership .*deleted/) });
});

it('doesn’t report what any member can do: a treasurer cancels his own order, and a coach takes a match fee', async () => {
  const { world, id, ask, charge, findProduct } = await setUpClub();
  const wait = fakeTimeouts();
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const [child, mother] = ['Sami Haddad', 'Noor Haddad'];
  world.membership(club, id(child))!.namedGuardianIds = [id(mother), id(coach)];
  const [order] = await charge(await findProduct('Club hoodie'), treasurer);
  const [matchFee] = await charge(await findProduct('Match fee'), child, { by: treasurer });
  const [membership] = await charge(await findProduct('Junior membership'), child, { by: treasurer });
  const newEmails = watchEmails(world);
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: order!.stripeInvoiceId });
  await ask(coach, 'markCashPayment', { stripeInvoiceId: matchFee!.stripeInvoiceId });
  await wait(15);
  expect(newEmails()).toEqual([]);
  // He gives his child a hoodie for nothing.
  const [hoodie] = await charge(await findProduct('Club hoodie'), child, { by: coach });
  const free = { amount: 0, amountCash: 0, notes: '' };
  await ask(coach, 'editInvoice', { stripeInvoiceId: hoodie!.stripeInvoiceId, ...free });
  await wait(15);
  expect(newEmails().map(({ text }) => text)).toContainEqual(
    expect.stringContaining('£32.00, changed to £0.00'),
  );
  // Nobody would ask the coach for this money.
  await ask(coach, 'paidByBACS', { stripeInvoiceId: membership!.stripeInvoiceId });
  await wait(15);
  expect(newEmails().map(({ text }) => text)).toContainEqual(expect.stringContaining('by bank transfer'));
});

it('tells a family when a coach asks for more than before, but not when he asks for less', async () => {
  const { world, id, ask, charge, findProduct } = await setUpClub();
  const [child, mother] = ['Mei Marsh', 'Harriet Marsh'];
  const newsForMother = watchPaymentNews(world, id(mother));
  const [invoice] = await charge(await findProduct('Club hoodie'), child, { by: treasurer });
  const { stripeInvoiceId } = invoice!;
  const newEmails = watchEmails(world);
  const change = (amount: number) =>
    ask(treasurer, 'editInvoice', { stripeInvoiceId, amount, amountCash: amount, notes: '' });
  await change(50);
  expect(newEmails()).toEqual([
    {
      to: world.personNamed(mother).email,
      text: expect.stringMatching(/replaces “Club hoodie, £32.00”.*£50.00/s),
    },
  ]);
  expect(newsForMother()).toEqual([`StripeInvoice created ${id(child)}`]);
  await change(40);
  expect(newEmails()).toEqual([]);
});

it('tells a girl and her mother that a computer was signed in with the girl’s phone, and lets them log it out', async () => {
  const { world, id, ask } = await setUpClub();
  const [girl, mother] = ['Mei Marsh', 'Harriet Marsh'];
  const logins: string[] = [];
  world.sendPush = ({ data }) => logins.push((data as { targetUser: CodeProof }).targetUser.userHash);
  Object.assign(world.personNamed(girl), { email: 'mei@marsh.example' });
  const newEmails = watchEmails(world);
  await ask(girl, 'qrLogin', { qrId: 'laptop' });
  const emails = newEmails();
  expect(emails.map(({ to }) => to)).toEqual(['mei@marsh.example', world.personNamed(mother).email]);

  const [credential = ''] = logins;
  expect(world.ownerOf(credential)).toBe(id(girl));
  const subpath = emails[1]!.text.split('/').at(-1);
  const openPage = (method: 'GET' | 'POST') =>
    qrPaths(world)[`${method} /brivel/computer/logOut/`]!({ subpath, language: 'en' } as PathRequest);
  openPage('GET');
  expect(world.ownerOf(credential)).toBe(id(girl));
  openPage('POST');
  expect(world.ownerOf(credential)).toBe(0);
});

it('still emails a mother about her daughter if the daughter has turned off emails', async () => {
  const { world, id, ask } = await setUpClub();
  const [daughter, mother] = ['Mei Marsh', 'Harriet Marsh'];
  Object.assign(world.personNamed(daughter), { email: 'mei@marsh.example' });
  const newEmails = watchEmails(world);
  const turnOffEmails = (name: string) => {
    const { addressId } = world.membership(club, id(name))!;
    const stops = { id: addressId, stopBrivelMailTimestamp: Date.now() };
    const addresses = { [addressId]: stops } as unknown as Request<'updateSubscribe'>['addresses'];
    return ask(name, 'updateSubscribe', { addresses, targetUserAccountId: id(name) });
  };
  const findReaders = async () => {
    const email = { emailSubject: 'The tour', emailText: 'Please bring a passport.' };
    await ask(administrator, 'sendEmailTemplate', { userAccountIds: [id(daughter)], ...email });
    return newEmails().map(({ to }) => to);
  };
  const mothersAddress = world.personNamed(mother).email;
  expect(await findReaders()).toEqual(['mei@marsh.example', mothersAddress]);
  await turnOffEmails(daughter);
  expect(await findReaders()).toEqual([mothersAddress]);
  await turnOffEmails(mother);
  expect(await findReaders()).toEqual([]);
});

it.each(['Yes', 'No'] as const)(
  'tells a mother if the coach says “%s” for her son before she has answered',
  async (coachsAnswer) => {
    const { world, id, ask } = await setUpClub();
    const [child, mother, coach] = ['Sami Haddad', 'Noor Haddad', 'Oluwaseun Adébáyò-Fairweather'];
    const calendar = calendarOf(world, club);
    const event = [...calendar.events.values()].find(
      (other) => other.startDate > Date.now() + DAY_MS && calendar.inviteesOf(other).has(id(child)),
    )!;
    const invitees = calendar.inviteesOf(event);
    invitees.set(id(child), { ...invitees.get(id(child))!, responseType: null });
    const { eventFixtureId } = event;
    const answer = (name: string, responseType: 'Yes' | 'No' | null) =>
      ask(name, 'respondToEvent', { eventFixtureId, targetUserAccountId: id(child), responseType });
    const countNews = () =>
      notificationsOf(world)
        .visibleFor(id(mother))
        .filter(({ interactionType }) => interactionType.name === 'edited').length;
    const countBefore = countNews();
    await answer(mother, 'No');
    await answer(mother, null);
    expect(countNews()).toBe(countBefore);
    await answer(coach, coachsAnswer);
    expect(countNews()).toBe(countBefore + 1);
  },
);

it('keeps a mother in the club as long as nobody else would hear of her daughter’s matches', async () => {
  const { world, id, ask } = await setUpClub();
  const [mother, daughter] = ['Grace Park', 'Imogen Park'];
  const putBack = (name: string) =>
    ask(administrator, 'updateProfile', {
      targetUserAccountId: id(name),
      updateFields: { address: { acceptedById: 0, waitingData: { registered: Date.now() } } },
    });
  await expect(putBack(mother)).rejects.toThrow('no other guardian');
  await putBack(daughter);
  await putBack(mother);
  expect(world.membership(club, id(mother))?.waiting).toBeDefined();
});

it.each([
  ['it is cancelled', 'cancelEventFixture'],
  ['they are no longer invited', 'removeEventFixtureUser'],
] as const)('tells somebody with a ticket for another team’s event that %s', async (_, method) => {
  const { world, id, ask, save, clubSeasonId } = await setUpClub();
  const buyer = 'Noor Haddad';
  const { events } = calendarOf(world, club);
  const menTeam = world.teamsOf(club).find(({ name }) => name === 'Men’s 1sts')!;
  const training = [...events.values()].find(
    ({ eventType, startDate, contactLabelIds }) =>
      eventType === 'Training' && startDate > Date.now() + DAY_MS && contactLabelIds.includes(menTeam.teamId),
  )!;
  const { eventFixtureId } = training;
  const ticketFields = { title: 'Supper', stripeProductTypeId: ProductType.Ticket, cost: 10, costCash: 10 };
  const ticket = await save({ ...ticketFields, clubSeasonId, paymentDueDateTimestamp: Date.now() });
  events.set(eventFixtureId, {
    ...training,
    eventType: 'Social',
    stripeProductIds: [ticket.stripeProductId],
    cancelledDate: -1,
  });
  const item = {
    stripeInvoiceProductId: ticket.currentStripeInvoiceProductId,
    userAccountId: id(buyer),
    notes: '',
  };
  const { stripeInvoices } = await ask(buyer, 'createInvoices', {
    targetUserAccountId: id(buyer),
    eventFixtureId,
    paymentDueDate: -1,
    invoiceItems: [item],
  });
  const hasInCalendar = async () => {
    const { eventFixtures } = await ask(buyer, 'syncEvents', { syncTimestamp: -1 });
    return eventFixtures.some((event) => event.eventFixtureId === eventFixtureId);
  };
  expect(await hasInCalendar()).toBe(false);
  const { stripeInvoiceId } = stripeInvoices[0]!;
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId });
  expect(await hasInCalendar()).toBe(true);

  const newEmails = watchEmails(world);
  await ask(administrator, method, { eventFixtureId, targetUserAccountId: id(buyer) });
  const { email } = world.personNamed(buyer);
  expect(newEmails().filter(({ to }) => to === email)).toEqual([
    { to: email, text: expect.stringContaining('how to get your £10.00 back') },
  ]);
});

it.each(['in the profile', 'in the registration form'])(
  'tells the other parent when one of them allows photos that were refused, %s',
  async (place) => {
    const { world, id, ask } = await setUpClub();
    const [mother, father, child] = ['Leonie Quigley', 'Rhys Quigley', 'Bilal Quigley'];
    const photoQuestion = { type: 'BOOLEAN', medicalData: false, photoPermission: true } as const;
    const question = Object.assign(questionsOfClub(world, club)[0]!, photoQuestion);
    const allowPhotos = (parent: string, isAllowed: boolean) =>
      place === 'in the profile'
        ? ask(parent, 'updateProfile', {
            targetUserAccountId: id(child),
            updateFields: { address: { photoPermission: isAllowed, publicationConsent: isAllowed } },
          })
        : ask(parent, 'answerRegistrationOption', {
            registrationOption: { ...question, value: { userAccountId: id(child), booleanValue: isAllowed } },
          });
    const { addresses } = directoryOf(world);
    const { addressId } = world.membership(club, id(child))!;
    addresses.set(addressId, { ...addresses.get(addressId), publicationConsent: undefined });

    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const newEmails = watchEmails(world);
    await allowPhotos(mother, true);
    await allowPhotos(mother, false);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    expect(newEmails()).toEqual([]);
    await allowPhotos(father, true);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const emails = newEmails();
    const addressOf = (name: string) => world.personNamed(name).email;
    expect(emails.map(({ to }) => to)).toContain(addressOf(mother));
    expect(emails.map(({ to }) => to)).not.toContain(addressOf(father));
    expect(emails.find(({ to }) => to === addressOf(mother))?.text).toContain(
      'Rhys Quigley has just allowed Saltmarsh',
    );
  },
);

it('tells a girl and her mother, once for each sitting, what a webmaster publishes in the girl’s name', async () => {
  const { world, id, ask } = await setUpClub();
  const [girl, mother] = ['Mei Marsh', 'Harriet Marsh'];
  Object.assign(world.personNamed(girl), { email: 'mei@marsh.example' });
  const family = ['mei@marsh.example', world.personNamed(mother).email];
  const site = siteOf(world, world.clubs.get(club)!);
  const { sitesPageId } = [...site.pages.values()].find(
    ({ template, data }) => template === 'News article' && !data.isDraft,
  )!;

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const newEmails = watchEmails(world);
  const save = async (editor: string, changes: Partial<SitePage>) => {
    const page = site.pages.get(sitesPageId)!;
    await ask(editor, 'saveSitesPage', { sitesPage: { ...page, ...changes }, before: page });
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  };
  const expectEmails = async (to: string[], ...words: string[]) => {
    await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
    const emails = newEmails();
    expect(emails.map((email) => email.to)).toEqual(to);
    expect(emails.every(({ text }) => words.every((word) => text.includes(word)))).toBe(true);
  };
  const { data } = site.pages.get(sitesPageId)!;
  const file = `${data.srcUrl}.json`;
  site.files.set(file, JSON.stringify({ ...JSON.parse(site.files.get(file)!), authorId: '' }));

  await save(administrator, { authorId: id(girl) });
  await save(administrator, { title: 'My coach is a liar' });
  await expectEmails(family, 'My coach is a liar', `${administrator} has named`);

  await save(administrator, { title: 'I am leaving', data: { ...data, isDraft: true } });
  await expectEmails([]);
  await save(administrator, { data });
  await expectEmails(family, 'I am leaving', `${administrator} has changed the text`);

  await save(administrator, { title: 'I am leeving' });
  await save(administrator, { title: 'I am leaving' });
  await expectEmails([]);

  world.membership(club, id(girl))!.isAdministrator = true;
  await save(girl, { title: 'I am staying' });
  await expectEmails([]);
});

it.each([
  ['daughter', 'Mei Marsh', ['Harriet Marsh']],
  ['mother', 'Harriet Marsh', []],
])(
  'tells a mother if photos are allowed before she has been asked, unless she does this herself: %s',
  async (_, answeredBy, expectedReaders) => {
    const { world, id, ask } = await setUpClub();
    const child = 'Mei Marsh';
    const photoQuestion = { type: 'BOOLEAN', medicalData: false, photoPermission: true } as const;
    const question = Object.assign(questionsOfClub(world, club)[0]!, photoQuestion);
    const { addressId } = world.membership(club, id(child))!;
    directoryOf(world).addresses.set(addressId, {});

    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const newEmails = watchEmails(world);
    await ask(answeredBy, 'answerRegistrationOption', {
      registrationOption: { ...question, value: { userAccountId: id(child), booleanValue: true } },
    });
    // One email is enough for both.
    const updateFields = { address: { publicationConsent: true } };
    await ask(answeredBy, 'updateProfile', { targetUserAccountId: id(child), updateFields } as never);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const expectedEmails = expectedReaders.map((name) => ({
      to: world.personNamed(name).email,
      text: expect.stringContaining(`${answeredBy} has just allowed Saltmarsh`),
    }));
    expect(newEmails()).toEqual(expectedEmails);
  },
);

it('tells a mother that an administrator has removed her as a guardian', async () => {
  const { world, id, ask } = await setUpClub();
  const [mother, father, child] = ['Leonie Quigley', 'Rhys Quigley', 'Bilal Quigley'];
  const newEmails = watchEmails(world);
  const remove = (name: string) =>
    ask(administrator, 'deleteUserRelation', { guardianUserId: id(name), dependantUserId: id(child) });
  await remove(mother);
  expect(newEmails()).toEqual([
    {
      to: world.personNamed(mother).email,
      text: expect.stringContaining('has removed you as a guardian of Bilal'),
    },
  ]);
  // Guardians of an adult are only people to call in an emergency.
  Object.assign(world.personNamed(child), { dob: '1/1/1990', email: 'bilal@quigley.example' });
  await remove(father);
  expect(newEmails()).toEqual([]);
});

it('tells a mother once that her son has joined a club that doesn’t know her', async () => {
  const { world, id } = await setUpClub();
  const sami = world.personNamed('Sami Haddad');
  sami.parentIds = [id('Noor Haddad')];
  world.joinClub('tern', sami.userAccountId, { detailsTypedByClub: { ...sami } });
  const newEmails = watchEmails(world);
  const openClub = () => {
    const request = { syncTimestamp: -1, timezoneOffset: 0 } as const;
    return requestSender(world)('Sami Haddad', 'syncAddressBook', request, { club: 'tern' });
  };
  await openClub();
  expect(newEmails()).toEqual([
    {
      to: world.personNamed('Noor Haddad').email,
      text: expect.stringContaining('Sami has accepted an invitation to'),
    },
  ]);
  await openClub();
  expect(newEmails()).toEqual([]);
});

it('tells a mother once what an administrator has entered from her children’s paper forms, and names her to the coach', async () => {
  const { world, id, ask } = await setUpClub();
  const [mother, child, coach] = ['Grace Park', 'Imogen Park', 'Oluwaseun Adébáyò-Fairweather'];
  const [sister, formerSister] = ['Orla Cruickshank', 'Zoë O’Brien'];
  for (const name of [sister, formerSister]) {
    world.membership(club, id(name))!.namedGuardianIds = [id(mother)];
    directoryOf(world).addresses.set(world.membership(club, id(name))!.addressId, {});
  }
  const wait = fakeTimeouts();
  const newEmails = watchEmails(world);
  const [allergies, emergencyContact] = questionsOfClub(world, club);
  const answer = async (name: string, question = allergies!, textValue = 'None') => {
    const registrationOption = { ...question, value: { userAccountId: id(child), textValue } };
    await ask(name, 'answerRegistrationOption', { registrationOption });
    await wait(1);
  };
  const readOfficer = async () => {
    const { registrationOptions } = await ask(coach, 'clubRegistrationOptions', {
      dravoVoucherId: 1,
      targetUserAccountId: id(child),
    });
    return registrationOptions[0]?.value?.officerId;
  };
  await answer(administrator);
  await answer(administrator, emergencyContact, 'Rowan');
  for (const name of [sister, formerSister]) {
    const updateFields = { address: { photoPermission: true } };
    await ask(administrator, 'updateProfile', { targetUserAccountId: id(name), updateFields } as never);
    await wait(1);
  }
  world.membership(club, id(formerSister))!.namedGuardianIds = [];
  await wait(15);
  expect(newEmails()).toEqual([
    {
      to: world.personNamed(mother).email,
      text: expect.stringMatching(
        /^Hello Grace,\s+Gwenllian .*\s+Imogen:\n– Medical.*\n– Emergency.*\n\S+\s+Orla:\n– .* in public\n\S+\s+Coaches/,
      ),
    },
  ]);
  expect(await readOfficer()).toBe(id(administrator));

  // An administrator also sends the form again without changing anything.
  await answer(mother, allergies, 'Nuts');
  await answer(administrator, allergies, 'Nuts');
  await wait(15);
  expect(newEmails()).toEqual([]);
  expect(await readOfficer()).toBeUndefined();
});

it.each([
  ['leaves the team', 'the administrator', true],
  ['becomes a player there', 'the administrator', true],
  ['leaves the team, but somebody else still coaches it', 'nobody', false],
] as const)('a coach %s: tells %s', async (change, _, isReported) => {
  const { world, id, ask } = await setUpClub();
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const { addressLabelId, teamId } = world.membership(club, id(coach))!.roles.find((role) => role.isManager)!;
  if (!isReported) {
    world.assignToTeam(world.membership(club, id('Bo Li'))!, teamId, 'Coach');
  }
  const place = { addressLabelId, targetUserId: id(coach), contactLabelId: teamId };
  await (change === 'becomes a player there'
    ? ask(coach, 'labelUser', { ...place, name: 'Player', clubRoleId: 1 })
    : ask(coach, 'unLabelUser', place));
  const messages = notificationsOf(world)
    .visibleFor(id(administrator))
    .flatMap(({ directMessage }) => directMessage?.message ?? [])
    .filter((message) => message.includes('no longer looks after Under 12 Otters'));
  expect(messages).toHaveLength(isReported ? 1 : 0);
});

it('tells a mother on the team that she is now its manager, or no longer is, unless it was a slip', async () => {
  const { world, id, ask } = await setUpClub();
  const wait = fakeTimeouts();
  const mother = 'Noor Haddad';
  const places = world.membership(club, id(mother))!.roles;
  const { teamId } = places.find(({ name }) => name === 'Guardian')!;
  const choose = (name: string, isManager: boolean, officer = administrator) =>
    ask(officer, 'labelUser', {
      targetUserId: id(mother),
      contactLabelId: teamId,
      clubRoleId: -1,
      name,
      isManager,
    });
  const newsOf = (name: string) =>
    notificationsOf(world)
      .visibleFor(id(name))
      .flatMap(
        ({ directMessage }) => directMessage?.message.match(/You (now|no longer) look after/)?.[1] ?? [],
      );

  await choose('Manager', true);
  await choose('Guardian', false);
  await wait(1);
  expect(newsOf(mother)).toEqual([]);

  await choose('Manager', true);
  await wait(1);
  expect(newsOf(mother)).toEqual(['now']);

  // Her child still plays there, so she stays on the team as a guardian.
  const { addressLabelId } = world
    .membership(club, id(mother))!
    .roles.find((role) => role.teamId === teamId)!;
  await ask(administrator, 'unLabelUser', {
    addressLabelId,
    targetUserId: id(mother),
    contactLabelId: teamId,
  });
  await wait(1);
  expect(newsOf(mother).sort()).toEqual(['no longer', 'now']);

  await choose('Manager', true);
  await wait(1);
  await choose('Guardian', false, mother);
  await wait(1);
  expect(newsOf(mother).sort()).toEqual(['no longer', 'now', 'now']);
  expect(newsOf(administrator)).toEqual([]);
});
