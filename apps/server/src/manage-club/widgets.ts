import { refuseUnless, type Session } from '../handlers';
import { areaState } from '../world';

/** The website that shows each club’s calendar, and the key for it. */
const calendarKeysOf = areaState((world) => {
  const keys = new Map<string, { origin: string; key: string }>();
  // The calendar should keep working if the administrator who created it leaves the club.
  world.memberLeftListeners.push((club, userAccountId) => {
    const pass = world.passFor(keys.get(club)?.key ?? '');
    const heir = world.members(club).find(({ isAdministrator }) => isAdministrator);
    if (heir && pass?.userAccountId === userAccountId) {
      pass.userAccountId = heir.userAccountId;
    }
  });
  return keys;
});

export function createCalendarSnippet({ world, club, userId }: Session, websiteDomain: string) {
  const origin = parseOrigin(websiteDomain.trim());
  refuseUnless(origin !== undefined, 'This isn’t a valid web address');
  const keys = calendarKeysOf(world);
  let known = keys.get(club);
  if (known?.origin !== origin || !world.passFor(known.key)) {
    if (known) {
      world.withdrawPass(known.key);
    }
    known = { origin, key: world.issuePass({ userAccountId: userId, club }) };
    keys.set(club, known);
  }
  const userAccountId = world.passFor(known.key)?.userAccountId;
  // The part after "#" isn’t sent to servers, so the key doesn’t appear in their logs.
  const address = `${world.origin}/widgets/dayCalendar#${encodeURIComponent(club)}/${userAccountId}/${known.key}`;
  const style = 'width: 100%; min-height: 600px; border: 0';
  return {
    origin,
    snippet: `<div id="day-cal">\n  <iframe title="Club fixtures" src="${address}" style="${style}"></iframe>\n</div>`,
  };
}

/** Returns the origin of a website. It is empty if no address was entered, and undefined if the address is invalid. */
function parseOrigin(domain: string): string | undefined {
  if (!domain) return '';
  const address = /^https?:\/\//i.test(domain) ? domain : `https://${domain}`;
  const { origin, hostname } = URL.canParse(address) ? new URL(address) : { origin: '', hostname: '' };
  return /\w\.\w/.test(hostname) ? origin : undefined;
}
