import type { EventFixture } from '@common/wire/events';
import { eventsOf } from '../../apps/server/src/events/state';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

/** A match of the coach's team: the last one that was played, or the next. */
function matchOf(world: World, isPlayed: boolean): EventFixture {
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters');
  const matches = [...eventsOf(world)('saltmarsh').values()]
    .filter(
      ({ eventType, cancelledDate }) => eventType === 'Fixture' && !(cancelledDate && cancelledDate > 0),
    )
    .filter(({ contactLabelIds }) => team && contactLabelIds.includes(team.teamId))
    .sort((one, other) => one.startDate - other.startDate);
  const found = isPlayed
    ? matches.filter(({ homeScore }) => !!homeScore).at(-1)
    : matches.find(({ startDate }) => startDate > Date.now());
  if (!found) throw new Error('The team has no such match');
  return found;
}

test('shares a picture of the result from the match’s page', async ({ page, server, isMobile }) => {
  // What another app would get.
  await page.addInitScript(() => {
    const shared: string[] = [];
    Object.assign(window, { shared });
    navigator.canShare = () => true;
    navigator.share = async ({ files = [] } = {}) => void shared.push(`${files[0]?.type} ${files[0]?.size}`);
  });
  const match = matchOf(server.world, true);
  await page.goto(`/app/events/open/${match.eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Make a post').click();

  const chooser = page.locator('app-vimbly-template-chooser');
  await expect(chooser.locator('.now app-still-poster')).toContainText(
    match.opponent.toUpperCase().slice(0, 5),
  );
  await chooser.getByRole('button', { name: 'Result' }).click();

  const builder = page.locator('app-vimbly-builder');
  await builder.locator('ion-segment-button', { hasText: 'Picture' }).click();
  await builder.getByRole('button', { name: 'Generate' }).click();
  await page.locator('ion-alert').getByRole('button').click({ timeout: 30_000 });

  const preview = page.locator('app-vimbly-preview');
  await expect(preview.getByText(`vs ${match.opponent}`)).toBeVisible();
  await preview.getByRole('button', { name: 'Instagram', exact: true }).click();
  await preview.getByRole('textbox').fill('@otters');
  await preview.getByRole('button', { name: 'Done' }).click();
  if (isMobile) {
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await preview.getByRole('button', { name: 'Share', exact: true }).click();
    await expect.poll(() => page.evaluate('shared[0]')).toMatch(/^image\/png \d{5,}/);
  } else {
    await preview.getByRole('button', { name: 'Download' }).click();
    const download = page.waitForEvent('download');
    await page.getByRole('link', { name: 'Click to download' }).click();
    expect((await download).suggestedFilename()).toMatch(/\.png$/);
  }

  await preview.getByRole('button', { name: 'Close' }).click();
  await expect
    .poll(() => server.received('saveVimblyPost').at(-1))
    .toMatchObject({
      fields: { vimblyPost: { socialHandles: { instagram: { onOff: true, detail: '@otters' } } } },
    });
});
