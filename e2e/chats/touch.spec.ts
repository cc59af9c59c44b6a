import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a finger that rests on a message opens its options, which stay when it leaves', async ({
  page,
  isMobile,
}) => {
  test.skip(!isMobile, 'A mouse has a button for them');
  await page.goto('/app/chats/open/1');
  const message = page.getByText('cycle and regret');
  await message.click({ trial: true });
  const { x, y } = (await message.boundingBox()) ?? { x: 0, y: 0 };
  const fingers = await page.context().newCDPSession(page);

  await fingers.send('Input.dispatchTouchEvent', {
    type: 'touchStart',
    touchPoints: [{ x: x + 9, y: y + 9 }],
  });
  await expect(page.getByText('Quote', { exact: true })).toBeVisible();
  await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await page.getByText('Quote', { exact: true }).click();
  await expect(page.getByRole('contentinfo').getByText('cycle and regret')).toBeVisible();
});

test('all options of a message have room, however long it is', async ({ page, server }) => {
  const chats = chatsOf(server.world);
  const { userAccountId } = server.world.personNamed('Wren Ito');
  chats.add(chats.all.get(1)!, { userAccountId, message: 'The pitch is wet, so bring boots. '.repeat(25) });
  await page.goto('/app/chats/open/1');
  await page.locator('app-chat-message').getByText('The pitch is wet').click({ button: 'right' });
  await expect(page.getByText('Forward', { exact: true })).toBeInViewport();
});
