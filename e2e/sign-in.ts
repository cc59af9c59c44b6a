import type { BrowserContext } from '@playwright/test';
import type { World } from '../apps/server/src/world';

/** Lets the pages of a context start with the login that the app keeps of a person who chose to be remembered. */
export async function rememberLogin(context: BrowserContext, world: World, name: string, club = '') {
  const { userAccountId } = world.personNamed(name);
  const details = {
    userAccountId,
    userHash: world.userHash(userAccountId),
    lastClubCode: club || (world.clubsOf(userAccountId)[0]?.club ?? ''),
    noPushTokens: true,
  };
  await context.addInitScript((kept) => {
    // Only at the first start: who logs out stays so.
    if (!location.protocol.startsWith('http') || sessionStorage.getItem('journey')) return;
    sessionStorage.setItem('journey', 'started');
    for (const [key, value] of Object.entries(kept)) localStorage.setItem(`brivel.${key}`, String(value));
  }, details);
}
