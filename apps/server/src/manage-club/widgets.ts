import { areaState } from '../area-state';
import { refuseUnless, type Session } from '../handlers';

/** The website that shows each club’s calendar, and the key for it. */
const calendarKeysOf = areaState((world) => {
  const keys = new Map<string, { origin: string; key: string }>();
  // The key belongs to the administrator who created it. If this person leaves the club, another administrator takes
  // over the key, so that the calendar still works.
  world.memberLeftListeners.push((club, formerMemberId) => {
    const pass = world.passFor(keys.get(club)?.key ?? '');
    const otherAdministrator = world.members(club).find(({ isAdministrator }) => isAdministrator);
    if (otherAdministrator && pass?.userAccountId === formerMemberId) {
      pass.userAccountId = otherAdministrator.userAccountId;
    }
  });
  return keys;
});

/** Creates the code that shows the club’s calendar on another website. */
export function createCalendarSnippet(session: Session, websiteDomain: string) {
  const { world, club } = session;
  const origin = parseOrigin(websiteDomain.trim());
  refuseUnless(origin !== undefined, 'This isn’t a valid web address');
  const key = keyForWebsite(session, origin);
  const userAccountId = world.passFor(key)?.userAccountId;
  // The part after "#" isn’t sent to servers, so the key doesn’t appear in their logs.
  const address = `${world.origin}/widgets/dayCalendar#${encodeURIComponent(club)}/${userAccountId}/${key}`;
  const style = 'width: 100%; min-height: 600px; border: 0';
  return {
    origin,
    snippet: `<div id="day-cal">\n  <iframe title="Club fixtures" src="${address}" style="${style}"></iframe>\n</div>`,
  };
}

/**
 * Returns the key with which a website shows the club’s calendar. If the club has changed its website, creates a new
 * key, and the old one stops working.
 */
function keyForWebsite({ world, club, userId }: Session, origin: string): string {
  const calendarKeys = calendarKeysOf(world);
  const existing = calendarKeys.get(club);
  const isStillValid = existing?.origin === origin && !!world.passFor(existing.key);
  if (isStillValid) return existing.key;

  if (existing) {
    world.withdrawPass(existing.key);
  }
  const key = world.issuePass({ userAccountId: userId, club });
  calendarKeys.set(club, { origin, key });
  return key;
}

/** Returns the origin of a website. It is empty if no address was entered, and undefined if the address is invalid. */
function parseOrigin(domain: string): string | undefined {
  if (!domain) return '';
  const hasProtocol = /^https?:\/\//i.test(domain);
  const address = hasProtocol ? domain : `https://${domain}`;
  if (!URL.canParse(address)) return undefined;

  const { origin, hostname } = new URL(address);
  const isCompleteDomain = /\w\.\w/.test(hostname);
  return isCompleteDomain ? origin : undefined;
}
