import type { Paths } from '../handlers';
import type { World } from '../world';
import { externalPage } from './outside-page';
import { rewardsUsersOf } from './rewards';

/** Stands in for the partner’s page on which members add the browser extension for rewards. */
export function partnerPage(world: World): Paths {
  return {
    'GET /outside/rewards': ({ query }) => {
      // The ids of a member and a club, such as "1234--56".
      const [userId = 0, dravoVoucherId = -1] = (query.get('user') ?? '').split('--').map(Number);
      const account = world.accounts.get(userId);
      const users = rewardsUsersOf(world);
      // Anybody can open this page with any number. So a member’s existing choice of a club can’t be changed here.
      const known = users.get(userId);
      const isTheirs = world.clubsOf(userId).some((club) => club.dravoVoucherId === dravoVoucherId);
      if (query.has('activate') && (known?.hasKindred || isTheirs)) {
        const shopper = known ?? { dravoVoucherId, transactions: [] };
        users.set(userId, { ...shopper, hasKindred: true, hasKindredDesktop: true });
      }
      const isActive = account && users.get(userId)?.hasKindred;
      const more = `?user=${userId}--${dravoVoucherId}&amp;activate`;
      return externalPage(
        'BrivelRewards',
        'The local server stands in for the partner of the shopping rewards.',
        [
          isActive
            ? 'The extension is active. You can close this window.'
            : `<a href="${more}">Add the extension to this browser</a>`,
        ],
      );
    },
  };
}
