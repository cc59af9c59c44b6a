import { refuseUnless, type Session } from '../handlers';
import { areaState } from '../world';

/** By club: the site that shows its calendar, and the key that it has for that. */
const keysOf = areaState((world) => {
  const keys = new Map<string, { origin: string; key: string }>();
  // The calendar is the club's, also once whoever fetched its code has left.
  world.memberLeftListeners.push((club, userAccountId) => {
    const pass = world.passFor(keys.get(club)?.key ?? '');
    const heir = world.members(club).find(({ administrator }) => administrator);
    if (heir && pass?.userAccountId === userAccountId) {
      pass.userAccountId = heir.userAccountId;
    }
  });
  return keys;
});

export function dayCalendar({ world, club, userId }: Session, websiteDomain: string) {
  const origin = originOf(websiteDomain.trim());
  refuseUnless(origin !== undefined, 'This is not the address of a website');
  const keys = keysOf(world);
  let known = keys.get(club);
  if (known?.origin !== origin || !world.passFor(known.key)) {
    if (known) {
      world.withdrawPass(known.key);
    }
    known = { origin, key: world.issuePass({ userAccountId: userId, club }) };
    keys.set(club, known);
  }
  const userAccountId = world.passFor(known.key)?.userAccountId;
  // Behind the "#" no server's log sees it.
  const address = `${world.origin}/widgets/dayCalendar#${encodeURIComponent(club)}/${userAccountId}/${known.key}`;
  const style = 'width: 100%; min-height: 600px; border: 0';
  return {
    origin,
    snippet: `<div id="day-cal">\n  <iframe title="Club fixtures" src="${address}" style="${style}"></iframe>\n</div>`,
  };
}

/** Empty for a site that isn't known yet; undefined for what is none. */
function originOf(domain: string): string | undefined {
  if (!domain) return '';
  const address = /^https?:\/\//i.test(domain) ? domain : `https://${domain}`;
  const { origin, hostname } = URL.canParse(address) ? new URL(address) : { origin: '', hostname: '' };
  return /\w\.\w/.test(hostname) ? origin : undefined;
}
