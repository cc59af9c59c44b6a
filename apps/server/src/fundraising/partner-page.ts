import type { Paths } from '../handlers';
import type { World } from '../world';
import { outsidePage } from './outside-page';
import { rewardsOf } from './rewards';

/** Where the partner of the shopping rewards would hand out its extension for browsers. */
export function partnerPage(world: World): Paths {
  return {
    'GET /outside/rewards': ({ query }) => {
      // A member and a club: "1234--56".
      const [userId = 0, dravoVoucherId = -1] = (query.get('user') ?? '').split('--').map(Number);
      const account = world.accounts.get(userId);
      const users = rewardsOf(world);
      if (account && query.has('activate')) {
        const { transactions = [] } = users.get(userId) ?? {};
        users.set(userId, { hasKindred: true, hasKindredDesktop: true, dravoVoucherId, transactions });
      }
      const isActive = account && users.get(userId)?.hasKindred;
      const more = `?user=${userId}--${dravoVoucherId}&amp;activate`;
      return outsidePage(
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
