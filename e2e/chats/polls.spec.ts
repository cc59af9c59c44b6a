/*
 * Checks what members are told about polls and how an answer is given for a child. The first test
 * changes the server's record of seen prompts directly and later reads the same record. The other
 * two create a poll as the administrator and then open it as another member on a second page, so
 * the poll has to be visible on the first page before the second one looks for it.
 */
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator is told about polls only once', async ({ page, server }) => {
  const { userAccountId } = server.world.personNamed('Gwenllian Prys-Abercrombie');
  const { actions } = actionsAndAttributesOf(server.world);
  // The prompt stays away once this action is on record, so it has to be removed before the app
  // loads. Otherwise the prompt would never appear.
  actions.get(userAccountId)?.delete('seenPollPrompt');
  await page.goto('/app/chats');
  const row = page.locator('app-chat-row', { hasText: 'Noor Haddad' });
  await row.click();
  const prompt = page.locator('app-polls-prompt');
  await expect(prompt).toContainText('Start a poll behind the', { timeout: 30_000 });
  await prompt.getByRole('button', { name: 'Ok, got it!' }).click();
  await expect(prompt).toBeHidden();
  // The prompt may close before the server has stored the action, so the test asks repeatedly
  // instead of once.
  await expect.poll(() => actions.get(userAccountId)?.has('seenPollPrompt')).toBe(true);
});

test('members learn that a group can see their answers, and that only the sender of the club’s news can', async ({
  page,
  pageOf,
}) => {
  const warning = 'Everybody here sees your answer';
  await page.goto('/app/chats');
  await page.locator('app-chat-row', { hasText: 'Club news' }).click();
  await page.getByRole('button', { name: 'Attach' }).click();
  await page.getByRole('button', { name: 'Create Poll' }).click();
  const form = page.locator('app-create-poll');
  await form.getByRole('textbox', { name: 'Question' }).fill('Who is the player of the year?');
  await form.getByRole('textbox', { name: 'Option 1' }).fill('Wren');
  await form.getByRole('textbox', { name: 'Option 2' }).fill('Bo');
  await form.getByRole('button', { name: 'Send' }).click();
  await expect(page.locator('app-poll-message')).toBeVisible();
  // The poll is already visible at this point. Without that wait, a count of zero would also pass
  // on a page that hasn't drawn the poll yet.
  await expect(page.getByText(warning)).toHaveCount(0);

  const member = await pageOf('Noor Haddad', 'saltmarsh');
  await member.goto('/app/chats');
  await member.locator('app-chat-row', { hasText: 'Club news' }).click();
  await expect(member.locator('app-poll-message')).toContainText('Who is the player of the year?');
  await expect(member.getByText(warning)).toHaveCount(0);
  await member.goto('/app/chats');
  await member.locator('app-chat-row', { hasText: 'Tour committee' }).click();
  // This is the counterpart to the two checks for zero. The same member does get the warning in a
  // group, so its absence in the club's news isn't due to a changed wording.
  await expect(member.locator('app-poll-message')).toContainText(warning);
});

test('a mother’s answer for her child also counts if she taps beside the menu', async ({
  page,
  pageOf,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await page.getByRole('button', { name: 'Message', exact: true }).click();
  await page.getByRole('button', { name: 'Chat', exact: true }).last().click();
  await page.getByRole('button', { name: 'Attach' }).click();
  await page.getByRole('button', { name: 'Create Poll' }).click();
  const form = page.locator('app-create-poll');
  await form.getByRole('textbox', { name: 'Question' }).fill('Tournament on Sunday?');
  await form.getByRole('textbox', { name: 'Option 1' }).fill('We come');
  await form.getByRole('textbox', { name: 'Option 2' }).fill('We can’t');
  await form.getByRole('button', { name: 'Send' }).click();
  await expect(page.locator('app-poll-message')).toBeVisible();

  const mother = await pageOf('Noor Haddad', 'saltmarsh');
  // Only the path is taken over from the administrator's page, so the mother opens the very same
  // chat on her own page.
  await mother.goto(new URL(page.url()).pathname);
  await mother.getByText('We come').click();
  await mother.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  // This point lies beside the menu. Clicking there closes it without any button that confirms the
  // choice, and the child's name must still appear in the poll.
  await mother.mouse.click(200, 100);
  await expect(mother.locator('app-poll-message')).toContainText('Sami');
});
