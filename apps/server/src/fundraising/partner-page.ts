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
      const users = rewardsUsersOf(world);
      const existingUser = users.get(userId);
      const isMember = world.clubsOf(userId).some((club) => club.dravoVoucherId === dravoVoucherId);
      // Anybody can open this page with the id of any member. So it can’t change the club for which a member already
      // collects rewards.
      const canActivate = existingUser?.hasKindred || isMember;
      if (query.has('activate') && canActivate) {
        const user = existingUser ?? { dravoVoucherId, transactions: [] };
        users.set(userId, { ...user, hasKindred: true, hasKindredDesktop: true });
      }

      const isActive = world.accounts.has(userId) && users.get(userId)?.hasKindred;
      const activationLink = `<a href="?user=${userId}--${dravoVoucherId}&amp;activate">Add the extension to this browser</a>`;
      return externalPage(
        'BrivelRewards',
        'The local server stands in for the partner of the shopping rewards.',
        [isActive ? 'The extension is active. You can close this window.' : activationLink],
      );
    },
  };
}
