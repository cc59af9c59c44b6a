import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

const open = async (page: Page) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await post.getByRole('button', { name: '3 comments' }).click();
  return page.locator('app-feed-post-detail');
};

test('two members discuss a post in private', async ({ page, colleague, pageOf, server }) => {
  const detail = await open(page);
  const box = detail.getByPlaceholder('Write a comment');
  await box.click();
  await expect(detail.getByText('to open a private discussion')).toBeVisible();

  // Noor types a name, but doesn't select the member. Before the comment becomes visible to everybody, the app asks
  // whether she wants this.
  await box.fill('@wren a surprise');
  await expect(detail.locator('user-list-modal app-contact')).toHaveText(/Wren Ito/);
  await detail.getByRole('button', { name: 'Send' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Cancel' }).click();
  await detail.locator('user-list-modal app-contact').click();
  await expect(box).toHaveValue('a surprise');
  await expect(detail.locator('tagged-user')).toContainText('Wren Ito');
  await detail.getByRole('button', { name: 'Send' }).click();
  await expect(detail.getByText('Only you and Wren Ito can read this')).toBeVisible();

  await colleague.goto('/app/notifications');
  await colleague.getByText('Noor Haddad sent you a private comment on a post').click();
  const theirs = colleague.locator('app-feed-post-detail');
  await expect(theirs.getByText('a surprise')).toBeVisible();
  await theirs.locator('.discussion').getByRole('button', { name: 'Reply' }).click();
  const answer = theirs.getByPlaceholder('Write a comment');
  await answer.fill('Not a word!');
  await theirs.getByRole('button', { name: 'Send' }).click();
  await expect(theirs.locator('.discussion .comment')).toHaveCount(2);
  // The next reply is private, too. Then the member removes the recipient. The app asks before it shows the comment to
  // everybody.
  await answer.fill('I promise');
  await theirs.getByRole('button', { name: 'Send' }).click();
  await expect(theirs.locator('.discussion .comment')).toHaveCount(3);
  await theirs.locator('.target').getByRole('button', { name: 'Close' }).click();
  await answer.fill('Really');
  await theirs.getByRole('button', { name: 'Send' }).click();
  await expect(colleague.getByText('Show this comment to the whole club?')).toBeVisible();
  await colleague.locator('ion-alert').getByRole('button', { name: 'Cancel' }).click();

  const others = await open(await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh'));
  await expect(others.locator('.comment')).toHaveCount(3);
  await expect(others.getByText('Discussions')).toHaveCount(0);

  // The member reads the reply on the page of the post. This also marks its notification as read.
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const viewed = () =>
    server.received('setViewedNotifications').filter((request) => request.userAccountId === userAccountId);
  const before = viewed().length;
  const mine = await open(page);
  await mine.locator('ion-segment-button', { hasText: 'Discussions' }).click();
  await expect(mine.getByText('Not a word!')).toBeVisible();
  await expect.poll(viewed).toHaveLength(before + 1);
});
