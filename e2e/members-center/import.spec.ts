import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const list = `Name,Email,Mobile,Bus stop
Ada Lund,ada@list.example,07700 955101,Pier
Ben Otto,ben.list.example,07700 955102,Mill
Ada Lund,ada@list.example,,Pier`;

test('brings a list into the club, with its broken rows mended', async ({ page, server }) => {
  await page.goto('/app/manage/membersCenter');
  const tool = page.getByRole('button', { name: 'Import contacts', exact: true });
  const isWide = (page.viewportSize()?.width ?? 0) > 600;
  if (!isWide) {
    // A phone has no room for the table, and says so.
    await expect(page.getByRole('heading', { name: 'Please open this on a computer' })).toBeVisible();
    return expect(tool).toBeHidden();
  }
  await tool.click();
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  const file = { name: 'members.csv', mimeType: 'text/csv', buffer: Buffer.from(list) };
  await (await choosing).setFiles(file);
  await page.getByRole('button', { name: 'Delete the row', exact: true }).click();

  const complete = page.getByRole('button', { name: 'Complete Import', exact: true });
  await page.locator('th').getByRole('button', { name: 'Please select', exact: true }).click();
  await page.getByRole('radio', { name: 'Notes', exact: true }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByText('Email column appears incorrect')).toBeVisible();
  await expect(complete).toBeDisabled();
  await page.getByRole('button', { name: 'Email, ben.list.example, no valid e-mail address' }).click();
  await page.locator('ion-alert input').fill('ben@list.example');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();

  await complete.click();
  await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await expect(page.getByText('2 added, 1 not').last()).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.locator('app-contacts-import')).toBeHidden();

  const ben = server.world.personNamed('Ben Otto');
  expect(ben.mobiles).toMatchObject([{ number: '+447700955102' }]);
  expect(server.world.outbox.letters.filter(({ to }) => to.endsWith('@list.example'))).toEqual([]);
});
