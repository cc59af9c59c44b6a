/*
 * Covers what a chat shows when somebody leaves it, is removed from it, or leaves the club. Some
 * tests use a second page, the colleague's, to change the chat while the member has it open.
 * Others change the server's world directly, before the page loads or while it is open. The page
 * has to say who has gone and withdraw the controls that no longer apply.
 */
import { chatsOf } from '../../apps/server/src/chats/state';
import { RequestDispatcher } from '../../apps/server/src/request-dispatcher';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** "Tour committee", a group that its members can leave. */
const chat = '/app/chats/open/6';

test('a member who is removed from an open chat sees so at once', async ({ page, colleague }) => {
  await Promise.all([page, colleague].map((one) => one.goto(chat)));
  // The chat has to be open on the member's page before the colleague removes her, or the test
  // would only show what happens on loading.
  await expect(page.getByPlaceholder('Message')).toBeVisible();
  await colleague.getByRole('button', { name: 'Chat info' }).click();
  const info = colleague.locator('ion-modal.show-modal');
  await info.getByText('Noor Haddad').click();
  await colleague.getByRole('button', { name: 'Remove Noor' }).click();
  await colleague.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(page.getByText('You’re no longer in this chat.')).toBeVisible();
  // The colleague's list of participants has to follow as well, without being reopened.
  await expect(info.getByText('Noor Haddad')).toBeHidden();
});

test('a member who saves a chat’s name unchanged keeps the new name that a colleague has just given it', async ({
  page,
  colleague,
}) => {
  await Promise.all([page, colleague].map((one) => one.goto(chat)));
  // Gives each page its own locator for the details, mine for the member and theirs for the
  // colleague.
  const [mine, theirs] = [page, colleague].map((one) => one.locator('app-conversation-details'));
  // Both start renaming before either saves, so the member's field still holds the old name when
  // the colleague's new one arrives.
  for (const one of [page, colleague]) {
    await one.getByRole('button', { name: 'Chat info' }).click();
    await one.getByRole('button', { name: 'Rename' }).click();
  }
  await theirs!.getByRole('textbox').fill('Tour to Hillside');
  await theirs!.getByRole('textbox').press('Enter');
  await expect(theirs!.getByRole('heading', { name: 'Tour to Hillside' })).toBeVisible();
  // She saves without typing. If this sent the old name, it would undo the colleague's change, and
  // the heading would not read "Tour to Hillside".
  await mine!.getByRole('textbox').press('Enter');
  await expect(mine!.getByRole('heading', { name: 'Tour to Hillside' })).toBeVisible();

  await theirs!.getByText('Noor Haddad').click();
  await colleague.getByRole('button', { name: 'Remove Noor' }).click();
  await colleague.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(mine!.getByText('You’re no longer in this chat.')).toBeVisible();
  // Once she is removed, the details that are still open must stop offering actions for members.
  await expect(mine!.getByText('Add participant')).toBeHidden();
  await expect(mine!.getByRole('button', { name: 'Rename' })).toBeHidden();
});

test('a member leaves a chat', async ({ page }) => {
  await page.goto(chat);
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByText('Leave this chat').click();
  // The exact name keeps this apart from "Leave this chat", which opened the confirmation.
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page.getByText('You’re no longer in this chat.')).toBeVisible();
});

test('a mother leaves a group after her son was removed from it', async ({ page, server }) => {
  const [coach, sami] = ['Oluwaseun Adébáyò-Fairweather', 'Sami Haddad'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  const chats = chatsOf(server.world);
  // The mother isn't among the members. She can open the group because of her son, even after his
  // removal, and must still be able to leave it.
  const group = chats.startChat('saltmarsh', [coach!, sami!], {
    title: 'Lift home',
    conversationType: 'Group',
  });
  // removeMember takes the member's entry in the chat, not an account id, so the entry is looked
  // up first.
  chats.removeMember(
    group,
    group.members.find(({ userAccountId }) => userAccountId === sami)!,
  );
  await page.goto(`/app/chats/open/${group.record.conversationId}`);
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByText('Leave this chat').click();
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page.getByText('You’re no longer in this chat.')).toBeVisible();
});

test('a member who opens the chat with a former member sees that they have left the club', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats/open/5');
  // Shows that the chat was readable before the contact is deleted.
  await expect(page.getByText('That was quick!')).toBeVisible();
  const [bo, userId] = ['Bo Li', 'Gwenllian Prys-Abercrombie'].map(
    (name) => server.world.personNamed(name).userAccountId,
  );
  const asked = { method: 'deleteContact', club: 'saltmarsh', targetUserAccountId: bo };
  // Answers the request on the server as the administrator, so no second page is needed to delete
  // the contact.
  await new RequestDispatcher(server.world).answer(asked, { userId: userId! });
  await page.reload();
  await expect(page.getByText('Bo is no longer in the club')).toBeVisible();
});

test('a member reads that the sender of the club news has left the chat', async ({ page, server }) => {
  await page.goto('/app/chats/open/3');
  // The chat must be open before the sender goes, since the text has to change on a page that is
  // already showing.
  await expect(page.getByText('Only the sender can write in this chat.')).toBeVisible();
  const chats = chatsOf(server.world);
  const news = chats.all.get(3);
  // The sender is the member whose account created the chat.
  const sender = news?.members.find(({ userAccountId }) => userAccountId === news.record.creatorId);
  if (news && sender) {
    chats.removeMember(news, sender);
  }
  await expect(page.getByText('The sender has left this chat')).toBeVisible();
  // With the sender gone, there is nobody left to reply to privately.
  await expect(page.getByRole('button', { name: 'Message Gwenllian' })).toBeHidden();
});

test('messages in a group still show their author when only two members are left', async ({
  page,
  server: { world },
}) => {
  const chats = chatsOf(world);
  const [noor, wren, bo] = ['Noor Haddad', 'Wren Ito', 'Bo Li'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const group = chats.startChat('saltmarsh', [noor!, wren!, bo!], {
    title: 'Lifts',
    conversationType: 'Group',
  });
  // Bo writes while he is still a member. Removing him afterwards leaves two people, as in a
  // private chat, where an author's name could be left out.
  chats.addMessage(group, { userAccountId: bo!, message: 'I can take four.' });
  chats.addMessage(group, { userAccountId: wren!, message: 'I can take two.' });
  chats.removeMember(
    group,
    group.members.find(({ userAccountId }) => userAccountId === bo)!,
  );
  await page.goto(`/app/chats/open/${group.record.conversationId}`);
  const message = page.locator('app-chat-message', { hasText: 'I can take four.' });
  // The name must come with the message even though its author is no longer in the group.
  await expect(message).toContainText('Bo Li');
});
