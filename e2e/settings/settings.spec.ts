/*
 * Changes settings as a coach, and compares what the switches show with what the server has
 * stored. The tests alter the server's world directly or make a request fail with server.trouble,
 * then act on the page and look at the received requests. Many of these checks poll, because a
 * change can reach the server some time after the click, even after a reload. The last group signs
 * in a member who manages no team and so sees fewer settings.
 */
import { HOCKEY } from '@common/sports';
import type { Locator, Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

/**
 * Accepts a locator too, so that a search can be limited to one dialog, as with the email
 * preferences below.
 */
const toggle = (page: Page | Locator, name: string) => page.getByRole('switch', { name });
const tab = (page: Page, name: string) => page.locator('ion-segment-button', { hasText: name });

test('a coach changes her settings, and a setting that the server refuses changes back', async ({
  page,
  server,
}) => {
  const { world } = server;
  // Make this a hockey club, because only these have the settings of a governing body.
  Object.assign(world.clubs.get('saltmarsh')!, { sportCodeId: HOCKEY });
  Object.assign(world.personNamed('Maëlle Kowalczyk'), { countryId: 1237 });
  // The sign-in isn't complete yet, but the settings can already be changed.
  server.trouble('initUser', { delay: 1500 });
  await page.goto('/app/settings');
  await toggle(page, 'Fewer notifications').click();
  await toggle(page, 'Fast image upload').click();
  await expect(page.locator('ion-loading')).toHaveCount(0);
  await toggle(page, 'Optimise Chats').click();
  // This switch needs a confirmation, unlike the two before it.
  await page.getByRole('button', { name: 'OK' }).click();

  server.trouble('recordConsent', { refuse: 'Not today' });
  await toggle(page, 'News and offers').click();
  await expect(toggle(page, 'News and offers')).not.toBeChecked();
  // The coach may have withdrawn her consent on another device. If the app can't check this, it must not save anything.
  server.trouble('findConsent', { refuse: 'Not now' });
  await toggle(page, 'News and offers').click();
  await expect(page.getByText('Not now')).toBeVisible();
  await expect(toggle(page, 'News and offers')).not.toBeChecked();
  // The only request is the refused one from the first attempt. The second attempt ended when
  // findConsent failed, so it must not add another.
  expect(server.received('recordConsent')).toHaveLength(1);

  // At the same time, the coach blocks somebody on her phone. This must not get lost.
  const maelle = world.personNamed('Maëlle Kowalczyk');
  const contactsFilter = { blockedUserAccountIds: [world.personNamed('Bo Li').userAccountId] };
  // Only the server's copy gets the blocked account. The open page still holds the settings from
  // before, so the block would vanish if the app sent them back as a whole.
  Object.assign(maelle, { brivelSettings: { ...maelle.brivelSettings, contactsFilter } });
  await page.getByRole('button', { name: 'Back' }).first().click();
  // All the switches above may cause only one such request. Wait for it before looking at
  // contactsFilter, because that check would also pass if nothing had been saved yet.
  await expect.poll(() => server.received('updateBrivelSettings')).toHaveLength(1);
  expect(maelle.brivelSettings?.contactsFilter).toEqual(contactsFilter);
  // Load the page again, so that the switches show stored values and not what the page remembers.
  await page.goto('/app/settings');
  for (const name of ['Fewer notifications', 'Fast image upload', 'Optimise Chats']) {
    await expect(toggle(page, name)).toBeChecked();
  }
});

test('a coach changes settings just before she closes the page, or offline, and they are still saved', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  const { world } = server;
  const maelle = world.personNamed('Maëlle Kowalczyk');
  await page.goto('/app/settings');
  await toggle(page, 'Fast image upload').click();
  // At the same time, the coach blocks somebody on her phone. This must not get lost.
  const contactsFilter = { blockedUserAccountIds: [world.personNamed('Bo Li').userAccountId] };
  Object.assign(maelle, { brivelSettings: { ...maelle.brivelSettings, contactsFilter } });
  // Nothing waits between the click and this reload, so the change may still be unsent when the
  // page goes away.
  await page.reload();
  await expect(toggle(page, 'Fast image upload')).toBeChecked();
  // Both changes must survive: the switch from this page, and the block that the page didn't know
  // about.
  expect(maelle.brivelSettings).toMatchObject({ quickUpload: true, contactsFilter });

  await page.getByRole('button', { name: 'Back' }).first().click();
  await expect(page).toHaveURL(/dashboard/);
  await page.goBack();
  await page.getByRole('button', { name: 'Email Preferences' }).click();
  const mails = page.locator('app-email-preferences');
  await toggle(mails, 'Brivel Summary Emails').click();
  // Go offline only now, because the dialog asks the server for the current subscriptions when it
  // opens.
  await page.context().setOffline(true);
  await mails.getByRole('button', { name: 'Save changes' }).click();
  await expect(mails).toBeHidden();
  await toggle(page, 'Fast image upload').click();
  await toggle(page, 'Fewer notifications').click();
  await expect(page.getByText('Not sent yet: 2')).toBeVisible();
  // Without a connection, changes must wait in the background. A loading overlay that stays open
  // would block the Back button.
  await expect(page.locator('ion-loading')).toHaveCount(0);
  await page.getByRole('button', { name: 'Back' }).first().click();
  await expect(page).toHaveURL(/dashboard/);
  await page.context().setOffline(false);
  await page.reload();
  // The first half of this test stored true, so false shows that the change made offline has
  // arrived. The two checks below read the world only once, and therefore come after this poll.
  await expect.poll(() => maelle.brivelSettings?.quickUpload).toBe(false);
  expect(maelle.brivelSettings).toMatchObject({ contactsFilter });
  expect(maelle.notificationSettings?.brivelSettings?.silent).toBeGreaterThan(0);
  // The page may send this request before and after the reload. Both have the same uuid, so the server does it only
  // once.
  await expect.poll(() => server.received('updateSubscribe')).not.toEqual([]);
});

test('a coach tries again when her email preferences can’t be loaded', async ({ page, server }) => {
  await page.goto('/app/settings');
  // The refusal is set up after the page has loaded, so that it meets the dialog's request. It's
  // used up by that request, and the second try gets an answer.
  server.trouble('getSubscriptionStatus', { refuse: 'Not today' });
  await page.getByRole('button', { name: 'Email Preferences' }).click();
  const mails = page.locator('app-email-preferences');
  const failed = mails.getByText('We couldn’t load your latest settings.');
  await expect(failed).toBeVisible();
  await mails.getByRole('button', { name: 'Try again' }).click();
  await expect(failed).toBeHidden();
});

test('a coach turns off a team’s notifications, and mutes its chats', async ({ page, server }) => {
  await page.goto('/app/settings');
  await tab(page, 'Team Notifications').click();
  await toggle(page, 'Event Messages').first().click();
  // The field says what to disable, so turning the switch off sends true.
  await expect
    .poll(() => server.received('updateTeamNotifications'))
    .toMatchObject([{ fields: { type: 'EVENT_MESSAGES', disable: true } }]);
  await expect(toggle(page, 'Event Messages').first()).not.toBeChecked();

  // The pattern leaves the total open, as long as it has one digit, and fixes only the silent
  // chats: 0 before the update and 1 after it.
  await expect(page.getByText(/0 of \d chats? are silent/)).toBeVisible();
  await page.getByRole('button', { name: 'Manage' }).first().click();
  await page.getByRole('alertdialog').getByRole('checkbox').first().click();
  await page.getByRole('button', { name: 'Update' }).click();
  await expect(page.getByText(/1 of \d chats? are silent/)).toBeVisible();
  expect(server.received('toggleSilenceConversation')).toHaveLength(1);
  await tab(page, 'General').click();
  // This switch proves that the general tab is drawn. Only then does the count of 0 below mean
  // something. The club keeps its own sport here, so it lacks the consent that the hockey club in
  // the first test has.
  await expect(toggle(page, 'Optimise Chats')).toBeVisible();
  await expect(toggle(page, 'News and offers')).toHaveCount(0);
});

test('a coach loses the connection while muting chats, is told so, and can stop', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await page.goto('/app/settings');
  await tab(page, 'Team Notifications').click();
  await page.getByRole('button', { name: 'Manage' }).first().click();
  await page.getByRole('alertdialog').getByRole('checkbox').first().click();
  server.trouble('toggleSilenceConversation', { drop: true });
  await page.getByRole('button', { name: 'Update' }).click();
  // Cut the connection only after the server has received the request. The loss then happens in
  // the middle of the work, and not before it starts.
  await expect.poll(() => server.received('toggleSilenceConversation')).toHaveLength(1);
  await page.context().setOffline(true);
  const progress = page.locator('app-progress-modal');
  await expect(progress.getByRole('alert')).toContainText('You’re offline');
  // Stopping closes the progress window, but the coach must still learn why her change failed.
  await progress.getByRole('button', { name: 'Stop' }).click();
  await expect(progress).toBeHidden();
  await expect(page.getByText('You’re offline. Please try again')).toBeVisible();
});

test('a coach changes the defaults for events, and her next matches keep their own deadline', async ({
  page,
  server,
}) => {
  await page.goto('/app/settings');
  await tab(page, 'Events').click();
  await toggle(page, 'Tell me who is available').click();
  await page.getByRole('button', { name: 'Update' }).click();
  // The button disappears when the update is done, so the requests can be read below without
  // polling.
  await expect(page.getByRole('button', { name: 'Update' })).toHaveCount(0);
  const saved = server.received('saveEvent');
  // One change of the defaults leads to several requests, because existing events are saved one by
  // one.
  expect(saved.length).toBeGreaterThan(1);
  // Turning the switch off becomes push: false for the answer Yes. The deadline only has to be a
  // number, since the matches keep their own.
  expect(saved[0]).toMatchObject({
    fields: {
      sendPrompts: false,
      updateFields: { responseOptions: { Yes: { push: false }, availabilityDeadline: expect.any(Number) } },
    },
  });
  await expect.poll(() => server.received('updateBrivelSettings')).toHaveLength(1);
});

test.describe('a member who doesn’t manage a team', () => {
  // This replaces only the person. The club from the top of the file still applies.
  test.use({ as: 'Noor Haddad' });
  test('only sees the general settings', async ({ page }) => {
    await page.goto('/app/settings');
    await expect(toggle(page, 'Fast image upload')).toBeVisible();
    // With only one group of settings, there are no tabs at all, not even the general one.
    await expect(tab(page, 'General')).toHaveCount(0);
  });
});
