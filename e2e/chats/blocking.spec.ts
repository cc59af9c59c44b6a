import { defaultContactsFilter } from '@app/contacts/data/contacts-filter';
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** The first sync of a device leaves after five seconds, so that the start of the app goes first. */
const synced = { timeout: 60_000 };

test('who blocked somebody by mistake can write to them again', async ({ page, server }) => {
  test.slow();
  const chats = chatsOf(server.world);
  const [noor, bo, harriet] = ['Noor Haddad', 'Bo Li', 'Harriet Marsh'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  const both = [...chats.all.values()].find(({ record, members }) => {
    const ids = members.map(({ userAccountId }) => userAccountId);
    return record.conversationType === 'Standard' && ids.includes(noor!) && ids.includes(bo!);
  })!;
  // As with a child, whose parents read along.
  Object.assign(server.world.accounts.get(bo!)!, { dob: '1/2/2015' });
  server.world.membership('saltmarsh', bo!)!.guardianIds = [harriet!];
  chats.join(both, harriet!);
  for (const member of both.members) {
    member.primaryUser = member.userAccountId === bo;
  }
  await page.goto('/app/chats');
  const chat = page.locator('app-chat-row', { hasText: 'Bo Li' });
  await chat.click();
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByRole('button', { name: 'Block User' }).click();
  await expect(page.getByText('Bo is blocked')).toBeVisible();
  await expect(chat).toBeHidden();

  await page.goto('/app/contacts');
  await page.getByPlaceholder(/^Search \d+ members/).fill('Bo Li');
  await page.locator('app-contacts app-contact', { hasText: 'Bo Li' }).click();
  await page.locator('app-contact-detail').getByRole('button', { name: 'Chat' }).click();
  await page.getByRole('button', { name: 'Unblock' }).click();
  await expect(page.getByText('That was quick! See you on Sunday')).toBeVisible();
});

test('who blocked somebody on another device finds their chat gone, also when it is open', async ({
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
  Object.assign(noor, { edited: Date.now(), brivelSettings: { ...noor.brivelSettings, contactsFilter } });
  await page.reload();
  await expect(page).toHaveURL(/\/app\/chats$/, synced);
  await expect(page.locator('app-chat-row', { hasText: 'Tour committee' })).toBeVisible();
  await expect(chat).toBeHidden();
});
