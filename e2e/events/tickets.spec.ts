/*
 * Covers paid events from both sides: parents book and pay for tickets, and administrators set up
 * tickets and places or delete an event with payments. Most tests take an event from the server's
 * world, and the booking tests first move the ball close to the present so that it is about to
 * begin. `editTraining` opens the form that two of the administrator's tests share. Results are
 * checked in the page and, for payment and deletion, in the server's own data as well.
 */
import { DAY_MS, HOUR_MS } from '@common/time';
import type { Page } from '@playwright/test';
import { eventsOf } from '../../apps/server/src/events/state';
import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });
test.slow();

test('a parent books tickets for herself and a guest an hour before a ball, and pays for them', async ({
  page,
  pageOf,
  server,
}) => {
  const events = eventsOf(server.world)('saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  // The ball itself is an hour away, while its start date works out as the present moment: now
  // plus one hour, minus one hour.
  const matchTime = Date.now() + HOUR_MS;
  const startDate = matchTime - HOUR_MS;
  events.set(ball.eventFixtureId, { ...ball, startDate, matchTime, meetTime: -1, endDate: -1 });
  await page.goto(`/app/events/open/${ball.eventFixtureId}`);
  const tickets = page.locator('app-ticket-booking');
  // Wait until the app knows that the son already has a ticket. Until then, it selects the parent by itself.
  await expect(tickets.getByText('not paid yet')).toBeVisible();
  await tickets.getByRole('checkbox', { name: 'Noor Haddad', exact: true }).click();
  await tickets.getByRole('button', { name: 'Add Guest', exact: true }).click();
  const guest = tickets.getByRole('textbox', { name: 'Guest 1', exact: true });
  // The list of matching members is open only while the parent is typing.
  await guest.fill('Wren');
  const offered = tickets.getByRole('button', { name: 'Wren Ito' });
  await expect(offered).toBeVisible();
  // Leaving the field must close the list without choosing the member, so the guest can then get a
  // different name.
  await guest.blur();
  await expect(offered).toBeHidden();
  await guest.fill('Ada Lovelace');
  // Two new tickets at £25 each, for the parent and the guest, make £50. The son's unpaid ticket
  // isn't part of it.
  await tickets.getByRole('button', { name: 'Book £50.00', exact: true }).click();
  await page.getByRole('button', { name: 'By card', exact: true }).click();
  await page.getByRole('button', { name: 'Pay £50.00', exact: true }).click();
  await expect(tickets.getByText('Noor Haddad, Ada Lovelace', { exact: true })).toBeVisible();
  // This is a function so that every poll searches the ledger again and sees a payment that
  // arrives later.
  const made = () => ledgerOf(server.world)('saltmarsh').findInvoices(({ amount }) => amount === 50);
  // Comparing with [true] checks two things at once: there is exactly one invoice for this amount,
  // and it is paid.
  await expect.poll(() => made().map(({ paidTimestamp }) => paidTimestamp > 0)).toEqual([true]);

  // The calendar also shows that it is paid, even on a device that has never opened the event.
  const calendar = page.locator('app-event-item', { hasText: 'Winter ball' });
  await page.goto('/app/events');
  await expect(calendar.getByText('Paid', { exact: true })).toBeVisible();
  // A second page for the same person stands for another device. It goes straight to the calendar
  // and so can't rely on anything the first page has stored.
  const tablet = await pageOf('Noor Haddad', 'saltmarsh');
  await tablet.goto('/app/events');
  await expect(
    tablet.locator('app-event-item', { hasText: 'Winter ball' }).getByText('Paid', { exact: true }),
  ).toBeVisible();
});

test('a parent can still book a ticket after its price has changed', async ({ announced, page, server }) => {
  announced.push(/at this price/);
  const events = eventsOf(server.world)('saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  const { products, nextPriceId } = shopOf(server.world)('saltmarsh');
  const ticket = products.get(ball.stripeProductIds![0]!)!;
  const startDate = Date.now() + HOUR_MS;
  events.set(ball.eventFixtureId, { ...ball, startDate, matchTime: startDate, meetTime: -1, endDate: -1 });
  await page.goto(`/app/events/open/${ball.eventFixtureId}`);
  const booking = page.locator('app-ticket-booking');
  // The app selects nobody by itself, because the family already has a ticket.
  await booking.getByRole('checkbox').click();
  // The price rises while the booking is already open, so the page still offers £25. The product
  // also gets a new price id, which is how the server can tell the old price from the new one.
  products.set(ticket.stripeProductId, { ...ticket, cost: 31, currentStripeInvoiceProductId: nextPriceId() });
  await booking.getByRole('button', { name: 'Book £25.00', exact: true }).click();
  // The first attempt must not book at either price. The button comes back with £31, and the
  // parent has to agree to it with a second click.
  await booking.getByRole('button', { name: 'Book £31.00', exact: true }).click();
  await expect(page.getByRole('button', { name: 'By card', exact: true })).toBeVisible();
});

/**
 * Opens the edit form of a training session that is more than a day away and not cancelled, and
 * returns the form's locator. It only works for someone who may edit events.
 */
async function editTraining(page: Page, world: World) {
  const training = [...eventsOf(world)('saltmarsh').values()].find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Training' && startDate > Date.now() + DAY_MS && cancelledDate === -1,
  );
  await page.goto(`/app/events/open/${training?.eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  return page.locator('app-edit-event');
}

test.describe('an administrator', () => {
  // This replaces only the person. The club is still the one set at the top.
  test.use({ as: 'Gwenllian Prys-Abercrombie' });

  test('creates a new ticket while she edits a training session', async ({ page, server }) => {
    const form = await editTraining(page, server.world);
    await form.getByText('Players pay to take part', { exact: true }).click();
    await form.getByText('Please select', { exact: true }).click();
    const choice = page.locator('app-choose-product');
    await choice.getByRole('button', { name: 'Create new', exact: true }).click();
    await page.getByLabel('Product name').fill('Guest session');
    await page.getByRole('button', { name: 'Next', exact: true }).click();
    await page.getByLabel('Cost (£)').fill('6');
    // The earlier step may still be in the page with its own "Next", so the test takes the last
    // one.
    await page.getByRole('button', { name: 'Next', exact: true }).last().click();
    await page.getByRole('button', { name: 'Create Product', exact: true }).click();
    await expect(choice.getByText('Guest session', { exact: true })).toBeVisible();
    await choice.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(form.getByText('Guest session', { exact: true })).toBeVisible();
  });

  test('replaces the number of places of a training session by typing, and changes it with the arrows', async ({
    page,
    server,
  }, { project }) => {
    test.skip(project.name === 'phone', 'Phones show no arrows');
    const form = await editTraining(page, server.world);
    await form.getByText('Limited places', { exact: true }).click();
    const places = form.getByRole('spinbutton', { name: 'Places', exact: true });
    await expect(places).toHaveValue('20');
    // `boundingBox` gives null for a field that isn't visible. The fallbacks keep the line from
    // failing, but the click needs the real size.
    const { width = 0, height = 0 } = (await places.boundingBox()) ?? {};
    // The arrows are at the right edge, one above the other. In a field of 80 by 30, this is the
    // point (75, 11), just above the middle, so it hits the upper arrow and 20 becomes 21.
    await places.click({ position: { x: width - 5, y: height / 2 - 4 } });
    await expect(places).toHaveValue('21');
    // If the browser missed the end of the click, the number would rise by itself.
    await page.waitForTimeout(1000);
    await expect(places).toHaveValue('21');
    // Move the focus elsewhere first, so that the next click enters the field afresh.
    await form.getByLabel('Title').click();
    // The left edge is well away from the arrows. Typing must then replace the old number: 21
    // becomes 12, and not 2112 or 1221.
    await places.click({ position: { x: 2, y: height / 2 } });
    await page.keyboard.type('12');
    await expect(places).toHaveValue('12');
  });

  test('sees how much people have paid for a ball before she deletes it', async ({ page, server }) => {
    const events = eventsOf(server.world)('saltmarsh');
    const { eventFixtureId } = [...events.values()].find(({ title }) => title === 'Winter ball')!;
    await page.goto(`/app/events/open/${eventFixtureId}`);
    await page.getByRole('button', { name: 'More options' }).click();
    await page.getByText('Edit event', { exact: true }).click();
    const remove = page.getByRole('button', { name: 'Delete social' });
    await expect(remove).toBeVisible();
    // The payments are requested when she clicks "Delete social", so the refusal has to be set
    // before that click.
    server.trouble('getEventInvoiceSummary', { refuse: 'Not now' });
    await remove.click();
    await expect(page.getByText('Not now')).toBeVisible();
    const question = page.getByRole('alertdialog');
    // Without the payments, the app must not ask for confirmation, or she could delete the ball
    // without knowing what people have paid.
    await expect(question).toBeHidden();
    await remove.click();
    await expect(question).toContainText(/\d+ payments have been made, £\d+/);
    await question.getByRole('button', { name: 'Delete', exact: true }).click();
    // A deleted event stays in the map and gets a `deletedDate`, so the test reads the date and
    // doesn't expect the entry to be gone.
    await expect.poll(() => events.get(eventFixtureId)?.deletedDate).toBeGreaterThan(0);
  });
});
