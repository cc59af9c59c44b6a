/*
 * Charges club members through the browser and checks who ends up paying what: fees for a match,
 * tickets for a social event and a fine for a guest. The tests prepare their case by reading and
 * changing the server's world directly, in the same maps that the server answers from, and then
 * act only through the page. The outcome is checked in the page's text and in the requests that
 * the server has received. Changes to the world come before the page is opened, except where a
 * test imitates a colleague who acts while the fees are on the screen.
 */
import { DAY_MS } from '@common/time';
import { createInvitee } from '../../apps/server/src/events/invitees';
import { calendarOf, eventsOf } from '../../apps/server/src/events/state';
import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { requestSender } from '../../apps/server/src/testing/asking';
import type { Account } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
test.slow();

test('an administrator charges the players of a match, each of them once and at the right price', async ({
  announced,
  page,
  server,
}) => {
  announced.push(/at this price/);
  const events = eventsOf(server.world)('saltmarsh');
  // Picks the most recent match that has started and has a confirmed team. The default of -1 rules
  // out events without `teamConfirmed`. With start dates 100, 300 and 200, the sort gives 100,
  // 200, 300 and `pop` takes 300.
  const match = [...events.values()]
    .filter(
      ({ eventType, startDate, teamConfirmed = -1 }) =>
        eventType === 'Fixture' && startDate < Date.now() && teamConfirmed > 0,
    )
    .sort((a, b) => a.startDate - b.startDate)
    .pop();
  if (!match) throw new Error('No match was played');

  const fee = 2;
  // Stores the event before loading the page, so that the page is built from the changed data.
  // Each call copies the original `match`, so two calls differ only in `cancelledDate`. Waiting
  // for the chat button matters for the caller: a check that something is hidden would also pass
  // on a page that is still empty.
  const openTeam = async (cancelledDate: number) => {
    events.set(match.eventFixtureId, { ...match, stripeProductIds: [fee], cancelledDate });
    await page.goto(`/app/events/details/${match.eventFixtureId}`);
    await page.locator('ion-segment-button').filter({ hasText: 'Team sheet' }).click();
    await expect(page.getByRole('button', { name: 'Selected Team Chat' })).toBeVisible();
  };
  // A locator is looked up again at each use, so this one serves the cancelled match, the match
  // that takes place and the page after charging.
  const open = page.locator('ion-button', { hasText: 'Match fees' });
  // There is no button for match fees, because players don't pay for a cancelled match.
  await openTeam(Date.now());
  await expect(open).toBeHidden();
  // The value -1 stands for a match that isn't cancelled.
  await openTeam(-1);
  await open.click();
  const fees = page.locator('app-assign-match-fees');
  // `count()` below doesn't wait for anything, so the list of players must be on the screen before
  // it is called.
  await expect(fees.getByText('Student', { exact: true }).first()).toBeVisible();

  // The administrator removes one player from the list.
  const people = fees.getByRole('button', { name: /^Leave / });
  const count = await people.count();
  await people.first().click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(people).toHaveCount(count - 1);

  // Answers both questions that follow the Assign button: the confirmation, and then whether to
  // notify people. The helper returns only after the second question has gone, so that a following
  // call can't click in a dialog that is just closing.
  const assign = async (answer: string) => {
    await fees.getByRole('button', { name: /^Assign/ }).click();
    await page.getByRole('button', { name: 'Yes', exact: true }).click();
    await expect(page.getByText('Send a notification?')).toBeVisible();
    await page.getByRole('button', { name: answer, exact: true }).last().click();
    await expect(page.getByText('Send a notification?')).toBeHidden();
  };
  // If the administrator cancels the last question, nobody has to pay.
  await assign('Cancel');
  expect(server.received('confirmMatchFees')).toHaveLength(0);
  // A colleague has changed the fee in the meantime. The server refuses the old fee, and the page shows the new one.
  const { products, nextPriceId } = shopOf(server.world)('saltmarsh');
  // Price and price ID change together. The open page still holds the old ID, which is how the
  // server can tell that the fee is out of date.
  products.set(fee, { ...products.get(fee)!, cost: 9, currentStripeInvoiceProductId: nextPriceId() });
  await assign('No');
  await expect(fees.getByText('£9.00', { exact: true }).first()).toBeVisible();
  await assign('No');
  await expect(fees).toBeHidden();
  // The refused attempt used the same request, so the last one is the one to check. It has one
  // entry per player who is still on the list: if 14 were shown at first, 13 are charged.
  const charged = server.received('confirmMatchFees').at(-1);
  expect(charged?.fields['confirmFeesJson']).toHaveLength(count - 1);

  // The players now have their invoices. The same button shows who has paid.
  await open.click();
  await expect(page).toHaveURL(new RegExp(`/review/${match.eventFixtureId}`));
});

test('an administrator who charges for a match without a team is led to the page on which players are chosen', async ({
  page,
  server,
}) => {
  const { world } = server;
  const events = eventsOf(world)('saltmarsh');
  const calendar = calendarOf(world, 'saltmarsh');
  const match = [...events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const yesterday = Date.now() - DAY_MS;
  // The copy keeps the team of the original match, so the match can be found through that team.
  // The separate ID leaves the original in place, and the unusual opponent makes the copy easy to
  // pick from the list.
  const newMatch = { ...match, eventFixtureId: 900_001, opponent: 'Cookham Dean', startDate: yesterday };
  events.set(newMatch.eventFixtureId, newMatch);
  // Only the IDs of the people are taken from the original match. Their places are created afresh
  // for the new match, so no earlier selection or answer is carried over.
  const members = [...calendar.inviteesOf(match).keys()].map((id) => world.membership('saltmarsh', id)!);
  const invitees = members.map((member) => createInvitee(newMatch, member));
  calendar.storeInvitees(newMatch.eventFixtureId, invitees);
  const team = world.teamsOf('saltmarsh').find(({ teamId }) => match.contactLabelIds.includes(teamId))!;

  await page.goto('/app/home');
  await page.locator('#quickLinksBut').click();
  await page.getByRole('button', { name: 'Allocate: Match fees' }).click();
  await page.locator('app-team-chooser').getByText(team.name, { exact: true }).click();
  await page.locator('app-event-selector').getByText('Cookham Dean').click();
  await page.locator('app-assign-match-fees').getByText('Choose who played').click();
  // The address may contain either `details` or `details-md`, and both are accepted.
  await expect(page).toHaveURL(/\/events\/details(-md)?\/900001/);
  // The choosers that led here must all be closed, or they would cover the page on which the
  // players are chosen.
  await expect(page.locator('ion-modal')).toHaveCount(0);
  await expect(page.getByRole('button', { name: /^Select / }).first()).toBeVisible();
});

test('an administrator charges people for a social before the day, but nobody a second time', async ({
  page,
  server,
}) => {
  await page.goto('/app/home');
  await page.locator('#quickLinksBut').click();
  const socials = page.locator('ion-modal .card', { hasText: 'Sell tickets for a social event' });
  await socials.getByRole('button', { name: 'Allocate' }).click();
  await page.locator('app-team-chooser').getByText('Women’s 2nds').click();
  // This social is for the whole section, and has no tickets yet.
  await page.locator('app-event-selector').getByText('Quiz and curry night').click();
  const tickets = page.locator('app-choose-product');
  await tickets.getByRole('checkbox', { name: 'Social evening' }).click();
  await tickets.getByRole('button', { name: 'Save' }).click();

  const fees = page.locator('app-assign-match-fees');
  // Also makes sure that the list is there, because `evaluateAll` below reads whatever buttons
  // exist at that moment and doesn't wait.
  await expect(fees.getByText('£12.00', { exact: true }).first()).toBeVisible();
  // In the meantime, a colleague has charged one person a lower price, and two others the full price on a common
  // invoice.
  const labels = await fees
    .getByRole('button', { name: /^Leave / })
    .evaluateAll((buttons) => buttons.map((button) => button.getAttribute('aria-label') ?? ''));
  // Turns a label such as “Leave X out” into “X”. The `g` flag is needed to remove both the
  // beginning and the end. The first name is the person with the lower price, and the next two
  // share an invoice.
  const [name = '', ...pair] = labels.slice(0, 3).map((label) => label.replace(/^Leave | out$/g, ''));
  const { world } = server;
  const [{ userAccountId }, ...couple] = [name, ...pair].map((one) => world.personNamed(one)) as [
    Account,
    Account,
  ];
  const quiz = [...eventsOf(world)('saltmarsh').values()].find(
    ({ title }) => title === 'Quiz and curry night',
  )!;
  const evening = [...shopOf(world)('saltmarsh').products.values()].find(
    ({ title }) => title === 'Social evening',
  )!;
  // Creates one invoice, addressed to the first ID, with one item per ID. A call with one ID gives
  // that person an invoice of their own, and a call with two gives a common invoice on which the
  // second person appears only as an item. The list must not be empty. The result is the ID of the
  // invoice, so that the caller can change it.
  const charge = async (ids: number[]) => {
    const { stripeInvoices } = await requestSender(world)('Bo Li', 'createInvoices', {
      targetUserAccountId: ids[0]!,
      eventFixtureId: quiz.eventFixtureId,
      description: '',
      paymentDueDate: -1,
      livemode: true,
      invoiceItems: ids.map((id) => ({
        stripeInvoiceProductId: evening.currentStripeInvoiceProductId,
        userAccountId: id,
        notes: '',
      })),
    });
    return stripeInvoices[0]!.stripeInvoiceId;
  };
  const less = { amount: 7, amountCash: 7 };
  // The invoice is first created at the current price of £12.00 and then lowered to £7.00, so it
  // no longer agrees with what the page is about to charge.
  ledgerOf(world)('saltmarsh').changeInvoice(await charge([userAccountId]), less, { userId: 0 });
  await charge(couple.map((one) => one.userAccountId));
  await fees.getByRole('button', { name: /^Assign/ }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(page.getByText('Send a notification?')).toBeVisible();
  await page.getByRole('button', { name: 'No', exact: true }).last().click();
  const charged = page.locator('ion-alert', { hasText: 'already been charged' });
  await expect(charged).toContainText(`${name}: £7.00`);
  // The other two were charged the price that the page shows, so the message has no difference to
  // report for them, even though one of them is only an item on somebody else's invoice.
  for (const one of pair) {
    await expect(charged).not.toContainText(one);
  }
  await charged.getByRole('button', { name: 'Ok' }).click();
  await expect(fees).toBeHidden();
  // Leaving out those who have already been charged must not empty the request: the others on the
  // list still have to pay.
  expect(server.received('confirmFees').at(-1)?.fields['confirmFeesJson']).not.toHaveLength(0);
});

test('a coach can fine a guest of a match, but not of a training session, and only at the club’s price', async ({
  pageOf,
  server,
}) => {
  const { world } = server;
  const page = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  const { userAccountId } = world.personNamed('Wren Ito');
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')?.teamId ?? 0;
  const calendar = calendarOf(world, 'saltmarsh');
  // Opens the latest details of a past event of the given kind and makes the person a guest of it
  // first. The guest's place is a copy of an existing one with the IDs replaced, so it has all the
  // fields that a place needs. If the event had no places to copy, the guest would be missing and
  // the click at the end would fail.
  const openGuest = async (kind: string) => {
    const event = [...calendar.events.values()].find(
      ({ eventType, contactLabelIds, startDate }) =>
        eventType === kind && contactLabelIds.includes(otters) && startDate < Date.now(),
    );
    if (!event) throw new Error(`There was no ${kind}`);

    const { eventFixtureId } = event;
    const places = calendar.inviteesOf(event);
    const [place] = places.values();
    if (place) {
      places.set(userAccountId, { ...place, eventFixtureId, userAccountId });
    }
    await page.goto(`/app/events/details/${eventFixtureId}`);
    await page.getByRole('button', { name: /Wren Ito Guest/ }).click();
  };
  await openGuest('Training');
  // The same coach, team and guest are used for both kinds of event, so only the kind of event can
  // explain why the button is disabled here and a fine can be added below.
  await expect(page.getByRole('button', { name: 'You can only fine your own teams' })).toBeDisabled();
  await openGuest('Fixture');
  await page.getByRole('button', { name: 'Add a fine' }).click();
  const form = page.locator('app-donation-fine');
  await form.getByRole('button', { name: /Red card/ }).click();
  await expect(form.getByText('you can’t change the amount')).toBeVisible();
  await form.getByLabel('Fine message').fill('Shouted at the referee');
  await form.getByRole('button', { name: 'Assign fine' }).click();
  await expect(page.getByText('Fine assigned')).toBeVisible();
});
