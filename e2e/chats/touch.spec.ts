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
