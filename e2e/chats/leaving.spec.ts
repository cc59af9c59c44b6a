import { chatsOf } from '../../apps/server/src/chats/state';
import { RequestDispatcher } from '../../apps/server/src/request-dispatcher';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** "Tour committee", a group that anybody may leave. */
const chat = '/app/chats/open/6';

test('who is taken out of a chat sees so at once, in the open chat', async ({ page, colleague }) => {
  await Promise.all([page, colleague].map((one) => one.goto(chat)));
  await expect(page.getByPlaceholder('Message')).toBeVisible();
  await colleague.getByRole('button', { name: 'Chat info' }).click();
  const info = colleague.locator('ion-modal.show-modal');
  await info.getByText('Noor Haddad').click();
  await colleague.getByRole('button', { name: 'Remove Noor' }).click();
  await colleague.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(page.getByText('You are no longer in this chat.')).toBeVisible();
  await expect(info.getByText('Noor Haddad')).toBeHidden();
});

test('two people look after a chat at once: a name that nobody changed takes back none', async ({
  page,
  colleague,
}) => {
  await Promise.all([page, colleague].map((one) => one.goto(chat)));
  const [mine, theirs] = [page, colleague].map((one) => one.locator('app-conversation-details'));
  for (const one of [page, colleague]) {
    await one.getByRole('button', { name: 'Chat info' }).click();
    await one.getByRole('button', { name: 'Rename' }).click();
  }
  await theirs!.getByRole('textbox').fill('Tour to Hillside');
  await theirs!.getByRole('textbox').press('Enter');
  await expect(theirs!.getByRole('heading', { name: 'Tour to Hillside' })).toBeVisible();
  await mine!.getByRole('textbox').press('Enter');
  await expect(mine!.getByRole('heading', { name: 'Tour to Hillside' })).toBeVisible();

  await theirs!.getByText('Noor Haddad').click();
  await colleague.getByRole('button', { name: 'Remove Noor' }).click();
  await colleague.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(mine!.getByText('You are no longer in this chat.')).toBeVisible();
  await expect(mine!.getByText('Add participant')).toBeHidden();
  await expect(mine!.getByRole('button', { name: 'Rename' })).toBeHidden();
});

test('a member finds how to leave a chat', async ({ page }) => {
  await page.goto(chat);
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByText('Leave this chat').click();
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page.getByText('You are no longer in this chat.')).toBeVisible();
});

test('a mother leaves a small group from which her son was taken out', async ({ page, server }) => {
  const [coach, sami] = ['Oluwaseun Adébáyò-Fairweather', 'Sami Haddad'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  const chats = chatsOf(server.world);
  const group = chats.start('saltmarsh', [coach!, sami!], { title: 'Lift home', conversationType: 'Group' });
  chats.leave(
    group,
    group.members.find(({ userAccountId }) => userAccountId === sami)!,
  );
  await page.goto(`/app/chats/open/${group.record.conversationId}`);
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByText('Leave this chat').click();
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page.getByText('You are no longer in this chat.')).toBeVisible();
});

test('who writes to a former member sees that they have left the club', async ({ page, server }) => {
  await page.goto('/app/chats/open/5');
  await expect(page.getByText('That was quick!')).toBeVisible();
  const [bo, userId] = ['Bo Li', 'Gwenllian Prys-Abercrombie'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  const asked = { method: 'deleteContact', club: 'saltmarsh', targetUserAccountId: bo };
  await new RequestDispatcher(server.world).answer(asked, { userId: userId! });
  await page.reload();
  await expect(page.getByText('Bo is no longer in the club')).toBeVisible();
});

test('readers of news learn that its sender has left, and nothing more will come', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats/open/3');
  await expect(page.getByText('Only the sender of this news can write here.')).toBeVisible();
  const chats = chatsOf(server.world);
  const news = chats.all.get(3);
  const sender = news?.members.find(({ userAccountId }) => userAccountId === news.record.creatorId);
  if (news && sender) {
    chats.leave(news, sender);
  }
  await expect(page.getByText('Whoever sent this news has left the chat')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Write to Gwenllian' })).toBeHidden();
});

test('it can still be told who wrote what once only two are left', async ({ page, server: { world } }) => {
  const chats = chatsOf(world);
  const [noor, wren, bo] = ['Noor Haddad', 'Wren Ito', 'Bo Li'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const group = chats.start('saltmarsh', [noor!, wren!, bo!], { title: 'Lifts', conversationType: 'Group' });
  chats.add(group, { userAccountId: bo!, message: 'I can take four.' });
  chats.add(group, { userAccountId: wren!, message: 'I can take two.' });
  chats.leave(
    group,
    group.members.find(({ userAccountId }) => userAccountId === bo)!,
  );
  await page.goto(`/app/chats/open/${group.record.conversationId}`);
  const message = page.locator('app-chat-message', { hasText: 'I can take four.' });
  await expect(message).toContainText('Bo Li');
});
