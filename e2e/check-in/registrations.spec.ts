/*
 * Uploads a governing body's list of members as a CSV file and checks the outcome in two places:
 * the messages on the page, and the member's settings on the server.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator marks the members who are registered with the governing body', async ({
  page,
  server,
  isMobile,
}) => {
  test.skip(isMobile, 'The table of members needs a wide window.');
  const list = 'Name,Number\n"Haddad, Noor",GB-77\n"Doe, Jane",GB-79\n';
  await page.goto('/app/manage/membersCenter');
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.getByText('Upload governing body registrations', { exact: true }).click();
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Upload Excel / CSV File', exact: true }).click();
  await (await choosing).setFiles({ name: 'list.csv', mimeType: 'text/csv', buffer: Buffer.from(list) });
  // The list has two rows, and one of them belongs to a member: GB-77 is the update that is
  // counted here, and GB-79 becomes the failed match below.
  await page.getByRole('button', { name: 'Update 1 members(s)', exact: true }).click();
  await expect(page.getByText('Registered', { exact: true })).toBeVisible();
  await expect(page.getByRole('button', { name: '1 failed matches', exact: true })).toBeVisible();
  const { brivelSettings } = server.world.personNamed('Noor Haddad');
  expect(brivelSettings).toMatchObject({ ngbRegistration: true, ngbMembershipId: 'GB-77' });
});
