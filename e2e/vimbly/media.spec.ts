import sharp from 'sharp';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('a photo is uploaded, named, tagged and cut out, and found again by its tag', async ({
  page,
  server,
}) => {
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#2a7' } });
  const file = { name: 'save.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() };
  // She is quicker with the name than the server with a place for the file.
  server.trouble('initUpload', { delay: 1500 });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library.locator('input[type=file]').setInputFiles(file);

  const tools = page.locator('app-media-tools');
  await expect(tools.getByRole('img', { name: 'save.png' })).toBeVisible();
  await tools.getByRole('textbox', { name: 'Name' }).fill('What a save.png');
  await tools.getByRole('button', { name: 'Tags', exact: true }).click();
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Remove background' }).click();
  await expect(tools.getByText('Being prepared')).toBeVisible();
  await expect(tools.getByText('Being prepared')).toBeHidden();
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Done' }).click();

  await library.getByRole('button', { name: 'Filter' }).click();
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(library.getByRole('button', { name: 'What a save.png', exact: true })).toHaveCount(2);
});
