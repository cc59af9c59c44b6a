import { ProductType } from '../../apps/libs/common/src/product-type';
import { kindOf, ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { questionsOf } from '../../apps/server/src/registration/questions';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/** Their form was sent without a tick. */
function leaveOpen(world: World, firstName: string) {
  const { questions, answers } = questionsOf(world);
  const person = [...world.accounts.values()].find((account) => account.firstName === firstName);
  const declaration = questions.get('saltmarsh')?.find(({ type }) => type === 'DECLARATION');
  if (!person || !declaration) throw new Error('Nobody, or nothing to sign');

  const { userAccountId } = person;
  answers.set(`${declaration.registrationOptionId} ${userAccountId}`, { userAccountId, userValue: 0 });
}

test('decides on who waits, takes it back, and reminds somebody of their form', async ({
  page,
  server,
  pageOf,
}) => {
  leaveOpen(server.world, 'Priyanka');
  await page.goto('/app/notifications');
  await page.goto('/app/notifications/waiting');
  const card = (name: string) => page.getByRole('article').filter({ hasText: name });
  const priyanka = card('Priyanka Venkataraghavan');
  await expect(priyanka).toContainText('Form sent, declarations left open');
  await priyanka.getByRole('button', { name: 'Let in' }).click();
  await expect(priyanka).toContainText('Priyanka is in');
  await priyanka.getByRole('button', { name: 'Undo' }).click();
  await expect(priyanka.getByRole('button', { name: 'Let in' })).toBeVisible();
  await page.reload();
  await expect(priyanka).toContainText('Women’s 1sts');
  await expect(priyanka).toContainText('on the left');
  // Where the server stands it may still be the day before.
  await expect(priyanka).toContainText(/[456] days ago/);

  await priyanka.getByRole('button', { name: 'Decline' }).click();
  await expect(priyanka).toContainText('Priyanka was declined');
  await page.getByRole('button', { name: 'Ask again' }).click();
  await page.getByRole('button', { name: 'Declined users (1)' }).click();
  await page.getByRole('button', { name: 'Back to waiting' }).click();
  await page.getByRole('button', { name: 'Yes' }).click();
  await expect(priyanka.getByRole('button', { name: 'Let in' })).toBeVisible();
  await expect(page.getByText('Declined users')).toHaveCount(0);

  const child = card('Íñigo Etxeberria');
  await expect(child).toContainText('Registration form not signed');
  await child.getByRole('button', { name: 'Write an email' }).click();
  await page.getByRole('button', { name: 'Chase Reg. Form' }).click();
  await page.getByRole('button', { name: 'Send email now' }).click();
  await expect(page.getByText('1 email(s) sent')).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  expect(server.world.outbox.letters.at(-1)?.text).toContain('/reg/saltmarsh/');

  // A colleague is quicker, while the list lies behind another page.
  await page.goBack();
  await expect(page).toHaveURL(/notifications$/);
  const other = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await other.goto('/app/notifications/waiting');
  const laila = other.getByRole('article').filter({ hasText: 'Laila Haddad' });
  await laila.getByRole('button', { name: 'Let in' }).click();
  await expect(laila).toContainText('Laila is in');
  await page.goForward();
  await expect(child).toBeVisible();
  await expect(card('Laila Haddad')).toHaveCount(0);

  // And while it is open.
  const others = other.getByRole('article').filter({ hasText: 'Priyanka' });
  await others.getByRole('button', { name: 'Decline' }).click();
  await expect(priyanka).toContainText('Priyanka was declined');
  await others.getByRole('button', { name: 'Undo' }).click();
  await expect(priyanka.getByRole('button', { name: 'Let in' })).toBeVisible();
});

test('says beside who was declined what they have paid', async ({ page, server: { world } }) => {
  const { userAccountId } = world.personNamed('Priyanka Venkataraghavan');
  const ledger = ledgerOf(world)('saltmarsh');
  const [paid] = ledger.live((one) => kindOf(one) === ProductType.Membership && one.amount === 180);
  const item = { ...paid!.stripeInvoiceItems[0]!, userAccountId };
  const hers = { userAccountId, stripeInvoiceItems: [item], paidTimestamp: Date.now() };
  ledger.change(paid!.stripeInvoiceId, { ...hers, paymentType: 'STRIPE' }, { userId: 0 });
  await page.goto('/app/notifications/waiting');
  const card = page.getByRole('article').filter({ hasText: 'Priyanka' });
  await card.getByRole('button', { name: 'Decline' }).click();
  await expect(card.getByRole('status')).toContainText('£180.00 was paid');
  await card.getByRole('button', { name: 'Priyanka' }).click();
  await expect(page.locator('app-member-profile').getByRole('status')).toContainText('£180.00 was paid');
});

test('tells a parent everywhere that the club has declined a child', async ({ page, pageOf }) => {
  await page.goto('/app/notifications/waiting');
  const laila = page.getByRole('article').filter({ hasText: 'Laila Haddad' });
  await laila.getByRole('button', { name: 'Decline' }).click();
  await expect(laila).toContainText('Laila was declined');

  const noor = await pageOf('Noor Haddad', 'saltmarsh');
  await noor.goto('/app/payments');
  await expect(noor.getByText('Training passes')).toBeVisible();
  await expect(noor.getByText('Your team asks for it')).toHaveCount(0);
  await noor.goto('/');
  await noor.getByRole('button', { name: 'Change club' }).first().click();
  await expect(noor.getByText('request declined')).toBeVisible();
});

test('puts a parent back into the waiting room with the child who was let in by a slip', async ({
  page,
  server: { world },
}) => {
  const wait = (firstName: string, dob: string, guardianIds: number[] = []) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '', dob });
    const waiting = { since: Date.now(), teamId: 8, message: '' };
    const member = world.join('saltmarsh', userAccountId, { waiting, guardianIds });
    world.assign(member, 8, guardianIds.length ? 'Player' : 'Guardian');
    return member;
  };
  const parent = wait('Ana', '02/03/1985');
  wait('Leo', '02/03/2016', [parent.userAccountId]);
  await page.goto('/app/notifications/waiting');
  const leo = page.getByRole('article').filter({ hasText: 'Leo Ruiz' });
  await leo.getByRole('button', { name: 'Let in' }).click();
  await expect(leo).toContainText('Leo is in');
  expect(parent.waiting).toBeUndefined();
  await leo.getByRole('button', { name: 'Undo' }).click();
  await expect(leo.getByRole('button', { name: 'Let in' })).toBeVisible();
  expect(parent.waiting).toBeDefined();
});

test('calls the emergency number of who waits, or copies it where nothing can call', async ({
  page,
  isMobile,
}) => {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Page.enable');
  const called: string[] = [];
  browser.on('Page.frameRequestedNavigation', ({ url }) => called.push(url));
  await page.goto('/app/notifications/waiting');
  await page.getByRole('article').filter({ hasText: 'Priyanka' }).getByRole('button').first().click();
  const profile = page.locator('app-member-profile');
  await profile.locator('ion-segment-button', { hasText: 'Emergency' }).click();
  await profile.getByRole('button', { name: /^Call/ }).click();
  if (isMobile) {
    await expect.poll(() => called).toContainEqual(expect.stringMatching(/^tel:\d{5}/));
  } else {
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/\d{5}/);
  }
});
