/*
 * Covers blocking between two members of one club: first from the chat itself, then as a change
 * that comes from another device. The first test prepares the server's world directly, then blocks
 * through the page and undoes it from the contact page. The second opens the chat, changes the
 * member's stored settings behind the page's back, and reloads to see the chat close. Both rely on
 * the seeded chat with Bo, and recognise it by its row or by his last message.
 */
import { defaultContactsFilter } from '@app/contacts/data/contacts-filter';
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

test('a member who has blocked somebody can unblock them on their contact page', async ({ page, server }) => {
  test.slow();
  const chats = chatsOf(server.world);
  const [noor, bo, harriet] = ['Noor Haddad', 'Bo Li', 'Harriet Marsh'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  // Both people can also share group chats, so the type has to be 'Standard' as well.
  const both = [...chats.all.values()].find(({ record, members }) => {
    const ids = members.map(({ userAccountId }) => userAccountId);
    return record.conversationType === 'Standard' && ids.includes(noor!) && ids.includes(bo!);
  })!;
  // Bo becomes a child, whose guardian can also read the chat.
  Object.assign(server.world.accounts.get(bo!)!, { dob: '1/2/2015' });
  server.world.membership('saltmarsh', bo!)!.namedGuardianIds = [harriet!];
  chats.addMember(both, harriet!);
  // This has to run after addMember, so that the guardian's new entry gets the flag too: true for
  // Bo, false for the other two.
  for (const member of both.members) {
    member.primaryUser = member.userAccountId === bo;
  }
  await page.goto('/app/chats');
  const chat = page.locator('app-chat-row', { hasText: 'Bo Li' });
  await chat.click();
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByRole('button', { name: 'Block User' }).click();
  await expect(page.getByText('You’ve blocked Bo')).toBeVisible();
  await expect(chat).toBeHidden();

  await page.goto('/app/contacts');
  await page.getByPlaceholder(/^Search \d+ members/).fill('Bo Li');
  await page.locator('app-contacts app-contact', { hasText: 'Bo Li' }).click();
  await page.locator('app-contact-detail').getByRole('button', { name: 'Chat' }).click();
  await page.getByRole('button', { name: 'Unblock' }).click();
  await expect(page.getByText('That was quick! See you on Sunday')).toBeVisible();
});

test('an open chat closes when the member has blocked the other person on another device', async ({
  page,
  server,
}) => {
  test.slow();
  await page.goto('/app/chats');
  const chat = page.locator('app-chat-row', { hasText: 'Bo Li' });
  await chat.click();
  await expect(page.getByText('That was quick! See you on Sunday')).toBeVisible();
  const { userAccountId } = server.world.personNamed('Bo Li');
  const noor = server.world.personNamed('Noor Haddad');
  const contactsFilter = { ...defaultContactsFilter, blockedUserAccountIds: [userAccountId] };
  // Keeps the other settings and replaces the contacts filter alone.
  Object.assign(noor, { edited: Date.now(), brivelSettings: { ...noor.brivelSettings, contactsFilter } });
  await page.reload();
  await expect(page).toHaveURL(/\/app\/chats$/, synced);
  // An empty list would also satisfy the check for a hidden row, so another chat has to appear
  // first.
  await expect(page.locator('app-chat-row', { hasText: 'Tour committee' })).toBeVisible();
  await expect(chat).toBeHidden();
});
