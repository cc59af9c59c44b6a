import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator is told about polls only once', async ({ page, server }) => {
  const { userAccountId } = server.world.personNamed('Gwenllian Prys-Abercrombie');
  const { actions } = actionsAndAttributesOf(server.world);
  actions.get(userAccountId)?.delete('seenPollPrompt');
  await page.goto('/app/chats');
  const row = page.locator('app-chat-row', { hasText: 'Noor Haddad' });
  await row.click();
  const prompt = page.locator('app-polls-prompt');
  await expect(prompt).toContainText('Start a poll behind the', { timeout: 30_000 });
  await prompt.getByRole('button', { name: 'Ok, got it!' }).click();
  await expect(prompt).toBeHidden();
  await expect.poll(() => actions.get(userAccountId)?.has('seenPollPrompt')).toBe(true);
});
