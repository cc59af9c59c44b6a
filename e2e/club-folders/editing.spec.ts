/*
 * Changes a club's folders as an administrator: creating, uploading, moving, renaming and
 * deleting. Refused or slow answers are arranged on the server before the click that sends the
 * request, and a second attempt then has to succeed. Where a colleague gets in first, the test
 * removes the record from the server's own data, so that the page still shows something the server
 * no longer has. Later steps often build on what earlier ones left behind, so their order matters.
 */
import type { Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import { foldersOf } from '../../apps/server/src/club-folders/folders';
import { createPdf } from '../../apps/server/src/demo/pdf';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * Ionic keeps earlier pages in the document and hides them with ion-page-hidden. Without this
 * filter, an entry of the same name on a page underneath could match.
 */
const entry = (page: Page, name: string) =>
  page.locator('.ion-page:not(.ion-page-hidden) > ion-nav app-folder-entry:visible', {
    has: page.getByText(name, { exact: true }),
  });
const open = (page: Page, name: string) => entry(page, name).getByRole('button').first().click();
const more = async (page: Page, name: string, action: string) => {
  await entry(page, name).getByRole('button', { name: 'More about' }).click();
  await page.locator('app-file-menu-popover').getByText(action).click();
};
const back = (page: Page) => page.getByRole('button', { name: 'Back', exact: true }).click();

test('an administrator creates a folder for the committee, and adds files', async ({
  page,
  pageOf,
  server,
}) => {
  // The name has to come back unchanged in the dialog and in the title, so its dots, tags and
  // emoji may be neither removed nor rendered.
  const name = '../<b>Rain</b> 🌧';
  await page.goto('/app/club/documents');
  await page.getByRole('button', { name: 'Add a file or folder' }).click();
  await page.getByText('Create folder').click();
  const dialog = page.locator('app-create-folder');
  await dialog.getByLabel('Name').fill(name);
  await dialog.getByRole('checkbox', { name: 'Committee', exact: true }).click();
  // The two refusals hit different clicks. The first click fails at addFolder, and nothing is
  // created. The second creates the folder but fails at updateFolder, which leaves it open to
  // everybody until the lock is tried again.
  server.trouble('addFolder', { refuse: 'Not now' });
  server.trouble('updateFolder', { refuse: 'Not today' });
  await dialog.getByRole('button', { name: 'Create folder' }).click();
  // The dialog opens again with everything that was entered, and shows the error.
  const reason = page.locator('ion-toast', { hasText: 'Not now' });
  await expect(reason.getByRole('button', { name: 'Ok' })).toBeVisible();
  await dialog.getByRole('button', { name: 'Create folder' }).click();
  const stillOpen = page.getByRole('alertdialog', { name: 'The folder isn’t locked yet' });
  await expect(stillOpen).toContainText(`We created “${name}”, but everybody in the club can still open it.`);
  await stillOpen.getByRole('button', { name: 'Try again' }).click();
  await open(page, name);
  await expect(page.locator('app-club-folders:visible h1').last()).toHaveText(name);

  const document = createPdf('Rain', ['We play on.']);
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: 'Add file' }).click(),
  ]);
  await chooser.setFiles([
    { name: '../../<i>Rain plan.pdf', mimeType: 'application/pdf', buffer: document },
    {
      name: 'The cup.mp4',
      mimeType: 'video/mp4',
      buffer: readFileSync('apps/server/src/demo/films/cup.mp4'),
    },
  ]);
  // The path, the angle brackets and the extension of the uploaded name are gone in the list, but
  // the i from between the brackets stays.
  await expect(entry(page, 'iRain plan')).toBeVisible();
  await open(page, 'The cup');
  const video = page.locator('app-video-player video');
  // At a readyState of 1, the browser knows just the film's length and size. From 2 on, it has
  // data for the current position, so it can read the film itself.
  await expect.poll(() => video.evaluate((film: HTMLVideoElement) => film.readyState)).toBeGreaterThan(1);

  const player = await pageOf('Wren Ito', 'saltmarsh');
  await player.goto('/app/club/documents');
  await expect(entry(player, name).getByRole('button')).toBeDisabled();
});

test('an administrator moves a document, and deletes the empty folder', async ({ page, server }) => {
  await page.goto('/app/club/documents');
  await more(page, 'How to find us', 'Move to a folder');
  const walk = page.locator('app-move-to-folder');
  // The document already lies in the folder where the walk starts, so there is nowhere to move it
  // yet.
  await expect(walk.getByRole('button', { name: 'Move Here' })).toBeDisabled();
  await walk.getByText('Old forms').click();
  await walk.getByRole('button', { name: 'Move Here' }).click();
  await expect(entry(page, 'How to find us')).toBeHidden();

  const question = page.getByRole('alertdialog');
  await more(page, 'Old forms', 'Delete');
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByText('File(s) found!')).toBeVisible();
  await question.getByRole('button', { name: 'Ok' }).click();

  await more(page, 'Old forms', 'Rename');
  server.trouble('updateFolder', { refuse: 'Not today' });
  await question.getByRole('textbox').fill('Older forms');
  await question.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Not today')).toBeVisible();
  await expect(question.getByRole('textbox')).toHaveValue('Older forms');
  await question.getByRole('button', { name: 'Save' }).click();
  await open(page, 'Older forms');
  await more(page, 'How to find us', 'Delete');
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByText('This folder is empty')).toBeVisible();
  await back(page);
  await more(page, 'Older forms', 'Delete');
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(entry(page, 'Older forms')).toBeHidden();

  // Another administrator deletes the document first.
  await entry(page, 'Winter pitch rota').getByRole('button', { name: 'More about' }).click();
  const { sessions } = foldersOf(server.world);
  // Deleting the current entry of a Map doesn't disturb the loop. The menu was opened before this,
  // so the Delete below is for a document that is already gone, and its entry still has to
  // disappear.
  for (const [id, { title }] of sessions) {
    if (title === 'Winter pitch rota') {
      sessions.delete(id);
    }
  }
  await page.locator('app-file-menu-popover').getByText('Delete').click();
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(entry(page, 'Winter pitch rota')).toBeHidden();
});

test('an administrator who moves a file out of a locked folder has to confirm that more people will see it', async ({
  page,
  server,
}) => {
  await page.goto('/app/club/documents');
  await open(page, 'Committee');
  const move = async (to: string) => {
    await more(page, 'Budget', 'Move to a folder');
    const walk = page.locator('app-move-to-folder');
    // The walk starts in Committee, where the file lies, so one step back leads to the list that
    // contains both targets.
    await walk.getByRole('button', { name: 'Back', exact: true }).click();
    await walk.locator('ion-item', { hasText: to }).click();
    await walk.getByRole('button', { name: 'Move Here' }).click();
  };
  const question = page.getByRole('alertdialog', { name: 'More people will be able to see this' });
  await move('Policies');
  await expect(question).toContainText(
    'only Committee can open “Budget”. If you move it, everybody in the club will be able to.',
  );
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Cancelling may not send a request. The file stays in Committee, and the second move relies on
  // that.
  expect(server.received('moveFolderFile')).toHaveLength(0);
  await move('Seniors');
  // Seniors is locked too, but to other people, so the question is still needed and names them
  // instead of the whole club.
  await expect(question).toContainText('If you move it, Seniors will be able to.');
  await question.getByRole('button', { name: 'Move anyway' }).click();
  await expect(entry(page, 'Budget')).toBeHidden();
});

test('an administrator can upload a refused file again while using other folders', async ({
  page,
  server,
}) => {
  await page.goto('/app/club/documents');
  await open(page, 'Old forms');
  await expect(page.getByText('This folder is empty')).toBeVisible();
  server.trouble('folderAttachments', { refuse: 'The cupboard is full' });
  // The first upload gets the refusal and the second gets the delay. Those two seconds leave time
  // to go back to the other folders while the upload is still running.
  server.trouble('folderAttachments', { delay: 2000 });
  const buffer = createPdf('Rain', ['We play on.']);
  const drop = async () => {
    // The DataTransfer has to exist in the browser, so it is made there and kept as a handle. The
    // bytes cross over as a plain array of numbers and become a Uint8Array again.
    const dropped = await page.evaluateHandle(
      (bytes) => {
        const transfer = new DataTransfer();
        transfer.items.add(new File([new Uint8Array(bytes)], 'Rain.pdf', { type: 'application/pdf' }));
        return transfer;
      },
      [...buffer],
    );
    await page.locator('.folder-i-content:visible').last().dispatchEvent('drop', { dataTransfer: dropped });
  };
  await drop();

  const panel = page.locator('app-upload-panel');
  await expect(panel).toContainText('The cupboard is full');
  await panel.getByRole('button', { name: 'Try again' }).click();
  await back(page);
  await expect(entry(page, 'Coaching')).toBeVisible();
  await expect(panel).toBeHidden();
  await open(page, 'Old forms');
  await expect(entry(page, 'Rain')).toBeVisible();

  // A colleague has just deleted the folder.
  const { folders } = foldersOf(server.world);
  for (const [id, { folderName }] of folders) {
    if (folderName === 'Old forms') {
      folders.delete(id);
    }
  }
  await drop();
  await expect(page.getByText('We can’t find this folder')).toBeVisible();
});

test('an administrator uploads a Word document and a list of members', async ({ page }) => {
  await page.goto('/app/club/documents');
  await page.locator('app-folder-entry', { hasText: 'Policies' }).getByRole('button').first().click();
  await expect(page.getByRole('heading', { name: 'Policies' }).last()).toBeVisible();
  // This fills the file input directly, without a file chooser. Folder pages are stacked, so the
  // last input belongs to the folder that was just opened.
  await page
    .locator('app-club-folders input[type=file]')
    .last()
    .setInputFiles([
      {
        name: 'Minutes of May.docx',
        mimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
        buffer: Buffer.from('PK\u0003\u0004'),
      },
      // Windows takes a CSV file for an Excel file.
      { name: 'Members.csv', mimeType: 'application/vnd.ms-excel', buffer: Buffer.from('Name\r\nNoor') },
    ]);
  await expect(page.locator('app-folder-entry', { hasText: 'Minutes of May' })).toContainText('DOC');
  // The type that was sent says Excel, so the label CSV can't come from the type alone.
  await expect(page.locator('app-folder-entry', { hasText: 'Members' })).toContainText('CSV');
});
