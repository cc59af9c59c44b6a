import { FileResponse, type Paths } from '../handlers';
import { escapeHtml } from '../outbox/outside-frame';
import { parseForm } from '../shapes';
import type { World } from '../world';

const milestones: [heading: string, description: string, complete: boolean, milestone?: true][] = [
  ['The new app', 'Chats, calendar and contacts on every phone', true, true],
  ['Team selection', 'Pick a team from the players who are available', true],
  ['Memberships', 'Fees by card and direct debit', true],
  ['Club website', 'Design and publish it from the app', true],
  ['Season 2', 'Everything a club’s treasurer needs', true, true],
  ['Drill library', 'Your saved drills, with their drawings', false],
  ['Session planner', 'Plan an evening’s training from your drills', false],
  ['Goodbye, Brivel 1.0', 'Everything is in the new app', false, true],
];

/** Stands in for the previous web app, and for the page on which support staff manage a club. */
export const olderAppPaths = (world: World): Paths => ({
  'GET /bweb/features/2019/roadMap.jsp': () => {
    const items = milestones.map(
      ([heading, description, complete, milestone = false]) =>
        `  {heading: '${heading}', description: '${description}', complete: ${complete}, milestone: ${milestone}},`,
    );
    return `\n[\n${items.join('\n')}\n]\n`;
  },
  'POST /drills/i/t2/index.jsp': ({ fields }) => {
    const { uaId, userHash, branding } = parseForm('olderApp', fields['jsonInput']);
    const account = world.accounts.get(Number(uaId));
    const isSignedIn = !!account && world.ownerOf(String(userHash)) === account.userAccountId;
    const greeting = isSignedIn ? `Hello ${account.firstName}, welcome back to` : 'Please sign in to';
    const clubName = branding?.voucher?.title ?? 'your club';
    return createPage(
      'Brivel 1.0',
      `<p>${escapeHtml(`${greeting} ${clubName}`)}</p>
      <button class="chip">Back to the new Brivel</button><script src="/drills/i/t2/frame.js"></script>`,
    );
  },
  'GET /drills/i/t2/frame.js': () => new FileResponse('text/javascript', frameScript),
  'GET /adminapp/Dravo/VoucherInfo.do': ({ query }) => {
    const club = world.clubs.get(query.get('voucherCode') ?? '');
    return createPage('Club administration', `<p>${escapeHtml(club?.title ?? 'No club chosen')}</p>`);
  },
});

function createPage(title: string, content: string): FileResponse {
  const styles = ['tokens', 'parts'].map(
    (name) => `<link rel="stylesheet" href="/outbox/look/${name}.css" />`,
  );
  return new FileResponse(
    'text/html',
    `<!doctype html><meta charset="utf-8" /><title>${title}</title>${styles.join('')}
    <main class="empty"><h2>${title}</h2>${content}</main>`,
  );
}

/** Tells the app when this page is ready, and when the person wants to close it. */
const frameScript = `
const say = (action) => parent.postMessage(JSON.stringify({ source: 'brivel1', action }), location.origin);
document.querySelector('button').onclick = () => say('close');
say('ready');
`;
