/*
 * Drives the import of contacts from the choice of a file to the people it creates, using CSV text
 * and an Excel workbook with deliberate mistakes. The tests share one path: choose a file, delete
 * what isn't a person, correct or leave out bad rows, complete the import and pick a team. The
 * outcome is read from the result message and, in the first two tests, also from the people in the
 * server's world.
 */
import { expect, test } from '../journey';
import { createWorkbook } from '../workbook';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * Each row under the headings tries one case: a valid person, an address without an @ sign, a
 * missing name, and a repetition of the first person without a mobile number. Bus stop isn't a
 * column that the import recognises, so it has to be assigned by hand.
 */
const list = `Name,Email,Mobile,Bus stop
Ada Lund,ada@list.example,07700 955101,Pier
Ben Otto,ben.list.example,07700 955102,Mill
,cleo@list.example,07700 955103,Mill
Ada Lund,ada@list.example,,Pier`;

test('an administrator imports members from a list, and corrects its mistakes first', async ({
  page,
  server,
  announced,
}) => {
  // Switching the network off further down causes messages of these kinds. The pattern is handed
  // over before the page opens, so it is in place by then.
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await page.goto('/app/manage/membersCenter');
  const tool = page.getByRole('button', { name: 'Import contacts', exact: true });
  // Without a fixed viewport, viewportSize returns null and the width counts as 0, so the test
  // takes the narrow branch.
  const isWide = (page.viewportSize()?.width ?? 0) > 600;
  if (!isWide) {
    // The table doesn't fit on a phone, so the page asks for a computer.
    await expect(page.getByRole('heading', { name: 'Please open this on a computer' })).toBeVisible();
    return expect(tool).toBeHidden();
  }

  await tool.click();
  // The wait has to begin before the click. If the event fired first, it would be missed and the
  // test would hang until its timeout.
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  const file = { name: 'members.csv', mimeType: 'text/csv', buffer: Buffer.from(list) };
  await (await choosing).setFiles(file);
  await page.getByRole('button', { name: 'Delete the row', exact: true }).click();

  const complete = page.getByRole('button', { name: 'Complete Import', exact: true });
  // The alert repeats the heading from the file, which shows that the column being assigned to
  // Notes is the unknown one.
  await page.locator('th').getByRole('button', { name: 'Please select', exact: true }).click();
  await expect(page.locator('ion-alert')).toContainText('Bus stop');
  await page.getByRole('radio', { name: 'Notes', exact: true }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // Either mistake is enough to block the import. That's why the button is checked again after the
  // address is corrected, while the missing name remains.
  await expect(page.getByText('Email column appears incorrect')).toBeVisible();
  await expect(complete).toBeDisabled();
  await page.getByRole('button', { name: 'Email, ben.list.example, not a valid email address' }).click();
  await page.locator('ion-alert input').fill('ben@list.example');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByText('We can’t add people without a name')).toBeVisible();
  await expect(complete).toBeDisabled();
  // The heading row is gone, so counting starts with the first person and row 3 is the one without
  // a name. Three rows remain, and the last repeats the first, which leads to the result of 2
  // added and 1 not added.
  await page.getByRole('button', { name: 'Delete row 3', exact: true }).click();

  // Takes the import from the complete button to the final confirmation. The network is switched
  // only once the Continue button is visible, so the steps before it still run online and only the
  // import itself meets the lost connection. It can run twice for the same file, because a failed
  // attempt leaves the corrected table in place.
  const bringIn = async (isOffline: boolean) => {
    await complete.click();
    await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
    const goOn = page.getByRole('button', { name: 'Continue', exact: true });
    await expect(goOn).toBeVisible();
    await page.context().setOffline(isOffline);
    await goOn.click();
  };
  await bringIn(true);
  await expect(page.getByText('You’re offline. Please try again')).toBeVisible();
  await page.context().setOffline(false);
  await bringIn(false);
  await expect(page.getByText('2 added, 1 not added').last()).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.locator('app-contacts-import')).toBeHidden();

  // Importing the same people again doesn't change their details.
  await tool.click();
  // The first promise is already fulfilled, so the second choice of a file needs a new one.
  const again = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  // Keeps the headings and the valid person, and adds a row with the same address under another
  // name.
  const rows = [...list.split('\n').slice(0, 2), 'Ada Twin,ada@list.example,,Pier'].join('\n');
  await (await again).setFiles({ ...file, buffer: Buffer.from(rows) });
  await page.getByRole('button', { name: 'Delete the row', exact: true }).click();
  await page.getByRole('button', { name: 'Delete the column without a label', exact: true }).click();
  await expect(page.getByText('Importing won’t update their details')).toBeVisible();

  const ben = server.world.personNamed('Ben Otto');
  // The list has 07700 955102. It is stored in international form, with +44 in place of the
  // leading 0 and without the space.
  expect(ben.mobiles).toMatchObject([{ number: '+447700955102' }]);
  // Importing people must not write to them. The filter looks only at the addresses from the list,
  // so letters to others don't disturb the check.
  expect(server.world.outbox.letters.filter(({ to }) => to.endsWith('@list.example'))).toEqual([]);
});

/**
 * Midnight in UTC keeps the date the same in whichever time zone the test runs.
 */
const day = (text: string) => new Date(`${text}T00:00:00Z`);
/**
 * The sheet has a title, an empty row, spaces around values, text in place of dates and addresses,
 * and a total at the end. One mobile number is stored as a number and has therefore lost its
 * leading 0, yet it must end up as +447700955101.
 */
const members = createWorkbook([
  ['Saltmarsh Juniors 2026/27, updated 3 Sept'],
  [],
  ['No.', 'Surname ', 'First name(s)', 'D.O.B.', undefined, 'Email address', 'Mobile no.', 'Paid?'],
  [1, 'Lund', 'Ada', day('2014-05-12'), undefined, 'ada@list.example', 7_700_955_101, 'Y'],
  [2, 'Otto', 'Ben', '3.4.14', undefined, ' ben@list.example ', '07700 955102', 'n'],
  [3, 'Cruz', 'Cleo', 'tbc', undefined, 'cleo at list.example', '07700 955103', 'Y'],
  [undefined, 'Total', 3],
]);

test('an administrator imports a messy Excel list, and then adds the rows that were left out', async ({
  page,
  server,
}) => {
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'The table needs a wide window.');
  await page.goto('/app/manage/membersCenter');
  await page.getByRole('button', { name: 'Import contacts', exact: true }).click();
  const choose = async (name: string, buffer: Buffer) => {
    const choosing = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
    // With an empty type, only the file's name and content can tell a CSV file from a workbook.
    await (await choosing).setFiles({ name, mimeType: '', buffer });
  };
  // A list that has nothing to do with members is read first. Going back from it must allow
  // another choice, and the workbook is then imported on the same page.
  await choose('shopping.csv', Buffer.from('Oranges,12\nSquash,3'));
  const table = page.locator('app-contacts-import');
  await expect(table).toContainText('Oranges');
  await table.getByRole('button', { name: 'Back', exact: true }).click();
  await choose('members.xlsx', members);
  await page.getByRole('button', { name: 'Delete the 2 rows', exact: true }).click();
  await page.getByRole('button', { name: 'Delete 2 columns without a label', exact: true }).click();
  // One of these rows has words in place of an email address, and the other is the total. Without
  // them, the two good rows can be imported, hence 2 added and 2 not added.
  await page.getByRole('button', { name: 'Leave 2 rows out for now', exact: true }).click();
  await page.getByRole('button', { name: 'Complete Import', exact: true }).click();
  await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await expect(page.getByText('2 added, 2 not added').last()).toBeVisible();
  await expect(page.locator('ion-alert')).toContainText('Cleo Cruz');

  await page.getByRole('button', { name: 'See the others', exact: true }).click();
  await page.getByRole('button', { name: /^Email, cleo at list.example/ }).click();
  await page.locator('ion-alert input').fill('cleo@list.example');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The table now holds only the rows that were left out, so its row 2 is the total and not the
  // second person of the workbook.
  await page.getByRole('button', { name: 'Delete row 2', exact: true }).click();
  await page.getByRole('button', { name: 'Complete Import', exact: true }).click();
  await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await expect(page.locator('app-contacts-import')).toBeHidden();
  const [ada, ben, cleo] = ['Ada Lund', 'Ben Otto', 'Cleo Cruz'].map((name) =>
    server.world.personNamed(name),
  );
  // A date cell and a typed date end in the same form. The text 3.4.14 is read with the day first
  // and becomes 03/04/2014, while tbc isn't a date and leaves the field empty.
  expect([ada?.dob, ben?.dob, cleo?.dob]).toEqual(['12/05/2014', '03/04/2014', '']);
  expect(ada?.mobiles).toMatchObject([{ number: '+447700955101' }]);
});

test('an administrator stops an import, and sees who may still be added', async ({ page, server }) => {
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'The table needs a wide window.');
  await page.goto('/app/manage/membersCenter');
  await page.getByRole('button', { name: 'Import contacts', exact: true }).click();
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  const buffer = Buffer.from('Name,Email\nAda Lund,ada@list.example\nBen Otto,ben@list.example');
  await (await choosing).setFiles({ name: 'members.csv', mimeType: 'text/csv', buffer });
  await page.getByRole('button', { name: 'Delete the row', exact: true }).click();
  await page.getByRole('button', { name: 'Complete Import', exact: true }).click();
  await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
  // The answer is held back for 30 seconds, so the import is stopped while a request is still
  // open. Nobody counts as added, but the result has to admit that one person's outcome isn't
  // known. The delay must be set before Continue starts the requests.
  server.trouble('inviteUser', { delay: 30_000 });
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  const result = page.locator('ion-alert');
  await expect(result).toContainText('0 added, 2 not added');
  await expect(result).toContainText('Ada Lund');
  await expect(result).toContainText('We don’t know yet if this person was added');
});
