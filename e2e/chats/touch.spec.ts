/*
 * Tests gestures and layout in an open chat. The first two tests need a touch screen and send raw
 * touch events to the browser, because holding and dragging consist of separate start, move and
 * end steps. The other two run on all screens: one adds a long message to the server's state
 * before the page loads, the other makes the browser look older before any script of the app runs.
 */
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member holds a finger on a message, and its options stay open afterwards', async ({
  page,
  isMobile,
}) => {
  test.skip(!isMobile, 'A mouse has a button for them');
  await page.goto('/app/chats/open/1');
  const message = page.getByText('cycle and regret');
  // A trial click does everything except the click: it waits until the message is stable and
  // scrolls it into view. Only then are the coordinates below reliable.
  await message.click({ trial: true });
  const { x, y } = (await message.boundingBox()) ?? { x: 0, y: 0 };
  const fingers = await page.context().newCDPSession(page);

  // A start without an end is a finger that stays down. The options have to appear while it is
  // held, and the end is sent only after that.
  await fingers.send('Input.dispatchTouchEvent', {
    type: 'touchStart',
    touchPoints: [{ x: x + 9, y: y + 9 }],
  });
  await expect(page.getByText('Quote', { exact: true })).toBeVisible();
  await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  // The lifted finger must not close the options, so one of them is used after the touch has
  // ended.
  await page.getByText('Quote', { exact: true }).click();
  await expect(page.getByRole('contentinfo').getByText('cycle and regret')).toBeVisible();
});

test('a member drags a message to the side to quote it', async ({ page, isMobile }) => {
  test.skip(!isMobile, 'Messages are only dragged with a finger');
  await page.goto('/app/chats/open/1');
  const message = page.getByText('cycle and regret');
  await message.click({ trial: true });
  const { x, y } = (await message.boundingBox()) ?? { x: 0, y: 0 };
  const fingers = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove', movedX: number) =>
    fingers.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x: x + 9 + movedX, y: y + 9 }] });

  await touch('touchStart', 0);
  // The distances count from the start, not from the previous step. With x at 40, the finger goes
  // from 49 to 69, 99, 139 and 169, while y stays the same, so the movement is purely sideways.
  for (const movedX of [20, 50, 90, 120]) {
    await touch('touchMove', movedX);
  }
  await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await expect(page.getByRole('contentinfo').getByText('cycle and regret')).toBeVisible();
});

test('a member can see all options of a very long message', async ({ page, server }) => {
  const chats = chatsOf(server.world);
  const { userAccountId } = server.world.personNamed('Wren Ito');
  // The sentence has 34 characters with its final space, so 25 repetitions give a message of 850
  // characters.
  chats.addMessage(chats.all.get(1)!, {
    userAccountId,
    message: 'The pitch is wet, so bring boots. '.repeat(25),
  });
  await page.goto('/app/chats/open/1');
  await page.locator('app-chat-message').getByText('The pitch is wet').click({ button: 'right' });
  // Being visible isn't enough here. An option below the edge of the screen counts as visible, but
  // not as in the viewport.
  await expect(page.getByText('Forward', { exact: true })).toBeInViewport();
});

test('the message field grows with a long text in older browsers, too', async ({ page }) => {
  await page.addInitScript(() => {
    const supports = CSS.supports.bind(CSS) as (...words: string[]) => boolean;
    // The words are joined because the function accepts either one condition or a property and a
    // value. Other features still get the browser's real answer.
    CSS.supports = (...words: string[]) => !words.join().includes('field-sizing') && supports(...words);
    const old = new CSSStyleSheet();
    old.replaceSync('textarea { field-sizing: fixed !important }');
    document.adoptedStyleSheets.push(old);
  });
  await page.goto('/app/chats/open/6');
  const field = page.getByPlaceholder('Message');
  const height = () => field.evaluate(({ clientHeight }) => clientHeight);
  // Until the field has been laid out, its height can be zero, and then every later comparison
  // with one line would be meaningless.
  await expect.poll(height).toBeGreaterThan(0);
  const line = await height();
  await field.fill('Bring:\nboots\nshin pads\nwater');
  // Four lines needn't be four times as high, since the measured height includes padding. If one
  // line measures 40, the field must exceed 100.
  await expect.poll(height).toBeGreaterThan(2.5 * line);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect.poll(height).toBe(line);
});
