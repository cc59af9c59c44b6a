import { File, type Paths } from '../handlers';
import type { World } from '../world';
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
      return new File(
        'text/html',
        `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>BrivelRewards</title>
    <link rel="icon" href="data:," />
    <link rel="stylesheet" href="/outbox/look/tokens.css" />
    <link rel="stylesheet" href="/outbox/look/parts.css" />
    <link rel="stylesheet" href="/outbox/page.css" />
  </head>
  <body>
    <header>
      <h1>BrivelRewards</h1>
      <p>The local server stands in for the partner of the shopping rewards.</p>
    </header>
    <main><ol><li class="card">${
      isActive
        ? 'The extension is active. You can close this window.'
        : `<a href="${more}">Add the extension to this browser</a>`
    }</li></ol></main>
  </body>
</html>`,
      );
    },
  };
}
