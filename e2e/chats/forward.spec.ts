/*
 * Forwards a message from one chat to many people and compares the recipients in the request with
 * those chosen in the dialog. One test combines a search with a team, the other picks a section
 * that contains teams. Both wait for the chooser to close before they read what the server
 * received.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 30_000 };

test('an administrator forwards a message to everybody found by a search, and to a team', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats');
  await page.locator('app-chat-row', { hasText: 'Noor Haddad' }).click();
  // Dispatches the event directly, so the menu opens without a real right click or long press, on
  // a phone as well as on a desktop.
  await page.locator('app-chat-message .text').last().dispatchEvent('contextmenu');
  await page.getByText('Forward', { exact: true }).click();
  const chooser = page.locator('app-forward-message-page');
  await chooser.getByPlaceholder('Name, team or role').fill('otters manager');
  await chooser.getByRole('checkbox', { name: 'Select All' }).click();
  // Selecting all results adds the search as one entry, not one entry for each person found.
  await expect(chooser.getByRole('listitem')).toContainText('otters, manager');
  await chooser.getByRole('button', { name: 'Done', exact: true }).click();
  await chooser.locator('ion-segment-button', { hasText: 'Teams' }).click();
  await chooser.getByRole('checkbox', { name: 'Under 12 Otters' }).click();
  // One entry is the search and the other is the team.
  await expect(chooser.getByRole('listitem')).toHaveCount(2);
  await chooser.getByRole('button', { name: 'Send' }).click();
  await expect(chooser).toBeHidden(synced);

  const { userAccountId } = server.world.personNamed('Oluwaseun Adébáyò-Fairweather');
  const [sent, ...others] = server.received('sendMessageMkII');
  const people = sent?.fields['userAccountIds'] as number[];
  expect(others).toEqual([]);
  // The coach is found by the search and belongs to the team too, but must get the message once.
  expect(people.filter((id) => id === userAccountId)).toHaveLength(1);
  expect(people.length).toBeGreaterThan(5);
});

test('an administrator who forwards a message to a section also reaches all its teams', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats');
  await page.locator('app-chat-row', { hasText: 'Noor Haddad' }).click();
  await page.locator('app-chat-message .text').last().dispatchEvent('contextmenu');
  await page.getByText('Forward', { exact: true }).click();
  const chooser = page.locator('app-forward-message-page');
  await chooser.locator('ion-segment-button', { hasText: 'Teams' }).click();
  await chooser.getByRole('checkbox', { name: 'Seniors' }).click();
  const team = chooser.getByRole('checkbox', { name: 'Veterans' });
  // Choosing the section includes its teams, so this one is ticked and can't be taken out
  // separately.
  await expect(team).toBeChecked();
  await expect(team).toBeDisabled();
  // Takes the number out of the text, so "To 14 people" gives 14. The request must then hold
  // exactly that many ids.
  const count = Number(/\d+/.exec(await chooser.getByText(/^To \d+ people$/).innerText()));
  await chooser.getByRole('button', { name: 'Send' }).click();
  await expect(chooser).toBeHidden(synced);
  expect(server.received('sendMessageMkII')[0]?.fields['userAccountIds']).toHaveLength(count);
});
