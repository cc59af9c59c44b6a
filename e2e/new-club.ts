import { localCaptchaToken } from '@common/captcha-token';
import type { Page } from '@playwright/test';
import { actionsAndAttributesOf, storeUserAction } from '../apps/server/src/sign-up/marks';
import { newClubPaths } from '../apps/server/src/sign-up/new-clubs';
import type { World } from '../apps/server/src/world';

/** Creates a club with one team. Marta López is its administrator, and Sian Webb a player. Returns the club's code. */
export async function createClub(world: World): Promise<string> {
  const club = await registerClub(world);
  const marta = world.personNamed('Marta López');
  Object.assign(marta, { gender: 'FEMALE', dob: '12/06/1984' });
  // Mark the payments menu as seen, because it would open by itself on Marta's first day.
  storeUserAction(world, marta.userAccountId, 'openedQuickLinksDayOne');
  addPlayer(world, club);
  markTourAsStarted(world, club);
  return club;
}

/** Sends the same form as people do when they create a club in the app. Returns the club's code. */
async function registerClub(world: World): Promise<string> {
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
  const createClubHandler = newClubPaths(world)['POST /brivel/Club/Create.do'];
  const request = { query, fields: {}, userId: 0 } as Parameters<NonNullable<typeof createClubHandler>>[0];
  const response = await createClubHandler?.(request);
  const { newClubBean } = response as { newClubBean: { club: string } };
  return newClubBean.club;
}

function addPlayer(world: World, club: string): void {
  const sian = world.addAccount({ firstName: 'Sian', lastName: 'Webb', email: 'sian@mail.example' });
  sian.registered = Date.now();
  const team = world.teamsOf(club).find(({ kind }) => kind === 'team');
  if (team) {
    const member = world.joinClub(club, sian.userAccountId);
    world.assignToTeam(member, team.teamId, 'Player');
  }
}

/** Marks the tour of the app as started. Otherwise, it would open by itself and cover the page. */
export function markTourAsStarted(world: World, club: string): void {
  const { dravoVoucherId } = world.clubs.get(club)!;
  const now = Date.now();
  for (const { userAccountId } of world.members(club)) {
    const attributeId = world.nextId('attribute');
    actionsAndAttributesOf(world).attributes.set(attributeId, {
      attributeId,
      userAccountId,
      dravoVoucherId,
      name: 'onBoardingSlidesProgress',
      value: 'members',
      created: now,
      edited: now,
    });
  }
}

/** On the first day of a new club, the payments menu opens by itself. This closes it each time. */
export async function closePaymentsMenuWheneverItOpens({ page }: { page: Page }): Promise<void> {
  const payments = page.locator('app-payment-request');
  const closeButton = payments.getByRole('button', { name: /^(Close|Cerrar)$/ });
  await page.addLocatorHandler(payments, () => closeButton.click());
}
