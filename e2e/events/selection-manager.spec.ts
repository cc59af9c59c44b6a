/*
 * Tests the screen where players are moved between the teams of a club, with one column for each
 * team. `open` reaches it through the menu, other tests go straight to its address, and `show`
 * then picks the two teams in the filter. A move passes through three stages: it is chosen, then
 * confirmed as an unsaved change in the page, and only then sent to the server by saving. The
 * tests use `server.trouble` to make requests fail or arrive late, and it has to be called before
 * the request in question.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

// The selection manager loads the whole calendar and the members of many teams, so these tests need more time.
test.slow();

const late = { timeout: 30_000 };
/**
 * Finds a column by the exact team name inside it. The locator is evaluated at each use, so it can
 * be created before the column exists.
 */
const column = (page: Page, team: string) =>
  page.locator('app-selection-column', { has: page.getByText(team, { exact: true }) });

async function open(page: Page, isMobile: boolean): Promise<void> {
  await page.goto('/app/events');
  // The menu only has this entry when the app knows which teams the person manages.
  await expect(async () => {
    // Escape closes a menu that an earlier attempt may have left open, so each attempt starts from
    // the same state. The short timeouts below make a failed attempt end quickly and let `toPass`
    // start again.
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'More', exact: true }).press('Enter', { timeout: 3000 });
    await page.getByText('Selection manager', { exact: true }).click({ timeout: 3000 });
  }).toPass();
  await show(page, isMobile);
}

/**
 * Chooses both teams in the filter and applies it. On a phone, it first has to get past an extra
 * screen. Callers must already be on the selection manager.
 */
async function show(page: Page, isMobile: boolean): Promise<void> {
  if (isMobile) {
    await page.getByText('Selection Manager Mobile', { exact: true }).click();
  }
  const filter = page.locator('app-match-filter');
  // The space at the start and the $ at the end mean that some text comes before the team's name
  // and nothing follows it.
  for (const team of [/ Men’s 1sts$/, / Men’s 2nds$/]) {
    const box = filter.getByRole('checkbox', { name: team });
    await expect(async () => {
      // Click only if the box is still empty. The block may run more than once, and a second click
      // would clear a box that the first one had ticked.
      if (!(await box.isChecked())) {
        await box.click({ timeout: 3000 });
      }
      await expect(box).toBeChecked({ timeout: 3000 });
    }).toPass();
  }
  await filter.getByRole('button', { name: 'Apply', exact: true }).click();
}

test('an administrator moves a player up into another team, and tries again when saving fails', async ({
  page,
  server,
  isMobile,
}) => {
  await open(page, isMobile);
  const [from, to] = [column(page, 'Men’s 2nds'), column(page, 'Men’s 1sts')];
  if (isMobile) {
    // On a phone, the match covers the list of teams. Go back to the list.
    await to.getByRole('button').first().click();
    await expect(page.getByRole('heading', { name: 'Match', exact: true })).toBeVisible();
    await page.goBack();
  }
  const player = from.getByRole('button', { name: 'Benedict Diallo' }).first();
  await player.click();
  await page.getByRole('button', { name: 'Change selections', exact: true }).click();
  await to.getByRole('button', { name: /^Select for Men’s 1sts/ }).click();
  await page.getByRole('button', { name: 'Confirm changes', exact: true }).click();
  await expect(to.getByText('Not saved', { exact: true })).toBeInViewport();
  // Confirming only records the move in the page. Nothing may reach the server before the
  // administrator saves.
  expect(server.received('selectForEvent')).toHaveLength(0);

  // There are unsaved changes, so the app asks for confirmation before the administrator leaves.
  await page.goBack();
  await expect(page.getByText('Unsaved Changes', { exact: true })).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // Start waiting for the dialog before the reload causes it, otherwise the event could be missed.
  const asked = page.waitForEvent('dialog');
  // The timer lets `evaluate` return before the reload begins. Without it, the call would be
  // waiting on a page that is held up by its own dialog.
  await page.evaluate(() => setTimeout(() => location.reload()));
  // Dismissing the dialog cancels the reload, so the unsaved move is still there for the steps
  // below.
  await (await asked).dismiss();

  // If the server refuses a change, it stays in the list, and the administrator can try again.
  server.trouble('selectForEvent', { refuse: 'Not now' });
  await page.getByRole('button', { name: 'Review', exact: true }).click();
  await expect(page.getByText('Players will hear of these changes as soon as you save them.')).toBeVisible();
  await page.getByRole('button', { name: 'Save 1 change', exact: true }).click();
  await expect(page.getByRole('img', { name: 'Not saved' })).toBeVisible(late);
  // The same button saves the same change again. This time it goes through, so the move needn't be
  // chosen a second time.
  await page.getByRole('button', { name: 'Save 1 change', exact: true }).click();
  await page.getByRole('button', { name: 'Carry on picking', exact: true }).click();
  await expect(to.getByText('Not saved', { exact: true })).toBeHidden();
  const id = server.world.personNamed('Benedict Diallo').userAccountId;
  // The first request was refused, so the test looks at the latest one, which must still name the
  // right player.
  expect(server.received('selectForEvent').at(-1)?.fields).toMatchObject({ targetUserAccountId: id });
});

test('an administrator tries again when the players of a match can’t be loaded', async ({
  page,
  server,
  isMobile,
}) => {
  // The refusal is set up before the page opens, because the players are requested while the
  // screen loads.
  server.trouble('eventFixturesUsers', { refuse: 'Not today' });
  await page.goto('/app/manage/selectionManager');
  await show(page, isMobile);
  const team = column(page, 'Men’s 2nds');
  await team.getByRole('button', { name: 'Try again' }).click();
  await expect(team.getByRole('button', { name: 'Benedict Diallo' }).first()).toBeVisible();
});

test('a manager sees the available players first, even if the club’s members load slowly @wide', async ({
  pageOf,
  server,
  isMobile,
}) => {
  test.skip(isMobile, 'On a phone, the manager first chooses teams. By then, the members have loaded.');
  // The delay must be in place before the app starts for this person. The players have to show
  // while the address book is still on its way.
  server.trouble('syncAddressBook', { delay: 5000 });
  const page = await pageOf('Mateusz Łuczak', 'saltmarsh');
  await page.goto('/app/manage/selectionManager');
  const team = column(page, 'Men’s 2nds');
  await expect(team.getByRole('button', { name: 'Benedict Diallo' }).first()).toBeInViewport(late);
  // The heading must be in view together with the player, without any scrolling.
  await expect(team.getByRole('heading', { name: 'Available 7' })).toBeInViewport();
});

test('an administrator is asked before a move is lost, and moves two players at once @wide', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/manage/selectionManager');
  await show(page, isMobile);
  const [from, to] = [column(page, 'Men’s 2nds'), column(page, 'Men’s 1sts')];
  const select = to.getByRole('button', { name: /^Select for Men’s 1sts/ });
  await from.getByRole('button', { name: 'Benedict Diallo' }).first().click();
  await page.getByRole('button', { name: 'Change selections', exact: true }).click();
  await select.click();
  await page.getByRole('button', { name: 'Back', exact: true }).first().click();
  // Cancel keeps the move that has been chosen but not confirmed. The next click on a player must
  // therefore bring up the question again, and only "Leave" gives up the move.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  // A button with aria-pressed=false is a player who isn't chosen yet. Clicking one adds a second
  // player to the first, which the heading "2 players" confirms.
  await from.locator('button[aria-pressed=false]').first().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await expect(page.getByRole('heading', { name: '2 players' })).toBeVisible();
  await select.click();
  await page.locator('app-multi-select').getByRole('button', { name: 'Confirm changes' }).click();
  // One confirmation must mark both players, so there are two labels, not one for the pair.
  await expect(to.getByText('Not saved', { exact: true })).toHaveCount(2);
  await expect(select).toBeHidden();
});
