/*
 * Walks a family through joining a team from its link, then compares the club's records with what
 * was typed. The mother enters her child, then herself as guardian, adds the child again and
 * removes the duplicate, and finally enters herself as a player. The order matters, because each
 * step leaves its page in the document and later steps pick theirs by text or by position.
 */
import type { Locator } from '@playwright/test';
import { expect, test } from '../journey';

test('a mother registers her child and herself one after the other', async ({ page, server }) => {
  const { world } = server;
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const club = world.clubs.get('saltmarsh')!;
  // The spread keeps the club's other settings. The change is made before the app opens its first
  // page, so the form can't start with the older value.
  club.registrationSettings = { ...club.registrationSettings, registerForOthersLabelId: team.teamId };
  // The link carries the team's id in base 29, with the digits 0 to 9 and a to s. An id of 30
  // becomes “11”.
  await page.goto(`/welcome/joinTeam/${team.teamId.toString(29)}`);
  await page.getByRole('button', { name: 'Join this team' }).click();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();

  await expect(page.getByRole('heading', { name: 'Who’s going to play?' })).toBeVisible();
  // The previous pages are still in the document, hidden behind the current one. So look in each page separately.
  const [player, family, guardian] = ['app-page3', 'app-page2', 'app-page4'].map((one) => page.locator(one));
  await name(player!, 'Leo');
  await birthday(player!, 11);
  await player!.getByRole('button', { name: 'Continue' }).click();
  await expect(family!.getByText('Leo Ruiz', { exact: true })).toBeVisible();
  await family!.getByRole('button', { name: 'Add a parent or guardian' }).click();
  await name(guardian!, 'Ana');
  await guardian!.getByRole('textbox', { name: 'Email' }).fill('ana@people.example');
  await guardian!.getByRole('textbox', { name: 'Mobile' }).fill('07911123456');
  await birthday(guardian!, 40);
  await guardian!.getByRole('textbox', { name: 'Relationship to Leo' }).fill('Mother');
  await guardian!.getByRole('button', { name: 'Continue' }).click();
  // Two family pages can match by now, and Playwright refuses to act on an ambiguous locator. The
  // guardian's name picks the newer one.
  const second = family!.filter({ hasText: 'Ana Ruiz' });
  await expect(second.getByText('Ana Ruiz', { exact: true })).toBeVisible();
  // The mother adds the same child twice by mistake, and removes the second entry.
  await second.getByRole('button', { name: 'Add another player' }).click();
  // Locators are looked up again at each use, so last() finds the page that has just been added.
  await name(player!.last(), 'Leo');
  await birthday(player!.last(), 11);
  await player!.last().getByRole('button', { name: 'Continue' }).click();
  const twice = family!.last();
  await expect(twice.getByText('Leo Ruiz', { exact: true })).toHaveCount(2);
  await twice.getByRole('button', { name: 'Remove Leo' }).last().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await expect(twice.getByText('Leo Ruiz', { exact: true })).toHaveCount(1);
  // The mother also plays. The form already has her contact details.
  await twice.getByRole('button', { name: 'Add another player' }).click();
  const herself = player!.last();
  await name(herself, 'Ana');
  await birthday(herself, 40);
  await herself.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('button', { name: 'Yes, the same person' }).click();
  await family!.last().getByRole('button', { name: 'Continue' }).click();

  await expect(page.getByText('would like to know about Ana Ruiz')).toBeVisible();
  const named = (first: string) =>
    world.members('saltmarsh').filter((one) => world.accounts.get(one.userAccountId)?.firstName === first);
  // One record each proves that the removed entry wasn't sent, and that Ana as guardian and Ana as
  // player became one member.
  expect([named('Leo').length, named('Ana').length]).toEqual([1, 1]);
  expect(named('Leo')[0]?.guardianIds).toEqual(named('Ana').map(({ userAccountId }) => userAccountId));
});

async function name(page: Locator, first: string) {
  await page.getByRole('textbox', { name: 'First name' }).fill(first);
  await page.getByRole('textbox', { name: 'Last name' }).fill('Ruiz');
}

async function birthday(page: Locator, age: number) {
  const fields = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await fields.nth(0).selectOption('5');
  await fields.nth(1).selectOption({ index: 3 });
  // This is the year in which the person turns this age: in 2030, an age of 11 selects 2019.
  await fields.nth(2).selectOption(String(new Date().getFullYear() - age));
}
