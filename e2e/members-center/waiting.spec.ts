/*
 * Tests the waiting room, where administrators accept or decline people who want to join a club.
 * Some tests first change the server's world, for example to leave a declaration unsigned or to
 * add a family; then they work with the cards on the page, one article for each person. Pages from
 * pageOf belong to a second reader and show how a decision reaches others. Where the page can't
 * show a result, the test reads the world after the page has confirmed the step.
 */
import { ProductType } from '../../apps/libs/common/src/product-type';
import { ledgerOf, productTypeOf } from '../../apps/server/src/payments/invoices/ledger';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/** Changes the demo data, so that this person has sent the registration form without the required declaration. */
function leaveOpen(world: World, firstName: string) {
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  // Takes the first account with this first name, so the name has to be unique in the demo data.
  const person = [...world.accounts.values()].find((account) => account.firstName === firstName);
  const declaration = questionsByClub.get('saltmarsh')?.find(({ type }) => type === 'DECLARATION');
  // Stops here if the demo data has changed. Otherwise, the test would fail much later, at a text
  // on a card.
  if (!person || !declaration) throw new Error('Nobody, or nothing to sign');

  const { userAccountId } = person;
  // The key consists of the two ids with a space between them. An answer with the value 0 makes
  // the form count as sent but the declaration as open, while somebody without a form is shown as
  // “Registration form not signed”.
  answers.set(`${declaration.registrationOptionId} ${userAccountId}`, { userAccountId, userValue: 0 });
}

test('an administrator accepts and declines people, undoes both, and sends a reminder of the form', async ({
  page,
  server,
  pageOf,
}) => {
  leaveOpen(server.world, 'Priyanka');
  // Puts this page into the browser's history, so that going back further down leads here and not
  // out of the app.
  await page.goto('/app/notifications');
  await page.goto('/app/notifications/waiting');
  // A locator searches again each time it is used. The cards found with it therefore stay usable
  // after a reload or when the list is redrawn.
  const card = (name: string) => page.getByRole('article').filter({ hasText: name });
  const priyanka = card('Priyanka Venkataraghavan');
  await expect(priyanka).toContainText('Form sent, but declarations not signed');
  await priyanka.getByRole('button', { name: 'Accept' }).click();
  await expect(priyanka).toContainText('Priyanka has been accepted');
  await priyanka.getByRole('button', { name: 'Undo' }).click();
  await expect(priyanka.getByRole('button', { name: 'Accept' })).toBeVisible();
  // After the reload, the card is built from the server's data. This shows that undoing has
  // restored the team and the message there, too, and not only on the page.
  await page.reload();
  await expect(priyanka).toContainText('Women’s 1sts');
  await expect(priyanka).toContainText('on the left');
  // The number of days depends on the server's time zone, where it may still be yesterday.
  await expect(priyanka).toContainText(/[456] days ago/);

  await priyanka.getByRole('button', { name: 'Decline' }).click();
  await expect(priyanka).toContainText('Priyanka has been declined');
  await page.getByRole('button', { name: 'Check again' }).click();
  await page.getByRole('button', { name: 'Declined users (1)' }).click();
  // Another administrator may have to explain the decision to the family.
  await expect(page.getByText('Declined by Gwenllian Prys-Abercrombie')).toBeVisible();
  await expect(page.getByText('on the left')).toBeVisible();
  await page.getByRole('button', { name: 'Back to waiting' }).click();
  await page.getByRole('button', { name: 'Yes' }).click();
  await expect(priyanka.getByRole('button', { name: 'Accept' })).toBeVisible();
  // When nobody is declined any longer, the button disappears instead of showing a zero.
  await expect(page.getByText('Declined users')).toHaveCount(0);

  const child = card('Íñigo Etxeberria');
  await expect(child).toContainText('Registration form not signed');
  await child.getByRole('button', { name: 'Send an email' }).click();
  await page.getByRole('button', { name: 'Chase Reg. Form' }).click();
  await page.getByRole('button', { name: 'Send email now' }).click();
  await expect(page.getByText('1 email(s) sent')).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The newest letter is the last one in the outbox. It is read after the page has reported that
  // it was sent.
  expect(server.world.outbox.letters.at(-1)?.text).toContain('/reg/saltmarsh/');

  // A colleague accepts somebody while the administrator is on another page.
  await page.goBack();
  await expect(page).toHaveURL(/notifications$/);
  // The same administrator on a second page plays the colleague. What counts is that the decision
  // doesn't come from the first page.
  const other = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await other.goto('/app/notifications/waiting');
  const laila = other.getByRole('article').filter({ hasText: 'Laila Haddad' });
  await laila.getByRole('button', { name: 'Accept' }).click();
  await expect(laila).toContainText('Laila has been accepted');
  await page.goForward();
  // Shows that the list is there again. Without this, the next check would also pass on a page
  // that is still empty.
  await expect(child).toBeVisible();
  await expect(card('Laila Haddad')).toHaveCount(0);

  // A colleague declines somebody while the administrator has the list open.
  const others = other.getByRole('article').filter({ hasText: 'Priyanka' });
  await others.getByRole('button', { name: 'Decline' }).click();
  // The first page isn't reloaded here, so the decision has to reach the open list by itself.
  await expect(priyanka).toContainText('Priyanka has been declined');
  await others.getByRole('button', { name: 'Undo' }).click();
  await expect(priyanka.getByRole('button', { name: 'Accept' })).toBeVisible();
});

test('an administrator declines somebody, and sees what they have already paid', async ({
  page,
  server: { world },
}) => {
  const { userAccountId } = world.personNamed('Priyanka Venkataraghavan');
  const ledger = ledgerOf(world)('saltmarsh');
  // Borrows an existing invoice instead of creating one. Its amount of 180 stays as it is and
  // becomes the £180.00 that both notices must show.
  const [paid] = ledger.findInvoices(
    (one) => productTypeOf(one) === ProductType.Membership && one.amount === 180,
  );
  // The person is stored in the item as well as in the invoice, so both get her id. The item is
  // copied, which leaves the original unchanged until the ledger makes the change.
  const item = { ...paid!.stripeInvoiceItems[0]!, userAccountId };
  const hers = { userAccountId, stripeInvoiceItems: [item], paidTimestamp: Date.now() };
  ledger.changeInvoice(paid!.stripeInvoiceId, { ...hers, paymentType: 'STRIPE' }, { userId: 0 });
  await page.goto('/app/notifications/waiting');
  const card = page.getByRole('article').filter({ hasText: 'Priyanka' });
  await card.getByRole('button', { name: 'Decline' }).click();
  await expect(card.getByRole('status')).toContainText('£180.00 already paid');
  await card.getByRole('button', { name: 'Priyanka' }).click();
  await expect(page.locator('app-member-profile').getByRole('status')).toContainText('£180.00 already paid');
});

test('a parent no longer sees payments for a child whom the club has declined', async ({ page, pageOf }) => {
  await page.goto('/app/notifications/waiting');
  const laila = page.getByRole('article').filter({ hasText: 'Laila Haddad' });
  await laila.getByRole('button', { name: 'Decline' }).click();
  await expect(laila).toContainText('Laila has been declined');

  const noor = await pageOf('Noor Haddad', 'saltmarsh');
  await noor.goto('/app/payments');
  // This heading proves that the payments have loaded. Only then does it mean something that the
  // required ones are missing.
  await expect(noor.getByText('Training passes')).toBeVisible();
  await expect(noor.getByText('Required by your team')).toHaveCount(0);
  await noor.goto('/');
  await noor.getByRole('button', { name: 'Change club' }).first().click();
  await expect(noor.getByText('request declined')).toBeVisible();
});

test('an administrator undoes accepting a child, and the parent also returns to the waiting room', async ({
  page,
  server: { world },
}) => {
  // Puts a new person into the waiting room of team 8. Somebody with guardians becomes a player,
  // and somebody without becomes a guardian. So the parent has to be created first, because the
  // child needs the parent's id.
  const wait = (firstName: string, dob: string, guardianIds: number[] = []) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '', dob });
    const waiting = { since: Date.now(), teamId: 8, message: '' };
    const member = world.joinClub('saltmarsh', userAccountId, { waiting, namedGuardianIds: guardianIds });
    world.assignToTeam(member, 8, guardianIds.length ? 'Player' : 'Guardian');
    return member;
  };
  const parent = wait('Ana', '02/03/1985');
  wait('Leo', '02/03/2016', [parent.userAccountId]);
  await page.goto('/app/notifications/waiting');
  const leo = page.getByRole('article').filter({ hasText: 'Leo Ruiz' });
  await leo.getByRole('button', { name: 'Accept' }).click();
  await expect(leo).toContainText('Leo has been accepted');
  // Only the child's card was clicked. The test holds the same membership object that it got from
  // the world, so it sees the change without another search.
  expect(parent.waiting).toBeUndefined();
  await leo.getByRole('button', { name: 'Undo' }).click();
  await expect(leo.getByRole('button', { name: 'Accept' })).toBeVisible();
  expect(parent.waiting).toBeDefined();
});

test('an administrator calls the emergency number of somebody in the waiting room, or copies it on a computer', async ({
  page,
  isMobile,
}) => {
  // A tel: address doesn't open a page that the test could wait for. The DevTools session reports
  // the requested address all the same, but works only in Chromium.
  const browser = await page.context().newCDPSession(page);
  // The browser sends events of this group only after they have been enabled, so this comes before
  // the listener is needed.
  await browser.send('Page.enable');
  const called: string[] = [];
  browser.on('Page.frameRequestedNavigation', ({ url }) => called.push(url));
  await page.goto('/app/notifications/waiting');
  await page.getByRole('article').filter({ hasText: 'Priyanka' }).getByRole('button').first().click();
  const profile = page.locator('app-member-profile');
  await profile.locator('ion-segment-button', { hasText: 'Emergency' }).click();
  await profile.getByRole('button', { name: /^Call/ }).click();
  if (isMobile) {
    // The number has to follow the colon directly, with at least five digits in a row.
    await expect.poll(() => called).toContainEqual(expect.stringMatching(/^tel:\d{5}/));
  } else {
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/\d{5}/);
  }
});
