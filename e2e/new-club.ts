import { localCaptchaToken } from '@common/captcha-token';
import type { Page } from '@playwright/test';
import { actionsAndAttributesOf, storeUserAction } from '../apps/server/src/sign-up/marks';
import { newClubPaths } from '../apps/server/src/sign-up/new-clubs';
import type { World } from '../apps/server/src/world';

/** Creates a club with one team. Marta López is its administrator, and Sian Webb a player. Returns the club's code. */
export async function createClub(world: World): Promise<string> {
  const query = new URLSearchParams({
    uuid: crypto.randomUUID(),
    recaptchaToken: localCaptchaToken('PushCreateClub'),
    title: 'Little Marlow FC',
    club: 'littlemarlowfc',
    teamName: 'Under 12s',
    email: 'marta@mail.example',
    firstName: 'Marta',
    lastName: 'López',
    countryCode: 'GB',
    timezone: 'Europe/London',
    sportCodeId: '1001',
  });
  const create = newClubPaths(world)['POST /brivel/Club/Create.do'];
  const answer = await create?.({ query, fields: {}, userId: 0 } as Parameters<typeof create>[0]);
  const { club } = (answer as { newClubBean: { club: string } }).newClubBean;
  const marta = world.personNamed('Marta López');
  Object.assign(marta, { gender: 'FEMALE', dob: '12/06/1984' });
  const sian = world.addAccount({ firstName: 'Sian', lastName: 'Webb', email: 'sian@mail.example' });
  sian.registered = Date.now();
  const [team] = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  if (team) {
    world.assignToTeam(world.joinClub(club, sian.userAccountId), team.teamId, 'Player');
  }
  // Mark the payments menu as seen, because it would open by itself on Marta's first day.
  storeUserAction(world, marta.userAccountId, 'openedQuickLinksDayOne');
  markTourAsStarted(world, club);
  return club;
}

/** Marks the tour of the app as started. Otherwise, it would open by itself and cover the page. */
export function markTourAsStarted(world: World, club: string): void {
  const { dravoVoucherId } = world.clubs.get(club)!;
  const now = Date.now();
  for (const { userAccountId } of world.members(club)) {
    const attributeId = world.nextId('attribute');
    const row = { attributeId, userAccountId, dravoVoucherId, created: now, edited: now };
    actionsAndAttributesOf(world).attributes.set(attributeId, {
      ...row,
      name: 'onBoardingSlidesProgress',
      value: 'members',
    });
  }
}

/** On the first day of a new club, the payments menu opens by itself. This closes it each time. */
export async function closePaymentsMenuWheneverItOpens({ page }: { page: Page }): Promise<void> {
  const payments = page.locator('app-payment-request');
  const close = payments.getByRole('button', { name: /^(Close|Cerrar)$/ });
  await page.addLocatorHandler(payments, () => close.click());
}
